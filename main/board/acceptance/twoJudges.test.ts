/*
 * Sets the page's view of a task against what the main process really does with the same board.
 * The first two tests write records to a log, read the snapshot for the page's state and ask the
 * accept gate about the same log, so both judges work from one source. The last test takes the
 * acts that the page would offer for a task and carries them out on a real board, where an act
 * that is refused by an error fails the test.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import {
  factsByTask,
  type StandingAct,
  type TaskStanding,
  taskStanding,
} from "../../../common/board/standing.js";
import { resolveLaneVerifyState } from "../../../src/lanes/verifyState.js";
import type { DispatchPin } from "../../copies/dispatchPin.js";
import { makeBoard } from "../../record/testing/boards.js";
import { writeLongLog } from "../../record/testing/longLog.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { dispatchPacketToAgent } from "../dispatch/dispatch.js";
import { packetOf, pinOf } from "../lanes/testing/chain.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { TASK as OFFERED, TASK_CASES } from "../readModel/testing/taskCases.js";
import { resolveChainAcceptGate } from "./acceptGate.js";
import {
  armed,
  dispatch,
  REFUSED_LANES,
  returned,
  TASK,
  VERIFIED_LANES,
} from "./testing/laneCases.js";

test.each([...VERIFIED_LANES, ...REFUSED_LANES])(
  "the page never promises what the gate refuses: $what",
  async ({ records, asked, page, gateKnowsMore = false }) => {
    const board = await makeBoard();
    // Going through JSON drops the fields that a case sets to undefined, so they are truly absent
    // from the log. The time is only a default, as a record's own `at` is spread after it.
    await writeLongLog(board, records.length, (index) =>
      JSON.parse(JSON.stringify({ at: "2026-03-02T10:00:00.000Z", ...records[index] })),
    );
    // The page always needs an agent, and the gate is asked for the same one. A case that names
    // none is judged for Codex, even where two lanes exist.
    const agentId = asked?.agentId ?? "codex";
    const state = resolveLaneVerifyState(await readOpsSnapshot(board), TASK, agentId);
    expect(state.kind).toBe(page);
    const { green } = await resolveChainAcceptGate(board, TASK, { agentId });
    // Equality in both directions: the page may not show "passed" for a refused lane unless the
    // case is marked, and the gate may not refuse what the page passes.
    expect(green).toBe(page === "passed" && !gateKnowsMore);
  },
);

// Each row builds its records from a pin to a real folder. The fourth value, if there is one, is
// written there as the copy's present check file, so a row can tell checks that were in the
// dispatch from checks that appeared later.
test.each<[what: string, records: (pin: DispatchPin) => object[], page: string, now?: string]>([
  ["before a return", (pin) => [dispatch({ pin })], "never_run"],
  ["returned", (pin) => [dispatch({ pin }), returned("codex")], "no_exam"],
  ["returned with checks of its own", (pin) => [dispatch({ pin }), returned("codex")], "new", "{}"],
  [
    "sent back, and started again",
    (pin) => [dispatch({ pin }), returned("codex"), dispatch({ pin, id: "d-2" })],
    "never_run",
  ],
  ["waiting for a review", (pin) => [{ ...armed, pin }, returned("codex")], "never_run"],
  [
    "returned where path rules are still to be compared",
    (pin) => [
      dispatch({ pin: { ...pin, policyConfig: { present: true, sha256: "" } } }),
      returned("codex"),
    ],
    "never_run",
  ],
  [
    "started with checks, which its agent deleted",
    (pin) => [
      dispatch({ pin: { ...pin, verifyConfig: { present: true, sha256: "" } } }),
      returned("codex"),
    ],
    "never_run",
  ],
])("the page says that there are no checks, and the gate passes nothing: %s", async (...row) => {
  const [, recordsOf, page, now] = row;
  const board = await makeBoard();
  // This must be a real folder beside the board, because what the page shows depends on the files
  // that lie in it.
  const copy = `${board}-copy`;
  await mkdir(path.join(copy, ".corvane"), { recursive: true });
  if (now) await writeFile(path.join(copy, ".corvane", "verify.json"), now);
  const records = recordsOf(pinOf(copy));
  await writeLongLog(board, records.length, (index) =>
    JSON.parse(JSON.stringify({ at: "2026-03-02T10:00:00.000Z", ...records[index] })),
  );
  const state = resolveLaneVerifyState(await readOpsSnapshot(board), TASK, "codex");
  // A state with the field `areNew` is reported as "new" whatever its kind, which sets it apart
  // from the other states without checks.
  expect("areNew" in state ? "new" : state.kind).toBe(page);
  expect(await resolveChainAcceptGate(board, TASK)).toMatchObject({ green: false });
});

/** How each offered act is sent. The others need a repository or an agent program. */
const SENT: Partial<Record<StandingAct, (task: TaskStanding) => Partial<PacketEventRequest>>> = {
  // An accept by hand without a verification needs a reason, so one is sent along.
  accept: () => ({ action: "accept", state: "AUDITED", overrideReason: "Tried by hand." }),
  requestChanges: () => ({
    ...{ action: "request_changes", state: "IN_PROGRESS", changeRequestReason: "More." },
  }),
  // The state to return to comes from the task's standing, not from a fixed value.
  unpark: ({ resumedState }) => ({ action: "claim", state: resumedState }),
  unblock: ({ resumedState }) => ({ action: "unblock", state: resumedState }),
  release: () => ({
    ...{ action: "operator_release", operatorReason: "Go on.", autonomyLevel: "FULL_HUMAN" },
  }),
};

test.each(TASK_CASES)(
  "the main process does what is offered for a task that was $what",
  async ({ state, records, observed }) => {
    // Builds a fresh board with the same packet and records on each call. An act changes its
    // board, so every act gets one of its own and none sees the effects of another.
    const makeTask = async () => {
      const boardFolderPath = await makeBoard();
      const filePath = path.join(boardFolderPath, "queue", `${OFFERED}-work.md`);
      await writeFile(filePath, `# ${OFFERED} - Work\nState: ${state}\n\nSee docs/report.md\n`);
      if (records.length > 0) {
        await writeLongLog(boardFolderPath, records.length, (index) => {
          const record = JSON.stringify({ at: "2026-03-02T10:00:00.000Z", ...records[index] });
          // The records of the cases name a made-up packet path. It is replaced in the serialized
          // text, so that it is changed wherever it occurs and the records belong to the file just
          // written.
          return JSON.parse(record.replaceAll(packetOf(OFFERED), filePath));
        });
      }
      const facts = factsByTask(await readOpsSnapshot(boardFolderPath))(OFFERED);
      // The facts must come from a verified record, or the offered acts would be judged on another
      // basis than the one meant here.
      expect(facts.isVerified).toBe(true);
      const task = taskStanding(state, facts, observed);
      return {
        task,
        target: { boardFolderPath, filePath, taskId: OFFERED, verdict: "As agreed." },
      };
    };
    const { task } = await makeTask();
    // A task with lanes offers its acts for each lane and agent. Without lanes the task's own acts
    // are tried in the name of Codex.
    for (const { agent, acts } of task.lanes.length > 0
      ? task.lanes
      : [{ agent: "codex", acts: task.acts }]) {
      for (const act of acts) {
        const request = SENT[act]?.(task);
        // An act without an entry in SENT is skipped, except "start", which is sent as a dispatch
        // instead of a packet event.
        if (!request && act !== "start") continue;
        const { target } = await makeTask();
        await (request
          ? appendPacketEvent({ ...target, agentId: agent, ...request })
          : dispatchPacketToAgent({ ...target, agent, agentId: agent }));
      }
    }
  },
);
