/*
 * Checks which of the operator's words reach an agent, and how the same chat is shortened for
 * titles, notes and quotes. `after` copies one shared record with messages added, so no test
 * changes the chat that another sees. Quotes are read back from what agentLoopObjective builds, so
 * both must agree on the headings.
 */
import { expect, test } from "vitest";
import { newProjectRecord } from "../project/newProject.js";
import type { ChatMessage } from "../project/projectRecord.js";
import {
  agentLoopObjective,
  launchNote,
  newestWords,
  QUICK_ASKS,
  titleOfNextTask,
  WORDS_MAX_CHARS,
  wordsToSend,
} from "./launchWords.js";

const made = newProjectRecord({ ask: "Sort\n  the list", workflow: "build" }, "1");
const said = (body: string): ChatMessage => ({ id: body, role: "operator", label: "You", body });
const press: ChatMessage = {
  ...said("Launch"),
  pill: { variant: "done", text: "Action recorded" },
};
const after = (...chat: ChatMessage[]) => ({ ...made, chat: [...made.chat, ...chat] });

test("sends all that the operator wrote and attached, but no questions for a review", () => {
  const code = `def f(x):\n    return 1\n${"# more\n".repeat(4000)}never delete the customers table`;
  const source = { kind: "docs", target: "Pasted context", context: "error log" } as const;
  const asks = QUICK_ASKS.map(said);
  const project = { ...after(press, ...asks, said(code)), source };
  expect(wordsToSend(project)).toEqual({
    messages: ["Sort\n  the list", code],
    attached: "error log",
    isCut: false,
  });
  expect(launchNote({ ...project, chat: [said("x".repeat(900))] })).toMatch(
    /^Project p-1: x{299}…$/,
  );
});

test("calls a project's next task after what the operator wrote last, without a key in it", () => {
  const next = said("Next:\ngroups, with key sk-proj-abcdefghijklmnopqrstuvwx0123");
  const title = (...chat: ChatMessage[]) =>
    titleOfNextTask({ ...after(...chat), title: "Cards", taskId: "TASK-1" });
  expect(title(said("First"), next, press)).toMatch(/^Cards — Next: groups, with key \[REDACTED/);
  expect(title(said("x".repeat(200)))).toHaveLength(180);
  // The title stays plain if only a button was pressed since, or if the project has no task yet.
  expect([title(press), titleOfNextTask(after(next))]).toEqual(["Cards", made.title]);
});

// With a limit of 40, newestWords looks at the last 38 characters. In the third row these begin
// inside "Add a total", so "… " replaces that paragraph. In the fourth they are all x; "Mend
// this:" has 10 characters, no more than half the limit, so it stays and leaves 30 for the log. In
// the last row, 23 are too many.
test.each([
  [[], null],
  [["Add a total\n\nof it"], "Sort the list\nAdd a total\nof it"],
  [["Add a total", "Round it:\n\n- up\n- never down"], "… Round it:\n- up - never down"],
  [["Add a total", `Mend this:\n\n${"x".repeat(50)}`], `Mend this:\n${"x".repeat(29)}…`],
  [["Add a total, rounded up", "x".repeat(50)], `${"x".repeat(39)}…`],
])("quotes the end of a conversation in a task for agents: %j", (added, quote) => {
  const objective = agentLoopObjective(after(...added.map(said)));
  expect(newestWords(objective, 40)).toBe(quote);
});

test("cuts only the longest texts if all are too long together, and says what is missing", () => {
  // The short texts take 15 + 4 characters, which leaves 249,981 for the long one, so 19 of its
  // 250,000 are missing.
  const { messages, isCut } = wordsToSend(after(said("a".repeat(WORDS_MAX_CHARS)), said("Now.")));
  expect(isCut).toBe(true);
  expect([messages[0], messages[2]]).toEqual(["Sort\n  the list", "Now."]);
  expect(messages[1]).toMatch(/a\n\[The last 19 characters are left out/);
});
