import type { RunRecord } from "../../common/runs/runs.js";
import { stripTerminalEscapes } from "../lib/cleanOutput.js";

/**
 * Messages that agents print when something is missing, and what the operator can do about it. The
 * first match is used.
 */
const HINTS: readonly (readonly [sign: RegExp, hint: string])[] = [
  [
    /invalid api key|please run \/login|authentication failed|unauthorized|token.{0,20}expired/i,
    "The agent reported an authentication failure. Open its own app or CLI, sign in again, then prepare a new run. Saved account details do not prove a working login.",
  ],
  [
    /not recognized as|command not found|ENOENT|executable.{0,20}not found/i,
    "The configured executable could not be found. Check the agent installation and PATH, then restart the desktop app.",
  ],
];

export function runFailureHint({
  status,
  returnLane,
  tail,
}: Pick<RunRecord, "status" | "returnLane" | "tail">): string | null {
  // An agent that returned its work may have written about such messages.
  if (returnLane || (status !== "failed" && status !== "exited")) return null;
  const output = stripTerminalEscapes(tail);
  return HINTS.find(([sign]) => sign.test(output))?.[1] ?? null;
}
