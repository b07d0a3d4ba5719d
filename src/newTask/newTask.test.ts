/*
 * Covers the new task form's logic without rendering it: validation and clean-up of the fields,
 * warnings for "Don't do" lines, and the order and default choice of agents. The validation cases
 * start from one valid set of fields and change a single value, so each expected message has one
 * cause.
 */
import { expect, test } from "vitest";
import type { AgentAuthState, AgentProfile } from "../../common/agents/agents.js";
import { agentReadinessRows, defaultAgentChoice } from "../agents/agentReadiness.js";
import { dontDoWarnings, looksLikeFilePath } from "./dontDoWarnings.js";
import { type NewTaskFields, validateNewTask } from "./newTaskInput.js";

/**
 * Valid as it stands. The spaces around the title are trimmed, and the blank reviewer becomes the
 * operator.
 */
const FIELDS: NewTaskFields = {
  title: " Sort the list ",
  objective: "Sort it.",
  agentId: "codex",
  reviewer: "",
  acceptance: "",
  dontDo: "",
};
const lines = (count: number) =>
  Array.from({ length: count }, (_, line) => `line ${line}`).join("\n");

// The lengths are one past each limit, such as 181 for a title limit of 180. The reviewer case
// fails because “codex” is also the agent in `FIELDS`.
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

// The title has exactly 180 characters, which is still accepted. “tests PASS” is dropped as a
// repeat of “Tests pass” despite the different case, and “[ ] no mark” keeps its brackets because
// no list marker comes before them. Each emoji takes two UTF-16 units, so the last line has 600
// units but only 300 code points, which is within the limit.
test("removes list markers from what is sent", () => {
  const checked = validateNewTask({
    ...FIELDS,
    title: "x".repeat(180),
    acceptance: "- [x] Tests pass\r\n1. tests PASS\n\n[ ] no mark",
    dontDo: `Don't do: Don’t do: add a dependency\n* Add a  dependency\n${"🙂".repeat(300)}`,
  });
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

test.each([
  ["add a new dependency to the build", null],
  ["ab", /^“ab” is too short/],
  ["ab\ncd", /^“ab”, “cd” are too short/],
  ["add a package", /^“add a package” is only caught word for word/],
  ["touch anything below docs/notes.md please", /^“touch .*” names a file path/],
])("%j: %s", (text, warning) => {
  const given = dontDoWarnings(text);
  if (warning) expect(given).toMatch(warning);
  else expect(given).toBeNull();
});

// “./run” is wrapped in curly quotes and followed by a comma, so it counts only once both ends are
// stripped.
test.each([
  ["docs/readme.md", true],
  ["“./run”,", true],
  ["~/notes", true],
  ["C:\\x", true],
  ["and/or", false],
  ["readme.md", false],
])("%s names a file: %s", (word, expected) => expect(looksLikeFilePath(word)).toBe(expected));

test("looks for a file's name in a long pasted text without blocking the page for minutes", () => {
  expect(looksLikeFilePath(`${",".repeat(300_000)}x`)).toBe(false);
});

// The agents are given in a different order from the expected one, so the sorting is really
// exercised. The human has no row at all.
test("lists and chooses the readiest agent first, but never one that must sign in", () => {
  // The casts allow objects with just the properties that matter here.
  const agent = (id: string, kind: string, hasManagedRun = true) =>
    ({ id, name: "", kind, hasManagedRun }) as AgentProfile;
  const probe = (id: string, state: string) => ({ id, state, evidence: "" }) as AgentAuthState;
  const agents = [
    agent("codex", "codex"),
    agent("reviewer", "custom", false),
    agent("claude", "claude"),
    agent("cursor", "cursor"),
    agent("ana", "human"),
  ];
  // Only these two have a probe result: “codex” must sign in and “claude” is ready. “cursor” is
  // also missing from the detected list.
  const probes = [probe("codex", "needs_login"), probe("claude", "ready")];
  const rows = agentReadinessRows(agents, probes, ["codex", "claude"]);
  expect(rows.map(({ id }) => id)).toEqual(["claude", "codex", "reviewer", "cursor"]);
  expect(defaultAgentChoice(rows)?.id).toBe("claude");
  // Without “claude”, the remaining rows still start with “codex”, but no default is offered.
  expect(defaultAgentChoice(rows.slice(1))).toBeUndefined();
});
