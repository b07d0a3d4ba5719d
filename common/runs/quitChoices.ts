/*
 * Words the question asked when quitting would leave agent runs behind. It counts the queued runs,
 * lists every run on a line, and explains what stopping or quitting does to them. The explanation
 * depends on the platform, because processes outlive the application differently on Windows.
 */
import type { RunRecord } from "./runs.js";

interface QuitChoices {
  message: string;
  detail: string;
  /**
   * The order is fixed on both platforms, so a button's position keeps its meaning although the
   * second label changes.
   */
  buttons: [stop: string, quit: string, cancel: string];
}

type RunAtQuit = Pick<RunRecord, "agent" | "taskId" | "status" | "leftProcesses">;

/** The question to the operator when quitting would leave live runs behind. */
export function describeQuitChoices(
  live: readonly RunAtQuit[],
  platform: string,
  { stopFailed = false } = {},
): QuitChoices {
  // The list isn't filtered here, so it must hold live runs only. Whatever isn't queued counts as
  // running, including "stopping" and "running-from-before".
  const queued = live.filter(({ status }) => status === "queued").length;
  const onWindows = platform === "win32";
  const keep = onWindows ? "Quit without stopping them" : "Keep them running and quit";
  const words = onWindows ? WINDOWS_RUNS : RUNS;
  const message = liveRunsMessage(live.length, queued);
  return {
    message: stopFailed ? `Not everything could be stopped. ${message}` : message,
    detail: [
      live.map(runLine).join("\n"),
      `Stop and quit: ${words.stop}${queuedNote(queued)}`,
      `${keep}: ${words.keep}${queuedNote(queued)}`,
    ].join("\n\n"),
    buttons: ["Stop and quit", keep, "Cancel"],
  };
}

/** What becomes of them after each answer. */
const RUNS = {
  stop: "each running process is stopped and recorded as stopped.",
  keep: "each running process continues on its own, Ostrand stops watching it, its output is no longer captured, and it is recorded as unknown after quit.",
};
const WINDOWS_RUNS = {
  stop: RUNS.stop,
  keep: "the process Ostrand started ends with it. An agent behind an npm launcher (or a .cmd run through cmd.exe), and anything it spawned, may keep running unobserved. Each running process is recorded as unknown after quit.",
};

function runLine({ agent, taskId, status, leftProcesses = [] }: RunAtQuit): string {
  // Gives "node (pid 12), git (pid 15)". Without left processes the result is empty, and the line
  // ends after the status.
  const programs = leftProcesses.map(({ name, pid }) => `${name} (pid ${pid})`).join(", ");
  const line = `${agent} on ${taskId} (${status.replaceAll("-", " ")})`;
  return programs ? `${line}: ${programs}` : line;
}

function liveRunsMessage(live: number, queued: number): string {
  const running = live - queued;
  const runs = live === 1 ? "1 agent run is" : `${live} agent runs are`;
  if (queued === 0) return `${runs} still running.`;
  if (running === 0) return `${runs} still queued.`;
  // Reached only with a mixture, so with at least two runs: 3 live and 1 queued give "2 running, 1
  // queued".
  return `${runs} still live: ${running} running, ${queued} queued.`;
}

/**
 * Begins with a space because it is appended directly to a finished sentence. Both choices get it,
 * since either way of quitting cancels queued runs.
 */
function queuedNote(queued: number): string {
  if (queued === 0) return "";
  if (queued === 1) {
    return " The queued run has not started: quitting cancels it before any process starts and records that cancellation.";
  }
  return ` The ${queued} queued runs have not started: quitting cancels them before any process starts and records those cancellations.`;
}
