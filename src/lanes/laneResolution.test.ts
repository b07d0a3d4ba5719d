/*
 * Tests three decisions: which lane and packet a question resolves to, whether a lane counts as
 * held, and how a damaged event chain is classified. The inputs are small hand-built objects cast
 * to the board's types, so they carry just the fields that these checks need. The cases for
 * resolving a lane share one set of dispatches and holds.
 */
import { describe, expect, it } from "vitest";
import type { HeldLane } from "../../common/board/lanes.js";
import type { EventChainStatus, RecentDispatch } from "../../common/board/opsSnapshot.js";
import {
  eventChainDispatchRefusal,
  eventChainProblem,
  eventChainTexts,
} from "../board/eventChainProblem.js";
import { laneHoldState } from "./laneHold.js";
import { type LaneQuestion, resolveLaneTarget } from "./resolveLaneTarget.js";

const TASK = "TASK-0042";

/**
 * A missing position leaves the key out altogether, which is how an unproven dispatch is
 * represented here.
 */
function dispatch(agent: string, chainPosition: number | undefined, packetPath: string) {
  return {
    taskId: TASK,
    id: packetPath,
    agent,
    packetPath,
    at: "2026-01-01",
    ...(chainPosition && { chainPosition }),
  } as RecentDispatch;
}

/**
 * The agent goes into the lane id unchanged, so callers must pass it in the lower-case form that a
 * computed lane id has.
 */
function hold(agent: string): HeldLane {
  return { taskId: TASK, agent, laneId: `${agent}::${TASK}`, packetPath: "/held" } as HeldLane;
}

describe("the lane that a verb applies to", () => {
  // The newest proven dispatch is the one at 30, so "/new" is expected. The unpositioned one comes
  // last in the list, so picking by list order would wrongly give "/unproven".
  const claude = [
    dispatch("Claude", 12, "/old"),
    dispatch("Claude", 30, "/new"),
    dispatch("Claude", undefined, "/unproven"),
  ];
  // The recent list holds just the unpositioned dispatch, so "/new" can be found only through the
  // open lanes. Kimi has a hold but no dispatch, which makes it the second candidate when no agent
  // is named.
  const ops = {
    recentDispatches: claude.slice(2),
    openLaneDispatches: claude,
    heldLanes: [hold("kimi")],
  };
  it.each<[string, LaneQuestion, object]>([
    [
      "is the one that the caller names",
      { taskId: " task-0042 ", agentId: "Codex", packetPath: "/p" },
      { target: { laneId: "codex::TASK-0042", packetPath: "/p" } },
    ],
    [
      "takes the packet of the newest proven dispatch",
      { taskId: TASK, agentId: "claude", ops },
      { target: { packetPath: "/new" } },
    ],
    [
      "is known by a hold alone",
      { taskId: TASK, agentId: "Kimi", ops },
      { target: { packetPath: "/held" } },
    ],
    [
      "isn't guessed between two",
      { taskId: TASK, ops },
      { kind: "ambiguous", laneIds: ["claude::TASK-0042", "kimi::TASK-0042"] },
    ],
    [
      "belongs to the agent's id, not to its label",
      {
        taskId: TASK,
        ops: {
          recentDispatches: [{ ...dispatch("Claude Code", 1, "/p"), agentId: "claude" }],
          heldLanes: [],
          openLaneDispatches: [],
        },
      },
      { target: { laneId: "claude::TASK-0042" } },
    ],
    [
      "needs a packet",
      { taskId: TASK, agentId: "Codex", ops },
      { reason: "packet-path-unavailable" },
    ],
    ["needs a lane", { taskId: "TASK-1", ops }, { reason: "lane-unavailable" }],
    ["needs a task", { taskId: " ", ops }, { reason: "invalid-task" }],
  ])("%s", (_, question, expected) => {
    // Compares only the fields listed in each case, so a result may contain more than these.
    expect(resolveLaneTarget(question)).toMatchObject(expected);
  });
});

it("shows a lane as free only if a verified record says so", () => {
  const heldLanes = [hold("claude")];
  expect(
    laneHoldState({ laneControlIntegrity: "verified", heldLanes }, "task-0042", "Claude").kind,
  ).toBe("held");
  expect(laneHoldState({ laneControlIntegrity: "verified", heldLanes }, TASK, "codex").kind).toBe(
    "unheld",
  );
  // The same hold that gave "held" above is present here, but without verified integrity it
  // doesn't count.
  expect(
    laneHoldState({ laneControlIntegrity: "unverifiable", heldLanes }, TASK, "claude").kind,
  ).toBe("unverifiable");
  expect(laneHoldState(null, TASK, "claude").kind).toBe("unverifiable");
});

it("tells a changed entry from a record that only a crash left unfinished", () => {
  // Both flags matter: a broken chain is reported as changed only if its records are invalid and
  // the last write wasn't left unfinished.
  const broken = (recordsValid: boolean, lastWriteUnfinished: boolean) =>
    ({ status: "broken", check: { recordsValid }, lastWriteUnfinished }) as EventChainStatus;
  const problems = [
    broken(true, false),
    broken(false, true),
    broken(false, false),
    { status: "unreadable", reason: "busy" } as const,
    { status: "verified" } as const,
  ].map((eventChain) => [
    eventChainProblem({ eventChain }),
    eventChainDispatchRefusal({ eventChain }),
  ]);
  // Each pair is the problem and the refusal to dispatch. An unconfirmed chain is a problem, yet
  // its refusal is null.
  expect(problems).toEqual([
    ["unconfirmed", null],
    ["unconfirmed", null],
    ["changed", eventChainTexts.changedDispatch],
    ["unreadable", eventChainTexts.unreadableDispatch],
    [null, null],
  ]);
});
