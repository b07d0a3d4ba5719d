/*
 * Checks how an owner written on a packet becomes an agent, and when a name on the record refers
 * to a given agent.
 */
import { expect, test } from "vitest";
import { assigneeToAgent, namesAgent } from "./assignee.js";

const agents = [
  { id: "claude", name: "Claude" },
  { id: "claude-2", name: "Claude Code" },
  { id: "ana", name: "Reviewer" },
  { id: "ben", name: "Reviewer" },
];

// "reviewer" fits two agents, so neither is chosen and the text stays as written. Text that leaves
// no slug, such as a dash, falls back to the default agent.
test.each([
  [" Claude Code ", "claude-2", "Claude Code"],
  ["claude-2", "claude-2", "Claude Code"],
  ["reviewer", "reviewer", "reviewer"],
  ["Nobody Known", "nobody-known", "Nobody Known"],
  ["Unassigned", "claude", "Claude"],
  ["—", "claude", "Claude"],
  [null, "claude", "Claude"],
])("the owner %j is the agent %s, called %s", (owner, agentId, label) => {
  const assignee = assigneeToAgent(owner, agents);
  expect(assignee).toMatchObject({ agentId, label });
  expect(assignee.isDefault).toBe(agentId === "claude" ? true : undefined);
});

// "Codex Review" contains both "codex" and "codex-review"; the longer id claims it.
test.each([
  ["Claude  Code", "claude", true],
  ["codex", "codex", true],
  ["Codex Review", "codex", false],
  ["Codex Review CLI", "codex-review", true],
  ["Codex", "claude", false],
])("the name %j means %s: %j", (name, agentId, means) => {
  expect(namesAgent(name, agentId, ["claude", "codex", "codex-review"])).toBe(means);
});
