import { userMessage } from "../../lib/userMessage.js";

export const errorScreenCopy = {
  eyebrow: "Something went wrong",
  title: "Ostrand hit an error and can't show this screen.",
  body: "The details were saved on this computer, in Settings → Advanced → Runtime diagnostics. They were not sent anywhere.",
  reload: "Reload",
  reloadNote: "Reload restarts this window at its first screen, not the one that failed.",
  reloadNoteWeb: "Reload restarts this page at its first screen, not the one that failed.",
  runsHeading: "Agent runs",
  runsKeepGoing: "These keep going after a reload. Stop one here, or reload and use Agent runs.",
  runsKeepGoingNoStop:
    "These keep going after a reload. Stop isn't available on this screen: reload and use Agent runs to stop one.",
  runsChecking: "Checking for agent runs…",
  runsNone: "No agent run is going.",
  runsUnreadable: (reason: string) =>
    userMessage({
      headline: "Couldn't list your agent runs",
      changed: "One may be going that isn't shown here. Nothing was changed",
      next: "Reload, then open Agent runs to stop it",
      details: reason,
    }),
  runsNotAList: (kind: string) => `The run list came back as ${kind}, not a list.`,
  runsRecordsUnreadable: (unreadable: number, total: number) =>
    total === 1
      ? "The one run record in the list could not be read."
      : `${unreadable} of ${total} run records in the list could not be read.`,
  unnamedTask: "Unnamed task",
  unnamedAgent: "the agent",
  running: "Running",
  queued: "Waiting to start",
  stop: "Stop",
  stopping: "Stopping…",
  stopLabel: (taskId: string, agent: string) => `Stop ${taskId} → ${agent}`,
} as const;
