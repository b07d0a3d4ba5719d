/*
 * Runs a real shell in a temporary folder, stops it mid-sleep, then looks at its promise, its
 * process and a later start.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { isProcessAlive } from "../platform/processFacts.js";
import { runCheck, stopRunningChecks } from "./checkRunner.js";

/** Alone in its file, because no check can start in these modules afterwards. */
it("quits: running checks end without a result, and no other starts", async () => {
  const copy = await mkdtemp(path.join(tmpdir(), "checks-at-quit-"));
  onTestFinished(() => rm(copy, { recursive: true, force: true }));
  const shell = (script: string) =>
    runCheck(copy, { name: "test", command: ["sh", "-c", script], timeoutMs: 20_000, env: null });
  // The expectation is attached before the stop, so the rejection already has a handler when it
  // comes. `$$` is the shell's own pid.
  const running = expect(shell("echo $$ > pid; sleep 60")).rejects.toThrow("Ostrand is closing");
  // Until the pid is written, this gives 0, which is falsy, so the polling goes on.
  const pid = await vi.waitUntil(async () =>
    Number(await readFile(path.join(copy, "pid"), "utf8").catch(() => "")),
  );
  await stopRunningChecks();
  await running;
  expect(isProcessAlive(pid)).toBe(false);
  await expect(shell("echo ok")).rejects.toThrow("Ostrand is closing");
});
