/*
 * Puts the two questions of quitting to the operator as message boxes and translates the index of
 * the chosen button into an answer. The first concerns agent runs that are still live, the second
 * a merge that quitting waits for.
 */
import { describeQuitChoices } from "../../common/runs/quitChoices.js";
import { agentNameOnBoard } from "../agents/agentRegistry.js";
import type { Desktop } from "../platform/desktop.js";
import type { LiveRun, QuitAnswer } from "./quitSequence.js";

/**
 * The order must match the buttons from `describeQuitChoices`, because the answer comes back as an
 * index: 0 is "stop", 2 is "cancel".
 */
const ANSWERS: readonly QuitAnswer[] = ["stop", "quit", "cancel"];

/** Asks the operator what to do with everything that agents are still running when he quits. */
export async function askAboutLiveRuns(
  desktop: Desktop,
  runs: readonly LiveRun[],
  after: { stopFailed: boolean },
): Promise<QuitAnswer> {
  // Replaces each agent by its name on the board and leaves out the folder path, which is needed
  // only for that lookup.
  const named = await Promise.all(
    runs.map(async ({ boardFolderPath, agent, ...run }) => ({
      ...run,
      agent: await agentNameOnBoard(boardFolderPath, agent),
    })),
  );
  const { message, detail, buttons } = describeQuitChoices(named, desktop.facts.platform, after);
  const answer = await desktop.dialogs.showMessage({
    kind: "warning",
    title: "Agent runs still running",
    message,
    detail,
    buttons,
    defaultButton: ANSWERS.indexOf("stop"),
    cancelButton: ANSWERS.indexOf("cancel"),
  });
  return ANSWERS[answer] ?? "quit";
}

/** Shown while quitting waits for a merge. It closes by itself. */
export async function tellOfMerge(
  { dialogs }: Desktop,
  over: Promise<unknown>,
): Promise<"quit" | "cancel"> {
  const answer = await dialogs.showMessage({
    kind: "information",
    title: "Merge in progress",
    message: "Ostrand quits when the merge is done.",
    detail:
      "The hooks of your repository can take a while. If you quit now, nothing is merged, unless git is writing the files already.",
    buttons: ["Quit now", "Don’t quit"],
    cancelButton: 1,
    quitButton: 0,
    over,
  });
  // Only index 1, "Don’t quit", cancels. Any other result lets quitting go on.
  return answer === 1 ? "cancel" : "quit";
}
