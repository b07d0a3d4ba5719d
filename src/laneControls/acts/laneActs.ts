/**
 * The progress of each action that the operator started on a lane. It is kept outside of the
 * components, because the board is read again after each action and then often no longer shows the
 * button that started it.
 */

import { useEffect, useRef } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { isAcceptedStage, type Stage } from "../../../common/board/standing.js";
import { normalizePathKey } from "../../lanes/laneRecords.js";
import { notify } from "../../lib/notify.js";
import type { AcceptPhase } from "./acceptLane.js";
import type { LaneAct } from "./actProgress.js";
import type { AnswerPhase } from "./answerAgent.js";
import type { CommandPhase } from "./commandLane.js";
import type { HoldPhase } from "./holdLane.js";
import type { MergePhase } from "./mergeLane.js";
import type { ChangesPhase } from "./requestChanges.js";
import type { ReviewPhase } from "./reviewLane.js";
import type { StandDownPhase } from "./standDown.js";
import type { StartPhase } from "./startLane.js";
import type { ChecksPhase } from "./verifyLane.js";

interface LaneActPhases {
  /** Starting, resuming and running a task count as one action. */
  start: StartPhase;
  answer: AnswerPhase;
  hold: HoldPhase;
  command: CommandPhase;
  checks: ChecksPhase;
  accept: AcceptPhase;
  changes: ChangesPhase;
  review: ReviewPhase;
  standDown: StandDownPhase;
  merge: MergePhase;
}

export type LaneActName = keyof LaneActPhases;

export interface LanePlace {
  boardFolderPath: string;
  taskId: string;
  /** The id of the lane. For checks, the path of the copy in which they run. */
  lane: string;
}

/** An action that was started, and its progress. */
export type BegunAct = {
  [Name in LaneActName]: { name: Name; place: LanePlace; phase: LaneActPhases[Name] };
}[LaneActName];

const acts = createStore<ReadonlyMap<string, BegunAct>>()(() => new Map());
/** How many components show each action. */
const watchers = new Map<string, number>();

const keyOf = (name: LaneActName, { boardFolderPath, taskId, lane }: LanePlace) =>
  JSON.stringify([boardFolderPath, name, name === "checks" ? "" : taskId, lane]);

export function laneAct<Name extends LaneActName>(
  name: Name,
  place: LanePlace,
): LaneAct<LaneActPhases[Name]> {
  const key = keyOf(name, place);
  const set = (phase: LaneActPhases[Name] | undefined) => {
    const next = new Map(acts.getState());
    if (phase) next.set(key, { name, place, phase } as BegunAct);
    else next.delete(key);
    acts.setState(next, true);
  };
  return {
    phase: () => phaseAt(acts.getState(), name, key),
    set,
    finish(phase, outcome) {
      set(phase);
      if (!watchers.has(key)) notify.info(`${place.taskId}: ${outcome}`);
    },
  };
}

function phaseAt<Name extends LaneActName>(
  entries: ReadonlyMap<string, BegunAct>,
  _name: Name,
  key: string,
) {
  // The key contains the action's name, and only `laneAct` writes entries, so the phase has the
  // right type.
  return entries.get(key)?.phase as LaneActPhases[Name] | undefined;
}

/** The progress of an action, for the component that shows it. */
export function useLaneAct<Name extends LaneActName>(
  name: Name,
  place: LanePlace,
): [LaneActPhases[Name] | undefined, LaneAct<LaneActPhases[Name]>] {
  const key = keyOf(name, place);
  useEffect(() => {
    watchers.set(key, (watchers.get(key) ?? 0) + 1);
    return () => {
      const left = (watchers.get(key) ?? 1) - 1;
      if (left > 0) watchers.set(key, left);
      else watchers.delete(key);
    };
  }, [key]);
  const phase = useStore(acts, (entries) => phaseAt(entries, name, key));
  return [phase, laneAct(name, place)];
}

/**
 * All actions on a task that have something to show, including those that the board no longer
 * offers.
 */
export function useLaneActsOfTask(boardFolderPath: string, taskId: string): readonly BegunAct[] {
  const entries = useStore(acts);
  return [...entries.values()].filter(isOnTask(boardFolderPath, taskId));
}

/** The progress of an action on one lane, among those on its task. */
export function phaseOn<Name extends LaneActName>(
  acts: readonly BegunAct[],
  name: Name,
  lane: string | undefined,
): LaneActPhases[Name] | undefined {
  const isMeant = (act: BegunAct): act is BegunAct & { phase: LaneActPhases[Name] } =>
    act.name === name && act.place.lane === lane;
  return acts.find(isMeant)?.phase;
}

/** Where actions of this kind have something to show or wait for. */
export function placesOfActs(name: LaneActName, boardFolderPath: string): readonly LanePlace[] {
  return [...acts.getState().values()]
    .filter((act) => act.name === name && act.place.boardFolderPath === boardFolderPath)
    .map(({ place }) => place);
}

/** The operator's decision on a lane's return has been recorded, so no other one is open on it. */
export function closeOtherForms(
  recorded: "accept" | "changes" | "reassign",
  place: LanePlace,
): void {
  for (const name of ["accept", "changes", "merge"] as const) {
    if (name !== recorded) laneAct(name, place).set(undefined);
  }
}

const isOnTask =
  (boardFolderPath: string, taskId: string) =>
  ({ place }: BegunAct) =>
    place.boardFolderPath === boardFolderPath && place.taskId === taskId;

type PhaseKind = LaneActPhases[LaneActName]["kind"];

/** True for phases that are in progress or wait for the record. They are never removed. */
const IS_UNDER_WAY: Readonly<Record<PhaseKind, boolean>> = {
  checking: true,
  dispatching: true,
  launching: true,
  running: true,
  submitting: true,
  redispatching: true,
  recorded: true,
  uncertain: true,
  draft: false,
  sent: false,
  refused: false,
  "launch-error": false,
  "run-ended": false,
  error: false,
  accepted: false,
  recorded_only: false,
  blocked: false,
  unlocked: false,
  answered: false,
  failed: false,
  noted: false,
};

/** Removes finished actions, because the operator has closed the task or new work has come in. */
export function dropFinishedActs(
  boardFolderPath: string,
  taskId: string,
  isMeant: (act: BegunAct) => boolean = () => true,
): void {
  drop(boardFolderPath, taskId, (act) => isMeant(act) && act.phase.kind !== "draft");
}

const REFUSALS: ReadonlySet<PhaseKind> = new Set<PhaseKind>([
  "refused",
  "launch-error",
  "error",
  "failed",
]);

export const isRefused = ({ phase }: BegunAct) => REFUSALS.has(phase.kind);

/** Removes refusals of earlier acts, because what they were about has changed. */
function dropRefusals({ boardFolderPath, taskId }: Omit<LanePlace, "lane">): void {
  drop(
    boardFolderPath,
    taskId,
    // What hindered a start may be true for the next one too. A refused merge is a question again.
    (act) =>
      act.name === "merge" ? act.phase.kind === "draft" : act.name !== "start" && isRefused(act),
  );
}

/** What a refusal of an act was about. */
interface JudgedLane {
  stage: Stage | undefined;
  isUnderReview: boolean;
  /** The place of its newest checks on the record. */
  checkedAt: number | undefined;
}

/** Removes a refusal once what it was about has changed. */
export function useCurrentRefusals(
  boardFolderPath: string,
  taskId: string,
  lane: JudgedLane,
): void {
  const { stage, isUnderReview, checkedAt } = lane;
  const seen = useRef(lane);
  useEffect(() => {
    const before = seen.current;
    seen.current = { stage, isUnderReview, checkedAt };
    const isSame =
      before.stage === stage &&
      before.isUnderReview === isUnderReview &&
      before.checkedAt === checkedAt;
    // An accept may have told that the packet still lacks it.
    if (!isSame && !isAcceptedStage(stage)) dropRefusals({ boardFolderPath, taskId });
  }, [boardFolderPath, taskId, stage, isUnderReview, checkedAt]);
}

/** Forgets what the operator has seen of his acts on a task when he leaves its page. */
export function useActsWhileOpen(boardFolderPath: string, taskId: string): void {
  useEffect(() => () => dropFinishedActs(boardFolderPath, taskId), [boardFolderPath, taskId]);
}

/** HOLD, STEER and REASSIGN are about the lane itself, and not about one of its returns. */
const isOnLane = (name: LaneActName) => name === "hold" || name === "command";

function drop(boardFolderPath: string, taskId: string, isDone: (act: BegunAct) => boolean): void {
  const held = acts.getState();
  const isMeant = isOnTask(boardFolderPath, taskId);
  const left = [...held].filter(
    ([, act]) => IS_UNDER_WAY[act.phase.kind] || !isMeant(act) || !isDone(act),
  );
  if (left.length < held.size) acts.setState(new Map(left), true);
}

/** What the results of the operator's acts on a lane are about. Null where there is none. */
export interface LaneRound {
  returned: string | null;
  /** The file with the instructions that its agent follows. */
  instructions: string | null;
  /** The latest run with them. */
  runId: string | null;
  /** That run isn't over. */
  isAtWork: boolean;
  /** The copy in which the checks run. */
  workspacePath: string | null;
}

const rounds = new Map<string, LaneRound>();

/**
 * Removes outdated results. A new return ends all that was about the previous one, but not a form in
 * which the operator writes. New instructions end the result of an earlier start. A new run ends the
 * request for changes that caused it, because that says that no run was started.
 */
export function followLaneRound(place: LanePlace, now: LaneRound): void {
  const { boardFolderPath, taskId, lane } = place;
  const key = JSON.stringify([boardFolderPath, taskId, lane]);
  const before = rounds.get(key);
  // A return comes before the end of its run, and ends the result of that too.
  const round = before && now.isAtWork ? { ...now, returned: before.returned } : now;
  rounds.set(key, round);
  if (!before) return;
  const isNewReturn = before.returned !== round.returned;
  const isNewStart = before.instructions !== round.instructions;
  const isNewRun = round.runId !== null && before.runId !== round.runId;
  if (!isNewReturn && !isNewStart && !isNewRun) return;
  const places = [lane, normalizePathKey(round.workspacePath ?? "")];
  dropFinishedActs(
    boardFolderPath,
    taskId,
    (act) =>
      places.includes(act.place.lane) &&
      ((isNewReturn && !isOnLane(act.name)) ||
        (isNewStart && act.name === "start" && !wrote(act.phase, round.instructions)) ||
        (isNewRun && act.name === "changes" && act.phase.kind === "sent")),
  );
}

function wrote(phase: StartPhase, instructions: string | null): boolean {
  return "run" in phase && phase.run.handoff.handoffPath === instructions;
}
