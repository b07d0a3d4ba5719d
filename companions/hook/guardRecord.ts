import { randomBytes } from "node:crypto";
import type { GuardStop } from "../../common/guard/guardAnswers.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { JsonObject } from "../../common/lib/json.js";
import { START_LABEL } from "../../main/platform/processTable.js";
import { compactTimestamp } from "../../main/platform/times.js";
import { appendBoardEventLine } from "../../main/record/appendEvent.js";
import { endAfterWriting } from "../endAfterWriting.js";

/** Every program that the console starts for a run inherits its label. */
export function isSupervisedRun(): boolean {
  return Boolean(process.env[START_LABEL]);
}

/**
 * Puts a decision on the board's record. Returns the reason if that fails. The command itself is
 * never recorded, because it may contain a password.
 */
export async function recordDecision(
  board: string | undefined,
  { decision, unasked, rule, title, also }: GuardStop,
  { tool_name: toolName, cwd }: JsonObject,
): Promise<string | undefined> {
  if (board === undefined) return "no board is named.";
  endAfterWriting();
  const now = new Date();
  const stamp = compactTimestamp(now, { utc: true });
  try {
    await appendBoardEventLine(board, {
      id: `guard-${stamp}-${randomBytes(3).toString("hex")}`,
      type: "guard",
      decision,
      ...(unasked && { unasked }),
      rule,
      title,
      toolName,
      also,
      cwd,
      at: now.toISOString(),
    });
    return undefined;
  } catch (error) {
    return errorMessageOf(error);
  }
}
