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
 * Writes one line of JSON for each crash. Errors of the log itself are ignored, so that it can't
 * cause further failures.
 */
export function createCrashLog(dataFolder: string): AppendRuntimeCrashLog {
  const file = join(dataFolder, "corvane-main-crash.jsonl");
  return (type, detail) => {
    try {
      const line = JSON.stringify({ at: new Date().toISOString(), type, detail });
      // Written synchronously, because the process may be about to end.
      appendFileSync(file, `${line}\n`);
    } catch {}
  };
}

/**
 * The process continues after both kinds of errors, so that an unrelated fault doesn't end a task.
 */
export function logProcessFailures(appendRuntimeCrashLog: AppendRuntimeCrashLog): void {
  process.on("uncaughtException", (thrown) => {
    appendRuntimeCrashLog("main.uncaughtException", failureDetail(thrown));
  });
  process.on("unhandledRejection", (reason) => {
    appendRuntimeCrashLog("main.unhandledRejection", failureDetail(reason));
  });
}

/** Anything can be thrown, even null. */
function failureDetail(thrown: unknown): { message: string; stack?: string | undefined } {
  if (!(thrown instanceof Error)) return { message: String(thrown) };
  return { message: thrown.message, stack: thrown.stack };
}
