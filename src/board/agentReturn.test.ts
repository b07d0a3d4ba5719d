/*
 * Checks how an agent's report is chosen when a packet's blocks and the record's entry compete.
 * The first tests drive `newestAgentReturn` with entries that are equal to, newer than or worded
 * differently from the block. The last one follows a single packet through several readers, which
 * must all quote the agent and not the block written after it.
 */
import { expect, test } from "vitest";
import type { LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import { nextActionForPacket } from "../lanes/ledger/boardAdvice.js";
import { proofOfPacket } from "../lanes/ledger/proof.js";
import { standingAt } from "../lanes/testing/ledgerRows.js";
import { latestAgentSignal, newestAgentReturn } from "./agentReturn.js";
import { returnWatermark } from "./evidenceLinks.js";
import { testPacket } from "./testing/packets.js";

/**
 * An entry of codex without time or text; `changes` comes last and so overrides any of these
 * fields.
 */
const onRecord = (changes: Partial<LatestLaneReturn>): LatestLaneReturn => ({
  taskId: "TASK-1",
  agent: "codex",
  eventId: "e",
  chainPosition: 9,
  chainHash: "h",
  ...changes,
});

test("uses the agent's newest report, from the packet or from the record", () => {
  const codex = {
    agent: "codex",
    state: "RETURNED",
    verdict: "First.",
    files_changed: "a.ts",
    at: "2026-03-02T10:00:00Z",
  };
  // The blocks are in writing order. The last one is a check and not a report, so it must never be
  // the answer.
  const packet = testPacket(
    "TASK-1",
    "RETURNED",
    codex,
    { agent: "claude", state: "RETURNED", verdict: "Mine.", at: "2026-03-02T12:00:00Z" },
    { action: "verify", state: "RETURNED", verdict: "verification passed" },
  );
  const said = (entry?: LatestLaneReturn) => {
    const found = newestAgentReturn(packet, entry);
    return [found?.signal.verdict, found?.isFromRecord];
  };
  // Without an entry the blocks of every agent count, and the last agent block is claude's.
  expect(said()).toEqual(["Mine.", false]);
  // The entry belongs to codex, so claude's block is filtered out although it is newer. At equal
  // times, 10:00 on both sides, the packet's block wins.
  expect(said(onRecord({ verdict: "First.", at: codex.at }))).toEqual(["First.", false]);
  // Here the record is an hour ahead of codex's block, 11:00 against 10:00, so its entry is used.
  expect(said(onRecord({ verdict: "Second.", at: "2026-03-02T11:00:00Z" }))).toEqual([
    "Second.",
    true,
  ]);
  expect(newestAgentReturn(testPacket("TASK-1", "READY"), undefined)).toBeNull();
});

test("recognizes a block without a time by its text, and takes the time from the record", () => {
  // The block has neither a time nor an agent, so it passes the lane filter and only its text can
  // be compared.
  const packet = testPacket("TASK-1", "RETURNED", { state: "RETURNED", verdict: "Sorted." });
  const at = "2026-03-02T10:00:00Z";
  const same = newestAgentReturn(packet, onRecord({ verdict: "Sorted.", at }));
  expect(same).toMatchObject({ isFromRecord: false, signal: { at, owner: "codex" } });
  // "Sorted." doesn't begin with "Again.", so the block counts as outdated and the entry replaces
  // it.
  const other = newestAgentReturn(packet, onRecord({ verdict: "Again.", at }));
  expect(other).toMatchObject({ isFromRecord: true, signal: { verdict: "Again." } });
});

test.each([
  { action: "verify", state: "BLOCKED", verdict: "verification FAILED — 0/1 checks passed" },
  { action: "gauntlet_verdict", state: "BLOCKED", verdict: "Upheld." },
])("ignores the later block %j, which isn't from the agent", (own) => {
  // Both blocks have the state BLOCKED, so the state alone can't tell the agent's block from the
  // later one.
  const said = { agent: "codex", state: "BLOCKED", verdict: "The key is missing." };
  const packet = testPacket("TASK-1", "BLOCKED", said, own);
  expect(latestAgentSignal(packet)?.verdict).toBe(said.verdict);
  expect(returnWatermark(packet.lastSignal)).toBeUndefined();
  // Neutral values for the other inputs of `proofOfPacket`, leaving the claim to come from the
  // packet's blocks.
  const facts = {
    heldLanes: [],
    needsOperator: false,
    lostReturns: [],
    run: null,
    agentReport: null,
    standing: standingAt("ended"),
  };
  expect(proofOfPacket({ packet, integrity: "verified", ...facts }).claim).toBe(said.verdict);
  expect(nextActionForPacket(packet).reason).toBe(`Blocked: ${said.verdict}`);
});
