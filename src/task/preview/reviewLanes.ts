/*
 * Condenses a plan into up to three lanes, for roadmap, proof and crew, each with a short count,
 * bars and a longer text. The roadmap states are settled first, since both the roadmap bars and
 * the crew's working count depend on them.
 */
import { ownPlan } from "../../project/generatedRoadmap.js";
import type {
  PlanStep,
  ProjectPlan,
  ProjectRecord,
  ProofGate,
} from "../../project/projectRecord.js";
import { isPromotionOrVerificationBasis } from "../../project/proofGates.js";
import { crewReviewText } from "./previewLabels.js";

/** One aspect of a plan, summarized on one line, with its details. */
export interface ReviewLane {
  title: string;
  meta: string;
  /** At most three values, in percent. */
  bars: readonly number[];
  body: string;
}

/**
 * Values below 12, here and in `GATE_BARS`, are lifted by `visible` before they are shown.
 */
const STEP_BARS: Readonly<Record<PlanStep["state"], number>> = { done: 100, working: 50, ready: 6 };
const GATE_BARS: Readonly<Record<ProofGate["state"], number>> = {
  verified: 100,
  ready: 12,
  pending: 4,
};

export function reviewLanes(project: ProjectRecord, plan: ProjectPlan): ReviewLane[] {
  const { agents = [], source } = project;
  const { proofGates, nextMove } = plan;
  // The steps of a template never count as started, because nobody is working on them.
  const roadmap = ownPlan(project)
    ? plan.roadmap
    : plan.roadmap.map((step) => ({ ...step, state: "ready" as const }));
  // The filtered gates feed only the count in `meta`. Bars and body use the full list, so a gate
  // can have a bar without being counted.
  const gates = proofGates.filter(isPromotionOrVerificationBasis);
  const verified = gates.filter(({ state }) => state === "verified");
  const working = roadmap.filter(({ state }) => state === "working");
  const roadmapLane = {
    title: "Roadmap review",
    meta: `${roadmap.length} phases`,
    bars: visible(roadmap.map(({ state }) => STEP_BARS[state])),
    body: nextMove,
  };
  // An empty roadmap drops its lane, which moves proof to the first place. The crew bars are fixed
  // yes or no levels, not shares: agents chosen, nothing working and a source attached give 72, 28
  // and 82.
  return [
    ...(roadmap.length > 0 ? [roadmapLane] : []),
    {
      title: "Proof review",
      meta: `${verified.length}/${gates.length} verifiable gates verified`,
      bars: visible(proofGates.map(({ state }) => GATE_BARS[state])),
      body: proofGates.map(({ title, detail }) => `${title}: ${detail}`).join("\n"),
    },
    {
      title: "Crew review",
      meta: agents.length > 0 ? `${agents.length} selected` : "No crew selected",
      bars: [agents.length > 0 ? 72 : 18, working.length > 0 ? 55 : 28, source ? 82 : 22],
      body: crewReviewText({
        sourceLabel: source?.target ?? "No source attached",
        agents,
        workingSteps: working.length,
        totalSteps: roadmap.length,
      }),
    },
  ];
}

/**
 * Keeps the first three bars and raises small ones to 12: 100, 4, 50, 6 becomes 100, 12, 50. An
 * empty list stays empty.
 */
function visible(bars: readonly number[]): number[] {
  return bars.slice(0, 3).map((percent) => Math.max(12, percent));
}
