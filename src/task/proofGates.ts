/*
 * Works out how far a plan's proof gates are met from what is known of the crew's lanes.
 * `laneProofGates` gives the starting gates, and `deriveProofGates` later recomputes them: it
 * counts the lanes for which each fact holds, then lets the rule for each basis turn the counts
 * into a state and a sentence. Only verification and promotion can reach "verified", and only when
 * every lane has the proof; acceptance and reconciliation stop at "ready".
 */
import type { ProjectPlan, ProofGate } from "./project/projectRecord.js";

type LaneBasis = "lane-verification" | "lane-acceptance" | "lane-promotion" | "lane-reconciliation";

/**
 * The order here is the order of the gates in a plan. `state` and `detail` are starting values,
 * which `deriveProofGates` replaces with ones made from the counts.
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
    detail: "No lane accept packet append has completed in this renderer session.",
    state: "pending",
  },
  {
    id: "mission-lane-promotion",
    basis: "lane-promotion",
    title: "Lane promotions chain-recorded",
    detail: "No merged lane has returned a chain-recorded promotion result.",
    state: "pending",
  },
  {
    id: "mission-lane-reconciliation",
    basis: "lane-reconciliation",
    title: "Narrative reconciliation available",
    detail: "No meaningful advisory reconciliation has run in this renderer session.",
    state: "pending",
  },
];

/**
 * Built from the list above, so a gate added there is covered here as well.
 */
export const LANE_PROOF_BASES: ReadonlySet<ProofGate["basis"]> = new Set(
  LANE_GATES.map(({ basis }) => basis),
);

/** The gates that every plan has. */
export function laneProofGates(): ProofGate[] {
  // Copies each gate, so that a caller who changes one doesn't change the shared list.
  return LANE_GATES.map((gate) => ({ ...gate }));
}

/** An acceptance or a reconciliation never verifies work. */
export function isPromotionOrVerificationBasis({ basis }: ProofGate): boolean {
  // A gate without a basis counts too; one with "roadmap-risk" doesn't.
  return basis === undefined || basis === "lane-verification" || basis === "lane-promotion";
}

/** What is known of one lane of the crew. Every fact but the first needs a return. */
export interface LaneProofFacts {
  /** Agent and task, or `<agent>::undispatched`. */
  id: string;
  /**
   * The one flag that counts before the lane has returned.
   */
  taskBacked: boolean;
  returned: boolean;
  checksPassed: boolean;
  acceptanceRecorded: boolean;
  promotionChainRecorded: boolean;
  reconciliationAvailable: boolean;
}

/** The plan with its gates as the lanes stand now. Nothing of it is stored. */
export function deriveProofGates(
  plan: ProjectPlan,
  { lanes, promotionAvailable }: { lanes: readonly LaneProofFacts[]; promotionAvailable: boolean },
): ProjectPlan {
  const counts = countLanes(lanes);
  // The promotion gate is left out while promotion isn't available, unless a lane has already been
  // promoted: a result that exists stays visible.
  const laneGates = LANE_GATES.filter(
    ({ basis }) => basis !== "lane-promotion" || promotionAvailable || counts.promoted > 0,
  ).map(({ basis, ...gate }): ProofGate => {
    const stored = plan.proofGates.find((one) => one.basis === basis);
    // Later spreads win. A stored gate may override the standard id and title, but its state and
    // detail always give way to those derived from the counts, so an old "verified" can't survive.
    return { ...gate, ...stored, basis, ...LANE_GATE_STATES[basis](counts) };
  });
  // Risks go back to "pending" whatever state was stored. Gates with any other basis, or with
  // none, don't come into the result.
  const riskGates = plan.proofGates
    .filter(({ basis }) => basis === "roadmap-risk")
    .map((gate): ProofGate => ({ ...gate, state: "pending" }));
  return { ...plan, proofGates: [...laneGates, ...riskGates] };
}

interface LaneCounts {
  lanes: number;
  taskBacked: number;
  returned: number;
  checked: number;
  accepted: number;
  promoted: number;
  reconciled: number;
}

function countLanes(lanes: readonly LaneProofFacts[]): LaneCounts {
  // A fact without a return counts as nothing: a lane with `checksPassed` but not `returned` adds
  // 0 to `checked`. `taskBacked` is exempt, since a lane can have its task before it returns.
  const count = (fact: Exclude<keyof LaneProofFacts, "id">) =>
    lanes.filter((lane) => lane[fact] && (fact === "taskBacked" || lane.returned)).length;
  return {
    lanes: lanes.length,
    taskBacked: count("taskBacked"),
    returned: count("returned"),
    checked: count("checksPassed"),
    accepted: count("acceptanceRecorded"),
    promoted: count("promotionChainRecorded"),
    reconciled: count("reconciliationAvailable"),
  };
}

type GateState = Pick<ProofGate, "state" | "detail">;

/**
 * Three returned lanes, two with passing checks, give "ready" and "2/3"; with the third it becomes
 * "verified". An accepted lane is enough to make promotion "ready". The plural follows the number
 * of lanes, not the number proven, so it reads "1/3 … lanes".
 */
const LANE_GATE_STATES: Readonly<Record<LaneBasis, (counts: LaneCounts) => GateState>> = {
  "lane-verification": ({ lanes, taskBacked, returned, checked }) => ({
    state: provenState(lanes, checked, returned > 0),
    detail: lanes
      ? `${checked}/${lanes} selected crew lane${plural(lanes)} currently have chain-derived passing checks; ${taskBacked}/${lanes} are task-backed and ${returned}/${lanes} have returned.`
      : "No selected crew lanes exist, so no checks are verified.",
  }),
  "lane-acceptance": ({ lanes, returned, accepted }) => ({
    state: accepted > 0 || returned > 0 ? "ready" : "pending",
    detail: lanes
      ? `${accepted}/${lanes} current lane accept packet append${plural(lanes)} completed in this renderer session. Packet acceptance is not a typed event-chain proof and never verifies work.`
      : "No selected crew lanes exist, so no accept decision is derived.",
  }),
  "lane-promotion": ({ lanes, accepted, promoted }) => ({
    state: provenState(lanes, promoted, promoted > 0 || accepted > 0),
    detail: lanes
      ? `${promoted}/${lanes} current lane promotion${plural(lanes)} returned merged=true and chainRecorded=true in this renderer session.`
      : "No selected crew lanes exist, so no promotion is derived.",
  }),
  "lane-reconciliation": ({ lanes, returned, reconciled }) => ({
    state: reconciled > 0 || returned > 0 ? "ready" : "pending",
    detail: lanes
      ? `${reconciled}/${lanes} current lane${plural(lanes)} produced a meaningful advisory reconciliation. Advisory results never verify work.`
      : "No selected crew lanes exist, so no reconciliation is derived.",
  }),
};

/**
 * The test for lanes comes first because 0 of 0 would otherwise count as fully proven, and an
 * empty crew would be "verified".
 */
function provenState(lanes: number, proven: number, started: boolean): ProofGate["state"] {
  if (lanes > 0 && proven === lanes) return "verified";
  return lanes > 0 && started ? "ready" : "pending";
}

function plural(count: number): string {
  return count === 1 ? "" : "s";
}
