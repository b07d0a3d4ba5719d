/*
 * Checks which returns count for the current assignment of a lane and which ones are withheld for
 * the operator. Each case turns records into a chain, lets `evaluateLaneCommands` read the lanes
 * from it, and hands the result with one signal to `classifyAgentSignalAssignment`. An accepted
 * signal comes back with its content unchanged, a withheld one with the state NEEDS_OPERATOR and
 * the reason. Most of the difference lies in how the agent was attributed, and in whether the lane
 * was reassigned before.
 */
import { expect, test } from "vitest";
import type { AgentSignalRecord } from "../../../common/board/packet/returns.js";
import { reassignRecord } from "../lanes/commandRecords.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { assignmentOf, chainOf, dispatchOf } from "../lanes/testing/chain.js";
import { classifyAgentSignalAssignment } from "./assignment.js";

const TASK = "TASK-0009";
const codex = dispatchOf(TASK, "codex", { id: "d-1" });
/**
 * A second dispatch to the same agent makes d-1 stale without any reassignment, which is what rule
 * 8 needs.
 */
const again = dispatchOf(TASK, "codex", { id: "d-2" });
/**
 * The id is set after the spread so that it replaces whatever `reassignRecord` gave, and the
 * expected results can name "move-1".
 */
const moved = {
  ...reassignRecord(assignmentOf(TASK, "codex", "d-1"), {
    requestId: "request-1",
    priorState: "IN_PROGRESS",
    toAgent: "claude",
    reason: "Out of credit.",
  }),
  id: "move-1",
};
const claude = dispatchOf(TASK, "claude", { id: "d-3" });
/**
 * The order matters: the move takes the lane from d-1, and only d-3 then binds it to claude.
 * Without the last record, the current assignment is the move itself, as in the first case of rule
 * 12.
 */
const toClaude = [codex, moved, claude];

/**
 * The path is proof enough only while the lane was never reassigned. With `toClaude`, even claude
 * naming its own d-3 is withheld, by rule 5.
 */
const inbox = { agentAttribution: "dispatch_path", sourceKind: "inbox" } as const;
const handoff = { agentAttribution: "handoff_path", sourceKind: "handoff" } as const;
/**
 * Here the agent names itself. That passes on a lane that never moved if no dispatch is named, but
 * naming d-1, even correctly, is withheld by rule 4.
 */
const packet = { agentAttribution: "declared", sourceKind: "packet" } as const;
/**
 * It has the same `sourceKind` as `packet`, so only the attribution lets it pass after a
 * reassignment, with d-3 or with no dispatch at all.
 */
const paste = { agentAttribution: "manual_operator", sourceKind: "packet" } as const;

/**
 * The defaults describe codex's inbox file on its own lane. `fields` come last, so spreading
 * `packet` or `paste` into a case replaces both attribution fields, while `sourcePath` keeps
 * naming the inbox.
 */
function signalOf(fields: Partial<AgentSignalRecord>): AgentSignalRecord {
  return {
    id: "signal-1",
    type: "agent_signal",
    taskId: TASK,
    state: "RETURNED",
    agent: "codex",
    ...inbox,
    sourcePath: "/board/inbox/codex/x.md",
    at: "2026-03-02T09:05:03.000Z",
    ingestedAt: "2026-03-02T09:05:04.000Z",
    ...fields,
  };
}

// Each row holds a name, the records, the changed fields and the agent expected in the result. The
// row for the console's checks passes for codex although the lane is claude's by then, because its
// action is `verify`.
test.each<[string, object[], Partial<AgentSignalRecord>, string]>([
  ["no dispatch named, never reassigned", [codex], packet, "codex"],
  ["an agent that nobody configured", [codex], { ...packet, agent: "Somebody" }, "Somebody"],
  ["the lane's current dispatch", [codex], { dispatchId: "d-1" }, "codex"],
  [
    "the operator's paste of it",
    toClaude,
    { ...paste, agent: "claude", dispatchId: "d-3" },
    "claude",
  ],
  ["the console's own checks", toClaude, { ...packet, action: "verify" }, "codex"],
  ["the operator's paste for the lane", toClaude, { ...paste, agent: "Claude" }, "Claude"],
])("accepts %s", (_, records, fields, agent) => {
  const signal = signalOf(fields);
  const bound = classifyAgentSignalAssignment(signal, evaluateLaneCommands(chainOf(...records)));
  // The agent keeps its spelling: "Claude" matches the lane of claude, but isn't rewritten to it.
  expect(bound).toEqual({ ...signal, agent });
});

/**
 * It has no full stop, because most reasons go on with what the return wasn't accepted as.
 */
const UNACCEPTED = "The return was recorded but was not accepted";

// The four expected values are the status, the returning agent, the assigned agent and the record
// that the decision rests on. That record varies: for a stale d-1 it is the current d-2, for a
// former assignee it is "move-1", and for an unknown dispatch it is the d-9 that the return named.
test.each<[string, object[], Partial<AgentSignalRecord>, string[], string]>([
  [
    "1: a block that contradicts its path",
    [codex],
    { declaredAgent: "claude", dispatchId: "none" },
    ["assignment_unbound", "codex", "codex", "d-1"],
    `Assignment attribution requires operator review: /board/inbox/codex/x.md is bound to codex, but its embedded agent field declared claude. Path/operator attribution outranks agent prose. ${UNACCEPTED} as a current-assignment return.`,
  ],
  [
    "2: a dispatch that isn't on the record",
    [],
    { dispatchId: "d-9" },
    ["assignment_unbound", "codex", "no current assignee", "d-9"],
    `Assignment-bound return requires operator review: dispatch_id d-9 does not name a validated dispatch for TASK-0009. ${UNACCEPTED} as the current assignment.`,
  ],
  [
    "3: another agent's dispatch",
    [codex, claude],
    { ...handoff, dispatchId: "d-3" },
    ["assignment_unbound", "codex", "codex, claude", "d-3"],
    `Assignment attribution requires operator review: the source path identifies codex, while dispatch d-3 belongs to claude. ${UNACCEPTED} as the current assignment.`,
  ],
  [
    "4: a packet that names the right dispatch",
    [codex],
    { ...packet, dispatchId: "d-1" },
    ["assignment_unbound", "codex", "codex", "d-1"],
    `Self-declared assignment return requires operator review: self-declared agent codex cannot authenticate ownership of dispatch d-1 assigned to codex. A dispatch_id does not convert agent prose into assignment proof. ${UNACCEPTED} as a current-assignment return.`,
  ],
  [
    "5: an inbox file after a reassignment",
    toClaude,
    { agent: "claude", dispatchId: "d-3" },
    ["assignment_unbound", "claude", "claude", "d-3"],
    "Filesystem assignment attribution requires operator review: the agent-writable inbox path cannot authenticate a current-assignment return after REASSIGN. Its path and embedded agent claim are routing evidence only; the return was recorded but was not accepted as assignment proof.",
  ],
  [
    "7: a paste of the former assignee's dispatch",
    toClaude,
    { ...paste, dispatchId: "d-1" },
    ["former_assignee", "codex", "claude", "move-1"],
    `Former-assignee return requires operator review: codex returned TASK-0009 from dispatch d-1 after REASSIGN placed the lane with claude (record move-1). ${UNACCEPTED} as the current assignment epoch.`,
  ],
  [
    "8: an earlier dispatch of the lane",
    [codex, again],
    { dispatchId: "d-1" },
    ["assignment_unbound", "codex", "codex", "d-2"],
    `Stale assignment return requires operator review: dispatch d-1 is not the current assignment epoch for TASK-0009; the current epoch is d-2. ${UNACCEPTED}.`,
  ],
  [
    "9: a former assignee without a dispatch",
    toClaude,
    handoff,
    ["former_assignee", "codex", "claude", "move-1"],
    `Former-assignee return requires operator review: codex returned TASK-0009 after REASSIGN placed the lane with claude (record move-1). ${UNACCEPTED} as the current assignee.`,
  ],
  [
    "12: a paste before the new assignee's dispatch",
    [codex, moved],
    { ...paste, agent: "claude" },
    ["assignment_unbound", "claude", "claude", "move-1"],
    `Assignment-bound return requires operator review: the current assignment move-1 has not been bound to this return. After REASSIGN, packet/report and reusable handoff returns must carry the current dispatch_id; inbox filenames bind their dispatch epoch, while manual-operator attribution must resolve to the current dispatched lane. ${UNACCEPTED}.`,
  ],
  [
    "12: an agent without a lane after a reassignment",
    toClaude,
    { ...packet, agent: "kimi" },
    ["assignment_unbound", "kimi", "claude", "d-3"],
    `Assignment-bound return requires operator review: the return source does not identify a current assignment. After REASSIGN, packet/report and reusable handoff returns must carry the current dispatch_id; inbox filenames bind their dispatch epoch, while manual-operator attribution must resolve to the current dispatched lane. ${UNACCEPTED}.`,
  ],
])("withholds by rule %s", (_, records, fields, expected, mismatchReason) => {
  const signal = signalOf(fields);
  const bound = classifyAgentSignalAssignment(signal, evaluateLaneCommands(chainOf(...records)));
  const { assignmentStatus, returningAgent, assignedAgent, assignmentRecordId } = bound;
  expect([assignmentStatus, returningAgent, assignedAgent, assignmentRecordId]).toEqual(expected);
  // The state is replaced, so the former one has to survive in `originalState`, or the operator
  // couldn't see what the agent had reported.
  expect(bound).toMatchObject({
    id: signal.id,
    state: "NEEDS_OPERATOR",
    originalState: "RETURNED",
    agent: returningAgent,
    mismatchReason,
  });
});

test("leaves a return as it is while the lanes can't be read", () => {
  // One bad record is enough to make the whole authority invalid, although the dispatch and the
  // move after it are well formed.
  const malformed = dispatchOf(TASK, "Not A Slug", { agent: "codex" });
  const authority = evaluateLaneCommands(chainOf(malformed, codex, moved));
  expect(authority.valid).toBe(false);
  // With readable lanes, this contradiction between path and block would be withheld by rule 1.
  // `toBe` asks for the very same object, so not even an equal copy will do.
  const signal = signalOf({ declaredAgent: "claude" });
  expect(classifyAgentSignalAssignment(signal, authority)).toBe(signal);
});
