/*
 * Tests that only the agent's findings remain of a log, however its return was printed.
 */
import { expect, test } from "vitest";
import { wordsBeforeReturn } from "./printedWords.js";

/**
 * Each log starts with this header and ends with an exit line, and neither may appear in the
 * result.
 */
const HEAD = "# Ostrand run r-1\n# agent=claude task=TASK-1\n# exec=claude -p Read it\n\n";
const RETURN = "TAVRIN_SIGNAL:\ntask=TASK-1\nstate=REVIEW_READY\nreport=none\n";

// The layouts vary the fence, its indentation and what follows the return, such as a token count,
// which has to go too.
test.each([
  ["a return at the end", `Two faults.\n\n\`\`\`text\n${RETURN}\`\`\`\ntokens used\n31\n`],
  [
    "an indented return",
    `Two faults.\n\n  \`\`\`text\n  ${RETURN}  \`\`\`\n\nTo resume: kimi -r 1\n`,
  ],
  ["a return under a heading", `Two faults.\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${RETURN}\`\`\`\n`],
  [
    "a return that it printed twice",
    `Two faults.\n\`\`\`text\n${RETURN}\`\`\`\ntokens used\n31\nTwo faults.\n\`\`\`text\n${RETURN}\`\`\`\n`,
  ],
  ["a return that the agent wrote itself", "Two faults.\n"],
])("finds what an agent printed before %s", (_, printed) => {
  expect(wordsBeforeReturn(`${HEAD}${printed}\n[exit 0]\n`)).toBe("Two faults.");
});

test("finds nothing if the agent printed its return alone", () => {
  expect(wordsBeforeReturn(`${HEAD}\`\`\`text\n${RETURN}\`\`\`\n\n[exit 0]\n`)).toBe("");
});
