import { setTimeout as delay } from "node:timers/promises";
import { revokeHeldBrowserSignIn } from "../account/confirmationHold.js";
import { whenCredentialWritesSettled } from "../account/credentialLock.js";
import { whenMergesEnd } from "../board/acceptance/mergeLane.js";
import { bounded } from "../platform/deadlines.js";
import type { Holdable } from "../platform/desktop.js";
import { releaseIdleLocks, whenRecordsReleased } from "../record/appendLock.js";
import { stopRunningChecks } from "../verify/checkRunner.js";
import type { Shell } from "./shell.js";

const FLUSH_WAIT_MS = 5000;
/**
 * The window has gone by then, and nobody waits for anything but a new start. Git may still be writing
 * the files of a merge, or its hooks are being stopped.
 */
const RELEASE_WAIT_MS = 30_000;

/**
 * What must be finished before the process ends. Everything starts at the same time and may delay
 * the end by `FLUSH_WAIT_MS` at most. Add further work here.
 */
const FINAL_FLUSH: readonly ((shell: Shell) => Promise<unknown>)[] = [
  ({ pageValues }) => pageValues.saved(),
  ({ windowState }) => windowState.saved(),
  () => stopRunningChecks(),
  ({ account }) => whenCredentialWritesSettled(account),
  ({ account }) => revokeHeldBrowserSignIn(account),
];

/**
 * Quitting has two stages, each of which interrupts it and then continues: first the question about
 * active runs, then the final saving.
 */
export function watchQuit(shell: Shell, openWindow: () => Promise<void>): void {
  const { life, facts } = shell.desktop;
  let flush: "not started" | "running" | "done" = "not started";

  life.on("quitAsked", (quit) => {
    if (!shell.quitSequence.isSettled()) {
      void settleBeforeQuit(shell, quit, openWindow);
    } else if (flush !== "done") {
      quit.hold();
      if (flush === "running") return;
      flush = "running";
      void finishEverything(shell).then(() => {
        flush = "done";
        life.quit();
      });
    }
  });
  life.on("allWindowsClosed", () => {
    if (facts.platform !== "darwin") life.quit();
  });
}

/**
 * The very last work. Until the last page has closed, it can ask for changes of a board's record,
 * and a lock that stayed behind would block the board. The process must end right after this.
 */
export async function releaseRecords(): Promise<void> {
  await bounded(() => Promise.all([whenMergesEnd(), whenRecordsReleased()]), RELEASE_WAIT_MS);
  releaseIdleLocks();
}

/** Closing a window and quitting may both get here, but only one may continue. */
export function quitAfterSettle(shell: Shell): void {
  if (shell.quitIssuedAfterSettle) return;
  shell.quitIssuedAfterSettle = true;
  shell.desktop.life.quit();
}

async function settleBeforeQuit(
  shell: Shell,
  quit: Holdable,
  openWindow: () => Promise<void>,
): Promise<void> {
  quit.hold();
  if (await shell.quitSequence.settle()) return quitAfterSettle(shell);
  // The browser had ended and the operator cancelled quitting, so he needs a window again.
  if (shell.desktop.windows.all().length === 0) await openWindow();
}

async function finishEverything(shell: Shell): Promise<void> {
  const limit = new AbortController();
  await Promise.race([
    Promise.allSettled(FINAL_FLUSH.map((finish) => finish(shell))),
    delay(FLUSH_WAIT_MS, undefined, { signal: limit.signal }),
  ]);
  limit.abort();
}
