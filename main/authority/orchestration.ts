/** The rules for a board's plans, and their files. */
import path from "node:path";
import type {
  OrchestrationPlan,
  PlanAttempt,
  PlanStep,
  StepStatus,
} from "../../common/authority/orchestration.js";
import { TASK_ID_RE } from "../../common/board/packet/packet.js";
import {
  isJsonObject,
  type JsonObject,
  parseJson,
  prettyJson,
  textsIn,
} from "../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { compactTimestamp, readsAsDate } from "../platform/times.js";
import { namesInFolder, writeFileAtomic } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../record/boardPathSafety.js";

const MAX_PLAN_STEPS = 20;
const MAX_DEPENDENCIES = 32;
const DEFAULT_MAX_ATTEMPTS = 2;
const MAX_ATTEMPTS_LIMIT = 5;
/**
 * A longer note is cut when an attempt is recorded, but makes the whole plan invalid when it is
 * found in a file.
 */
const MAX_NOTE_LENGTH = 300;

const AGENT_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
/**
 * The date and time have a fixed width, so sorting ids as text also sorts them by time.
 * `readLatestPlan` relies on this.
 */
const PLAN_ID = /^plan-\d{8}T\d{6}Z-[0-9a-f]{6}$/;
const RUN_ID = /^[A-Za-z0-9._-]{1,180}$/;

/**
 * Requires upper case on top of the pattern, so that one task can't appear under two spellings.
 * Ids are compared as plain text everywhere below.
 */
function isTaskId(value: unknown): value is string {
  return typeof value === "string" && TASK_ID_RE.test(value) && value === value.toUpperCase();
}

function dependencyOf(text: string): string {
  return text.trim().toUpperCase();
}

// Steps

/** The first reason why these steps aren't a valid plan. */
export function planStepsProblem(steps: unknown): string | null {
  if (!Array.isArray(steps) || steps.length === 0) return "Choose at least one task.";
  if (steps.length > MAX_PLAN_STEPS) return `A plan holds at most ${MAX_PLAN_STEPS} tasks.`;
  const graph = new Map<string, string[]>();
  for (const step of steps) {
    if (!isJsonObject(step)) return "A plan step is malformed.";
    const { taskId, agentId, dependsOn } = step;
    if (!isTaskId(taskId)) return "A plan step has an invalid task id.";
    if (typeof agentId !== "string" || !AGENT_ID.test(agentId)) {
      return `${taskId}: choose an agent.`;
    }
    if (graph.has(taskId)) return `${taskId} appears twice in the plan.`;
    // If `textsIn` returns fewer entries than the list held, the lengths differ and the step is
    // refused, rather than losing a dependency unnoticed.
    const dependencies = textsIn(dependsOn).map(dependencyOf);
    const isWhole = Array.isArray(dependsOn) && dependencies.length === dependsOn.length;
    if (!isWhole || dependencies.length > MAX_DEPENDENCIES || !dependencies.every(isTaskId)) {
      return `${taskId}: its dependencies are malformed.`;
    }
    if (dependencies.includes(taskId)) return `${taskId} cannot depend on itself.`;
    graph.set(taskId, dependencies);
  }
  // Loops are looked for after all steps are in the graph, because a step may depend on one that
  // comes later in the list.
  const loop = findCycle(graph);
  return loop ? `These tasks wait on each other in a loop: ${loop.join(" → ")}.` : null;
}

/** Finds tasks that depend on each other in a circle. Dependencies outside the plan are ignored. */
function findCycle(graph: ReadonlyMap<string, readonly string[]>): string[] | undefined {
  // Tasks from which no loop can be reached. Several steps may share a dependency, and this saves
  // following it again for each of them.
  const finished = new Set<string>();
  const follow = (taskId: string, trail: readonly string[]): string[] | undefined => {
    // `trail` holds the path walked so far. Meeting a task on it again closes a loop, and the part
    // before that task is cut off: with the trail TASK-0, TASK-1, TASK-2 and a return to TASK-1,
    // the result is TASK-1, TASK-2, TASK-1.
    if (trail.includes(taskId)) return [...trail.slice(trail.indexOf(taskId)), taskId];
    if (finished.has(taskId)) return undefined;
    for (const dependency of graph.get(taskId) ?? []) {
      const loop = graph.has(dependency) && follow(dependency, [...trail, taskId]);
      if (loop) return loop;
    }
    finished.add(taskId);
    return undefined;
  };
  for (const taskId of graph.keys()) {
    const loop = follow(taskId, []);
    if (loop) return loop;
  }
  return undefined;
}

// Plans

export function createPlan(
  steps: readonly Omit<PlanStep, "attempts">[],
  options: { now: Date; nonce: string; maxAttempts?: number },
): OrchestrationPlan {
  // Steps are checked before anything is built, and a problem is thrown with the text meant for
  // the user. The new plan holds dependencies in their normalized form, without duplicates, and
  // starts every step with no attempts.
  const { now, nonce, maxAttempts = DEFAULT_MAX_ATTEMPTS } = options;
  const problem = planStepsProblem(steps);
  if (problem) throw new Error(problem);
  if (!isAttemptLimit(maxAttempts)) {
    throw new Error(`Attempts per task must be between 1 and ${MAX_ATTEMPTS_LIMIT}.`);
  }
  // The nonce becomes the end of the plan id, and `PLAN_ID` accepts exactly six lower-case hex
  // digits there. With any other nonce the plan could not be saved.
  if (!/^[0-9a-f]{6}$/.test(nonce)) throw new Error("Invalid plan nonce.");
  return {
    version: 1,
    planId: `plan-${compactTimestamp(now, { utc: true })}Z-${nonce}`,
    createdAt: now.toISOString(),
    maxAttempts,
    steps: steps.map(({ taskId, agentId, dependsOn }) => ({
      taskId,
      agentId,
      dependsOn: [...new Set(dependsOn.map(dependencyOf))],
      attempts: [],
    })),
  };
}

function isAttemptLimit(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_ATTEMPTS_LIMIT;
}

/**
 * Returns a changed copy and leaves the given plan as it was. Nothing reaches the disk until the
 * caller saves the result.
 */
export function recordAttempt(
  plan: OrchestrationPlan,
  taskId: string,
  attempt: Pick<PlanAttempt, "outcome" | "runId" | "note"> & { now: Date },
): OrchestrationPlan {
  const { outcome, runId, note, now } = attempt;
  const step = plan.steps.find((known) => known.taskId === taskId);
  if (!step) throw new Error(`${taskId} is not in this plan.`);
  // Unclear starts count as well as confirmed ones. With a limit of 2, a step with 0 or 1 attempts
  // gets another, and a step with 2 is refused.
  if (step.attempts.length >= plan.maxAttempts) {
    throw new Error(`${taskId} has no attempts left in this plan.`);
  }
  if (outcome === "started" && !RUN_ID.test(runId ?? "")) {
    throw new Error("A started attempt needs the run id the supervisor confirmed.");
  }
  // Attempts are numbered from 1 without gaps, and an unclear one drops its run id. `attemptOf`
  // demands both when the file is read again.
  const added: PlanAttempt = {
    attempt: step.attempts.length + 1,
    at: now.toISOString(),
    outcome,
    runId: outcome === "started" ? runId : null,
    note: note.slice(0, MAX_NOTE_LENGTH),
  };
  const changed = { ...step, attempts: [...step.attempts, added] };
  return { ...plan, steps: plan.steps.map((known) => (known === step ? changed : known)) };
}

// How a step stands

/** What the board's record says about a step's task. */
export interface OrchestrationStepFacts {
  /** Every task that it depends on has a signed acceptance. */
  released: boolean;
  /**
   * Short reasons, joined with semicolons into the text of a waiting step.
   */
  blockers: string[];
  verified: boolean;
  /** The task itself has a signed acceptance. */
  accepted: boolean;
}

/**
 * Stands in when the record gave no facts for a step. It claims nothing in the task's favour, so a
 * step without attempts waits instead of becoming ready.
 */
const UNKNOWN_FACTS: OrchestrationStepFacts = {
  released: false,
  blockers: ["its chain facts could not be read"],
  verified: false,
  accepted: false,
};

/**
 * The order of the checks is the rule: a signed acceptance outranks passed checks, both outrank
 * any run, and a run outranks readiness. A step that was ever attempted therefore never returns to
 * "ready", even if its dependencies are released.
 */
export function stepStatus(
  { attempts }: PlanStep,
  facts: OrchestrationStepFacts | undefined,
  runs: ReadonlyMap<string, RunRecord>,
  maxAttempts: number,
): StepStatus {
  const { released, blockers, verified, accepted } = facts ?? UNKNOWN_FACTS;
  if (accepted) return status("accepted", "Accepted and signed. Tasks that wait on it can start.");
  if (verified) {
    return status(
      "verified",
      "Checks passed. Accept it and get the acceptance signed to release the tasks that wait on it.",
    );
  }
  const last = attempts.at(-1);
  // Only the last attempt decides the state. An unclear one has no run id, so the lookup uses an
  // empty key, but `attemptStatus` answers for it before looking at the run.
  if (last) return attemptStatus(last, runs.get(last.runId ?? ""), attempts.length < maxAttempts);
  if (released) return status("ready", "Ready to start.");
  const reasons = blockers.join("; ") || "its dependencies are not released";
  return status("waiting", `Waiting: ${reasons}.`);
}

function attemptStatus(
  { outcome, note }: PlanAttempt,
  run: RunRecord | undefined,
  hasAttemptsLeft: boolean,
): StepStatus {
  if (outcome === "unclear") {
    return status(
      "needs-attention",
      `The last start was not confirmed (${note || "no detail"}). Check the agent workspace before starting it again.`,
    );
  }
  if (!run) {
    return status(
      "unknown-after-restart",
      "No run record was found for the last start, for example after the app closed. Check the agent workspace before starting it again.",
    );
  }
  if (isLiveStatus(run.status)) return status("running", "Running.");
  // Comes before the check for failure, because a run can return work and still end as failed.
  // That work should be verified, not started over.
  if (run.returnLane) return status("returned", "Returned. Verify its work.");
  // An exit code of 0 or null isn't a failure here. Such a run returned nothing, so it falls
  // through to the last line and needs a look at its output.
  if (run.status === "failed" || (run.status === "exited" && run.exitCode)) {
    return hasAttemptsLeft
      ? {
          state: "failed",
          retryable: true,
          reason: "The run failed without returning work. You can start it again.",
        }
      : status(
          "failed",
          "The run failed without returning work, and the plan allows no more attempts.",
        );
  }
  if (run.status === "killed") {
    return status("needs-attention", "The run was stopped. Decide whether it should run again.");
  }
  if (run.status === "unknown-after-quit") {
    return status(
      "unknown-after-restart",
      "The app closed while this run was going, so its outcome was not observed.",
    );
  }
  return status("needs-attention", "The run ended without returning work. Check its output.");
}

/**
 * Nothing is retryable by default. The one exception is a failed run with attempts left, which
 * builds its answer without this helper.
 */
function status(state: StepStatus["state"], reason: string): StepStatus {
  return { state, retryable: false, reason };
}

export function startableTaskIds(steps: readonly (StepStatus & { taskId: string })[]): string[] {
  return steps
    .filter(({ state, retryable }) => state === "ready" || (state === "failed" && retryable))
    .map(({ taskId }) => taskId);
}

// Files

/** Validates everything again, because agents can write to the file. */
function parsePlan(value: unknown): OrchestrationPlan | null {
  if (!isJsonObject(value) || value.version !== 1) return null;
  const { planId, createdAt, maxAttempts, steps } = value;
  if (typeof planId !== "string" || !PLAN_ID.test(planId)) return null;
  if (typeof createdAt !== "string" || !readsAsDate(createdAt)) return null;
  // `planStepsProblem` must pass before `stepOf` runs, because `stepOf` converts ids to text
  // without checking them.
  if (!isAttemptLimit(maxAttempts) || planStepsProblem(steps) || !Array.isArray(steps)) return null;
  // An invalid step yields nothing and makes the list shorter. The length check then rejects the
  // whole plan, so a damaged step can't just disappear from it.
  const parsed = steps.filter(isJsonObject).flatMap((step) => stepOf(step, maxAttempts) ?? []);
  if (parsed.length !== steps.length) return null;
  return { version: 1, planId, createdAt, maxAttempts, steps: parsed };
}

function stepOf(
  { taskId, agentId, dependsOn, attempts }: JsonObject,
  maxAttempts: number,
): PlanStep | undefined {
  if (!Array.isArray(attempts) || attempts.length > maxAttempts) return undefined;
  const parsed = attempts.flatMap((attempt, index) => attemptOf(attempt, index + 1) ?? []);
  if (parsed.length !== attempts.length) return undefined;
  return {
    taskId: String(taskId),
    agentId: String(agentId),
    dependsOn: textsIn(dependsOn).map(dependencyOf),
    attempts: parsed,
  };
}

/**
 * The stored number must match the place in the list. If the second of two attempts was removed
 * from three, the numbers read 1, 3 and the plan is rejected.
 */
function attemptOf(value: unknown, position: number): PlanAttempt | undefined {
  if (!isJsonObject(value) || value.attempt !== position) return undefined;
  const { at, outcome, runId, note } = value;
  if (typeof at !== "string" || !readsAsDate(at)) return undefined;
  if (typeof note !== "string" || note.length > MAX_NOTE_LENGTH) return undefined;
  // Mirrors what `recordAttempt` writes: an unclear attempt has a null run id, and a started one
  // has a valid id.
  if (outcome === "unclear" && runId === null) {
    return { attempt: position, at, outcome, runId, note };
  }
  if (outcome !== "started" || typeof runId !== "string" || !RUN_ID.test(runId)) return undefined;
  return { attempt: position, at, outcome, runId, note };
}

const PLAN_SUFFIX = ".plan.json";
const MAX_PLAN_BYTES = 200_000;
/**
 * Limits how many files one read has to parse. If the five newest names all hold invalid plans,
 * the board counts as having no plan.
 */
const EXAMINED_PLANS = 5;

export async function savePlan(boardFolderPath: string, plan: OrchestrationPlan): Promise<void> {
  const folder = plansFolder(boardFolderPath);
  // Applies the same checks as reading does, before anything is written, so a plan that could not
  // be read back is never saved.
  if (!parsePlan(plan)) throw new Error("Refusing to save a malformed orchestration plan.");
  await requireStartedBoard(boardFolderPath);
  await makeBoardFolder(boardFolderPath, folder);
  const text = prettyJson(plan);
  // The name comes from the plan id, so saving a plan with a new attempt replaces its earlier
  // file. The mode gives access to the owner alone.
  await writeFileAtomic(path.join(folder, plan.planId + PLAN_SUFFIX), text, { mode: 0o600 });
}

/** The newest valid plan is the board's current one. */
export async function readLatestPlan(boardFolderPath: string): Promise<OrchestrationPlan | null> {
  const folder = plansFolder(boardFolderPath);
  const planIds = (await namesInFolder(folder))
    .filter((name) => name.endsWith(PLAN_SUFFIX))
    .map((name) => name.slice(0, -PLAN_SUFFIX.length))
    .filter((id) => PLAN_ID.test(id))
    .sort()
    .reverse();
  for (const planId of planIds.slice(0, EXAMINED_PLANS)) {
    const file = path.join(folder, planId + PLAN_SUFFIX);
    // A file that can't be read counts as an invalid plan, so the search goes on to the next older
    // one instead of failing.
    const bytes = await readRegularFileUpTo(file, MAX_PLAN_BYTES).catch(() => undefined);
    const plan = parsePlan(bytes && parseJson(bytes.toString()));
    // The id inside must match the file name. Otherwise an old plan copied under a newer name
    // would become the current one.
    if (plan?.planId === planId) return plan;
  }
  return null;
}

/**
 * Reading and saving both get their folder here, so neither can skip the checks on the board path.
 */
function plansFolder(boardFolderPath: string): string {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("Orchestration plans need an absolute board path.");
  }
  assertBoardPathSafe(boardFolderPath);
  return path.join(boardFolderPath, ".tavrin", "orchestration");
}
