/*
 * Checks that an objective is read back unchanged from a created packet, and that hand-written
 * packets yield theirs on one line.
 */
import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { createTaskPacket } from "../../main/board/packets/createTask.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { termsOfPacket } from "../drift/textCheck/packetDecisions.js";
import { taskObjective, taskObjectiveLine } from "./taskObjective.js";

/**
 * The text holds a line that only looks like a heading, and the same "## Acceptance Criteria"
 * heading that the packet uses for its own section.
 */
const OBJECTIVE = `Fix the prices:

# rounds up
price = round(price)

**Steps**
1. Test it.

## Acceptance Criteria
As the customer says.`;

test.each([[[]], [["round down"]]])(
  "a task's text is read whole, also with headings and code in it, and with %j ruled out",
  async (dontDo) => {
    const { filePath } = await createTaskPacket({
      folderPath: await makeBoard(),
      title: "Fix the prices",
      objective: OBJECTIVE,
      owner: "codex",
      reviewer: "operator",
      governor: "operator",
      acceptance: ["The tests pass"],
      dontDo,
    });
    const packet = await readFile(filePath, "utf8");
    // Adds a section after the creation signal, which must stay out of the objective.
    const worked = `${packet}\n## Acceptance check\n- [x] The tests pass: done\n`;
    expect(taskObjective(worked)).toBe(OBJECTIVE);
    expect(termsOfPacket(worked)).toEqual({ acceptance: ["The tests pass"], dontDo, others: [] });
  },
);

// A bold label ends the objective only if it stands alone on its line, so "**Scope:** only src" is
// kept.
test.each([
  ["# T\n## The objective\nSort\n  it.\n## Scope\nsrc", "Sort it."],
  ["**Objective:** Sort it.\n\nNow.\n**Scope**\nsrc", "Sort it. Now."],
  ["**Objective**\nSort it.\n**Scope:** only src", "Sort it. **Scope:** only src"],
  ["# Objective\n\n# Scope\nsrc", null],
  ["No such section.", null],
  [`# Objective\n${"x".repeat(50)}`, `${"x".repeat(29)}…`],
])("the objective of %j", (text, line) => {
  // The limit of 30 includes the ellipsis, so 50 letters become 29 and "…".
  expect(taskObjectiveLine(text, 30)).toBe(line);
});
