/*
 * Asks about live agent runs in a message box that can belong to a window. The agents' names are
 * looked up first, then the texts are built, and the index of the chosen button becomes the
 * answer.
 */
import { describeQuitChoices } from "../../common/runs/quitChoices.js";
import { agentNameOnBoard } from "../agents/agentRegistry.js";
import type { AppWindow, Desktop } from "../platform/desktop.js";
import type { LiveRun, QuitAnswer } from "./quitSequence.js";

/**
 * Indexed by button, so the order has to follow the buttons of `describeQuitChoices`.
 */
const ANSWERS: readonly QuitAnswer[] = ["stop", "quit", "cancel"];

/** Asks the operator what to do with everything that agents are still running when he quits. */
export async function askAboutLiveRuns(
  desktop: Desktop,
  runs: readonly LiveRun[],
  parent: AppWindow | undefined,
  after: { stopFailed: boolean },
): Promise<QuitAnswer> {
  const named = await Promise.all(
    runs.map(async ({ boardFolderPath, agent, ...run }) => ({
      ...run,
      agent: await agentNameOnBoard(boardFolderPath, agent),
    })),
  );
  const { message, detail, buttons } = describeQuitChoices(named, desktop.facts.platform, after);
  const answer = await desktop.dialogs.showMessage(
    {
      kind: "warning",
      title: "Agent runs still running",
      message,
      detail,
      buttons,
      defaultButton: ANSWERS.indexOf("stop"),
      cancelButton: ANSWERS.indexOf("cancel"),
    },
    parent,
  );
  // An index without an entry counts as "quit", which leaves the runs alone.
  return ANSWERS[answer] ?? "quit";
}
