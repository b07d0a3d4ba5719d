/*
 * Turns what git sees in a working copy into a single line of text. `scopeNote` gathers the
 * changes and the path rules, `findingOf` words the result, and `unreportedNote` adds the files
 * that the agent didn't mention. File names and error messages go through `escaped`, so they can't
 * be mistaken for the note's own punctuation. A failure on the way becomes a note as well, so the
 * caller gets no exception from it.
 */
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { PolicyViolation } from "../../common/verify/scopePolicy.js";
import { findPinnedDispatch, originOf } from "../../main/board/acceptance/pinnedDispatch.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { required } from "../../main/repository/git/answers.js";
import { headCommit } from "../../main/repository/git/headCommit.js";
import { examOf } from "../../main/verify/examFiles.js";
import { enforceWorkspacePolicy, loadPolicy } from "../../main/verify/scopePolicy.js";
import { observeChanges } from "../../main/verify/worktreeChanges.js";

/** The copy to examine, and the files that the agent says it changed. */
interface ObservedCopy {
  board: string;
  taskId: string;
  copy: string;
  reported: readonly string[] | undefined;
}

/**
 * Describes which files git saw change in the agent's copy, and whether the project's path rules
 * allow them. The console recognises this format and shows it as an observation. It therefore
 * contains no text from the agent.
 */
export async function scopeNote({ board, taskId, copy, reported }: ObservedCopy): Promise<string> {
  try {
    const origin = originOf(await findPinnedDispatch(eventPathOf(board), taskId, copy));
    const commit = required(await headCommit(copy));
    const { files, count } = await observeChanges({ folder: copy, commit, origin });
    const policy = await loadPolicy(copy, examOf(copy));
    // A policy whose two path lists are both empty is treated like no policy: the note then gives
    // only the number of changed files.
    const hasPathRules = policy && policy.allowedPaths.length + policy.deniedPaths.length > 0;
    const finding = hasPathRules
      ? findingOf((await enforceWorkspacePolicy(copy, origin)).violations, count)
      : `observed ${count} changed file(s) — packet declares no scope`;
    return finding + unreportedNote(files, copy, reported);
  } catch (error) {
    return `could not observe — ${escaped(errorMessageOf(error))}`;
  }
}

function findingOf(violations: readonly PolicyViolation[], count: number): string {
  const pathsOf = (kind: PolicyViolation["kind"]) =>
    violations.flatMap((violation) => (violation.kind === kind ? (violation.path ?? []) : []));
  const denied = pathsOf("denied_path");
  // Forbidden files outrank those outside the allowed paths. With one of the first kind and three
  // of the second, the note names only the one.
  if (denied.length > 0) {
    return `VIOLATION — ${denied.length} observed file(s) hit forbidden rules: ${listed(denied)}`;
  }
  const outside = pathsOf("outside_allowed");
  return outside.length > 0
    ? `out-of-scope — ${outside.length} observed file(s) outside the declared allow set: ${listed(outside)}`
    : `observed clean — ${count} changed file(s)`;
}

function unreportedNote(
  files: readonly string[],
  copy: string,
  reported: readonly string[] | undefined,
): string {
  // No list means that the agent said nothing, so there is nothing to compare. An empty list is a
  // claim that nothing changed, and each file that git saw is then named.
  if (!reported) return "";
  // Both sides become paths relative to the copy, in lower case, so "./Done.txt" and "done.txt"
  // count as the same file.
  const comparable = (file: string) => path.relative(copy, path.resolve(copy, file)).toLowerCase();
  const known = new Set(reported.map(comparable));
  const unreported = files.filter((file) => !known.has(comparable(file)));
  return unreported.length > 0 ? `; UNREPORTED by the agent: ${listed(unreported)}` : "";
}

const LISTED_FILES = 40;

function listed(files: readonly string[]): string {
  // With 43 files, the first 40 are named and "(+3 more)" follows.
  const more = files.length - LISTED_FILES;
  return (
    files.slice(0, LISTED_FILES).map(escaped).join(", ") + (more > 0 ? ` (+${more} more)` : "")
  );
}

/** Escapes characters that separate names here or would break the line. */
function escaped(text: string): string {
  // The backslash is escaped too, so a name can't imitate an escape. An ordinary space is escaped
  // only at either end or before another space: "a b" stays as it is, while two spaces between the
  // letters give "a\x20 b". The `u` flag makes each match a whole code point.
  return text.replace(/[\\,;()`\p{C}\p{Zl}\p{Zp}]|(?! )\p{Zs}|^ | $| (?= )/gu, (character) => {
    const code = (character.codePointAt(0) ?? 0).toString(16);
    if (code.length <= 2) return `\\x${code.padStart(2, "0")}`;
    return code.length <= 4 ? `\\u${code.padStart(4, "0")}` : `\\U${code.padStart(8, "0")}`;
  });
}
