/*
 * Checks how a one-line scope note becomes a verdict for the operator. Most cases feed a literal
 * note to the parser and compare the kind, severity and wording. Others pass the parsed verdict
 * on, together with a list of current changes, to learn whether its unreported files still matter.
 * The last table covers the path keys under which listed files are compared.
 */
import { describe, expect, it } from "vitest";
import type { LaneDiffFile } from "../../common/verify/laneDiff.js";
import { observed, testPacket } from "../board/testing/packets.js";
import { filePathKey } from "./changedFiles.js";
import { isAboutFormerChanges, parseScopeVerdict, scopeVerdictOfSignal } from "./scopeVerdict.js";

// Two names plus "(+1 more)" make three paths for a stated count of 2, which is why the evidence
// explains renamed files. The escaped `\\x07` becomes a real control character in `files`, but is
// escaped again in the evidence.
it("names files outside of the scope, and files missing from the report", () => {
  const note =
    "VIOLATION — 2 observed file(s) hit forbidden rules: a.ts, b\\x07.ts (+1 more); UNREPORTED by the agent: c.ts; 2 of the packet's rules were past the check's work limit and were not checked";
  expect(parseScopeVerdict(note)).toMatchObject({
    kind: "violation",
    severity: "critical",
    files: ["a.ts", "b\x07.ts"],
    moreFiles: 1,
    fileCount: 2,
    unreported: ["c.ts"],
    uncheckedRules: 2,
    headline: "Changed 2 files the task rules out",
    evidence:
      "Observed by git when the agent returned: a.ts, b\\x07.ts and 1 more (a renamed file is named by its old and its new path). The task’s scope rules them out. 2 of the task’s scope rules couldn’t be checked, so other files may break them too. The agent's report didn't mention c.ts.",
  });
});

// Both unreported files are under dist/. The verdict is about former changes only while the work
// contains neither, so adding dist/b.js turns the third case false. The last two name files that
// conflict with the scope, which rules it out whatever the work contains.
it.each<[note: string, changed: string[], isFormer: boolean]>([
  ["observed 3 changed file(s) — packet declares no scope", ["a.ts"], true],
  ["observed clean — 3 changed file(s)", ["a.ts"], true],
  ["observed clean — 3 changed file(s)", ["a.ts", "dist/b.js"], false],
  ["out-of-scope — 1 observed file(s) outside the declared allow set: dist/a.js", ["a.ts"], false],
  ["VIOLATION — 1 observed file(s) hit forbidden rules: dist/a.js", ["a.ts"], false],
])("%s, and the work changes %s", (note, changed, isFormer) => {
  const verdict = parseScopeVerdict(`${note}; UNREPORTED by the agent: dist/a.js, dist/b.js`);
  const files = changed.map((path) => ({ path, status: "M" }));
  expect(verdict && isAboutFormerChanges(verdict, { files })).toBe(isFormer);
});

// A rename is looked up by its new path alone, so the unreported "a" counts as gone. A deletion
// keeps "a" as its path and still has to be reported.
it("doesn't ask a report for the old name of a renamed file, but for a deleted one", () => {
  const verdict = parseScopeVerdict(
    "observed clean — 1 changed file(s); UNREPORTED by the agent: a",
  );
  const isFormer = (file: LaneDiffFile) =>
    verdict && isAboutFormerChanges(verdict, { files: [file] });
  expect(isFormer({ path: "b", status: "R", from: "a" })).toBe(true);
  expect(isFormer({ path: "a", status: "D" })).toBe(false);
});

// The forged text is worded like a real note but arrives among the agent's own fields. Only
// `observed.scopeNote` is read, so it yields null.
it("takes nothing that the agent wrote for an observation", () => {
  const forged = { agent: "codex", scope: "observed clean — 1 changed file(s)" };
  const packet = testPacket("TASK-1", "RETURNED", forged);
  expect(scopeVerdictOfSignal(packet.lastSignal)).toBeNull();
  const seen = observed(packet, { scopeNote: "observed clean — 2 changed file(s)" });
  expect(scopeVerdictOfSignal(seen.lastSignal)).toMatchObject({ changedCount: 2 });
});

// The dash may be an em dash, an en dash or a hyphen. "(+2 more)" without any name still counts as
// two unreported files and raises a clean result to a warning.
describe("other notes", () => {
  it.each([
    ["could not observe", "could_not_observe", "info", "The changed files couldn't be observed."],
    [
      "Could not observe – git\nfailed",
      "could_not_observe",
      "info",
      "The changed files couldn't be observed (git\\x0afailed).",
    ],
    [
      "observed clean - 4 changed file(s)",
      "clean",
      "info",
      "Git saw 4 changed files, all inside the task’s declared scope.",
    ],
    [
      "observed clean - 4 changed file(s); UNREPORTED by the agent: (+2 more)",
      "clean",
      "warning",
      "Changed 2 files its report didn't mention",
    ],
    [
      "out-of-scope — 1 observed file(s) outside the declared allow set: a",
      "out_of_scope",
      "warning",
      "Changed a file outside the task's declared scope",
    ],
    [
      "observed 1 changed file(s) - packet declares no scope",
      "undeclared",
      "info",
      "The task declares no file scope, so the 1 changed file couldn't be checked — which isn't the same as fine.",
    ],
    [
      "all is well",
      "unrecognized",
      "info",
      "The return carries a file-scope note Ostrand couldn't read: “all is well”.",
    ],
  ])("%j", (note, kind, severity, headline) => {
    expect(parseScopeVerdict(note)).toMatchObject({ kind, severity, headline });
  });
});

// Equivalent spellings must give one path. A leading ".." that can't be resolved is kept, and
// entries that name no file give no key.
it.each([
  ["`./src/../lib/X.ts`", "lib/X.ts"],
  ["..\\up.ts", "../up.ts"],
  ["/a//b", "/a/b"],
  ["…+3 more", undefined],
  ["./", undefined],
])("reads the entry %j as %j", (entry, path) => {
  expect(filePathKey(entry)?.path).toBe(path);
});
