import { expect, test } from "vitest";
import { assigneeToAgent, namesAgent } from "./assignee.js";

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

test.each([
  ["Claude  Code", "claude", true],
  ["codex", "codex", true],
  ["Codex Review", "codex", false],
  ["Codex Review CLI", "codex-review", true],
  ["Codex", "claude", false],
])("the name %j means %s: %j", (name, agentId, means) => {
  expect(namesAgent(name, agentId, ["claude", "codex", "codex-review"])).toBe(means);
});
