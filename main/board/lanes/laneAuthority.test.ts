/*
 * Feeds hand-built record chains to the lane evaluation and checks who ends up with a task, what
 * the next dispatch must carry and which record invalidates the whole board. The shared records
 * refer to one another by id: `codex` opens `dispatch-1`, the steers and the move name that
 * assignment, and `again` is the follow-up dispatch that has to list what waits. Their order in
 * `chainOf` decides whether they count. The last two tables leave the chain aside and resolve a
 * label or id to one configured agent.
 */
import { expect, test } from "vitest";
import type { LaneAssignment } from "../../../common/board/lanes.js";
import { stableAgentIdIn } from "./agentIdentity.js";
import { autoRegroundRecord, reassignRecord, steerRecord } from "./commandRecords.js";
import { deriveLaneAuthority, evaluateLaneCommands, laneCommandFits } from "./laneAuthority.js";
import { assignmentOf, chainOf, dispatchOf } from "./testing/chain.js";

const TASK = "TASK-0009";
const codex = dispatchOf(TASK, "codex", { id: "dispatch-1" });
/**
 * The id must equal that of `codex`, because a command counts only while it names the current
 * assignment of its lane.
 */
const onCodex = assignmentOf(TASK, "codex", "dispatch-1");

/**
 * Goes up with each steer or move built, since a request id seen twice invalidates the chain.
 */
let requests = 0;
const steer = (assignment: LaneAssignment, note = "Keep the old names.") =>
  steerRecord(assignment, { requestId: `request-${++requests}`, priorState: "IN_PROGRESS", note });
const reassign = (assignment: LaneAssignment, toAgent: string, reason = "Out of credit.") =>
  reassignRecord(assignment, {
    requestId: `request-${++requests}`,
    priorState: "IN_PROGRESS",
    toAgent,
    reason,
  });
const reground = (assignment: LaneAssignment) =>
  autoRegroundRecord(assignment, {
    priorState: "READY",
    regroundedDecisionId: "decision-7",
    note: "Use tabs.\nEverywhere.",
  });

const first = steer(onCodex);
const second = steer(onCodex, "And the old order.");
/**
 * After a steer or reground, `changes` must list exactly the waiting ids in their order. Without
 * lists the dispatch claims that nothing waits.
 */
const again = (changes: object) => dispatchOf(TASK, "codex", { id: "dispatch-2", ...changes });
const moved = reassign(onCodex, "claude");
const malformed = dispatchOf(TASK, "Not A Slug", { agent: "codex" });

// An absent list and an empty one both mean that nothing waits, while null is neither and fails.
// The malformed dispatch passes as long as the chain has no command, and fails once one follows,
// although it stands before it. Reviving the former assignee fails because the move put the codex
// lane among the former ones, and a plain dispatch can't take it out again.
test.each<[string, object[], boolean]>([
  ["no record", [], true],
  [
    "a reground left out",
    [
      codex,
      first,
      second,
      reground(onCodex),
      again({
        steeringRecordIds: [first.id, second.id],
        regroundRecordIds: [],
      }),
    ],
    false,
  ],
  [
    "steers in order",
    [codex, first, second, again({ steeringRecordIds: [first.id, second.id] })],
    true,
  ],
  [
    "steers in another order",
    [codex, first, second, again({ steeringRecordIds: [second.id, first.id] })],
    false,
  ],
  ["a steer left out", [codex, first, again({})], false],
  ["a steer that nobody gave", [codex, again({ steeringRecordIds: ["steer-1"] })], false],
  ["an empty list", [codex, { ...again({}), steeringRecordIds: [] }], true],
  ["null for a list", [codex, { ...again({}), steeringRecordIds: null }], false],
  ["a steer of the dispatch before", [codex, again({}), first], false],
  ["a steer for another packet", [codex, { ...first, packetPath: "/board/queue/other.md" }], false],
  ["a request id twice", [codex, first, { ...second, requestId: first.requestId }], false],
  ["a malformed request id", [codex, { ...first, requestId: "-too-bad-" }], false],
  ["no request id", [codex, { ...first, requestId: undefined }], true],
  ["a malformed dispatch alone", [malformed, codex], true],
  ["a malformed dispatch and a later command", [malformed, codex, first], false],
  ["a move to a lane in use", [codex, dispatchOf(TASK, "claude"), moved], false],
  ["a move to the same agent", [codex, reassign(onCodex, "Codex")], false],
  ["a dispatch that revives a former assignee", [codex, moved, again({})], false],
  ["a note of 4,001 characters", [codex, { ...first, note: "x".repeat(4001) }], false],
  ["a reground by the operator", [codex, { ...reground(onCodex), actor: "operator" }], false],
])("%s", (_name, records, valid) => {
  const authority = deriveLaneAuthority(chainOf(...records));
  expect(authority.valid).toBe(valid);
  // One bad record also empties what the good records before it had built up, so no half result
  // reaches the page.
  if (!valid)
    expect(authority).toMatchObject({ assignments: [], commands: [], pendingSteering: [] });
});

test("a reassignment takes along what waits, and leaves the former assignees behind", () => {
  const attached = reground(onCodex);
  // After a move, the assignment id is the id of the move itself, so the next command has to name
  // `moved.id` instead of `dispatch-1`.
  const onClaude = { ...assignmentOf(TASK, "claude", moved.id) };
  const toKimi = reassign(onClaude, "kimi", "On leave.");
  const back = reassign(assignmentOf(TASK, "kimi", toKimi.id), "codex", "Back.");

  const onceMoved = deriveLaneAuthority(chainOf(codex, first, attached, moved));
  expect(onceMoved.assignments).toEqual([
    {
      ...onClaude,
      assignedAt: moved.at,
      chainPosition: 4,
      reassignRecordId: moved.id,
      previousAgent: "codex",
    },
  ]);
  // The steer keeps the lane it was given on, and the delivery fields name the lane whose next
  // dispatch must carry it.
  expect(onceMoved.pendingSteering).toMatchObject([
    { id: first.id, laneId: "codex::TASK-0009", deliveryLaneId: "claude::TASK-0009" },
  ]);
  expect(onceMoved.pendingRegrounds).toMatchObject([{ id: attached.id, deliveryAgent: "claude" }]);

  // Two records stand before those passed in, so `toKimi` lands at position 3 and `back` at 4.
  const formerOf = (...records: object[]) =>
    deriveLaneAuthority(chainOf(codex, moved, ...records)).formerAssignees.map(
      ({ formerAgent, assignedAgent, reason, chainPosition }) =>
        `${formerAgent} > ${assignedAgent}: ${reason} #${chainPosition}`,
    );
  expect(formerOf()).toEqual(["codex > claude: Out of credit. #2"]);
  // The second move goes through the whole lineage, so the older codex entry is rewritten too and
  // points at kimi with the newest reason and position.
  expect(formerOf(toKimi)).toEqual(["codex > kimi: On leave. #3", "claude > kimi: On leave. #3"]);
  // Moving back deletes codex from the former lanes. Claude keeps its earlier place in the map,
  // ahead of kimi.
  expect(formerOf(toKimi, back)).toEqual(["claude > codex: Back. #4", "kimi > codex: Back. #4"]);

  const carried = dispatchOf(TASK, "claude", {
    steeringRecordIds: [first.id],
    regroundRecordIds: [attached.id],
  });
  const delivered = deriveLaneAuthority(chainOf(codex, first, attached, moved, carried));
  expect(delivered).toMatchObject({ valid: true, pendingSteering: [], pendingRegrounds: [] });
  // The assignment now goes by the dispatch's id, but `previousAgent` is taken over from the
  // assignment it replaces.
  expect(delivered.assignments[0]).toMatchObject({
    assignmentId: carried.id,
    previousAgent: "codex",
  });
});

test("an old dispatch without an agent id gets its lane from the agent's name", () => {
  const old = { ...codex, agentId: undefined, agent: "Claude Code" };
  const { dispatches } = evaluateLaneCommands(chainOf(old));
  expect(dispatches.get("dispatch-1")).toMatchObject({
    laneId: "claude-code::TASK-0009",
    agent: "Claude Code",
    chainPosition: 1,
  });
});

test("a command that would block the board is detected before it is recorded", () => {
  expect(laneCommandFits(chainOf(codex), first)).toBe(true);
  // Without `first` this chain is still valid. Appending a command is what makes the malformed
  // dispatch count.
  expect(laneCommandFits(chainOf(malformed, codex), first)).toBe(false);
});

// An expected text that ends in a full stop is an error message, the others are ids.
test.each<[string, string, string | undefined, string]>([
  ["by name", "Claude Code", undefined, "claude"],
  ["by the name's slug", "claude-code", undefined, "claude"],
  ["by the id as a label", " Claude ", undefined, "claude"],
  ["by id", "", "codex", "codex"],
  ["unknown id", "Codex", "kimi", "agentId kimi is not present in the configured board registry."],
  [
    "unknown label",
    "Kimi",
    undefined,
    "Agent Kimi does not resolve to exactly one configured board identity.",
  ],
  ["empty label", " ", undefined, "Agent display label must not be empty."],
  [
    "with an id that no record may carry",
    "Auditor",
    undefined,
    "agentId must be the stable lowercase configured id; got auditor-of-.",
  ],
])("an agent is found %s", (_name, label, id, expected) => {
  const agents = [
    { id: "codex", name: "Codex" },
    { id: "claude", name: "Claude Code" },
    { id: "auditor-of-", name: "Auditor" },
  ];
  const answer = () => stableAgentIdIn(agents, label, id);
  if (expected.endsWith(".")) expect(answer).toThrow(expected);
  else expect(answer()).toBe(expected);
});

test.each([
  [
    "duplicate id codex",
    [
      ["codex", "A"],
      ["codex", "B"],
    ],
  ],
  [
    "duplicate display-name slug codex",
    [
      ["a", "Codex"],
      ["b", "codex"],
    ],
  ],
  [
    "id codex collides with another agent's display-name slug",
    [
      ["codex", "A"],
      ["b", "Codex"],
    ],
  ],
])("an ambiguous registry is refused: %s", (problem, agents) => {
  const registry = agents.map(([id = "", name = ""]) => ({ id, name }));
  // The label "A" fits a single entry in each of these registries. The call fails all the same, so
  // an ambiguity between other names is enough to refuse.
  expect(() => stableAgentIdIn(registry, "A")).toThrow(
    `Configured agent registry is ambiguous: ${problem}.`,
  );
});
