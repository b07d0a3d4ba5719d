/*
 * Runs batches with fake prepare and start steps and compares the steps requested with the last
 * progress shown for each task. runBatch can make one named step fail or stop scheduling after
 * one, which covers the ways a batch ends early. The other tests check which selections are
 * refused at the outset, and how a task's dependencies decide whether it may join a batch.
 */
import { expect, test } from "vitest";
import type { PacketRecord } from "../board/packetRecord.js";
import { testPacket } from "../board/testing/packets.js";
import { runRecord } from "../runs/testing/runRecord.js";
import {
  type BatchProgress,
  batchEligibilityMessage,
  runIndependentBatch,
} from "./independentBatch.js";

/**
 * A file hash is set because a task without one isn't eligible. `changes` comes last, so a test
 * can spoil a single property.
 */
const ready = (id: string, changes: Partial<PacketRecord> = {}): PacketRecord => ({
  ...testPacket(id, "READY"),
  fileHash: "hash",
  ...changes,
});
const select = (...packets: PacketRecord[]) =>
  packets.map((packet) => ({ packet, agentId: "codex" }));

/** Runs a batch in which some steps fail. Returns what was requested and what is shown. */
async function runBatch(
  selections: ReturnType<typeof select>,
  { failing = "", stopAfter = "" } = {},
) {
  const asked: string[] = [];
  // A later note replaces the earlier one of the same task, so the tests see the phase in which
  // each task ended.
  const notes = new Map<string, BatchProgress>();
  const ask = (step: string) => {
    // Recorded before the failure is thrown, so a failing step is in the list as well.
    asked.push(step);
    // The error has the wrapping that Electron puts around errors from a remote method. The note
    // must show just "It is held".
    if (step === failing) throw new Error("Error invoking remote method 'x': Error: It is held");
  };
  await runIndependentBatch(selections, {
    async prepare({ packet }) {
      ask(`prepare ${packet.id}`);
      return { taskId: packet.id };
    },
    async start({ taskId }) {
      ask(`start ${taskId}`);
      return runRecord(`run-${taskId}`);
    },
    // With the default, an empty string, this stays true, because each recorded step has a name.
    continueScheduling: () => !asked.includes(stopAfter),
    progress: (taskId, progress) => notes.set(taskId, progress),
  });
  return { asked, notes };
}

test("starts the tasks one after another, and stops at the first failure", async () => {
  const { asked, notes } = await runBatch(
    select(ready("TASK-1"), ready("TASK-2"), ready("TASK-3")),
    {
      failing: "start TASK-2",
    },
  );
  // TASK-3 isn't even prepared, and it has no entry in the notes below.
  expect(asked).toEqual(["prepare TASK-1", "start TASK-1", "prepare TASK-2", "start TASK-2"]);
  expect([...notes]).toEqual([
    [
      "TASK-1",
      {
        phase: "running",
        note: "Supervisor recorded run-TASK-1. Review its result after it returns.",
      },
    ],
    [
      "TASK-2",
      {
        phase: "needs-attention",
        note: "It is held. Check the task and run record before retrying.",
      },
    ],
  ]);
});

test("starts no more tasks after the operator stops the batch", async () => {
  // Scheduling is still allowed when TASK-1 begins, and is off once its preparation was recorded.
  // The batch therefore ends between the two steps, and TASK-2 isn't touched.
  const { asked, notes } = await runBatch(select(ready("TASK-1"), ready("TASK-2")), {
    stopAfter: "prepare TASK-1",
  });
  expect(asked).toEqual(["prepare TASK-1"]);
  expect(notes.get("TASK-1")?.note).toBe("Handoff prepared; scheduling stopped before run start.");
});

// Nine is one more than the limit. In the fourth case TASK-1 is fine, but one unfit task refuses
// the whole batch.
test.each([
  ["nothing", [], "between one and eight"],
  [
    "nine tasks",
    select(..."123456789".split("").map((n) => ready(`TASK-${n}`))),
    "between one and eight",
  ],
  ["a task twice", select(ready("TASK-1"), ready("TASK-1")), "only once"],
  [
    "a task that isn't ready any more",
    select(ready("TASK-1"), ready("TASK-2", { state: "IN_PROGRESS" })),
    "TASK-2: Only Ready tasks can start in an independent batch.",
  ],
  ["no agent", [{ packet: ready("TASK-1"), agentId: "" }], "TASK-1: Choose an agent."],
])("refuses %s before anything is started", async (_what, selections, message) => {
  await expect(runBatch(selections)).rejects.toThrow(message);
});

test("waits for the signed acceptances of the tasks that another one depends on", () => {
  const packet = ready("TASK-3", { dependsOn: ["TASK-1", "TASK-2"] });
  const blockers = [
    { taskId: "TASK-1", reason: "TASK-1 has none" },
    { taskId: "TASK-2", reason: "TASK-2 was changed" },
  ];
  const release = { taskId: "TASK-3", released: false, blockers };
  // Undefined means that releases aren't requested, so the operator has to look at the
  // dependencies himself.
  expect(batchEligibilityMessage(packet, undefined)).toBe(
    "Dependencies require individual review: TASK-1, TASK-2.",
  );
  // A release that belongs to another task counts as an answer that hasn't arrived, even though it
  // has blockers to show.
  expect(batchEligibilityMessage(packet, { ...release, taskId: "TASK-9" })).toMatch(/^Checking/);
  expect(batchEligibilityMessage(packet, release)).toBe(
    "Waiting for a signed acceptance: TASK-1 has none; TASK-2 was changed.",
  );
  expect(batchEligibilityMessage(packet, { ...release, released: true })).toBeNull();
});
