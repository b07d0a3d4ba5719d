/*
 * Checks that an agent's own words are told apart from the fenced return it wrote, first in the
 * output of a run and then in a task's file, where several starts and answers can follow one
 * another.
 */
import { expect, test } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { wordsBesideReturn, wordsInTask } from "./saidWords.js";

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

// The heading matches, but no fence follows the spaces, so the pattern has to give up. The time
// limit catches a pattern whose retries grow with the square of the length.
test("isn't held up by endless white space", () => {
  const words = `## TAVRIN_SIGNAL${" ".repeat(100_000)}x`;
  const began = performance.now();
  expect(wordsBesideReturn(words)).toBe(words);
  expect(performance.now() - began).toBeLessThan(1000);
});

test("finds nothing if the agent said nothing else", () => {
  expect(wordsBesideReturn(`\`\`\`text\n${RETURN}\`\`\`\n`)).toBe("");
});

test("finds in a task's file only what an agent wrote there last", () => {
  // Only the second block holds the line `action=dispatch`, at which wordsInTask splits the file.
  const [create, start] = ["create_packet", "dispatch"].map((action) =>
    signalBlock({ taskId: "TASK-1", state: "READY", action, workspace: "/copy" }),
  );
  const task = `# TASK-1 - Look\n\n## Objective\n\nLook.\n\n${create}\n`;
  const report = `## Report\n\nTwo faults.\n\n\`\`\`text\n${RETURN}\`\`\`\n`;
  expect(wordsInTask(`${task}\n${start}\n`)).toBe("");
  const returned = `${task}\n${start}\n\nOne fault.\n\n${start}\n\n${report}`;
  expect(wordsInTask(returned)).toBe("## Report\n\nTwo faults.");
  expect(wordsInTask(`${returned}\n${start}\n`)).toBe("## Report\n\nTwo faults.");
  // A block with an action line is removed before the search for the last answer, so the hold
  // leaves its section blank and the earlier report is found.
  const hold = signalBlock({ taskId: "TASK-1", state: "READY", action: "operator_hold" });
  expect(wordsInTask(`${returned}\n${start}\n\n${hold}\n`)).toBe("## Report\n\nTwo faults.");
  // The newer return has no words of its own.
  const again = `${returned}\n${start}\n\n\`\`\`text\n${RETURN}\`\`\`\n`;
  // The return has no action line, so its section isn't blank and is chosen. Removing the return
  // then leaves nothing, and the older report isn't shown in its place.
  expect(wordsInTask(again)).toBe("");
});
