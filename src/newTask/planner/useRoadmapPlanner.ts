/*
 * Runs the request for a plan as a small state machine that a component can render. Both
 * `generate` and `approve` go through `plan`, which checks the boundary, looks up the bridge,
 * makes the paid call and turns the answer into the next state. Each run takes a number from a
 * shared counter, and a result is shown only while its number is still the newest. The acts are
 * created once, so they read the current state from a ref and not from a render.
 */
import { useMemo, useRef, useState } from "react";
import type {
  GenerateAnswer,
  GenerateRequest,
  RoutingDecision,
} from "../../../common/hosted/roadmapRouting.js";
import { paidCall } from "../../account/credits.js";
import { checkBoundary } from "../../boundaries/checkBoundary.js";
import { getBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { type PlannedRoadmap, validateGeneratedRoadmap } from "./plannedRoadmap.js";

/**
 * A run goes from "running" to one of the last three states. From "approval_required", `approve`
 * can start the next run. A refused boundary leads to "error" without "running" in between.
 */
type PlannerState =
  | { status: "idle" }
  | { status: "running"; startedAt: number }
  | {
      status: "approval_required";
      approvalRequestId: string;
      decision: RoutingDecision;
      message: string;
      /** The request that waits for the operator's approval. */
      request: GenerateRequest;
    }
  | { status: "done"; roadmap: PlannedRoadmap }
  | { status: "error"; error: string; message: string };

export interface RoadmapPlanner {
  state: PlannerState;
  /**
   * The promise carries no result: the outcome is found in `state`.
   */
  generate(request: GenerateRequest): Promise<void>;
  /** Lets the proposed model make the plan. */
  approve(reason: string): Promise<void>;
  /**
   * Does not stop a call under way; it only makes its answer count for nothing.
   */
  reset(): void;
}

const IDLE: PlannerState = { status: "idle" };

/**
 * Has a model plan a task. Every call that costs something is first checked against the operator's
 * rules.
 */
export function useRoadmapPlanner(): RoadmapPlanner {
  const [state, setState] = useState<PlannerState>(IDLE);
  // Mirrors the state for `approve`, which would otherwise see the state of the first render for
  // good.
  const latest = useRef(state);
  const newest = useRef(0);
  const acts = useMemo(() => {
    const show = (next: PlannerState) => {
      latest.current = next;
      setState(next);
    };
    const plan = async (
      request: GenerateRequest,
      ask: () => (() => Promise<GenerateAnswer>) | string,
    ) => {
      // For example, a run takes number 1 and a reset raises the counter to 2. When the run's
      // answer arrives, 1 no longer equals 2 and it is dropped.
      newest.current += 1;
      const own = newest.current;
      const showIfNewest = (next: PlannerState) => own === newest.current && show(next);
      const boundary = await checkBoundary({ kind: "fleet-call" });
      if (!boundary.allowed) return showIfNewest(failed("boundary_hold", boundary.message));
      // Without this check, a reset during the boundary check would still be followed by a paid
      // call.
      if (own !== newest.current) return;
      // The bridge is looked up only now, after the wait. A string means that it lacks the method,
      // and is the message to show.
      const call = ask();
      if (typeof call === "string") return show(failed("bridge_missing", call));
      show({ status: "running", startedAt: Date.now() });
      // The await finishes before the numbers are compared, so a reset during the call is noticed.
      showIfNewest(
        await paidCall(call).then(
          (answer) => stateOf(answer, request),
          (error) => failed("network", `Unexpected IPC failure: ${plainErrorText(error)}`),
        ),
      );
    };
    return {
      async generate(request: GenerateRequest) {
        await plan(request, () => {
          const generate = getBridge()?.fleetGenerate;
          return generate
            ? () => generate(request)
            : "Ostrand data bridge unavailable — neither the desktop IPC bridge nor the web cloud client is reachable.";
        });
      },
      async approve(reason: string) {
        const waiting = latest.current;
        // Does nothing unless a request is waiting. If pressed again during the boundary check,
        // the newer run replaces the older one, which then stops before its call.
        if (waiting.status !== "approval_required") return;
        const { request, approvalRequestId } = waiting;
        await plan(request, () => {
          const approve = getBridge()?.fleetApproveGenerate;
          return approve
            ? () => approve({ ...request, approvalRequestId, reason })
            : "This Corvane build cannot approve governed model routes. Update the app and retry.";
        });
      },
      reset() {
        newest.current += 1;
        show(IDLE);
      },
    };
  }, []);
  return { state, ...acts };
}

function failed(error: string, message: string): PlannerState {
  return { status: "error", error, message };
}

/**
 * A needed approval arrives as a failed answer but is kept apart from errors, along with the
 * request to repeat. An answer marked ok must still pass the validator before it counts as a plan.
 */
function stateOf(answer: GenerateAnswer, request: GenerateRequest): PlannerState {
  if (!answer.ok) {
    if (answer.error !== "approval_required") return failed(answer.error, answer.message);
    const { approvalRequestId, decision, message } = answer;
    return { status: "approval_required", approvalRequestId, decision, message, request };
  }
  const verdict = validateGeneratedRoadmap(answer.response);
  return verdict.ok
    ? { status: "done", roadmap: verdict.roadmap }
    : failed("validation", `Backend returned an unexpected roadmap shape: ${verdict.error}`);
}
