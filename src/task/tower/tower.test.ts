/*
 * Checks the tower's summary, ticker and watch panel against a board on disk whose record grows
 * step by step. A test dispatches an agent, appends a return to the packet file or records an
 * entry, then reads a new snapshot and builds the sentences from it. Reading also gives a packet's
 * return its place in the record, so it has to happen before checks of that return are recorded.
 * Some tests alter or fill the snapshot by hand instead.
 */
import { appendFileSync, readFileSync } from "node:fs";
import { basename } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { OpsSnapshot, RecentSignal, RecentVerify } from "../../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { fileOperatorOverride } from "../../../main/authority/disputes.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { parsePacket } from "../../board/packetParser.js";
import { packetsAsRecorded } from "../../board/packetsAsRecorded.js";
import { groupLedgerRows } from "../../lanes/ledger/ledger.js";
import { ledgerFacts } from "../../lanes/ledger/useLedger.js";
import { ledgerRowOf, standingAt } from "../../lanes/testing/ledgerRows.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { buildTowerSynthesis } from "./synthesis.js";
import { buildTowerTicker } from "./ticker.js";
import { towerWatchModel } from "./watch.js";

/**
 * Dispatch pins and recorded checks share this path, because isCheckOf passes over a check that
 * ran in a workspace other than the pinned one.
 */
const COPY = "/work/copy";
let board: Awaited<ReturnType<typeof makeActBoard>>;

beforeEach(async () => {
  board = await makeActBoard("IN_PROGRESS");
});

const read = () => readOpsSnapshot(board.boardFolderPath);
const dispatch = (id: string) => board.dispatch("codex", { id, pin: pinOf(COPY) });
/**
 * Writes to the packet file, not to the record, so the return shows up only in a snapshot read
 * afterwards. Callers can replace the verdict line or add fields such as dispatch_id.
 */
const returnWork = (lines = "verdict=All 37 tests passed") =>
  appendFileSync(
    board.filePath,
    `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${TASK}\nagent=codex\nstate=RETURNED\n${lines}\n\`\`\`\n`,
  );
/**
 * Describes three passed checks by default. The changes are spread last, so a test names only what
 * differs.
 */
const verified = (id: string, changes: Partial<RecentVerify> = {}) =>
  board.record({
    ...{ id, type: "verify", taskId: TASK, workspace: COPY, at: new Date().toISOString() },
    ...{ checkCount: 3, failCount: 0, infraCount: 0, allPassed: true, summary: "" },
    ...{ policyAllowed: true, pinStatus: "intact", pinDetails: [] },
    ...changes,
  });
function synthesisOf(ops: OpsSnapshot, runs: readonly RunRecord[] = []) {
  const { filePath } = board;
  const written = parsePacket(readFileSync(filePath, "utf8"), basename(filePath), filePath);
  const packets = packetsAsRecorded(written ? [written] : [], ops, []);
  // The runs given here count as all there are: without one, a dispatched task is taken to wait
  // for the operator, not to be in flight.
  const known = { packets, runsByTask: new Map([[TASK, runs]]), runSnapshotComplete: true };
  const { groups } = groupLedgerRows({ ...ledgerFacts(ops, packets), ...known });
  return buildTowerSynthesis(
    ops,
    groups.flatMap(({ cards }) => cards),
  );
}
const said = (...seen: Parameters<typeof synthesisOf>) =>
  Object.fromEntries(
    synthesisOf(...seen).buckets.map(({ label, items }) => [label, items.map((it) => it.text)]),
  );

test("follows a task from its dispatch to its checks, and through a second round", async () => {
  await dispatch("d-1");
  const silent = `${TASK} is in flight — dispatched to codex (execute), no report in the window yet.`;
  const ofCodex = { taskId: TASK, agent: "codex", dispatchId: "d-1" };
  const run = runRecord("r", { ...ofCodex, status: "running", exitCode: null });
  expect(said(await read(), [run])).toMatchObject({ "Needs you": [], "In flight": [silent] });
  expect(said(await read())).toMatchObject({
    "Needs you": [`${TASK} waits for you — to run.`],
    "In flight": [],
  });

  returnWork();
  const claimed = await read();
  const unproven = "claimed, not proven — no verification bound in the window";
  // After thirty returns of other tasks, the return comes from another list.
  for (const ops of [claimed, { ...claimed, recentSignals: [] }]) {
    expect(said(ops)["Needs you"]).toEqual([`${TASK} awaits your review — ${unproven}.`]);
  }
  expect(buildTowerTicker(claimed).ticks[0]).toMatchObject({
    severity: "advisory",
    text: `codex returned ${TASK} — claims 37 pass — not checked yet`,
  });

  await verified("v-1");
  // The dispatch is at position 1, the return took 2 when the board was read, and so the checks
  // stand at 3.
  const passed = `${TASK} awaits your review — verification bound at chain #3.`;
  expect(said(await read())["Needs you"]).toEqual([passed]);

  // A new dispatch starts a new round. The checks of v-1 belong to the round of d-1 and must not
  // vouch for the second return, which is unproven again.
  await dispatch("d-2");
  returnWork("verdict=Again");
  expect(said(await read())["Needs you"]).toEqual([`${TASK} awaits your review — ${unproven}.`]);
});

test("counts each agent at work, also two on one task", async () => {
  await dispatch("d-1");
  await board.dispatch("claude", { id: "d-2" });
  const runs = Object.entries({ codex: "d-1", claude: "d-2" }).map(([agent, dispatchId]) =>
    runRecord(agent, { taskId: TASK, agent, dispatchId, status: "running", exitCode: null }),
  );
  const { headline, buckets } = synthesisOf(await read(), runs);
  // Two lanes are counted although both are on one task and share one item, with a folded note for
  // each agent.
  expect(headline).toContain("2 lanes in flight");
  const [inFlight] = buckets[1]?.items ?? [];
  const notes = inFlight?.folded.map(({ note }) => note).sort();
  expect(notes).toEqual(
    ["claude", "codex"].map((agent) => `dispatched to ${agent}, no report yet`),
  );
});

test("a return without a signal of its own waits for the operator too", async () => {
  await dispatch("d-1");
  // Recorded directly, without a block in the packet, and in the state RETURNED_UNREVIEWED rather
  // than RETURNED. The verdict names no number of tests, so the ticker mentions no claim.
  await board.record({
    ...{ id: "r-1", type: "agent_signal", taskId: TASK, agent: "codex", action: "manual_return" },
    ...{
      state: "RETURNED_UNREVIEWED",
      verdict: "I sorted the list.",
      at: new Date().toISOString(),
    },
    ...{ sourceKind: "report", sourcePath: "/report" },
  });
  const ops = await read();
  expect(said(ops)["Needs you"]).toEqual([expect.stringContaining("awaits your review")]);
  expect(buildTowerTicker(ops).ticks[0]?.text).toBe(`codex returned ${TASK} — not checked yet`);
});

test("doesn't say of work without checks that it wasn't checked yet", async () => {
  // The pin names the board's own folder instead of a separate copy; for such a lane the ticker
  // leaves out “not checked yet” and keeps only the claim.
  await board.dispatch("codex", { id: "d-1", pin: pinOf(board.boardFolderPath) });
  returnWork();
  expect(buildTowerTicker(await read()).ticks[0]?.text).toBe(
    `codex returned ${TASK} — claims 37 pass`,
  );
});

test("a task is settled once its checked work was accepted, and there is nothing to merge", async () => {
  await board.dispatch("codex", { id: "d-1" });
  returnWork();
  // The snapshot isn't used, but the reading is needed: it places the return at 2, so that the
  // checks at 3 come after it. isCheckOf ignores a check that isn't later than the return.
  await read();
  await verified("v-1");
  await board.record({ id: "a-1", type: "accept", taskId: TASK, agent: "codex", at: "2026-03-02" });
  const settled = `${TASK} settled — all 3 checks passed, bound at chain #3.`;
  expect(said(await read())).toEqual({ "Needs you": [], "In flight": [], Settled: [settled] });
});

test("reports a return that is only in the packet, but not its second copy", async () => {
  await dispatch("d-1");
  // The dispatch_id line gets this return withheld, as the status below shows. It names the
  // agent's own dispatch, so toldSignals strips the status and the ticker words it like any other
  // return.
  returnWork("verdict=Done\ndispatch_id=d-1");
  const told = (ops: OpsSnapshot) =>
    buildTowerTicker(ops).ticks.flatMap(({ kind, text }) => (kind === "signal" ? text : []));
  const withheld = await read();
  expect(withheld.recentSignals[0]?.assignmentStatus).toBe("assignment_unbound");
  // After thirty returns of other tasks, the return comes from another list.
  for (const ops of [withheld, { ...withheld, recentSignals: [] }]) {
    expect(said(ops)["Needs you"]).toEqual([expect.stringContaining("awaits your review")]);
  }
  const returned = [`codex returned ${TASK} — not checked yet`];
  expect(told(withheld)).toEqual(returned);
  // Same state, agent and round, but not withheld, so the first return now counts as its copy. The
  // snapshot still lists both; only the ticker leaves one out.
  returnWork("verdict=Done");
  const taken = await read();
  expect(taken.recentSignals).toHaveLength(2);
  expect(told(taken)).toEqual(returned);

  await dispatch("d-2");
  // This return names d-1 after d-2 was dispatched, so it doesn't answer the current round: the
  // task still waits to run, and the withheld return is highlighted for a decision.
  returnWork("verdict=Late\ndispatch_id=d-1");
  const late = await read();
  expect(said(late)["Needs you"]).toEqual([`${TASK} waits for you — to run.`]);
  expect(buildTowerTicker(late).amberCount).toBe(1);
  // The acceptance stands later in the chain than the late return, so awaitsDecision has nothing
  // left to ask and the highlight goes.
  await board.record({ id: "a-1", type: "accept", taskId: TASK, agent: "codex", at: "2026-03-02" });
  expect(buildTowerTicker(await read()).amberCount).toBe(0);
});

test("asks for nothing more after the operator accepted work in spite of its checks", async () => {
  await dispatch("d-1");
  returnWork();
  await read();
  await verified("v-1", { policyAllowed: false, allPassed: false, summary: "outside" });
  expect(said(await read())["Needs you"]).toEqual([expect.stringContaining("DENIED the return")]);
  await board.record({ id: "o-1", type: "accept_override", taskId: TASK, at: "2026-03-02" });
  // The override clears the request without making the task settled: no bucket keeps it.
  expect(said(await read())).toEqual({ "Needs you": [], "In flight": [], Settled: [] });
});

test("waits for the operator's ruling where a dispute's resolution asks for it", async () => {
  const at = "2026-03-02T10:00:00.000Z";
  const dispute = { taskId: TASK, disputeId: "dispute-1", at };
  const filed = { ...dispute, id: "1", question: "Which?", filedBy: "operator" };
  const resolved = { ...dispute, id: "2", resolutionId: "r", cascadeStop: "", hash: "" };
  // The two events share one disputeId, and only verdictKind changes between the calls, so a
  // difference in the result comes from it alone.
  const needed = async (verdictKind: string) => {
    const recentAuthorityEvents: OpsSnapshot["recentAuthorityEvents"] = [
      { ...filed, type: "dispute_filed" },
      { ...resolved, type: "resolution_recorded", verdictKind, prevHash: null },
    ];
    const { buckets } = buildTowerSynthesis({ ...(await read()), recentAuthorityEvents }, []);
    return buckets[0]?.items.map(({ text }) => text);
  };
  const decision = `Decision needed on ${TASK}: “Which?” (dispute-1).`;
  expect(await needed("operator_required")).toEqual([decision]);
  expect(await needed("override")).toEqual([]);
});

test("counts a direction that the operator chose as settled", async () => {
  const { boardFolderPath } = board;
  const ruling = { question: "Which one holds?", verdict: "The first", filedBy: "operator" };
  await fileOperatorOverride({ boardFolderPath, ...ruling });
  const ops = await read();
  expect(said(ops).Settled).toEqual([expect.stringMatching(/^Operator override on record/)]);
});

test("reports holds with the operator's reason, and only if the record proves them", async () => {
  await dispatch("d-1");
  await board.act("operator_hold", { operatorReason: "Wait for the audit" });
  const ops = await read();
  expect(said(ops)["Needs you"]).toEqual([`codex::${TASK} held by operator — Wait for the audit`]);
  expect(synthesisOf(ops).headline).toBe("1 item needs you: 1 active hold.");
  expect(buildTowerTicker(ops).ticks[0]).toMatchObject({
    trigger: "operator_hold",
    text: `Operator HELD codex::${TASK} at FULL_HUMAN — Wait for the audit`,
  });
  // Only the flag changes; the hold itself is still in the snapshot. The test thus shows that an
  // unproven hold is kept back rather than merely absent, and that the watch stamp reacts as well.
  const broken: OpsSnapshot = { ...ops, laneControlIntegrity: "unverifiable" };
  expect(said(broken)["Needs you"]).toEqual([expect.stringMatching(/^Lane holds: UNVERIFIABLE/)]);
  expect(buildTowerTicker(broken).ticks.map(({ kind }) => kind)).not.toContain("lane_control");
  expect(towerWatchModel(broken, buildTowerTicker(broken)).integrity.label).toBe("Fail closed");
  await board.act("operator_release", { operatorReason: "The audit is done" });
  // Release, hold and dispatch remain as three sentences with the newest first. The hold has lost
  // its highlight because heldLanes no longer lists it.
  expect(buildTowerTicker(await read())).toMatchObject({
    amberCount: 0,
    ticks: [{ text: expect.stringContaining("RELEASED") }, {}, {}],
  });
});

test("describes an empty board as empty", async () => {
  const ops = await read();
  const { headline, errata, asOf } = buildTowerSynthesis(ops, []);
  expect(headline).toBe(
    "Nothing needs you right now — no lanes in flight, nothing settled yet this window.",
  );
  expect(errata[1]).toEqual({
    text: "Window: 0 snapshot records · chain head unavailable.",
    citations: [],
  });
  expect(asOf).toBeUndefined();
  // An empty board passes the lane-control check, yet with the chain head at 0 the stamp claims
  // nothing.
  expect(towerWatchModel(ops, buildTowerTicker(ops)).integrity.label).toBe("Nothing checked yet");
});

test("combines sentences of the same kind, and describes the newest fifty entries", async () => {
  const ops = await read();
  // The number becomes both the id and the second, padded to two digits, so 0 to 59 give valid
  // times in rising order.
  const signal = (number: number): RecentSignal => ({
    ...{ id: `s-${number}`, type: "agent_signal", taskId: `TASK-${number}`, agent: "codex" },
    ...{ state: "RETURNED", sourceKind: "packet", sourcePath: "", ingestedAt: "" },
    ...{ at: `2026-03-02T10:00:${String(number).padStart(2, "0")}Z`, verdict: "Done" },
  });
  const recentSignals = Array.from({ length: 60 }, (_, at) => signal(at));
  const { ticks } = buildTowerTicker({ ...ops, recentSignals });
  // Of 60 entries the limit keeps 50: numbers 59 down to 10, with 0 to 9 cut off.
  expect([ticks.length, ticks[0]?.id, ticks.at(-1)?.id]).toEqual([50, "s-59", "s-10"]);
  const blocked = ledgerRowOf("TASK-3", {
    standing: standingAt("ended", { state: "BLOCKED" }),
    lane: { ...ledgerRowOf("").lane, blockedReason: "No\n key" },
  });
  const chainTruth = { state: "RETURNED", at: "2026-03-03" };
  // Only TASK-2 is given a chainTruth, and it is folded before TASK-1 although it is passed
  // second. The blocked row counts as an active hold, and the line break in its reason becomes a
  // single space.
  const rows = [ledgerRowOf("TASK-1"), ledgerRowOf("TASK-2", { chainTruth }), blocked];
  const synthesis = buildTowerSynthesis(ops, rows);
  expect(synthesis.headline).toBe("3 items need you: 2 merges awaiting review · 1 active hold.");
  const [merges, hold] = synthesis.buckets[0]?.items ?? [];
  expect(merges?.text).toBe("2 lanes await your review — 2 claimed, not proven.");
  expect(merges?.folded.map(({ taskId }) => taskId)).toEqual(["TASK-2", "TASK-1"]);
  expect(hold?.text).toBe("TASK-3 is blocked — No key.");
});

// Each row gives a name, the fields that change on a plain return, the expected trigger and the
// wording. The first two rows must be highlighted; null stands for an advisory sentence.
test.each<[string, Partial<RecentSignal>, string | null, RegExp]>([
  ["a watchdog", { action: "watchdog", state: "STALE" }, "watchdog", /^Watchdog signal from/],
  ["nothing", { verdict: "<verdict>" }, "return_without_verdict", /without a verdict/],
  ["a report alone", { verdict: "", report: "r.md" }, null, /not checked yet$/],
  ["another state", { state: "IN_PROGRESS" }, null, /signalled IN_PROGRESS on TASK-1 — Done$/],
])("a signal that holds %s", async (_, changes, trigger, text) => {
  const ops = await read();
  const signal: RecentSignal = {
    ...{ id: "s", type: "agent_signal", taskId: "TASK-1", agent: "codex", state: "RETURNED" },
    ...{ sourceKind: "packet", sourcePath: "", at: "", ingestedAt: "", verdict: "Done" },
    ...changes,
  };
  const [tick] = buildTowerTicker({ ...ops, recentSignals: [signal] }).ticks;
  expect(tick?.trigger).toBe(trigger);
  expect(tick?.text).toMatch(text);
});

test("says of checks that they failed only if one did", async () => {
  await dispatch("d-1");
  const result = async (changes: Partial<RecentVerify>) => {
    // The changes serve as the id, which keeps the three entries apart and lets the matching tick
    // be found.
    const id = JSON.stringify(changes);
    await verified(id, { allPassed: false, ...changes });
    return buildTowerTicker(await read()).ticks.find((tick) => tick.id === id)?.text;
  };
  // failCount is 0 unless given, so the second case has 3 checks without a failure and the third
  // has none to run; neither may be called failed.
  const said = [
    await result({ failCount: 1 }),
    await result({ infraCount: 3 }),
    await result({ checkCount: 0 }),
  ];
  const results = ["1 of 3 checks failed", "checks could not run", "no checks ran"];
  expect(said).toEqual(results.map((text) => `Verification for ${TASK}: ${text} · pin intact`));
});
