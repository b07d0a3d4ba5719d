import path from "node:path";
import { readRegularFile } from "../../platform/regularFiles.js";
import { gitFoldersOf } from "./folders.js";

/**
 * When a branch was made, in milliseconds but to the second. Null if git's log of the branch doesn't
 * tell: it can be switched off, and forgets old entries. An agent can change the log of its own
 * branches, and with that only let them pass for those of another board.
 */
export async function branchMadeAt(top: string, branch: string): Promise<number | null> {
  const { common } = await gitFoldersOf(top);
  const log = path.join(common, "logs", "refs", "heads", branch);
  const lines = await readRegularFile(log, "utf8").catch(() => "");
  const seconds = /^0+ [\da-f]+ .*> (\d+) [-+]\d{4}(?:\t|\n)/.exec(lines)?.[1];
  return seconds === undefined ? null : Number(seconds) * 1000;
}
