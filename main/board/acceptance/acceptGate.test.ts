import { expect, test } from "vitest";
import type { GauntletRecord } from "../../../common/laneReviews.js";
import { sameWorkspacePath } from "../../../common/verifyPass.js";
import { makeBoard } from "../../record/testing/boards.js";
import { reassignRecord } from "../lanes/commandRecords.js";
import { laneTarget } from "../lanes/fields.js";
import {
  gauntletFromTrustedRecord,
  operatorVerifiedRecord,
  roundOpenedRecord,
  verdictRecord,
} from "../lanes/reviewRecords.js";
import { assignmentOf, chainOf, dispatchOf, packetOf, pinOf } from "../lanes/testing/chain.js";
import { type GateOptions, resolveChainAcceptGate } from "./acceptGate.js";

const TASK = "TASK-0042";
const COPY = "/work/shop-worktrees/codex-TASK-0042";
const HEAD = "0123456789abcdef0123456789abcdef01234567";

const dispatch = (changes: object = {}) => ({
  ...dispatchOf(TASK, "codex", { id: "d-1", pin: pinOf(COPY) }),
  ...changes,
});
const toClaude = dispatchOf(TASK, "claude", { id: "d-2", pin: pinOf("/work/claude") });
const passed = {
  id: "v-1",
  type: "verify",
  taskId: TASK,
  workspace: `${COPY.toUpperCase()}/`,
  checkCount: 5,
  failCount: 0,
  infraCount: 0,
  allPassed: true,
  policyAllowed: true,
  pinStatus: "intact",
  pinDetails: [],
  workspaceHead: HEAD,
  workspaceClean: true,
  at: "2026-03-02T10:00:00.000Z",
};
const returned = (agent: string, type = "agent_signal") => ({
  id: "s-1",
  type,
  taskId: TASK,
  agent,
});
const moved = reassignRecord(assignmentOf(TASK, "codex", "d-1"), {
  requestId: "request-1",
  priorState: "RETURNED",
  toAgent: "claude",
  reason: "On leave.",
});

const armed = dispatch({ reviewPolicy: "adversarial", adversary: "kimi" });
const builder = laneTarget(TASK, "codex", packetOf(TASK));
const review = { adversary: "kimi", round: 1, reviewedHead: HEAD, priorState: "RETURNED" };
const round = roundOpenedRecord(builder, review);
const trusted = (record: object): GauntletRecord | undefined => {
  const [chained] = chainOf(record);
  return chained && gauntletFromTrustedRecord(chained, 1);
};
const judged = (verdict: "SAFE" | "UNSAFE") => {
  const opened = trusted(round);
  if (opened?.action !== "gauntlet_round_opened") throw new Error("not an opened round");
  return verdictRecord(builder, opened, { verdict, findingsCount: 2, priorState: "RETURNED" });
};
const confirmed = (record: object) => {
  const verdict = trusted(record);
  if (verdict?.action !== "gauntlet_verdict") throw new Error("not a verdict");
  return operatorVerifiedRecord(builder, verdict, "RETURNED");
};
const safe = judged("SAFE");
const unsafe = judged("UNSAFE");

async function gateOf(records: object[], options: GateOptions = {}) {
  const board = await makeBoard(1);
  const walk = async () => ({
    valid: true,
    anchorValid: true,
    brokenAt: null,
    length: records.length,
    chained: chainOf(...records),
    requiresMirroredAnchors: true,
    lastWriteUnfinished: false,
  });
  return await resolveChainAcceptGate(board, TASK, { walk, ...options });
}

test.each<[string, object[], GateOptions]>([
  ["the lane alone", [dispatch(), passed], {}],
  ["the agent's lane of two", [dispatch(), toClaude, passed], { agentId: "codex" }],
  ["the claimed copy of two", [dispatch(), toClaude, passed], { claimedWorkspace: COPY }],
  ["another agent's return", [dispatch(), passed, returned("claude")], {}],
  [
    "the operator's escalation",
    [dispatch(), passed, { ...returned("codex"), action: "escalate", state: "BLOCKED" }],
    {},
  ],
  ["evidence from a report", [dispatch(), passed, returned("codex", "report_evidence")], {}],
  ["a later dispatch of another task", [dispatch(), passed, dispatchOf("TASK-1", "codex")], {}],
])("work is verified: %s", async (_name, records, options) => {
  expect(await gateOf(records, options)).toEqual({
    green: true,
    reason: "",
    recordId: "v-1",
    recordAt: passed.at,
    workspace: COPY,
    branch: "cv/codex/TASK-0007",
    verifiedHead: HEAD,
  });
});

test.each<[string, object[], GateOptions]>([
  ["command schema cannot be validated", [dispatch(), { ...moved, reason: "" }], {}],
  ["codex is a former assignee; REASSIGN", [dispatch(), moved, passed], { agentId: "codex" }],
  ["for claude on TASK-0042; the requested", [dispatch(), passed], { agentId: "claude" }],
  ["exists for TASK-0042; the task has no", [passed], {}],
  [
    "claimed workspace /work/other is not",
    [dispatch(), passed],
    { claimedWorkspace: "/work/other" },
  ],
  ["more than one current assignment exists", [dispatch(), toClaude, passed], {}],
  ["is awaiting its next dispatch boundary", [dispatch(), moved, passed], { agentId: "claude" }],
  ["so there is no trusted sandbox", [dispatch({ pin: undefined }), passed], {}],
  [
    "more than one current assignment matches",
    [dispatch(), { ...toClaude, pin: pinOf(COPY) }, passed],
    { claimedWorkspace: COPY },
  ],
  ["the dispatch pin carries no sandbox workspace", [dispatch({ pin: {} }), passed], {}],
  ["no verification has been recorded", [dispatch(), { ...passed, workspace: "/work" }], {}],
  ["predates the newest dispatch", [dispatch(), passed, dispatch({ id: "d-3" })], {}],
  ["predates check counting", [dispatch(), { ...passed, checkCount: undefined }], {}],
  ["the exam ran zero checks", [dispatch(), { ...passed, checkCount: 0 }], {}],
  ["1 of 5 committed checks failed", [dispatch(), { ...passed, failCount: 1 }], {}],
  ["2 of 5 checks could not run", [dispatch(), { ...passed, infraCount: 2 }], {}],
  ["verification did not pass", [dispatch(), { ...passed, allPassed: "true" }], {}],
  ["scope policy could not be checked", [dispatch(), { ...passed, policyError: "x" }], {}],
  ["violated the scope policy", [dispatch(), { ...passed, policyAllowed: false }], {}],
  ["dispatch pin (drift)", [dispatch(), { ...passed, pinStatus: "drift" }], {}],
  ["dispatch pin (none recorded)", [dispatch(), { ...passed, pinStatus: undefined }], {}],
  ["carries caveats: a; b", [dispatch(), { ...passed, pinDetails: ["a", "b"] }], {}],
  ["the agent returned again", [dispatch(), passed, returned("Codex")], {}],
  ["ARMING is UNVERIFIABLE", [dispatch({ reviewPolicy: "Adversarial" }), passed], {}],
  ["the gauntlet record is UNVERIFIABLE", [armed, passed, safe], {}],
  ["(adversary: kimi) but no gauntlet round", [armed, passed], {}],
  ["gauntlet round 1 is OPEN without a verdict", [armed, passed, round], {}],
  [
    "is from kimi, but the dispatch declares adversary claude",
    [{ ...armed, adversary: "claude" }, passed, round, safe, confirmed(safe)],
    {},
  ],
  [
    "is UNSAFE (2 finding(s) by kimi, round 1)",
    [armed, passed, round, unsafe, confirmed(unsafe)],
    {},
  ],
  ["is not operator-verified", [armed, passed, round, safe], {}],
])("the gate refuses: %s", async (reason, records, options) => {
  const verdict = await gateOf(records, options);
  expect(verdict).toEqual({ green: false, reason: expect.stringContaining(reason) });
});

test("a required review hands on the commit that it found safe", async () => {
  const records = [armed, passed, round, safe, confirmed(safe)];
  expect(await gateOf(records)).toMatchObject({ green: true, gauntletReviewedHead: HEAD });
  const dirty = { ...passed, workspaceClean: false };
  expect(await gateOf([dispatch(), dirty])).not.toHaveProperty("verifiedHead", HEAD);
});

test("a board without a record has verified nothing", async () => {
  expect(await resolveChainAcceptGate(await makeBoard(), TASK)).toMatchObject({
    reason: "no event chain exists for this board yet — nothing has been verified",
  });
});

test("a copy is the same in every spelling", () => {
  expect(sameWorkspacePath("C:\\Work\\\\shop\\", "c:/work/shop")).toBe(true);
  expect(sameWorkspacePath("/work/shop", "/work/shop2")).toBe(false);
  expect(sameWorkspacePath("", "")).toBe(false);
});
