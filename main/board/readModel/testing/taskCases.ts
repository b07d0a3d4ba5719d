/** Tasks described by their records, and how they stand. */
import type { StateRead } from "../../../../common/board/packet/states.js";
import type { Observed } from "../../../../common/board/standing.js";
import { reassignRecord } from "../../lanes/commandRecords.js";
import { laneTarget } from "../../lanes/fields.js";
import { holdRecord } from "../../lanes/holdRecords.js";
import { assignmentOf, dispatchOf, packetOf, pinOf } from "../../lanes/testing/chain.js";

export const TASK = "TASK-0007";
/**
 * The id is just the type, so two returns in one case share the id `agent_signal`, and nothing may
 * tell them apart by it. `facts` come last and would replace the id, type or task if they named
 * one. No time is set here: what came first is told by the place in a case's `records`.
 */
const event = (type: string, facts: object) => ({ id: type, type, taskId: TASK, ...facts });
/**
 * The id defaults to the agent's name because `byHand`, `unnamed`, `run` and `moved` assume that
 * same id. A further dispatch to the same agent needs an id of its own, such as "second". Its pin
 * still names the same copy, since the path depends on the agent alone: `given("codex", "second")`
 * stays in /copies/codex.
 */
const given = (agent: string, id = agent) =>
  dispatchOf(TASK, agent, { id, pin: pinOf(`/copies/${agent}`) });
/**
 * It names no dispatch, so it counts for the lane that its agent has at that point of the record.
 * The state decides what it does there: RETURNED makes the stage `returned`, BLOCKED makes it
 * `ended`, and a later IN_PROGRESS leaves an earlier return standing.
 */
export const returned = (agent: string, state = "RETURNED") =>
  event("agent_signal", { agent, state });
/**
 * A bare READY from the agent is no return. After the work was sent back and given again as
 * "second", this signal leaves the stage at `given`, and the acts at `run start`.
 */
const ready = returned("codex", "READY");
/**
 * The attribution is the only difference between two neighbouring cases. With the same records
 * before it, `ready` leaves the task IN_PROGRESS, while `pasted(ready)` makes it
 * RETURNED_UNREVIEWED, with checks and an accept on offer.
 */
const pasted = (signal: object) => ({ ...signal, agentAttribution: "manual_operator" });
/** A block that the agent itself wrote into the packet. */
const byHand = (agent: string, dispatchId = agent) => ({
  ...returned(agent, "NEEDS_OPERATOR"),
  ...{ assignmentStatus: "assignment_unbound", originalState: "RETURNED", dispatchId },
});
/** After a reassignment, the record withholds a return that names no dispatch. */
const unnamed = (agent: string, assignmentRecordId = agent) => ({
  ...byHand(agent),
  ...{ dispatchId: undefined, assignmentRecordId },
});
/**
 * It says nothing of the commit or of the files that a merge would bring, so the lane stays
 * `accepted` and offers `merge` until a promotion follows. The variants below spread it and
 * replace `agent`, so a new field here reaches them as well. To accept another agent's work, a
 * case has to override `agent`, which is codex here.
 */
export const accept = event("accept", { agent: "codex" });
/**
 * It settles codex's lane even without an accept before it: with the packet at RETURNED, the task
 * still counts as AUDITED and `merged`. A later return of codex leaves that as it is and only
 * offers `requestChanges`, but a later return of claude opens the task again, as `returned
 * merged`.
 */
const merge = event("promotion", { agent: "codex" });
/** The accept of work that a merge wouldn't bring anything of. */
export const acceptOfNothing = {
  ...accept,
  ...{ workspaceHead: "a", workspaceClean: true, merge: { into: "main", onto: "b", files: [] } },
};
/** The accept of a return whose report lies in the copy, without being committed. */
const acceptOfReport = (agent: string) => ({
  ...{ ...acceptOfNothing, agent, workspaceClean: false, leavesReport: true },
});
/** A return, and how many files git saw changed in its copy. */
export const seen = (agent: string, count: number) => ({
  ...returned(agent),
  scopeNote: `observed ${count} changed file(s) — packet declares no scope`,
});
/**
 * Sending back takes the return out of play, and the stage falls to `given`. The act `run` appears
 * only once a new dispatch follows: without one the acts are `start`, with `given("codex",
 * "second")` they are `run start`. Cases about claude spread this record and replace `agent`.
 */
const sendBack = event("request_changes", { agent: "codex" });
/**
 * The second `agent` passed to `assignmentOf` is the id of the dispatch that is taken away. It
 * fits only the default id of `given`, so a lane whose current dispatch is "second" or "again"
 * can't be moved with this helper. The request id comes from the new agent, which keeps `toClaude`
 * and `toCodex` distinct within one case.
 */
const moved = (agent: string, toAgent: string) =>
  reassignRecord(assignmentOf(TASK, agent, agent), {
    ...{ requestId: `to-${toAgent}`, priorState: "RETURNED", toAgent, reason: "On leave." },
  });
/**
 * What codex did before the move no longer counts for the task. Both a plain return and an
 * accepted one end as READY, with the stage `new` and the act `start`, even though the packet
 * still says RETURNED or AUDITED. Only a dispatch to claude after it brings the stage to `given`.
 */
export const toClaude = moved("codex", "claude");
/**
 * It is needed for the case in which the task goes from claude to codex and back. Claude then has
 * two dispatches, "claude" from before and "again" from now, and the return without a dispatch
 * counts because its `assignmentRecordId` is "again".
 */
const toCodex = moved("claude", "codex");
/** The trace of an act that set the task aside. `resumes` is missing in older ones. */
const aside = (action: string, state: string, resumes?: string) =>
  event("agent_signal", { agent: "agent", agentAttribution: "declared", action, state, resumes });
/**
 * `resumes` is the State that the task had before it was parked, and the stage can follow it:
 * RETURNED_UNREVIEWED gives `returned` although no return is on the record. It can't vouch for
 * more than that. AUDITED without an accept or a passed check stays `returned`, and MERGED after a
 * mere accept stays `accepted`.
 */
const parked = (resumes?: string) => aside("operator_parked", "DEFERRED", resumes);
/**
 * It closes the park before it. In its case the first park resumes RETURNED_UNREVIEWED, then come
 * this claim, a new dispatch and a park without `resumes`. The stage has to be `given`: if the
 * second park borrowed the State of the first one, the task would wrongly show a return.
 */
const takenUp = aside("claim", "RETURNED_UNREVIEWED");
/** A pass from before accepts had their own record. */
const checkedBefore = event("verify", {
  ...{ checkCount: 1, failCount: 0, infraCount: 0, allPassed: true, policyAllowed: true },
  ...{ pinStatus: "intact", pinDetails: [] },
});
/**
 * `acceptLeavesRecord` sets this pass apart from `checkedBefore`, which can stand in for an
 * accept. What matters here is the commit: after an accept at head "a", a check on "b" shows that
 * the work went on, so the accept no longer holds and the lane is `returned` again. The workspace
 * is fixed to codex's copy, the path that `given("codex")` pins, so this can't describe a check of
 * claude's work.
 */
const checkedOn = (workspaceHead: string) => ({
  ...{ ...checkedBefore, acceptLeavesRecord: true },
  ...{ workspace: "/copies/codex", workspaceHead, workspaceClean: true },
});
/**
 * A hold changes neither the State nor the stage. The task stays RETURNED and `returned`, but
 * `release` takes the place of the acts that a return would offer.
 */
const hold = holdRecord(laneTarget(TASK, "codex", packetOf(TASK)), "Wait.");
/**
 * One case replaces the pin so that `sandboxHeadCommit` is "a", the same head that
 * `acceptOfNothing` names. The copy then stands where it started, so the accept counts as one of
 * nothing, although git had seen 1 changed file at the return.
 */
export const codex = given("codex");
/**
 * Next to `codex` this opens a second lane, and a case then expects two stages. After `toClaude`
 * it is the dispatch of the only lane left, and a single stage is expected.
 */
const claude = given("claude");

/**
 * A case pairs what goes in, the packet's State with the records and what was observed, with the
 * standing that has to come out. Stages and acts are words joined by spaces, and their order
 * counts. Stages don't follow the order of the dispatches: when codex returned while claude works,
 * the stages are `working returned`, with claude's first.
 */
interface TaskCase {
  what: string;
  /**
   * This is what the packet claims, and the records can overrule it. AUDITED with no more than a
   * return becomes RETURNED_UNREVIEWED, and DONE after an accept becomes AUDITED. REVIEW_READY
   * without a return on the record is believed, and so is CLOSED.
   */
  state: StateRead;
  /**
   * They stand oldest first, and moving one changes the meaning of the case: a return of claude
   * before codex's accept leaves claude `notChosen`, the same return after it is work that still
   * waits. The loose type lets a case give only the fields that matter to it.
   */
  records: object[];
  /** The State that counts, the lanes' stages, and the acts. */
  is: [state: StateRead, stages: string, acts: string];
  /**
   * These are facts that no record holds: runs, an agent that is reporting, and the next step for
   * a return. With `returnStep` giving "accept", the acts start with `accept` instead of `checks`.
   * Without any of it, a dispatched task is merely `given`.
   */
  observed?: Observed;
}

/**
 * A run counts only for the dispatch that it names. A failed run of "codex" makes the stage
 * `ended`, but a failed run of "first", once the dispatch "codex" has followed, leaves it at
 * `given`. All runs start at the same time, so that time can't decide between them. A case with
 * two agents has to join the `runs` of two calls, since each call gives a list of one.
 */
const run = (agent: string, status: "running" | "queued" | "failed", dispatchId = agent) => ({
  // A clock that was set back.
  runs: [{ agent, status, dispatchId, startedAt: "2001-01-01T00:00:00.000Z" }],
});

/**
 * The hardest cases ask whether an accept settles the whole task or only a review. If claude's
 * return shows 2 changed files and codex's shows 0, `acceptOfNothing` makes codex `merged`, while
 * claude's work still waits: `returned merged`. An accepted report explains 1 changed file of
 * codex, so the result is the same. With 2 files, one of them was real work that is already
 * merged, and claude becomes `notChosen`. An agent whose return shows 0 files, or no count at all,
 * has nothing that could wait.
 */
export const TASK_CASES: TaskCase[] = [
  { what: "new", state: "PROPOSED", records: [], is: ["PROPOSED", "new", "start"] },
  { what: "given", state: "READY", records: [codex], is: ["IN_PROGRESS", "given", "run start"] },
  {
    what: "running",
    state: "IN_PROGRESS",
    records: [codex],
    observed: run("codex", "running"),
    is: ["IN_PROGRESS", "working", ""],
  },
  {
    what: "waiting for its turn",
    state: "IN_PROGRESS",
    records: [codex],
    observed: run("codex", "queued"),
    is: ["IN_PROGRESS", "working", ""],
  },
  {
    what: "reported as being worked on",
    state: "IN_PROGRESS",
    records: [codex],
    observed: { reporting: "codex" },
    is: ["IN_PROGRESS", "working", ""],
  },
  {
    what: "run in vain",
    state: "IN_PROGRESS",
    records: [codex],
    observed: run("codex", "failed"),
    is: ["IN_PROGRESS", "ended", "runAgain start"],
  },
  {
    what: "run in vain on older instructions",
    state: "IN_PROGRESS",
    records: [given("codex", "first"), codex],
    observed: run("codex", "failed", "first"),
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "returned",
    state: "REVIEW_READY",
    records: [codex, returned("codex")],
    is: ["REVIEW_READY", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned and checked",
    state: "RETURNED",
    records: [codex, returned("codex")],
    observed: { returnStep: () => "accept" },
    is: ["RETURNED", "returned", "accept checks requestChanges"],
  },
  {
    what: "returned by hand",
    state: "IN_PROGRESS",
    records: [codex, byHand("codex")],
    is: ["RETURNED_UNREVIEWED", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned by hand for an older dispatch",
    state: "IN_PROGRESS",
    records: [codex, byHand("codex", "first")],
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "returned, with a note on progress after it",
    state: "RETURNED",
    records: [codex, returned("codex"), returned("codex", "IN_PROGRESS")],
    is: ["RETURNED", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned in the packet alone",
    state: "REVIEW_READY",
    records: [codex],
    is: ["REVIEW_READY", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned by a run of one of two agents, whose record isn't read yet",
    state: "REVIEW_READY",
    records: [codex, claude],
    observed: {
      runs: [...run("claude", "running").runs, ...run("codex", "failed").runs],
    },
    is: ["IN_PROGRESS", "working ended", "runAgain start"],
  },
  {
    what: "returned, with a State that nobody can read",
    state: "UNKNOWN",
    records: [codex, returned("codex")],
    is: ["RETURNED_UNREVIEWED", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned while another agent works",
    state: "IN_PROGRESS",
    records: [codex, claude, returned("codex")],
    observed: run("claude", "running"),
    is: ["RETURNED_UNREVIEWED", "working returned", "checks accept requestChanges"],
  },
  {
    what: "returned as blocked, and unblocked",
    state: "READY",
    records: [codex, returned("codex", "BLOCKED")],
    is: ["IN_PROGRESS", "ended", "runAgain start"],
  },
  {
    what: "claimed to be accepted",
    state: "AUDITED",
    records: [codex, returned("codex")],
    is: ["RETURNED_UNREVIEWED", "returned", "checks accept requestChanges"],
  },
  {
    what: "sent back without new instructions",
    state: "IN_PROGRESS",
    records: [codex, returned("codex"), sendBack],
    is: ["IN_PROGRESS", "given", "start"],
  },
  {
    what: "sent back",
    state: "IN_PROGRESS",
    records: [codex, returned("codex"), sendBack, given("codex", "second")],
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "sent back, with a note that it is ready",
    state: "RETURNED_UNREVIEWED",
    records: [codex, returned("codex"), sendBack, given("codex", "second"), ready],
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "sent back, and ready as its agent ended, which the operator pasted",
    state: "RETURNED_UNREVIEWED",
    records: [codex, returned("codex"), sendBack, given("codex", "second"), pasted(ready)],
    is: ["RETURNED_UNREVIEWED", "returned", "checks accept requestChanges"],
  },
  {
    what: "accepted for one of two agents",
    state: "AUDITED",
    records: [codex, claude, returned("codex"), returned("claude"), accept],
    is: ["AUDITED", "accepted notChosen", "merge requestChanges"],
  },
  {
    what: "accepted for its review, while another agent's work waits",
    state: "AUDITED",
    records: [codex, claude, seen("claude", 2), seen("codex", 0), acceptOfNothing],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "sent back to one agent, and then accepted for the review of another one",
    state: "IN_PROGRESS",
    records: [
      ...[codex, claude, seen("claude", 2), seen("codex", 0), { ...sendBack, agent: "claude" }],
      ...[given("claude", "second"), acceptOfNothing],
    ],
    is: ["IN_PROGRESS", "given merged", "run start"],
  },
  {
    what: "accepted for a review that lies beside the work in a report",
    state: "AUDITED",
    records: [codex, claude, seen("claude", 2), seen("codex", 1), acceptOfReport("codex")],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "accepted for two reports, one after the other",
    state: "AUDITED",
    records: [
      ...[codex, claude, seen("claude", 1), seen("codex", 1)],
      ...[acceptOfReport("claude"), acceptOfReport("codex")],
    ],
    is: ["AUDITED", "merged notChosen", ""],
  },
  {
    what: "accepted for a report that was then committed, and for another one",
    state: "AUDITED",
    records: [
      ...[codex, claude, seen("codex", 1), seen("claude", 1)],
      ...[acceptOfReport("codex"), checkedOn("b"), acceptOfReport("claude")],
    ],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "accepted for a review whose report the operator had removed",
    state: "AUDITED",
    records: [
      { ...codex, pin: { ...pinOf("/copies/codex"), sandboxHeadCommit: "a" } },
      ...[claude, seen("claude", 2), seen("codex", 1), acceptOfNothing],
    ],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "accepted for a review, after work came back between an accept and its merge",
    state: "AUDITED",
    records: [
      ...[codex, claude, given("kimi"), seen("codex", 1), { ...accept, agent: "codex" }],
      ...[seen("claude", 2), merge, seen("kimi", 0), { ...acceptOfNothing, agent: "kimi" }],
    ],
    is: ["RETURNED_UNREVIEWED", "returned merged notChosen", "checks accept requestChanges"],
  },
  {
    what: "merged by hand before its accept, with a report that it left",
    state: "AUDITED",
    records: [codex, claude, seen("claude", 2), seen("codex", 2), acceptOfReport("codex")],
    is: ["AUDITED", "merged notChosen", ""],
  },
  {
    what: "merged, sent back, and accepted again without a change",
    state: "AUDITED",
    records: [
      ...[codex, claude, seen("claude", 2), seen("codex", 2), accept, merge, sendBack],
      ...[given("codex", "second"), seen("codex", 0), acceptOfNothing],
    ],
    is: ["AUDITED", "merged notChosen", ""],
  },
  {
    what: "accepted for a version that was merged since, whose agent then said more",
    state: "AUDITED",
    records: [codex, claude, seen("claude", 2), seen("codex", 2), accept, merge, seen("codex", 0)],
    is: ["AUDITED", "merged notChosen", "requestChanges"],
  },
  {
    what: "accepted for a review, while others returned reviews or nothing that git saw",
    state: "AUDITED",
    records: [
      ...[codex, claude, given("kimi"), returned("claude"), seen("kimi", 0), seen("codex", 0)],
      acceptOfNothing,
    ],
    is: ["AUDITED", "merged notChosen notChosen", ""],
  },
  {
    what: "accepted for a review after the work itself was merged",
    state: "AUDITED",
    records: [
      ...[codex, claude, seen("claude", 2), event("promotion", { agent: "claude" })],
      ...[seen("codex", 0), acceptOfNothing],
    ],
    is: ["AUDITED", "merged notChosen", ""],
  },
  {
    what: "accepted, in a packet that couldn't be written",
    state: "RETURNED",
    records: [codex, returned("codex"), accept],
    is: ["AUDITED", "accepted", "merge requestChanges"],
  },
  {
    what: "merged",
    state: "AUDITED",
    records: [codex, returned("codex"), accept, merge],
    is: ["AUDITED", "merged", ""],
  },
  {
    what: "accepted, and called done by its agent",
    state: "DONE",
    records: [codex, returned("codex"), accept],
    is: ["AUDITED", "accepted", "merge requestChanges"],
  },
  {
    what: "accepted, and checked on a later commit",
    state: "AUDITED",
    records: [codex, returned("codex"), { ...accept, workspaceHead: "a" }, checkedOn("b")],
    is: ["RETURNED_UNREVIEWED", "returned", "checks accept requestChanges"],
  },
  {
    what: "merged without an accept",
    state: "RETURNED",
    records: [codex, returned("codex"), merge],
    is: ["AUDITED", "merged", ""],
  },
  {
    what: "merged, and returned again",
    state: "AUDITED",
    records: [codex, returned("codex"), accept, merge, returned("codex")],
    is: ["AUDITED", "merged", "requestChanges"],
  },
  {
    what: "merged, and then returned by another agent",
    state: "AUDITED",
    records: [codex, claude, returned("codex"), accept, merge, returned("claude")],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "merged, and then asked about by another agent",
    state: "AUDITED",
    records: [codex, claude, returned("codex"), accept, merge, returned("claude", "BLOCKED")],
    is: ["IN_PROGRESS", "ended merged", "runAgain start"],
  },
  {
    what: "merged, and then returned by another agent whose work was merged too",
    state: "AUDITED",
    records: [
      ...[codex, claude, returned("codex"), accept, merge, returned("claude")],
      event("promotion", { agent: "claude" }),
    ],
    is: ["AUDITED", "merged notChosen", ""],
  },
  {
    what: "accepted, and then returned by another agent",
    state: "AUDITED",
    records: [codex, claude, returned("codex"), accept, returned("claude")],
    is: ["AUDITED", "accepted returned", "merge requestChanges checks accept"],
  },
  {
    what: "merged, and then taken from an agent that returned late",
    state: "AUDITED",
    records: [
      ...[codex, claude, returned("codex"), accept, merge, returned("claude")],
      moved("claude", "cursor"),
    ],
    is: ["READY", "new merged", "start"],
  },
  {
    what: "merged, with another agent's later work sent back",
    state: "AUDITED",
    records: [
      ...[codex, claude, returned("codex"), accept, merge, returned("claude")],
      ...[{ ...sendBack, agent: "claude" }, given("claude", "second")],
    ],
    is: ["IN_PROGRESS", "given merged", "run start"],
  },
  {
    what: "merged, with another agent's later work sent back and returned",
    state: "IN_PROGRESS",
    records: [
      ...[codex, claude, returned("codex"), accept, merge, returned("claude")],
      ...[{ ...sendBack, agent: "claude" }, given("claude", "second"), returned("claude")],
    ],
    is: ["RETURNED_UNREVIEWED", "returned merged", "checks accept requestChanges"],
  },
  {
    what: "given to another agent",
    state: "RETURNED",
    records: [codex, returned("codex"), toClaude],
    is: ["READY", "new", "start"],
  },
  {
    what: "given to another agent, and started",
    state: "RETURNED",
    records: [codex, returned("codex"), toClaude, claude],
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "given to another agent, and returned without naming its dispatch",
    state: "REVIEW_READY",
    records: [codex, returned("codex"), toClaude, claude, unnamed("claude")],
    is: ["REVIEW_READY", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned by two agents in turn, without naming the dispatches",
    state: "REVIEW_READY",
    records: [
      ...[claude, returned("claude"), toCodex, codex, returned("codex"), toClaude],
      ...[given("claude", "again"), unnamed("claude", "again")],
    ],
    is: ["REVIEW_READY", "returned", "checks accept requestChanges"],
  },
  {
    what: "returned under the name of another agent than its file's",
    state: "IN_PROGRESS",
    records: [
      ...[codex, returned("codex"), toClaude, claude],
      { ...unnamed("claude"), declaredAgent: "codex" },
    ],
    is: ["IN_PROGRESS", "given", "run start"],
  },
  {
    what: "accepted, and given to another agent",
    state: "AUDITED",
    records: [codex, returned("codex"), accept, toClaude],
    is: ["READY", "new", "start"],
  },
  {
    what: "parked with a return",
    state: "DEFERRED",
    records: [codex, returned("codex")],
    is: ["DEFERRED", "returned", "unpark start"],
  },
  {
    what: "parked with a return in the packet alone",
    state: "DEFERRED",
    records: [codex, parked("RETURNED_UNREVIEWED")],
    is: ["DEFERRED", "returned", "unpark start"],
  },
  {
    what: "blocked with a return in the packet alone, and then parked",
    state: "DEFERRED",
    records: [aside("block", "BLOCKED", "RETURNED_UNREVIEWED"), parked("RETURNED_UNREVIEWED")],
    is: ["DEFERRED", "returned", "unpark start"],
  },
  {
    what: "parked, taken up, started, and then parked by an earlier version",
    state: "DEFERRED",
    records: [codex, parked("RETURNED_UNREVIEWED"), takenUp, given("codex", "again"), parked()],
    is: ["DEFERRED", "given", "unpark start"],
  },
  {
    what: "accepted in the packet and by its checks alone, and then parked",
    state: "DEFERRED",
    records: [codex, returned("codex"), checkedBefore, parked("AUDITED")],
    is: ["DEFERRED", "accepted", "unpark"],
  },
  {
    what: "said to be parked with accepted work",
    state: "DEFERRED",
    records: [codex, returned("codex"), parked("AUDITED")],
    is: ["DEFERRED", "returned", "unpark start"],
  },
  {
    what: "accepted, and parked by an agent that says that it was merged",
    state: "DEFERRED",
    records: [codex, returned("codex"), accept, parked("MERGED")],
    is: ["DEFERRED", "accepted", "unpark"],
  },
  {
    what: "blocked with accepted work",
    state: "BLOCKED",
    records: [codex, returned("codex"), accept],
    is: ["BLOCKED", "accepted", "unblock"],
  },
  {
    what: "held",
    state: "RETURNED",
    records: [codex, returned("codex"), hold],
    is: ["RETURNED", "returned", "release"],
  },
  {
    what: "closed",
    state: "CLOSED",
    records: [codex, returned("codex")],
    is: ["CLOSED", "returned", ""],
  },
];
