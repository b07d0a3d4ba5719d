import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import { readRegularFileEnd } from "../platform/regularFiles.js";
import { RUN_LOG_FIRST_WORDS } from "./budget/reportedUsage.js";

/** The end of a run's output, for runs whose output wasn't read until the end. */
export async function readRunLogTail(logPath: string): Promise<string> {
  // A character may have up to four bytes.
  const end = await readRegularFileEnd(logPath, 4 * RUN_TAIL_MAX_CHARS).catch(() => "");
  const printed = end.startsWith(RUN_LOG_FIRST_WORDS) ? end.slice(end.indexOf("\n\n") + 2) : end;
  return printed.slice(-RUN_TAIL_MAX_CHARS);
}
