/*
 * Checks which orders readLaneOrders hands to a lane's next dispatch, by appending records to a
 * board on disk and reading them back. The builders make single records, the constants join them
 * into histories that several cases share, and ordersAfter plays each history into a fresh board.
 * The order within a history is what matters, since a request is open or met by its place relative
 * to returns and acceptances. A record marked isOthers is appended as somebody else's order.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine, type NewBoardEvent } from "../../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { keepOwnOrders } from "../../record/ownOrders.js";
import { makeBoard } from "../../record/testing/boards.js";
import { reassignRecord, steerRecord } from "../lanes/commandRecords.js";
import { laneTarget } from "../lanes/fields.js";
import { assignmentOf, dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { readLaneOrders } from "./laneOrders.js";

const TASK = "TASK-0007";
/**
 * Requests, returns and the acceptance all bear this one time, so only their position in the
 * record can tell earlier from later.
 */
const AT = "2026-03-02T09:05:03.000Z";

/** Tells the last agent's orders after these records, of which only the operator's own count. */
async function ordersAfter(...records: NewBoardEvent[]) {
  const board = await makeBoard();
  const packetPath = path.join(board, "queue", `${TASK}-work.md`);
  await writeFile(packetPath, `# ${TASK} - Sort\n`);
  const [operator, stranger] = [await makeFolder("data-"), await makeFolder("data-")];
  for (const record of records) {
    // The data folder is switched before each append, because it decides whose order the record
    // will count as.
    await keepOwnOrders("isOthers" in record ? stranger : operator, async () => []);
    // The histories are built before any board exists, so a packet path in them is replaced by
    // that of this board's packet. Otherwise readLaneOrders would refuse the lane as assigned to
    // another packet.
    const isOfPacket = "packetPath" in record;
    await appendBoardEventLine(board, { ...record, ...(isOfPacket && { packetPath }) });
  }
  // The reading must be done as the operator, even if the last record was a stranger's.
  await keepOwnOrders(operator, async () => []);
  const { chained } = await walkAnchoredEventChain(eventPathOf(board));
  // The newest reassignment decides whose lane is read. Histories without one are all about codex.
  const toAgent = chained.findLast((record) => record.toAgent !== undefined)?.toAgent ?? "codex";
  const lane = laneTarget(TASK, String(toAgent), packetPath);
  return await readLaneOrders(board, lane, walkAnchoredEventChain);
}

/**
 * The dispatch's id is simply the agent's name, which withheld then gives as its
 * assignmentRecordId.
 */
const given = (agent: string) =>
  dispatchOf(TASK, agent, { id: agent, pin: pinOf(`/copies/${agent}`) });
/**
 * The reason doubles as the id, so requests within one history need different reasons to be told
 * apart.
 */
const asked = (agent: string, reason: string, more = {}) => ({
  ...{ id: reason, type: "request_changes" as const, taskId: TASK, agent, reason, at: AT },
  ...more,
});
const returned = (agent: string, state = "RETURNED", more = {}) => ({
  ...{ id: `${agent}-${state}`, type: "agent_signal" as const, taskId: TASK, agent, state, at: AT },
  ...more,
});
/** As the record has a return after a reassignment. */
const withheld = (agent: string, originalState: string) =>
  returned(agent, "NEEDS_OPERATOR", {
    ...{ originalState, assignmentStatus: "assignment_unbound", assignmentRecordId: agent },
  });
/**
 * Fields in `more` come last and so can replace the assignment that is taken away, or mark the
 * order as a stranger's.
 */
const moved = (agent: string, toAgent: string, more = {}) => ({
  ...reassignRecord(assignmentOf(TASK, agent, agent), {
    ...{ requestId: `from-${agent}`, priorState: "RETURNED", toAgent, reason: `To ${toAgent}.` },
  }),
  ...more,
});
/**
 * After the three records of plums this is the fourth, so requestsOf looks for open requests from
 * the fifth on: “Plums.” is met and a later “Pears.” is open.
 */
const accepted = { id: "a-1", type: "accept" as const, taskId: TASK, at: AT };
const toClaude = [moved("codex", "claude"), given("claude")];
/**
 * The return is the second record and the request the third, so that return can't have met it.
 */
const plums = [given("codex"), returned("codex"), asked("codex", "Plums.")];
/** Codex returns before it gets the note, which goes out with the next request for changes. */
const note = steerRecord(assignmentOf(TASK, "codex", "codex"), {
  ...{ requestId: "request-1", priorState: "IN_PROGRESS", note: "Figs." },
});
/**
 * Naming the note's id here is what keeps the note open: requestsOf finds it among the records
 * after the last finished return.
 */
const takenAlong = dispatchOf(TASK, "codex", { id: "round-2", steeringRecordIds: [note.id] });
/**
 * The return is third, so the note, which is second, would count as met if the fifth record didn't
 * take it along. One more return as the sixth leaves nothing after it, and both orders are met.
 */
const noted = [given("codex"), note, returned("codex"), asked("codex", "Plums."), takenAlong];

test.each<[what: string, records: NewBoardEvent[], requests: string[]]>([
  ["nobody has worked on it since", [...plums, ...toClaude], ["codex: Plums."]],
  [
    "its own agent has returned it unfinished",
    [...plums, returned("codex", "BLOCKED")],
    ["codex: Plums."],
  ],
  [
    "it was returned unfinished, and asked for more",
    [...plums, returned("codex", "BLOCKED"), asked("codex", "Pears."), ...toClaude],
    ["codex: Plums.", "codex: Pears."],
  ],
  [
    "the operator pasted what its agent said, which began with READY and may end with a question",
    [...plums, returned("codex", "READY", { agentAttribution: "manual_operator" })],
    ["codex: Plums."],
  ],
  ["it was done", [...plums, returned("codex"), ...toClaude], []],
  [
    "it was done, and more returned unfinished",
    [...plums, returned("codex"), returned("codex", "BLOCKED"), ...toClaude],
    [],
  ],
  ["the next agent did it", [...plums, ...toClaude, withheld("claude", "RETURNED")], []],
  [
    "the next agent couldn't, and was asked too",
    [
      ...[...plums, ...toClaude, withheld("claude", "BLOCKED"), asked("claude", "Pears.")],
      moved("claude", "kimi"),
    ],
    ["codex: Plums.", "claude: Pears."],
  ],
  [
    "the first agent gets it back",
    [...plums, ...toClaude, moved("claude", "codex")],
    ["codex: Plums."],
  ],
  [
    "an agent beside them has returned its own",
    [given("kimi"), ...plums, returned("kimi"), asked("kimi", "Pears."), ...toClaude],
    ["codex: Plums."],
  ],
  [
    "the operator accepted it, though nobody had returned it",
    [...plums, accepted, asked("codex", "Pears.")],
    ["codex: Pears."],
  ],
  ["it was noted before a return that came too early", noted, ["codex: Figs.", "codex: Plums."]],
  [
    "the next agent gets that note",
    [...noted, moved("codex", "claude", { previousAssignmentId: "round-2" })],
    ["codex: Figs.", "codex: Plums."],
  ],
  ["the note was taken along and done", [...noted, returned("codex")], []],
  [
    "somebody else asked for it",
    [...plums, asked("codex", "Push.", { isOthers: true }), ...toClaude],
    ["codex: Plums."],
  ],
])("requested changes stay open until they are done: %s", async (_, records, requests) => {
  // A note's text arrives as its reason, so “Figs.” is listed like a request. Comparing the whole
  // list also checks the order.
  const { requests: open } = await ordersAfter(...records);
  expect(open.map(({ agent, reason }) => `${agent}: ${reason}`)).toEqual(requests);
});

test("an agent hears from whom it got the task, if the operator gave it", async () => {
  // Both former agents are expected with the reason of the last reassignment, though codex lost
  // the task with “To claude.”
  const { former } = await ordersAfter(given("codex"), ...toClaude, moved("claude", "kimi"));
  expect(former).toMatchObject([
    { formerAgent: "codex", workspace: "/copies/codex", reason: "To kimi." },
    { formerAgent: "claude", workspace: "/copies/claude", reason: "To kimi." },
  ]);
  // The stranger's reassignment still moves the lane to claude, but readLaneOrders then leaves out
  // the former agents.
  const byOthers = moved("codex", "claude", { isOthers: true });
  expect((await ordersAfter(given("codex"), byOthers)).former).toEqual([]);
});
