/*
 * Turns the walk over a board's record into the facts that the snapshot has about assignments,
 * reviews and the board's whole history. Imported projections interpret the records; the code here
 * picks from their results, cuts the recent lists to the newest 30 and puts in present file names.
 * Positions count from 1 over the whole record, so the functions need all of it, in order. What is
 * wrapped in `rememberedWithWalk` depends on the records alone, and renames are applied outside
 * it, because they aren't part of the record.
 */
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { GauntletArmedLane, GauntletLane } from "../../../common/board/laneReviews.js";
import type {
  AllTimeFacts,
  AssignmentFacts,
  GauntletArmedStanding,
  GauntletLaneStanding,
  ReviewFacts,
} from "../../../common/board/opsSnapshot.js";
import { textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { acceptsOf } from "../acceptance/acceptedTasks.js";
import { overrideCause } from "../acceptance/acceptGate.js";
import { laneControlFromTrustedRecord } from "../lanes/holdRecords.js";
import { laneProjectionFromWalk } from "../lanes/laneProjection.js";
import { autoRefereeFromTrustedRecord } from "../lanes/refereeRecord.js";
import { gauntletArmingFromWalk } from "../lanes/reviewArming.js";
import { gauntletFromWalk } from "../lanes/reviewRounds.js";
import { formerAssigneeReturnFromTrustedRecord } from "../returns/withheldReturn.js";
import { observedReturnsOf } from "./observedReturns.js";
import { pausedTasksOf } from "./pausedTasks.js";
import { taskTimesOf } from "./taskTimes.js";

/**
 * These facts decide about lanes, so they come from the whole validated record. In the recent lists
 * of a busy board, an old hold or verdict would no longer appear.
 *
 * The page finds a task's lanes by its file, and the record has only the name that the file had
 * then. So lanes get the present one from `renamed`, which has the files by their recorded path.
 * Dispatches keep the earlier name, because it is the one that their agents were told.
 */

const RECENT_MAX = 30;

/**
 * Only the commands and controls are cut to the recent ones. Held lanes, assignments and pending
 * entries are passed on in full, and `formerAssignees` even without present file names.
 */
export function assignmentFactsOf(
  walk: AnchoredEventChainWalk,
  renamed: RenamedPackets = new Map(),
): AssignmentFacts {
  const lanes = laneProjectionFromWalk(walk);
  // Without a verified record there are no controls and no counts. `laneControlIntegrity` tells
  // that apart from a board on which nothing has happened.
  const { recentLaneControls, taskDispatchCounts } = controlsAndDispatches(
    lanes.integrity === "verified" ? walk.chained : [],
  );
  return {
    laneControlIntegrity: lanes.integrity,
    heldLanes: withPresentFiles(lanes.heldLanes, renamed),
    recentLaneCommands: withPresentFiles(newestOf(lanes.commands), renamed),
    laneAssignments: withPresentFiles(lanes.assignments, renamed),
    pendingSteering: withPresentFiles(lanes.pendingSteering, renamed),
    pendingRegrounds: withPresentFiles(lanes.pendingRegrounds, renamed),
    formerAssignees: lanes.formerAssignees,
    recentLaneControls: withPresentFiles(recentLaneControls, renamed),
    taskDispatchCounts,
  };
}

type RenamedPackets = ReadonlyMap<string, string>;

/**
 * Looks each recorded path up once, by its exact text. A file renamed from a to b to c therefore
 * needs an entry that leads from a straight to c. Entries without one keep their recorded path.
 */
function withPresentFiles<Entry extends { packetPath: string }>(
  entries: readonly Entry[],
  renamed: RenamedPackets,
): readonly Entry[] {
  if (renamed.size === 0) return entries;
  return entries.map((entry) => {
    const packetPath = renamed.get(entry.packetPath);
    // Makes a copy, so that the projection's own entry keeps the recorded path.
    return packetPath === undefined ? entry : { ...entry, packetPath };
  });
}

const controlsAndDispatches = rememberedWithWalk(
  (
    records: readonly BoardEventRecord[],
  ): Pick<AssignmentFacts, "recentLaneControls" | "taskDispatchCounts"> => {
    // Dispatches whose packet couldn't be updated count too.
    const counts = new Map<string, number>();
    for (const { type, taskId } of records) {
      if (type !== "dispatch") continue;
      // "task-0007 " and "TASK-0007" count as one task. A dispatch without a task id is still
      // counted, under an empty name.
      const task = textOrAbsent(taskId)?.trim().toUpperCase() ?? "";
      counts.set(task, (counts.get(task) ?? 0) + 1);
    }
    // The cut comes after the reading, so these are the newest 30 controls, however many other
    // records lie between them.
    return {
      recentLaneControls: newestOf(validated(records, laneControlFromTrustedRecord)),
      taskDispatchCounts: Object.fromEntries(counts),
    };
  },
);

/**
 * Rounds and arming come from the same walk, but each reports an integrity of its own. The armed
 * lanes have no file path here, so there is nothing to rename in them.
 */
export function reviewFactsOf(
  walk: AnchoredEventChainWalk,
  renamed: RenamedPackets = new Map(),
): ReviewFacts {
  const rounds = gauntletFromWalk(walk);
  const arming = gauntletArmingFromWalk(walk);
  return {
    gauntletIntegrity: rounds.integrity,
    recentGauntletRecords: withPresentFiles(newestOf(rounds.records), renamed),
    gauntletLanes: withPresentFiles(Array.from(rounds.lanes.values(), reviewStanding), renamed),
    gauntletArmingIntegrity: arming.integrity,
    gauntletArmedLanes: [...arming.lanes.values()].flatMap(armedStanding),
  };
}

/**
 * The open round and the last verdict can come from different rounds. With rounds 1 and 2 judged
 * and 3 still open, `openRound` is 3, `lastVerdict` is from 2 and `roundCount` is 3. Once 3 is
 * judged, `openRound` is left out. A lane without rounds has a count of 0 and neither of the two.
 */
function reviewStanding({
  taskId,
  laneId,
  agent,
  packetPath,
  rounds,
}: GauntletLane): GauntletLaneStanding {
  const last = rounds.at(-1);
  const judged = rounds.findLast(({ verdict }) => verdict !== undefined);
  const verdict = judged?.verdict;
  return {
    taskId,
    laneId,
    agent,
    packetPath,
    roundCount: rounds.length,
    ...(last &&
      !last.verdict && {
        openRound: {
          round: last.round,
          adversary: last.opened.adversary,
          reviewedHead: last.opened.reviewedHead,
          recordId: last.opened.id,
        },
      }),
    ...(verdict && {
      lastVerdict: {
        round: verdict.round,
        verdict: verdict.verdict,
        findingsCount: verdict.findingsCount,
        adversary: verdict.adversary,
        reviewedHead: verdict.reviewedHead,
        operatorVerified: judged.operatorVerified !== undefined,
        recordId: verdict.id,
        chainPosition: verdict.chainPosition,
      },
    }),
  };
}

/**
 * Gives a list of one or none, so that `flatMap` drops lanes that aren't armed or that lack an
 * adversary or a dispatch id.
 */
function armedStanding(lane: GauntletArmedLane): GauntletArmedStanding[] {
  const { taskId, laneId, agent, armed, adversary, armedDispatchId } = lane;
  return armed && adversary !== undefined && armedDispatchId !== undefined
    ? [{ taskId, laneId, agent, adversary, armedDispatchId }]
    : [];
}

/** `records` are the validated ones; none when the record doesn't verify. */
export const allTimeFactsOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): AllTimeFacts => ({
    formerAssigneeReturns: validated(records, formerAssigneeReturnFromTrustedRecord).reverse(),
    acceptedTasks: [...acceptsOf(records).standing.values()],
    outdatedAccepts: [...acceptsOf(records).outdated.values()],
    autoRegrounds: validated(
      records,
      ({ type, action, taskId, agent, regroundedDecisionId }, chainPosition) =>
        type === "system_lane_command" &&
        action === "auto_reground" &&
        typeof taskId === "string" &&
        typeof agent === "string" &&
        typeof regroundedDecisionId === "string"
          ? { taskId, agent, regroundedDecisionId, chainPosition }
          : null,
    ),
    autoReferees: validated(records, autoRefereeFromTrustedRecord).map((referee) => ({
      agent: referee.agent,
      taskId: referee.taskId,
      signalId: referee.signalId,
      outcome: referee.outcome,
      contradictionCount: referee.contradictionCount,
      ...(referee.passagesRemoved && { passagesRemoved: referee.passagesRemoved }),
      decisionIds: referee.decisionIds,
      refereeVendor: referee.refereeVendor,
      at: referee.at,
    })),
    acceptOverrides: validated(records, ({ type, taskId, at, gateReason }, chainPosition) =>
      type === "accept_override" && typeof taskId === "string"
        ? { taskId, chainPosition, at: textOrEmpty(at), cause: overrideCause(gateReason) }
        : null,
    ),
    promotions: validated(records, ({ type, taskId, agent, at }, chainPosition) =>
      type === "promotion" && typeof taskId === "string" && typeof agent === "string"
        ? { taskId, agent, chainPosition, at: textOrEmpty(at) }
        : null,
    ),
    changeRequests: validated(records, ({ type, taskId, agent, reason, at }, chainPosition) =>
      type === "request_changes" && typeof taskId === "string"
        ? {
            taskId,
            agent: textOrAbsent(agent),
            chainPosition,
            reason: textOrAbsent(reason),
            at: textOrAbsent(at),
          }
        : null,
    ),
    pausedTasks: pausedTasksOf(records),
    taskTimes: taskTimesOf(records),
    observedReturns: observedReturnsOf(records),
  }),
);

/** Everything that `read` recognises, oldest first. */
function validated<Entry>(
  records: readonly BoardEventRecord[],
  read: (record: BoardEventRecord, chainPosition: number) => Entry | null | undefined,
): Entry[] {
  // `index` runs over all records, not just the recognised ones: a promotion that is the seventh
  // record gets position 7 even if it is the first promotion. Passing only a later part of the
  // record would shift the positions. `null` and `undefined` become an empty list, which `flatMap`
  // removes.
  return records.flatMap((record, index) => read(record, index + 1) ?? []);
}

/**
 * Expects the oldest first. Of 45 entries it returns the 45th down to the 16th, and of 30 or fewer
 * all. `slice` makes a new array, so `reverse` doesn't turn the caller's list around.
 */
function newestOf<Entry>(entries: readonly Entry[]): Entry[] {
  return entries.slice(-RECENT_MAX).reverse();
}
