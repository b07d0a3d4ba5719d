import { expect, test } from "vitest";
import { resolveLaneVerifyState } from "../../../src/lanes/verifyState.js";
import { makeBoard } from "../../record/testing/boards.js";
import { writeLongLog } from "../../record/testing/longLog.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { resolveChainAcceptGate } from "./acceptGate.js";
import { REFUSED_LANES, TASK, VERIFIED_LANES } from "./testing/laneCases.js";

test.each([...VERIFIED_LANES, ...REFUSED_LANES])(
  "the page never promises what the gate refuses: $what",
  async ({ records, asked, page, gateKnowsMore = false }) => {
    const board = await makeBoard();
    await writeLongLog(board, records.length, (index) =>
      JSON.parse(JSON.stringify({ at: "2026-03-02T10:00:00.000Z", ...records[index] })),
    );
    const agentId = asked?.agentId ?? "codex";
    const state = resolveLaneVerifyState(await readOpsSnapshot(board), TASK, agentId);
    expect(state.kind).toBe(page);
    const { green } = await resolveChainAcceptGate(board, TASK, { agentId });
    expect(green).toBe(page === "passed" && !gateKnowsMore);
  },
);
