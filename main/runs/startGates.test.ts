/*
 * Tests two checks that can refuse a run before it starts: whether the agent's program is signed
 * out, and whether its declared command was approved. Each test writes an agents.json into a fresh
 * board folder and calls the checks directly instead of starting a run. The sign-in state comes
 * from a stub, and approvals go to a store beside the board.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentAuthState, AgentEntry } from "../../common/agents/agents.js";
import { setRunConsentStorePath } from "../agents/launchConsent.js";
import { assertAgentSignedInForRun } from "./command/runAuthGate.js";
import {
  approveRunCommand,
  assertRunCommandApproved,
  describeRunCommand,
} from "./command/runCommandConsent.js";

let root: string;
let board: string;

// The consent store moves into the temporary root as well, so that approvals neither reach the
// user's own store nor carry over to the next test.
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "ostrand-gates-"));
  board = join(root, "board");
  mkdirSync(join(board, ".tavrin"), { recursive: true });
  setRunConsentStorePath(join(root, "user"));
});

afterEach(() => rmSync(root, { recursive: true, force: true }));

const declared = (...args: string[]) => ({ cmd: "myagent", args });

function writeAgents(...agents: Partial<AgentEntry>[]): void {
  writeFileSync(join(board, ".tavrin", "agents.json"), JSON.stringify({ version: 1, agents }));
}

const signedOut = async (id: KnownAgent): Promise<AgentAuthState> => ({
  id,
  state: id === "claude" ? "needs_login" : "unknown",
  evidence: "",
});

test("only a program that is positively signed out is refused", async () => {
  writeAgents(
    { id: "claude", name: "Claude", kind: "claude" },
    { id: "own", name: "Own", kind: "claude", headlessExec: declared("{prompt}") },
  );
  const start = (agent: string) => assertAgentSignedInForRun(board, agent, null, signedOut);
  await expect(start("claude")).rejects.toThrow(
    "Claude Code isn't signed in on this machine, so Ostrand didn't start the run and nothing was spent. To sign in, open a terminal, run claude, then type /login and finish the sign-in it opens. Then run it again.",
  );
  // These pass by not throwing. The agent own has the kind claude but declares its own command,
  // and for the other three, which aren't in agents.json, the stub answers unknown.
  for (const agent of ["own", "codex", "kimi", "cursor"]) await start(agent);
});

test("an approval covers exactly the command that was shown, on one board for one agent", async () => {
  writeAgents({ id: "own", name: "Own", headlessExec: declared("run", "{prompt}") });
  const check = (where: string, agent: string, ...args: string[]) =>
    assertRunCommandApproved(where, agent, declared(...args));
  const shown = await describeRunCommand(board, "own");
  expect(shown).toMatchObject({ needsApproval: true, approved: false });
  await expect(check(board, "own", "run", "{prompt}")).rejects.toThrow("needs your approval");

  await approveRunCommand(board, "own", shown.fingerprint ?? "");
  await check(board, "own", "run", "{prompt}");
  expect((await describeRunCommand(board, "own")).approved).toBe(true);
  // Each of these differs from the approval in one respect: an added argument, another agent id,
  // or another folder as the board.
  await expect(check(board, "own", "run", "-x", "{prompt}")).rejects.toThrow();
  await expect(check(board, "other", "run", "{prompt}")).rejects.toThrow();
  await expect(check(root, "own", "run", "{prompt}")).rejects.toThrow();

  // The file now declares -x, so the fingerprint taken earlier is out of date. If it were still
  // accepted, the operator would approve a command that was never shown.
  writeAgents({ id: "own", name: "Own", headlessExec: declared("run", "-x", "{prompt}") });
  await expect(approveRunCommand(board, "own", shown.fingerprint ?? "")).rejects.toThrow(
    "The run command changed. Refresh and review the current command before approving it.",
  );
});

test("the console's own commands need no approval, and an agent is named by its exact id", async () => {
  // This entry has no headlessExec, so there is no declared command to approve: undefined passes,
  // and the fingerprint and command are null.
  writeAgents({ id: "claude", name: "Claude Code", kind: "claude" });
  await assertRunCommandApproved(board, "claude", undefined);
  expect(await describeRunCommand(board, "claude")).toEqual({
    needsApproval: false,
    approved: true,
    fingerprint: null,
    command: null,
  });
  await expect(describeRunCommand(board, "Claude Code")).rejects.toThrow(
    "Choose an exact configured agent id.",
  );
});
