/*
 * Checks which kind of artifact a text becomes and what is read from it. The first table also pins
 * the order of the rules by giving texts that match several of them. The second covers how a
 * finding is split into title and reference, and the last test guards the running time on long
 * repetitive input.
 */
import { expect, it } from "vitest";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import { classifyTransmission } from "./classifyTransmission.js";

function classify(body: string, facts: { reportPath?: string; files?: string[] } = {}) {
  return classifyTransmission({ id: "a", author: "codex", createdAt: "now", body, ...facts });
}

/**
 * Nested 30,000 levels deep, far beyond the limit of the classifier, so the text must end up as
 * prose instead of data.
 */
const NESTED = `\`\`\`json\n${"[".repeat(30_000)}${"]".repeat(30_000)}\n\`\`\``;
/**
 * Names the new file in two header lines and the old one beside it; only "new.ts" may be listed,
 * and once.
 */
const DIFF = "diff --git a/old.ts b/new.ts\n--- a/old.ts\n+++ b/new.ts\n@@ -1 +1 @@\n-a\n+b";

it.each([
  [`\`\`\`svg\n<svg/>\n\`\`\`\n${DIFF}`, {}, "design", { svg: "<svg/>" }],
  ["Look: <HTML lang=en>", {}, "design", { html: "Look: <HTML lang=en>" }],
  ["See it", { files: ["a.txt", "b.PNG"] }, "design", { imageUrl: "b.PNG" }],
  [DIFF, {}, "code", { diff: DIFF, files: ["new.ts"] }],
  ["```patch\n+a\n```\nP1 finding", { files: ["a"] }, "code", { diff: "+a", files: ["a"] }],
  ["Fine.", { reportPath: "x.SARIF.json" }, "report", { markdown: "Fine.", findings: [] }],
  ["P1: SQL injection in login.py", {}, "prose", { text: "P1: SQL injection in login.py" }],
  ['```json\n{"a": 1}\n```', {}, "data", { json: { a: 1 } }],
  ["```json\n3\n```", {}, "prose", { text: "```json\n3\n```" }],
  [NESTED, {}, "prose", { text: NESTED }],
  [
    "| a | b |\n| :--- | --- |\n| 1 | |",
    {},
    "data",
    { table: { columns: ["a", "b"], rows: [["1", ""]] } },
  ],
  ["| a |\n| --- |", {}, "prose", { text: "| a |\n| --- |" }],
  ["\n\n  Decision : keep it?\nYes.", {}, "decision", { prompt: "keep it?\nYes." }],
  ["ask:", {}, "decision", { prompt: "ask:" }],
  [
    "Hello\n## Release notes \n",
    {},
    "document",
    { markdown: "Hello\n## Release notes \n", title: "Release notes" },
  ],
  ["Hello", { reportPath: "a.MD" }, "document", { markdown: "Hello" }],
])("recognizes the kind of text %#", (body, facts, kind, payload) => {
  // `toMatchObject` ignores additional properties of the artifact, such as its summary, but
  // compares arrays in full length.
  expect(classify(body, facts)).toMatchObject({ kind, payload });
});

// The first line has one space before its file, so the file stays in the title. A marker or two
// spaces split it off.
it.each([
  [
    "P1 finding: token leak in src/auth.py:42",
    "P1",
    "finding: token leak in src/auth.py:42",
    undefined,
  ],
  ["- P2 - Missing audit log — server/log.py:10", "P2", "Missing audit log", "server/log.py:10"],
  ["[P0] Audit - leaked key · config/app.yml", "P0", "Audit - leaked key", "config/app.yml"],
  ["P3) Audit  login.py", "P3", "Audit", "login.py"],
])("reads the finding %j", (line, severity, title, ref) => {
  expect(classify(line)).toMatchObject({
    payload: {
      findings: [{ severity, title, ...(ref && { ref }) }],
      severityCounts: { [severity]: 1 },
    },
  });
});

// Guards against rules whose time grows faster than the text.
it("reads a long text quickly", () => {
  const hostile = [
    "P1 ",
    " ",
    "```svg ",
    "| ",
    "\n",
    "# ",
    "<",
    "P1: a - ",
    "@@ ",
    "diff --git a/x b/",
  ];
  for (const text of hostile) {
    const spent = measureProcessorTime();
    // The start holds a severity and a finding word, so the rules for reports apply. `repeat`
    // rounds a fractional count down: "P1 " is repeated 66,666 times.
    classify(`P1: leak ${text.repeat(200_000 / text.length)} x`);
    // The second argument names the repeated piece if the limit is exceeded.
    expect(spent(), JSON.stringify(text)).toBeLessThan(2_000);
  }
});
