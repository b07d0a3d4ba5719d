/*
 * Checks the order in which agents are offered for a new task and which of them is the default.
 */
import { expect, test } from "vitest";
import type { AgentAuthState, AgentProfile } from "../../common/agents/agents.js";
import { agentReadinessRows, defaultAgentChoice } from "./agentReadiness.js";

test("lists and chooses the readiest agent first, but never one that must sign in", () => {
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
  // Claude is ready (0), Codex needs a login (2), the reviewer is handoff only (3) and Cursor
  // isn't among the installed kinds (4). People are left out.
  const probes = [probe("codex", "needs_login"), probe("claude", "ready")];
  const rows = agentReadinessRows(agents, probes, ["codex", "claude"]);
  expect(rows.map(({ id }) => id)).toEqual(["claude", "codex", "reviewer", "cursor"]);
  expect(defaultAgentChoice(rows)?.id).toBe("claude");
  // Without Claude nothing is left to choose: Codex must sign in, and the other two aren't
  // runnable.
  expect(defaultAgentChoice(rows.slice(1))).toBeUndefined();
});
