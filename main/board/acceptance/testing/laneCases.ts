/**
 * Lanes described by their records, and how both judges see them: the accept gate, which reads the
 * whole record, and the page, which reads the board's snapshot.
 */
import type { GauntletRecord } from "../../../../common/board/laneReviews.js";
import type { VerifyState } from "../../../../src/lanes/verifyState.js";
import { reassignRecord } from "../../lanes/commandRecords.js";
import { laneTarget } from "../../lanes/fields.js";
import {
  gauntletFromTrustedRecord,
  operatorVerifiedRecord,
  roundOpenedRecord,
  verdictRecord,
} from "../../lanes/reviewRecords.js";
import { assignmentOf, chainOf, dispatchOf, packetOf, pinOf } from "../../lanes/testing/chain.js";
import type { GateOptions } from "../acceptGate.js";

/**
 * The records are written to a board's log in their order, and twoJudges.test.ts compares both
 * judges. There the gate is expected to be green just when `page` is "passed" and `gateKnowsMore`
 * is absent. Only `agentId` is taken from `asked` there, so a lane refused for its claimed
 * workspace keeps "passed" without `gateKnowsMore`.
 */
interface LaneCase {
  /** The name of the case, or part of the gate's refusal. */
  what: string;
  /**
   * Oldest first. The order decides many cases: a verification followed by a new dispatch or a
   * return of the same lane no longer counts.
   */
  records: object[];
  /** The options for the gate. */
  asked?: GateOptions;
  /** What the page shows for the requested agent, or else for Codex. */
  page: VerifyState["kind"];
  /** The gate refuses for a reason that the page doesn't check. */
  gateKnowsMore?: true;
}

export const TASK = "TASK-0042";
/**
 * The workspace in the pin of Codex's dispatch, and also the one that some cases claim.
 */
export const COPY = "/work/shop-worktrees/codex-TASK-0042";
export const HEAD = "0123456789abcdef0123456789abcdef01234567";

/**
 * The changes are spread last, so they replace whole fields: `{ pin: undefined }` takes the pin
 * away, and `{ id: "d-3" }` makes a later dispatch of the same lane.
 */
export const dispatch = (changes: object = {}) => ({
  ...dispatchOf(TASK, "codex", { id: "d-1", pin: pinOf(COPY) }),
  ...changes,
});
/**
 * A second lane of the same task with a copy of its own, so a request must name an agent or a
 * workspace to be unambiguous.
 */
const toClaude = dispatchOf(TASK, "claude", { id: "d-2", pin: pinOf("/work/claude") });
/**
 * A verification with nothing against it: 5 checks, none failed, none blocked, and an intact pin.
 * Its workspace is COPY in capitals with a slash at the end, so the passing cases also require
 * that a workspace is matched in spite of both. Refused cases change one or a few of these fields.
 */
export const passed = {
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
/**
 * A return by the agent's own signal unless another type is given. With "report_evidence" the same
 * record must not make an earlier verification stale.
 */
export const returned = (agent: string, type = "agent_signal") => ({
  id: "s-1",
  type,
  taskId: TASK,
  agent,
});
/**
 * The spread comes first so that its id "s-1" gives way to "s-2". A case can then hold a plain and
 * a withheld return side by side.
 */
const withheldOf = (agent: string) => ({
  ...{ ...returned(agent), id: "s-2", declaredAgent: agent },
  state: "NEEDS_OPERATOR",
});
const withheld = withheldOf("codex");
/**
 * Hands Codex's lane, dispatched as d-1, over to Claude. No dispatch to Claude follows in the
 * cases that use it, so Codex is a former assignee there and Claude has no lane to verify yet.
 */
const moved = reassignRecord(assignmentOf(TASK, "codex", "d-1"), {
  requestId: "request-1",
  priorState: "RETURNED",
  toAgent: "claude",
  reason: "On leave.",
});

/**
 * A dispatch that requires a review by kimi. The gate then needs an opened round, a verdict and
 * the operator's confirmation besides the checks.
 */
export const armed = dispatch({ reviewPolicy: "adversarial", adversary: "kimi" });
const builder = laneTarget(TASK, "codex", packetOf(TASK));
/**
 * The adversary is the one that `armed` declares and the head is the one that `passed` verified,
 * so the round fits both records.
 */
const review = { adversary: "kimi", round: 1, reviewedHead: HEAD, priorState: "RETURNED" };
export const round = roundOpenedRecord(builder, review);
/**
 * The makers of later review records take a record as it is read from a chain, not as it was
 * built. This puts the record into a chain of its own and reads it back, and gives undefined if
 * the chain yields nothing.
 */
const trusted = (record: object): GauntletRecord | undefined => {
  const [chained] = chainOf(record);
  return chained && gauntletFromTrustedRecord(chained, 1);
};
/**
 * Answers the opened round with a verdict of two findings, the number that the refusal "is UNSAFE
 * (2 finding(s) by kimi, round 1)" repeats. The check of the action narrows the type and stops the
 * import if the round can't be read back.
 */
const judged = (verdict: "SAFE" | "UNSAFE") => {
  const opened = trusted(round);
  if (opened?.action !== "gauntlet_round_opened") throw new Error("not an opened round");
  return verdictRecord(builder, opened, { verdict, findingsCount: 2, priorState: "RETURNED" });
};
/**
 * The operator's confirmation of a verdict. It takes the unchained record and reads it back
 * itself, so a case can list `safe` and `confirmed(safe)` one after the other.
 */
export const confirmed = (record: object) => {
  const verdict = trusted(record);
  if (verdict?.action !== "gauntlet_verdict") throw new Error("not a verdict");
  return operatorVerifiedRecord(builder, verdict, "RETURNED");
};
/**
 * These are built while the module loads, so `round`, `builder` and `trusted` must stand above
 * them.
 */
export const safe = judged("SAFE");
const unsafe = judged("UNSAFE");

/**
 * Filler that belongs to no task, with ids from "other-0" on. 200 of them put the lane's own
 * records far from the end of the log, and the page must still judge the lane by them.
 */
const others = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `other-${index}`, type: "guard_settings" }));

/**
 * Lanes that both judges pass. Besides the plain lane they hold records that look like a reason to
 * refuse, such as another agent's return or a dispatch of another task, but that don't touch this
 * lane's verification.
 */
export const VERIFIED_LANES: LaneCase[] = [
  { what: "the lane alone", records: [dispatch(), passed], page: "passed" },
  {
    what: "the agent's lane of two",
    records: [dispatch(), toClaude, passed],
    asked: { agentId: "codex" },
    page: "passed",
  },
  {
    what: "the claimed copy of two",
    records: [dispatch(), toClaude, passed],
    asked: { claimedWorkspace: COPY },
    page: "passed",
  },
  {
    what: "another agent's return",
    records: [dispatch(), passed, { ...returned("claude"), declaredAgent: "claude" }],
    page: "passed",
  },
  {
    what: "another agent's withheld return",
    records: [dispatch(), returned("codex"), passed, withheldOf("claude")],
    page: "passed",
  },
  {
    what: "another agent's return in its own file, which names this dispatch",
    records: [
      ...[dispatch(), passed],
      {
        ...{ ...withheld, agent: "claude", dispatchId: "d-1" },
        agentAttribution: "dispatch_path",
      },
    ],
    page: "passed",
  },
  {
    what: "the operator's escalation",
    records: [dispatch(), passed, { ...returned("codex"), action: "escalate", state: "BLOCKED" }],
    page: "passed",
  },
  {
    what: "evidence from a report",
    records: [dispatch(), passed, returned("codex", "report_evidence")],
    page: "passed",
  },
  {
    what: "a later dispatch of another task",
    records: [dispatch(), passed, dispatchOf("TASK-1", "codex")],
    page: "passed",
  },
  {
    what: "a dispatch under another label",
    records: [dispatch({ agent: "Codex CLI" }), passed],
    asked: { agentId: "codex" },
    page: "passed",
  },
  {
    what: "200 other records since",
    records: [dispatch(), passed, ...others(200)],
    page: "passed",
  },
];

/**
 * Lanes that the gate refuses when it is asked with `asked`. The same `what` may stand more than
 * once, where different records lead to one refusal. The page may still show "passed", either
 * because the refusal hangs on what was asked or because `gateKnowsMore` is set.
 */
export const REFUSED_LANES: LaneCase[] = [
  {
    what: "command schema cannot be validated",
    records: [dispatch(), { ...moved, reason: "" }],
    page: "never_run",
  },
  {
    what: "codex is a former assignee; REASSIGN",
    records: [dispatch(), moved, passed],
    asked: { agentId: "codex" },
    page: "passed",
    gateKnowsMore: true,
  },
  {
    what: "for claude on TASK-0042; the requested",
    records: [dispatch(), passed],
    asked: { agentId: "claude" },
    page: "no_target",
  },
  { what: "exists for TASK-0042; the task has no", records: [passed], page: "no_target" },
  {
    what: "claimed workspace /work/other is not",
    records: [dispatch(), passed],
    asked: { claimedWorkspace: "/work/other" },
    page: "passed",
  },
  {
    what: "more than one current assignment exists",
    records: [dispatch(), toClaude, passed],
    page: "passed",
  },
  {
    what: "is awaiting its next dispatch boundary",
    records: [dispatch(), moved, passed],
    asked: { agentId: "claude" },
    page: "no_target",
  },
  {
    what: "so there is no trusted sandbox",
    records: [dispatch({ pin: undefined }), passed],
    page: "no_target",
  },
  {
    what: "more than one current assignment matches",
    records: [dispatch(), { ...toClaude, pin: pinOf(COPY) }, passed],
    asked: { claimedWorkspace: COPY },
    page: "passed",
  },
  {
    what: "the dispatch pin carries no sandbox workspace",
    records: [dispatch({ pin: {} }), passed],
    page: "no_target",
  },
  {
    what: "no verification has been recorded",
    records: [dispatch(), { ...passed, workspace: "/work" }],
    page: "never_run",
  },
  {
    what: "predates the newest dispatch",
    records: [dispatch(), passed, dispatch({ id: "d-3" })],
    page: "stale",
  },
  {
    what: "no verification has been recorded",
    records: [dispatch(), { ...passed, checkCount: 0 }, dispatch({ id: "d-3" })],
    page: "never_run",
  },
  {
    what: "predates the newest dispatch",
    records: [dispatch(), passed, { ...passed, checkCount: 0 }, dispatch({ id: "d-3" })],
    page: "stale",
  },
  ...refusedVerifies([
    ["predates check counting", { checkCount: undefined }, "legacy_record"],
    ["the exam ran zero checks", { checkCount: 0 }, "no_exam"],
    ["1 of 5 committed checks failed", { failCount: 1 }, "failed"],
    ["2 of 5 checks could not run", { infraCount: 2 }, "infra_blocked"],
    ["verification did not pass", { allPassed: "true" }, "failed"],
    ["scope policy could not be checked", { policyError: "x" }, "policy_unchecked"],
    ["violated the scope policy", { policyAllowed: false }, "scope_violated"],
    ["dispatch pin (drift)", { pinStatus: "drift" }, "pin_drift"],
    ["dispatch pin (none recorded)", { pinStatus: undefined }, "untrusted"],
    ["carries caveats: a; b", { pinDetails: ["a", "b"] }, "pin_unanchored"],
  ]),
  {
    what: "the agent returned again",
    records: [dispatch(), passed, returned("Codex")],
    page: "stale",
  },
  {
    what: "the agent returned again",
    records: [dispatch(), passed, returned("codex"), withheld, ...others(200)],
    page: "stale",
  },
  {
    // Its block names its dispatch, as its instructions ask, so it is withheld.
    what: "the agent returned again",
    records: [dispatch(), returned("codex"), passed, withheld],
    page: "stale",
  },
  {
    // The agent gives itself another name than its instructions do.
    what: "the agent returned again",
    records: [dispatch(), passed, { ...withheld, agent: "Codex CLI", dispatchId: "d-1" }],
    page: "stale",
  },
  {
    // It calls itself as the operator does.
    what: "the agent returned again",
    records: [
      ...[dispatch({ agent: "Codex CLI" }), passed],
      { ...returned("Codex CLI"), declaredAgent: "Codex CLI" },
    ],
    page: "stale",
  },
  {
    // Its block names neither the agent nor the dispatch.
    what: "the agent returned again",
    records: [dispatch(), toClaude, passed, returned("agent")],
    asked: { agentId: "codex" },
    page: "stale",
  },
  ...refusedReviews([
    ["ARMING is UNVERIFIABLE", [dispatch({ reviewPolicy: "Adversarial" }), passed]],
    ["the gauntlet record is UNVERIFIABLE", [armed, passed, safe]],
    ["(adversary: kimi) but no gauntlet round", [armed, passed]],
    ["gauntlet round 1 is OPEN without a verdict", [armed, passed, round]],
    [
      "is from kimi, but the dispatch declares adversary claude",
      [{ ...armed, adversary: "claude" }, passed, round, safe, confirmed(safe)],
    ],
    [
      "is UNSAFE (2 finding(s) by kimi, round 1)",
      [armed, passed, round, unsafe, confirmed(unsafe)],
    ],
    ["is not operator-verified", [armed, passed, round, safe]],
  ]),
];

/**
 * Makes one case for each changed field of the verification. The row with `{ failCount: 1 }`
 * becomes a dispatch followed by `passed` with failCount 1 and its checkCount still 5, hence "1 of
 * 5". As a function declaration it is hoisted, so the table above can call it while the module
 * loads.
 */
function refusedVerifies(
  rows: readonly (readonly [what: string, changes: object, page: VerifyState["kind"]])[],
): LaneCase[] {
  // `changes` comes last in the spread, so an undefined value there hides the field of `passed`.
  return rows.map(([what, changes, page]) => {
    return { what, records: [dispatch(), { ...passed, ...changes }], page };
  });
}

/** The page shows the checks and leaves required reviews to the gate. */
function refusedReviews(rows: readonly (readonly [what: string, records: object[]])[]): LaneCase[] {
  // Here a row brings its whole list of records, since these refusals depend on which review steps
  // are there. Leaving `confirmed(safe)` out of a complete round, for example, gives "is not
  // operator-verified".
  return rows.map(([what, records]) => ({ what, records, page: "passed", gateKnowsMore: true }));
}
