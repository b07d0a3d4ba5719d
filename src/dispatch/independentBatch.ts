/*
 * Starts up to eight tasks in sequence, each with a preparation and then a supervised run. The
 * whole selection is checked first and an invalid one throws. After that, problems are reported
 * through `progress` and end the batch. The same eligibility check serves both moments: for all
 * tasks at the outset, and again with a fresh release for a task with dependencies when its turn
 * comes. The caller supplies the actual work and can stop the scheduling between steps.
 */
import { withoutOwnAgentId } from "../../common/agents/agents.js";
import type { DependencyRelease } from "../../common/authority/signedAcceptance.js";
import type { RunRecord } from "../../common/runs/runs.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { sentenceText } from "../lib/errorTexts.js";
import { dependencyWaitingText } from "../runs/dependencyRelease.js";

/**
 * The refusal in refuseInvalidBatch spells this number out as "eight", so the two must change
 * together.
 */
export const MAX_BATCH_TASKS = 8;

/**
 * `pending` means that the answer hasn't arrived yet, undefined that releases aren't requested at
 * all.
 */
export type KnownRelease = DependencyRelease | "pending" | undefined;

/** Why a task can't be part of a batch. Null if it can. */
export function batchEligibilityMessage(
  packet: PacketRecord,
  release: KnownRelease,
): string | null {
  // Dependencies come before the state, so a task that waits for others says so even if it isn't
  // Ready either.
  if (packet.dependsOn.length > 0) {
    if (release === undefined) {
      return `Dependencies require individual review: ${packet.dependsOn.join(", ")}.`;
    }
    // A release for another task is treated like a missing one, so an outdated answer can't let
    // this task through.
    if (release === "pending" || release.taskId !== packet.id) {
      return "Checking whether its dependencies have signed acceptances…";
    }
    if (!release.released) return dependencyWaitingText(release);
  }
  if (packet.state !== "READY") return "Only Ready tasks can start in an independent batch.";
  // Covers an empty hash as well as a missing one.
  if (!packet.fileHash) return "Refresh the task to read its current file hash.";
  return null;
}

interface BatchSelection {
  packet: PacketRecord;
  agentId: string;
}

export interface BatchProgress {
  phase: "preparing" | "starting" | "running" | "needs-attention";
  note: string;
}

/** `Prepared` is what the first step passes to the second. */
interface BatchContext<Prepared> {
  prepare(selection: BatchSelection): Promise<Prepared>;
  /**
   * Resolves once a run is recorded, not when it is finished, so runs of one batch can overlap.
   */
  start(handoff: Prepared): Promise<RunRecord>;
  /** Returns false when the operator doesn't want any more tasks to start. */
  continueScheduling(): boolean;
  progress(taskId: string, progress: BatchProgress): void;
  /**
   * Without this map, tasks with dependencies are refused. With it, a task that has no entry
   * counts as pending and is refused too.
   */
  releases?: ReadonlyMap<string, DependencyRelease> | undefined;
  /** Checks a task's release again just before it is prepared. */
  checkRelease?: ((packet: PacketRecord) => Promise<DependencyRelease | undefined>) | undefined;
}

/**
 * Starts the tasks one after another and stops at the first that fails. It throws only before
 * anything was started.
 */
export async function runIndependentBatch<Prepared>(
  selections: readonly BatchSelection[],
  context: BatchContext<Prepared>,
): Promise<void> {
  // Must come before the loop: an unfit third task would otherwise be found after two had started.
  refuseInvalidBatch(selections, context);
  for (const selection of selections) {
    // Asked before each task, so a stop between two tasks leaves the next one without any progress
    // note.
    if (!context.continueScheduling()) return;
    if (!(await startOne(selection, context))) return;
  }
}

function refuseInvalidBatch(
  selections: readonly BatchSelection[],
  { releases, checkRelease }: Pick<BatchContext<never>, "releases" | "checkRelease">,
): void {
  if (selections.length === 0 || selections.length > MAX_BATCH_TASKS) {
    throw new Error("Choose between one and eight tasks.");
  }
  // A set keeps one of each id: TASK-1 chosen twice gives size 1 for 2 selections.
  if (new Set(selections.map(({ packet }) => packet.id)).size < selections.length) {
    throw new Error("A task can appear only once in a batch.");
  }
  for (const { packet, agentId } of selections) {
    const release = releases && (releases.get(packet.id) ?? "pending");
    // The first reason found is the one shown. The last applies to a task whose release is fine
    // but can't be checked again before its start.
    const message =
      batchEligibilityMessage(packet, release) ??
      (agentId === "" ? "Choose an agent." : null) ??
      (packet.dependsOn.length > 0 && !checkRelease
        ? "Dependencies require individual review."
        : null);
    if (message !== null) throw new Error(`${packet.id}: ${message}`);
  }
}

/** Returns whether the task was started. */
async function startOne<Prepared>(
  selection: BatchSelection,
  context: BatchContext<Prepared>,
): Promise<boolean> {
  const { packet } = selection;
  const tell = (phase: BatchProgress["phase"], note: string) =>
    context.progress(packet.id, { phase, note });
  try {
    if (packet.dependsOn.length > 0) {
      // The release seen at the outset may be outdated by now, as earlier tasks took time. No
      // answer counts as pending, which stops the batch instead of starting the task.
      const release = (await context.checkRelease?.(packet)) ?? "pending";
      const message = batchEligibilityMessage(packet, release);
      if (message !== null) {
        tell("needs-attention", `${message} Not started; later tasks were not started either.`);
        return false;
      }
    }
    tell("preparing", "Preparing an isolated handoff…");
    const handoff = await context.prepare(selection);
    // The operator may have stopped the batch during the preparation. The handoff then exists, but
    // no run is requested for it.
    if (!context.continueScheduling()) {
      tell("needs-attention", "Handoff prepared; scheduling stopped before run start.");
      return false;
    }
    tell("starting", "Requesting a supervised run…");
    const { runId } = await context.start(handoff);
    tell(
      "running",
      `Supervisor recorded ${withoutOwnAgentId(runId)}. Review its result after it returns.`,
    );
    return true;
  } catch (error) {
    // An error without usable text would leave the note without a reason.
    const reason = sentenceText(error) || "Request failed.";
    // The failure may have come after the run was requested, so it doesn't prove that nothing
    // runs. Returning false keeps later tasks from starting.
    tell("needs-attention", `${reason} Check the task and run record before retrying.`);
    return false;
  }
}
