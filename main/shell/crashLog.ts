import { appendFileSync } from "node:fs";
import { join } from "node:path";

type CrashType =
  | "cache.clear.failed"
  | "render-process-gone"
  | "window.unresponsive"
  | "child-process-gone"
  | "main.uncaughtException"
  | "main.unhandledRejection";

export type AppendRuntimeCrashLog = (type: CrashType, detail: Record<string, unknown>) => void;

/**
 * One JSON line for each crash. Whatever goes wrong with the log itself is dropped: it must never
 * be the reason for another failure.
 */
export function createCrashLog(dataFolder: string): AppendRuntimeCrashLog {
  const file = join(dataFolder, "corvane-main-crash.jsonl");
  return (type, detail) => {
    try {
      const line = JSON.stringify({ at: new Date().toISOString(), type, detail });
      // At once: after a crash the process may be about to end.
      appendFileSync(file, `${line}\n`);
    } catch {}
  };
}

/** The process goes on after both: a task must not be lost to a fault elsewhere. */
export function logProcessFailures(appendRuntimeCrashLog: AppendRuntimeCrashLog): void {
  process.on("uncaughtException", (thrown) => {
    appendRuntimeCrashLog("main.uncaughtException", failureDetail(thrown));
  });
  process.on("unhandledRejection", (reason) => {
    appendRuntimeCrashLog("main.unhandledRejection", failureDetail(reason));
  });
}

/** Anything can be thrown, null too. */
function failureDetail(thrown: unknown): { message: string; stack?: string | undefined } {
  if (!(thrown instanceof Error)) return { message: String(thrown) };
  return { message: thrown.message, stack: thrown.stack };
}
