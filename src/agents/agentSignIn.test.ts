/*
 * Checks how an agent is matched to a stored sign-in, and what that sign-in means for starting a
 * run and for the connection badges. The same three probes, one for each state, serve the matching
 * and the start checks.
 */
import { expect, it } from "vitest";
import type { AgentAuthState } from "../../common/agents/agents.js";
import { agentConnectionBadges } from "../firstRun/firstRunView.js";
import { checkRunSignIn, findAgentAccount, laneSignInGate } from "./agentSignIn.js";

const probe = (id: string, state: AgentAuthState["state"]) =>
  ({ id, state, evidence: id }) as AgentAuthState;
const PROBES = [probe("claude", "needs_login"), probe("codex", "unknown"), probe("kimi", "ready")];

// An exact id wins even when a similar one comes first in the list. A blank name must find
// nothing, although every id contains the empty string.
it.each([
  ["claude", [probe("claude-code", "ready"), probe("claude", "ready")], "claude"],
  [" Claude-Review ", PROBES, "claude"],
  ["my-codex", PROBES, "codex"],
  ["reviewer", PROBES, undefined],
  [" ", PROBES, undefined],
  ["claude", null, undefined],
])("finds the account for %j", (agent, probes, id) => {
  expect(findAgentAccount(probes, agent)?.id).toBe(id);
});

// Only "needs_login" blocks. An unknown state starts with a warning.
it("stops a start only when a sign-in is known to be missing", () => {
  expect(checkRunSignIn("claude-review", PROBES)).toMatchObject({
    allow: false,
    refusal: expect.stringMatching(/^Claude isn’t .* type \/login .* Then click Run again\.$/),
  });
  expect(checkRunSignIn("codex", PROBES)).toMatchObject({
    allow: true,
    warning: expect.stringContaining("Codex"),
  });
  expect(laneSignInGate("claude", PROBES)).toMatchObject({ allow: false });
  expect(laneSignInGate("codex", PROBES)).toMatchObject({
    allow: true,
    warning: expect.any(String),
  });
  // Kimi is ready and the reviewer has no probe at all; both start without a warning.
  for (const agent of ["kimi", "reviewer"]) {
    expect(checkRunSignIn(agent, PROBES)).toEqual({ allow: true });
    expect(laneSignInGate(agent, PROBES)).toEqual({ allow: true });
  }
});

// Leaving out the detected ids offers every agent for connection, while null marks them all as not
// installed. A connected id counts despite capitals and spaces, and it outranks detection.
it.each([
  [{}, ["connect", "connect", "connect", "connect"]],
  [{ connectedAgentIds: ["claude-code"] }, ["ready", "connect", "connect", "connect"]],
  [
    { connectedAgentIds: ["CODEX "], detectedAgentIds: ["codex", "kimi"] },
    ["not-installed", "ready", "not-installed", "found"],
  ],
  [
    { detectedAgentIds: null },
    ["not-installed", "not-installed", "not-installed", "not-installed"],
  ],
])("%j shows what can be connected", (seen, badges) => {
  expect(agentConnectionBadges(seen).map(({ badge }) => badge)).toEqual(badges);
});
