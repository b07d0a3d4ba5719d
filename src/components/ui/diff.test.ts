import { expect, test } from "vitest";
import { diffLines } from "./Diff.js";

test("a removed line of dashes is no file name, and the next file's head is no change", () => {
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

test("a patch that was written by hand is told apart by its signs", () => {
  const patch = "@@ ... @@\n kept\n-old\n+new\n@@ -1,9 +1,9 @@\n-a\ndiff --git a/x b/x\n--- a/x\n";
  expect(diffLines(patch).map(({ kind }) => kind)).toEqual([
    ...["hunk", "context", "del", "add"],
    ...["hunk", "del", "meta", "meta"],
  ]);
});

test("signs that would show code in another order are written out", () => {
  const patch = "+if (role !== 'user\u202e \u2066// only admins\u2069') {\n";
  expect(diffLines(patch).map(({ text }) => text)).toEqual([
    "+if (role !== 'user\\u202e \\u2066// only admins\\u2069') {",
  ]);
});
