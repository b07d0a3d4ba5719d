/** The page's requests about a board's plan. Every failure is an answer, not an error. */
import { randomBytes } from "node:crypto";
import type {
  CreatePlanResult,
  OrchestrationStatus,
  RecordAttemptResult,
} from "../../common/authority/orchestration.js";
import { ORCHESTRATION_PLANS_ENABLED } from "../../common/featureSwitches.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { membersOf, textOrAbsent, textOrEmpty } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { listRunsForBoard } from "../runs/runControls.js";
import { collectOrchestrationFacts } from "./acceptanceFacts.js";
import {
  createPlan,
  readLatestPlan,
  recordAttempt,
  savePlan,
  startableTaskIds,
  stepStatus,
} from "./orchestration.js";

/**
 * `enabled` overrides the feature switch for one call. `anchors` is used just for reading the
 * status, where it goes to the collection of facts.
 */
interface PlanOptions {
  enabled?: boolean;
  anchors?: readonly string[];
}

/** Allows one change at a time, because each writes the whole plan. */
const changes = createKeyedQueue();

export async function createOrchestrationPlanForIpc(
  input: unknown,
  { enabled = ORCHESTRATION_PLANS_ENABLED }: PlanOptions = {},
): Promise<CreatePlanResult> {
  if (!enabled) return { status: "disabled" };
  const { boardFolderPath, steps, maxAttempts } = membersOf(input);
  if (typeof boardFolderPath !== "string" || !Array.isArray(steps)) {
    return refused("The plan request is malformed.");
  }
  // The board path is the queue's key, so changes to one board wait for each other.
  return await changes.run(boardFolderPath, async () => {
    try {
      // Missing ids become empty text, which `createPlan` then refuses with a message that fits
      // the step. A missing dependency list means that the step has none.
      const asked = steps.map(membersOf).map(({ taskId, agentId, dependsOn }) => ({
        taskId: String(taskId ?? ""),
        agentId: String(agentId ?? ""),
        dependsOn: Array.isArray(dependsOn) ? dependsOn.map(String) : [],
      }));
      // Three random bytes give the six hex digits that the plan id needs. A limit that isn't a
      // number is left out, so the default applies.
      const plan = createPlan(asked, {
        now: new Date(),
        nonce: randomBytes(3).toString("hex"),
        ...(typeof maxAttempts === "number" && { maxAttempts }),
      });
      await savePlan(boardFolderPath, plan);
      return { status: "created", planId: plan.planId };
    } catch (error) {
      return refused(errorMessageOf(error) || "The plan could not be saved.");
    }
  });
}

const OUTCOMES = ["started", "unclear"] as const;

export async function recordOrchestrationAttemptForIpc(
  input: unknown,
  { enabled = ORCHESTRATION_PLANS_ENABLED }: PlanOptions = {},
): Promise<RecordAttemptResult> {
  if (!enabled) return { status: "disabled" };
  const request = membersOf(input);
  const { boardFolderPath, planId, taskId, runId, note } = request;
  // Looking the value up, instead of just testing it, gives it the exact type. An unknown outcome
  // becomes undefined and is refused below.
  const outcome = OUTCOMES.find((known) => known === request.outcome);
  if (
    typeof boardFolderPath !== "string" ||
    typeof planId !== "string" ||
    typeof taskId !== "string" ||
    !outcome
  ) {
    return refused("The attempt record is malformed.");
  }
  // Reading, checking and saving must share one turn in the queue. If two starts read the same
  // plan at once, the later save would erase the other's attempt, and both could pass the attempt
  // limit.
  return await changes.run(boardFolderPath, async () => {
    try {
      const plan = await readLatestPlan(boardFolderPath);
      // Also covers a board without a valid plan, since null has no id to match.
      if (plan?.planId !== planId) {
        return refused("This plan is no longer the board’s current plan. Refresh before starting.");
      }
      const attempt = {
        outcome,
        runId: textOrAbsent(runId) ?? null,
        note: textOrEmpty(note),
        now: new Date(),
      };
      // `recordAttempt` throws for an unknown task or a used-up limit before the save begins, so a
      // refused attempt leaves the file unchanged.
      await savePlan(boardFolderPath, recordAttempt(plan, taskId, attempt));
      return { status: "recorded" };
    } catch (error) {
      return refused(errorMessageOf(error) || "The attempt could not be recorded.");
    }
  });
}

export async function readOrchestrationStatusForIpc(
  input: unknown,
  { enabled = ORCHESTRATION_PLANS_ENABLED, anchors }: PlanOptions = {},
): Promise<OrchestrationStatus> {
  if (!enabled) return { status: "disabled" };
  const { boardFolderPath } = membersOf(input);
  if (typeof boardFolderPath !== "string") return refused("Choose a board.");
  try {
    const plan = await readLatestPlan(boardFolderPath);
    if (!plan) return { status: "none" };
    const { planId, createdAt, maxAttempts } = plan;
    const known = await collectOrchestrationFacts({ boardFolderPath, steps: plan.steps, anchors });
    const records = await listRunsForBoard(boardFolderPath);
    const runs = new Map(records.map((run) => [run.runId, run]));
    const steps = plan.steps.map((step) => {
      // When facts can't be collected, each step gets undefined and `stepStatus` assumes nothing
      // about it. Attempts and runs still show.
      const facts = known.ok ? known.facts.get(step.taskId) : undefined;
      return { ...step, ...stepStatus(step, facts, runs, maxAttempts) };
    });
    // `startable` has to be emptied here when the facts are unknown. A failed run with attempts
    // left counts as retryable whatever the facts say, so it would otherwise be offered for
    // another start.
    return {
      status: "ok",
      planId,
      createdAt,
      maxAttempts,
      steps,
      startable: known.ok ? startableTaskIds(steps) : [],
      chainVerified: known.ok,
    };
  } catch (error) {
    return refused(errorMessageOf(error) || "The plan could not be read.");
  }
}

/**
 * `as const` keeps the status as the literal "error", which lets one helper serve the result types
 * of all three requests.
 */
function refused(reason: string) {
  return { status: "error", reason } as const;
}
