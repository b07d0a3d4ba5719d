/*
 * Pins the exact ids and default values of the events that a project writes, because the ids are
 * rebuilt from the project on each call and have to come out the same.
 */
import { expect, it } from "vitest";
import { missionBroadcastEvent, missionInitEvent, operatorActionEvent } from "./missionEvents.js";

/**
 * The empty missionId and agent list force both fallbacks: a mission id derived from the project
 * id, and the default targets.
 */
const PROJECT = { id: "p-lq2x-ab12", missionId: "", title: "Fix login", agents: [] };
const AT = "2026-05-01T10:00:00.000Z";

it("gives the events of one project the same ids", () => {
  expect(missionInitEvent(PROJECT, AT).missionId).toBe("mission-lq2x-ab12");
  // Sequence 0 stays in the transmission id, while recordCount is raised to 1.
  expect(missionBroadcastEvent({ project: PROJECT, text: "Go", sequence: 0, at: AT })).toEqual({
    type: "broadcast",
    missionId: "mission-lq2x-ab12",
    transmissionId: "tx-lq2x-ab12-0",
    text: "Go",
    targets: ["claude", "codex", "cursor"],
    bundle: {
      hash: "project-shell-p-lq2x-ab12-tx-lq2x-ab12-0",
      recordCount: 1,
      scope: "p-lq2x-ab12",
      isPlaceholder: true,
    },
    dispatchedAt: AT,
    from: "operator",
  });
});

// The second label has no letters or digits, which leaves an empty slug and brings in the fallback
// "action".
it.each([
  ["Launch the models on this", "launch-the-models-on-this"],
  ["…!", "action"],
])("names the action %j", (label, slug) => {
  // The two sequences differ so that swapping them would fail.
  const action = { project: PROJECT, label, actionSequence: 6, transmissionSequence: 2 };
  expect(operatorActionEvent(action)).toMatchObject({
    actionId: `act-lq2x-ab12-6-${slug}`,
    transmissionId: "tx-lq2x-ab12-2",
  });
});
