/*
 * Holds the wording of the screen that takes the place of a failed page, including its list of
 * agent runs. Fixed sentences are plain strings, and those that depend on a value are functions.
 * The sentences about an unreadable run list come from `runListTexts`, so a change there shows
 * here too.
 */
import { userMessage } from "../../lib/userMessage.js";
import { runListTexts } from "../../runs/unreadableRuns.js";

export const errorScreenCopy = {
  eyebrow: "Something went wrong",
  title: "Ostrand hit an error and can't show this screen.",
  body: "The details were saved on this computer, in Settings → Advanced → Runtime diagnostics. They were not sent anywhere.",
  bodyWeb: "The details were not sent anywhere.",
  bodyWithoutValues:
    "Your settings and working notes couldn't be opened, and nothing is shown without them.",
  reload: "Reload",
  reloadNote: "Reload restarts this window at its first screen, not the one that failed.",
  reloadNoteWeb: "Reload restarts this page at its first screen, not the one that failed.",
  runsHeading: "Agent runs",
  runsKeepGoing: "These keep going after a reload. Stop one here, or reload and use Agent runs.",
  runsKeepGoingNoStop:
    "These keep going after a reload. Stop isn't available on this screen: reload and use Agent runs to stop one.",
  runsChecking: "Checking for agent runs…",
  runsNone: "No agent run is going.",
  // Only the next step is written for this screen: Agent runs can't be opened until the window has
  // been reloaded.
  runsUnreadable: (reason: string) =>
    userMessage({
      headline: runListTexts.headline,
      changed: runListTexts.changed,
      next: "Reload, then open Agent runs to stop it",
      details: reason,
    }),
  runsNotAList: runListTexts.notAList,
  runsRecordsUnreadable: runListTexts.recordsUnreadable,
  unnamedTask: "Unnamed task",
  unnamedAgent: "the agent",
  stop: "Stop",
  stopping: "Stopping…",
  // Names the task and the agent, as in "Stop TASK-1 → codex", because several buttons may read
  // just "Stop".
  stopLabel: (taskId: string, agent: string) => `Stop ${taskId} → ${agent}`,
} as const;
