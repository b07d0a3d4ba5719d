import { CALL, REFUSED } from "./claudeOutput.js";

/**
 * A call of Claude Code that commits, its refusal, or git's message when it can't create a lock
 * file, sign the commit, or doesn't know the operator's name. A sandbox keeps his keys from an agent,
 * and an agent may not change git's settings.
 */
const SIGN = new RegExp(
  `^(?:(${CALL})|${REFUSED}).{0,300}\\bgit\\b.{0,300}\\bcommit\\b` +
    "|\\.git/[^'\\n]{0,300}\\.lock': (?:Read-only file system|Permission denied|Operation not permitted)" +
    "|^fatal: (?:failed to write commit object|unable to auto-detect email|empty ident name|no (?:name|email) was given)",
  "gm",
);

/** A command of Codex, with its result. Before a commit, hooks can also fail at what is locked. */
const CODEX_COMMAND = /^exec\n(.{0,2000}?)\n (succeeded|exited \d+) in /gms;

/**
 * Whether the last commit in a part of an agent's output was refused. Undefined if there is none.
 */
export function wasCommitRefused(output: string): boolean | undefined {
  const signs = [...output.matchAll(SIGN)].map(({ index, 1: call }) => ({
    index,
    isRefused: call === undefined,
  }));
  const commits = [...output.matchAll(CODEX_COMMAND)]
    .filter(([, command = ""]) => /\bgit\b[^|&;]* commit\b/.test(command))
    .map(({ index, 2: result }) => ({ index, isRefused: result !== "succeeded" }));
  return [...signs, ...commits].sort((a, b) => a.index - b.index).at(-1)?.isRefused;
}
