import { CALL, REFUSED } from "./claudeOutput.js";

/**
 * A call of Claude Code that commits, its refusal, or git's message when it can't create its lock
 * file, sign the commit, or doesn't know the operator's name. A sandbox keeps his keys from an agent,
 * and an agent may not change git's settings.
 */
const SIGN = new RegExp(
  `^(?:(${CALL})|${REFUSED}).{0,300}\\bgit\\b.{0,300}\\bcommit\\b` +
    "|index\\.lock': (?:Read-only file system|Permission denied|Operation not permitted)" +
    "|^fatal: (?:failed to write commit object|unable to auto-detect email|empty ident name|no (?:name|email) was given)",
  "gm",
);

/**
 * Whether the last commit in a part of an agent's output was refused. Undefined if there is none.
 */
export function wasCommitRefused(output: string): boolean | undefined {
  const last = [...output.matchAll(SIGN)].at(-1);
  return last && last[1] === undefined;
}
