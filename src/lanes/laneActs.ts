/**
 * What every act of the operator on a lane is at. It outlives the control that began it: the board is
 * read anew after each act, and often no longer offers that control.
 */

import { useEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { notify } from "../lib/notify.js";
import type { AcceptPhase } from "./acceptLane.js";
import type { CommandPhase } from "./commandLane.js";
import type { HoldPhase } from "./holdLane.js";
import type { LaneAct } from "./laneAct.js";
import { normalizePathKey } from "./laneRecords.js";
import type { PromotionPhase } from "./promoteLane.js";
import type { ChangesPhase } from "./requestChanges.js";
import type { StandDownPhase } from "./standDown.js";
import type { StartPhase } from "./startLane.js";
import type { ChecksPhase } from "./verifyLane.js";

interface LaneActPhases {
  /** Start, resume and run are one act. */
  start: StartPhase;
  hold: HoldPhase;
  command: CommandPhase;
  checks: ChecksPhase;
  accept: AcceptPhase;
  changes: ChangesPhase;
  standDown: StandDownPhase;
  promotion: PromotionPhase;
}

export type LaneActName = keyof LaneActPhases;

export interface LanePlace {
  boardFolderPath: string;
  taskId: string;
  /** The lane's id; for checks the copy that they run in. */
  lane: string;
}

/** One act that was begun, and where it stands. */
export type BegunAct = {
  [Name in LaneActName]: { name: Name; place: LanePlace; phase: LaneActPhases[Name] };
}[LaneActName];

const acts = createStore<ReadonlyMap<string, BegunAct>>()(() => new Map());
/** How many controls show an act. */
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
  // The key holds the act's name, and only `laneAct` writes.
  return entries.get(key)?.phase as LaneActPhases[Name] | undefined;
}

/** The act's phase, for the control that shows it. */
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

/** Whether an act has something to tell, also where the board no longer offers it. */
export function useLaneActsOfTask(boardFolderPath: string, taskId: string): readonly BegunAct[] {
  const entries = useStore(acts);
  return [...entries.values()].filter(
    ({ place }) => place.boardFolderPath === boardFolderPath && place.taskId === taskId,
  );
}

type PhaseKind = LaneActPhases[LaneActName]["kind"];

/** Under way, or waiting for the record to tell: such a phase is never dropped. */
const IS_UNDER_WAY: Readonly<Record<PhaseKind, boolean>> = {
  choosing: true,
  checking: true,
  dispatching: true,
  "making-repo": true,
  launching: true,
  running: true,
  submitting: true,
  redispatching: true,
  recorded: true,
  uncertain: true,
  draft: false,
  sent: false,
  refused: false,
  "repo-made": false,
  "workspace-error": false,
  "launch-error": false,
  "run-ended": false,
  error: false,
  accepted: false,
  recorded_only: false,
  blocked: false,
  unlocked: false,
  moved: false,
  answered: false,
  failed: false,
  noted: false,
};

/** What is finished was read, and makes room: the operator turns away, or new work came. */
export function dropFinishedActs(
  boardFolderPath: string,
  taskId: string,
  isMeant: (name: LaneActName) => boolean = () => true,
): void {
  drop(
    ({ name, place, phase }) =>
      place.boardFolderPath === boardFolderPath &&
      place.taskId === taskId &&
      isMeant(name) &&
      phase.kind !== "draft",
  );
}

function drop(isDone: (act: BegunAct) => boolean): void {
  const held = acts.getState();
  const left = [...held].filter(([, act]) => IS_UNDER_WAY[act.phase.kind] || !isDone(act));
  if (left.length < held.size) acts.setState(new Map(left), true);
}

/** Of which return and which start the lane's acts were. Null: it had none. */
interface LaneRound {
  returned: string | null;
  dispatchId: string | null;
  /** The checks run there. */
  workspacePath: string | null;
}

const rounds = new Map<string, LaneRound>();

/**
 * After a new return, nothing that was told of the one before it stays, and no form that was opened for
 * it. A new start drops what the last run told, and not the request for changes that it answers.
 */
export function followLaneRound(place: LanePlace, round: LaneRound): void {
  const { boardFolderPath, taskId, lane } = place;
  const key = JSON.stringify([boardFolderPath, taskId, lane]);
  const before = rounds.get(key);
  rounds.set(key, round);
  if (!before) return;
  const isNewReturn = before.returned !== round.returned;
  const isNewStart = before.dispatchId !== round.dispatchId;
  if (!isNewReturn && !isNewStart) return;
  const places = [lane, normalizePathKey(round.workspacePath ?? "")];
  drop(
    (act) =>
      act.place.boardFolderPath === boardFolderPath &&
      act.place.taskId === taskId &&
      places.includes(act.place.lane) &&
      (isNewReturn || act.name === "start"),
  );
}
