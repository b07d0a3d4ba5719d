import { expect, test } from "vitest";
import { wordsBesideReturn } from "./saidWords.js";

const RETURN = "TAVRIN_SIGNAL:\ntask=TASK-1\nstate=REVIEW_READY\nreport=none\n";

test.each([
  ["a return", `Two faults.\n\n\`\`\`text\n${RETURN}\`\`\`\n`],
  ["an indented return", `Two faults.\n\n  \`\`\`text\n  ${RETURN}  \`\`\`\n`],
  ["a return under a heading", `Two faults.\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${RETURN}\`\`\`\n`],
  ["a return before them", `\`\`\`text\n${RETURN}\`\`\`\nTwo faults.\n`],
  ["an unfinished return", `Two faults.\n\`\`\`text\n${RETURN}`],
  ["no return", "Two faults.\n"],
])("finds an agent's words beside %s", (_, words) => {
  expect(wordsBesideReturn(words)).toBe("Two faults.");
});

test("isn't held up by endless white space", () => {
  const words = `## TAVRIN_SIGNAL${" ".repeat(100_000)}x`;
  const began = performance.now();
  expect(wordsBesideReturn(words)).toBe(words);
  expect(performance.now() - began).toBeLessThan(1000);
});

test("finds nothing if the agent said nothing else", () => {
  expect(wordsBesideReturn(`\`\`\`text\n${RETURN}\`\`\`\n`)).toBe("");
});
