/*
 * Checks `validateNewTask` from both sides: the message for each kind of bad field, and the
 * cleaned request that comes out of messy but acceptable text.
 */
import { expect, test } from "vitest";
import { type NewTaskFields, validateNewTask } from "./newTaskInput.js";

const lines = (count: number) =>
  Array.from({ length: count }, (_, line) => `line ${line}`).join("\n");

/**
 * Each failing case overrides one field of this valid form, so no earlier problem can hide the
 * expected one.
 */
const FIELDS: NewTaskFields = {
  title: " Sort the list ",
  objective: "Sort it.",
  agentId: "codex",
  reviewer: "",
  acceptance: "",
  dontDo: "",
};

test.each<[string, Partial<NewTaskFields>]>([
  ["Give the task a title.", { title: " " }],
  ["Keep the title under 180 characters.", { title: "x".repeat(181) }],
  ["Keep the objective under 30,000 characters.", { objective: "x".repeat(30_001) }],
  ["Choose an agent.", { agentId: "" }],
  ["The reviewer must be someone other than the agent doing the work.", { reviewer: "codex" }],
  ['Keep "Done when" to 20 criteria or fewer.', { acceptance: lines(21) }],
  ['Keep each "Done when" line under 300 characters.', { acceptance: "x".repeat(301) }],
  ["Keep “Don’t do” to 20 lines or fewer.", { dontDo: lines(21) }],
  ["Keep each “Don’t do” line under 300 characters.", { dontDo: "🙂".repeat(301) }],
])("%s", (reason, changes) => {
  expect(validateNewTask({ ...FIELDS, ...changes })).toEqual({ ok: false, reason });
});

// Mixes both line endings, both kinds of apostrophe, a doubled prefix and a doubled space. The
// second “Don't do” line differs from the first only in its marker, case and spacing, so a single
// entry remains.
test("removes list markers from what is sent", () => {
  const checked = validateNewTask({
    ...FIELDS,
    title: "x".repeat(180),
    acceptance: "- [x] Tests pass\r\n1. tests PASS\n\n[ ] no mark",
    dontDo: `Don't do: Don’t do: add a dependency\n* Add a  dependency\n${"🙂".repeat(300)}`,
  });
  // `toMatchObject` ignores properties that aren't listed, such as the title, but the arrays must
  // match in full, so an extra line would fail the test.
  expect(checked).toMatchObject({
    ok: true,
    input: {
      acceptance: ["Tests pass", "[ ] no mark"],
      dontDo: ["add a dependency", "🙂".repeat(300)],
      owner: "codex",
      reviewer: "operator",
      state: "READY",
    },
  });
});
