/*
 * Checks the sentence that stands for an agent's return, through classifyTransmission instead of
 * returnSummary itself. This way the cases also cover returns without a usable sentence, which get
 * a label made from the author's name.
 */
import { expect, test } from "vitest";
import { classifyTransmission } from "./classifyTransmission.js";

const signal = (verdict: string) =>
  `\`\`\`text\nTAVRIN_SIGNAL:\ntask=TASK-0001\nstate=RETURNED\nverdict=${verdict}\n\`\`\`\n`;

// A verdict that only reports progress, such as "All 14 tests pass", gives way to a later
// sentence, but "done" stays because nothing else follows. The last case cuts 200 characters to
// 139 plus the ellipsis, which makes 140.
test.each([
  [
    `${signal("Keep the sessions in the table")}I looked around first.`,
    "Keep the sessions in the table",
  ],
  [`${signal("All 14 tests pass")}\n## What I did\n\nI kept the table.`, "I kept the table."],
  [signal("done"), "done"],
  ['<svg viewBox="0 0 9 9">\n<text>\nBuy now\n</text></svg>', "Codex's design"],
  ["Here it is: <svg><text>Buy now.</text></svg>", "Codex's design"],
  ["```html\n<b>Buy now.</b>\n```\nThe button is blue. It was red.", "The button is blue."],
  ["diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a\n+b\n Some context", "Codex's code"],
  ["| a | b |\n| --- | --- |\n| 1 | 2 |", "Codex's data"],
  [
    "\u001b[32m**Summary:** I kept\u202e the table, e.g. its index.\u001b[0m",
    "Summary: I kept the table, e.g. its index.",
  ],
  ["- First *thing*\n- Second", "First *thing*"],
  [
    "I moved all deliveries out of the queue, and put them into\nPostgres. It is faster.",
    "I moved all deliveries out of the queue, and put them into Postgres.",
  ],
  ["## Release notes", "Release notes"],
  [" \n", "(empty return)"],
  ["x".repeat(200), `${"x".repeat(139)}…`],
])("summarizes %j as %j", (body, summary) => {
  const transmission = { id: "a", author: "codex", createdAt: "now", body };
  expect(classifyTransmission(transmission).summary).toBe(summary);
});
