import { expect, test } from "vitest";
import { assigneeToAgent, slugMatches } from "./assignee.js";

const agents = [
  { id: "claude", name: "Claude" },
  { id: "claude-2", name: "Claude Code" },
  { id: "ana", name: "Reviewer" },
  { id: "ben", name: "Reviewer" },
];

test.each([
  [" Claude Code ", "claude-2"],
  ["reviewer", "reviewer"],
  ["Nobody Known", "nobody-known"],
  ["Unassigned", "claude"],
  ["—", "claude"],
  [null, "claude"],
])("the owner %j is the agent %s", (owner, agentId) => {
  const assignee = assigneeToAgent(owner, agents);
  expect(assignee.agentId).toBe(agentId);
  expect(assignee.isDefault).toBe(agentId === "claude" ? true : undefined);
});

test("a name is found by its beginning words", () => {
  expect([slugMatches("Claude  Code", "claude-code"), slugMatches("Codex", "claude")]).toEqual([
    true,
    false,
  ]);
});
