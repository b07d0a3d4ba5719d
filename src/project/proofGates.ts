/*
 * Defines the four lane gates of a plan and works out their state from facts about the crew.
 * `deriveProofGates` first reduces the facts to counts, then lets the function for each basis in
 * `LANE_GATE_STATES` turn these counts into a state and a text. Only verification and promotion
 * can reach "verified"; acceptance and reconciliation stop at "ready". Gates for roadmap risks are
 * carried over from the plan, but as pending.
 */
import type { ProjectPlan, ProofGate } from "./projectRecord.js";

/**
 * The proof gates of a project's plan: what the record must show of the crew's work before it counts
 * as proven.
 */

type LaneBasis = "lane-verification" | "lane-acceptance" | "lane-promotion" | "lane-reconciliation";

/**
 * The order here is the order of the gates in a plan. State and detail are starting values, which
 * `deriveProofGates` replaces.
 */
const LANE_GATES: readonly (ProofGate & { basis: LaneBasis })[] = [
  {
    id: "mission-lane-verification",
    basis: "lane-verification",
    title: "Committed lane checks passed",
    detail: "No selected crew lane has chain-derived passing checks yet.",
    state: "pending",
  },
  {
    id: "mission-lane-acceptance",
    basis: "lane-acceptance",
    title: "Operator lane decision recorded",
    detail: "No returned work was accepted yet.",
    state: "pending",
  },
  {
    id: "mission-lane-promotion",
    basis: "lane-promotion",
    title: "Lane promotions chain-recorded",
    detail: "No accepted work was merged yet.",
    state: "pending",
  },
  {
    id: "mission-lane-reconciliation",
    basis: "lane-reconciliation",
    title: "Narrative reconciliation available",
    detail: "No return was compared with its changes yet.",
    state: "pending",
  },
];

export const LANE_PROOF_BASES: ReadonlySet<ProofGate["basis"]> = new Set(
  LANE_GATES.map(({ basis }) => basis),
);

/** The gates that every plan contains. */
export function laneProofGates(): ProofGate[] {
  // Copies each gate, so that a caller who changes one doesn't alter the shared templates.
  return LANE_GATES.map((gate) => ({ ...gate }));
}

/** Whether the gate can verify work. An acceptance or a comparison with the changes can't. */
export function isPromotionOrVerificationBasis({ basis }: ProofGate): boolean {
  // A gate without a basis counts as able to verify, while one for a roadmap risk doesn't.
  return basis === undefined || basis === "lane-verification" || basis === "lane-promotion";
}

/** What is known about one agent's work. All facts except the first require a return. */
export interface LaneProofFacts {
  taskBacked: boolean;
  returned: boolean;
  checksPassed: boolean;
  reconciled: boolean;
}

/**
 * Counted once per task, because several agents can work on a task but only one agent's work is
 * accepted.
 */
export interface TaskProofFacts {
  accepted: boolean;
  merged: boolean;
}

export interface CrewProofFacts {
  lanes: readonly LaneProofFacts[];
  tasks: readonly TaskProofFacts[];
  promotionAvailable: boolean;
}

/** Updates the plan's gates from the current work of the crew. The result isn't stored. */
export function deriveProofGates(plan: ProjectPlan, facts: CrewProofFacts): ProjectPlan {
  const counts = countFacts(facts);
  // The promotion gate is left out while promotion isn't available, unless something was merged
  // already: that result must remain visible.
  const laneGates = LANE_GATES.filter(
    ({ basis }) => basis !== "lane-promotion" || facts.promotionAvailable || counts.merged > 0,
  ).map(({ basis, ...gate }): ProofGate => {
    const stored = plan.proofGates.find((one) => one.basis === basis);
    // The order of the spreads decides: a stored id or title wins over the template, but the state
    // and detail from the counts win over both. A stored "verified" therefore can't outlive the
    // facts behind it.
    return { ...gate, ...stored, basis, ...LANE_GATE_STATES[basis](counts) };
  });
  // Gates with any other basis, or with none, don't get into the result.
  const riskGates = plan.proofGates
    .filter(({ basis }) => basis === "roadmap-risk")
    .map((gate): ProofGate => ({ ...gate, state: "pending" }));
  return { ...plan, proofGates: [...laneGates, ...riskGates] };
}

type Counts = ReturnType<typeof countFacts>;

function countFacts({ lanes, tasks }: CrewProofFacts) {
  // Checks and reconciliations count only for returned lanes. With three lanes, two with passing
  // checks but only one of these returned, `checked` is 1.
  const returned = lanes.filter((lane) => lane.returned);
  return {
    lanes: lanes.length,
    taskBacked: lanes.filter(({ taskBacked }) => taskBacked).length,
    returned: returned.length,
    checked: returned.filter(({ checksPassed }) => checksPassed).length,
    reconciled: returned.filter(({ reconciled }) => reconciled).length,
    tasks: tasks.length,
    accepted: tasks.filter(({ accepted }) => accepted).length,
    merged: tasks.filter(({ merged }) => merged).length,
  };
}

type GateState = Pick<ProofGate, "state" | "detail">;

/**
 * Verification and reconciliation are measured in lanes, acceptance and promotion in tasks. For
 * example, 3 lanes with 2 returned and 1 checked give "ready" and a text that begins with "1/3
 * selected crew lanes". With no lanes or tasks, the text explains that instead of showing "0/0".
 */
const LANE_GATE_STATES: Readonly<Record<LaneBasis, (counts: Counts) => GateState>> = {
  "lane-verification": ({ lanes, taskBacked, returned, checked }) => ({
    state: provenState(lanes, checked, returned > 0),
    detail: lanes
      ? `${checked}/${lanes} selected crew lane${plural(lanes)} currently have chain-derived passing checks; ${taskBacked}/${lanes} are task-backed and ${returned}/${lanes} have returned.`
      : "No selected crew lanes exist, so no checks are verified.",
  }),
  "lane-acceptance": ({ tasks, returned, accepted }) => ({
    state: accepted > 0 || returned > 0 ? "ready" : "pending",
    detail: tasks
      ? `${accepted}/${tasks} task${plural(tasks)} accepted. An acceptance is your decision and never verifies work.`
      : "No agent has a task yet, so nothing can be accepted.",
  }),
  "lane-promotion": ({ tasks, accepted, merged }) => ({
    state: provenState(tasks, merged, merged > 0 || accepted > 0),
    detail: tasks
      ? `${merged}/${tasks} task${plural(tasks)} merged, as the record shows.`
      : "No agent has a task yet, so nothing can be merged.",
  }),
  "lane-reconciliation": ({ lanes, returned, reconciled }) => ({
    state: reconciled > 0 || returned > 0 ? "ready" : "pending",
    detail: lanes
      ? `${reconciled}/${lanes} current lane${plural(lanes)} produced a meaningful advisory reconciliation. Advisory results never verify work.`
      : "No selected crew lanes exist, so no reconciliation is derived.",
  }),
};

function provenState(all: number, proven: number, started: boolean): ProofGate["state"] {
  // Without the check for zero, an empty crew would count as verified, because 0 of 0 are proven.
  // 3 of 3 is verified; 2 of 3 is at most ready.
  if (all > 0 && proven === all) return "verified";
  return all > 0 && started ? "ready" : "pending";
}

function plural(count: number): string {
  return count === 1 ? "" : "s";
}
