/*
 * Checks how `diffLines` sorts the lines of a patch into kinds, and how it makes invisible
 * characters readable.
 */
import { expect, test } from "vitest";
import { diffLines } from "./Diff.js";

test("tells removed dashes from a file name, and a file's header from a change", () => {
  // The hunk header announces two old and two new lines. `--- old note` and `+++ new note` fall
  // within these counts, so they are changes, although they look like the file header above.
  const patch = `diff --git a/q.sql b/q.sql
--- a/q.sql
+++ b/q.sql
@@ -1,2 +1,2 @@ select
--- old note
+++ new note
 rest
\\ No newline at end of file
diff --git a/x b/x
`;
  expect(diffLines(patch).map(({ kind }) => kind)).toEqual([
    ...["meta", "meta", "meta"],
    ...["hunk", "del", "add", "context", "meta"],
    "meta",
  ]);
});

test("reads a hand-written patch by the first character of each line", () => {
  // The first hunk header has no counts. The second announces nine lines but has one, and `diff
  // --git` ends it early.
  const patch = "@@ ... @@\n kept\n-old\n+new\n@@ -1,9 +1,9 @@\n-a\ndiff --git a/x b/x\n--- a/x\n";
  expect(diffLines(patch).map(({ kind }) => kind)).toEqual([
    ...["hunk", "context", "del", "add"],
    ...["hunk", "del", "meta", "meta"],
  ]);
});

test("shows characters that would reorder the code as escape codes", () => {
  // The patch contains the real characters; the doubled backslashes below expect them spelled out.
  const patch = "+if (role !== 'user\u202e \u2066// only admins\u2069') {\n";
  expect(diffLines(patch).map(({ text }) => text)).toEqual([
    "+if (role !== 'user\\u202e \\u2066// only admins\\u2069') {",
  ]);
});
