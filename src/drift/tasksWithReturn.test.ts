/*
 * Checks which return is picked from each task's signals, and in which order the tasks are
 * offered.
 */
import { expect, it } from "vitest";
import { testPacket } from "../board/testing/packets.js";
import { tasksWithReturn } from "./tasksWithReturn.js";

it("offers the agents' reports, newest first, and nothing that Ostrand wrote", () => {
  const returned = (at: string, verdict: string) => ({
    state: "REVIEW_READY",
    agent: "codex",
    verdict,
    at,
  });
  // TASK-1 has only a console entry and drops out. TASK-2's later "verify" entry must not replace
  // the agent's "Sorted".
  const packets = [
    testPacket("TASK-1", "READY", { action: "create_packet", verdict: "Packet created." }),
    testPacket("TASK-2", "RETURNED", returned("2026-03-01T10:00:00Z", "Sorted"), {
      action: "verify",
      verdict: "verification passed",
      at: "2026-03-01T11:00:00Z",
    }),
    testPacket("TASK-3", "RETURNED", returned("2026-03-02T10:00:00Z", "Moved")),
  ];
  expect(tasksWithReturn(packets, []).map(({ returned: { text } }) => text)).toEqual([
    "verdict: Moved",
    "verdict: Sorted",
  ]);
});
