/**
 * The dialog in which the operator writes a reason or a note for a lane. It is about the lane for
 * which he opened it, whatever the page shows meanwhile, and only he closes it.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { LaneAssignment } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { lanesBefore } from "../../lanes/laneAssignments.js";
import type { LaneTarget } from "../../lanes/laneTarget.js";
import { readDraft } from "../../lib/drafts.js";
import { draftPlace, laneDrafts } from "./laneDraftForms.js";

/** What the operator can do with a lane's hold. Exactly one of these is possible at a time. */
export type HoldMode = "hold" | "release" | "repair";
export type CommandIntent = "steer" | "reassign";

interface HoldDraft {
  verb: HoldMode;
}

interface CommandDraft {
  verb: CommandIntent;
  /** Stays the same when the command is sent again, so that it is recorded only once. */
  requestId: string;
  /** The assignment that the operator saw. */
  assignment: LaneAssignment;
  /** The new agent. */
  toAgent?: string;
}

interface Opened {
  boardFolderPath: string;
  target: LaneTarget;
  /** Where the text is stored. */
  written: string;
  isSending?: boolean;
  /** Why nothing was recorded, or may not have been. */
  problem?: string;
  /** It can't be sent as it is. */
  isOver?: boolean;
}

export type HoldDialog = Opened & HoldDraft;
export type CommandDialog = Opened & CommandDraft;
export type LaneDialog = HoldDialog | CommandDialog;

const opened = createStore<{ dialog: LaneDialog | null }>()(() => ({ dialog: null }));

export const openDialog = () => opened.getState().dialog;
export const useOpenDialog = () => useStore(opened, ({ dialog }) => dialog);

/** The operator goes on with what he wrote for an agent that had the task before. */
export function openLaneDialog(
  boardFolderPath: string,
  target: LaneTarget,
  draft: HoldDraft | CommandDraft,
  ops: OpsSnapshot | null,
): void {
  const places = [...lanesBefore(ops, target.taskId, target.laneId)].map((lane) =>
    draftPlace({ boardFolderPath, lane }),
  );
  const form = laneDrafts[draft.verb];
  const written = places.find((place) => readDraft(form, place)) ?? places[0] ?? "";
  opened.setState({ dialog: { boardFolderPath, target, written, ...draft } });
}

export function changeDialog(changes: Partial<Opened> & { toAgent?: string }): void {
  opened.setState(({ dialog }) => ({ dialog: dialog && { ...dialog, ...changes } }));
}

export function closeDialog(): void {
  opened.setState({ dialog: null });
}
