import { createContext, useContext } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import { useBoard } from "../../board/useBoard.js";
import type { DriftFlag } from "../../drift/textCheck/decisionDrift.js";
import { type BoardRead, sourceIdentity } from "../laneEvidence.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import type { ReturnAnchorEntry } from "../returnAnchor.js";
import type { TaskTab } from "../taskTabs.js";

/** What the page of one project holds while it is open. Nothing of it is stored. */
export interface TaskPageState {
  tab: TaskTab;
  isPanelOpen: boolean;
  /** The panel shows the form of the source. */
  isEditingSource: boolean;
  /** The artifact that stands in the tabs' place. */
  openArtifactId: string | null;
  isComparing: boolean;
  /** Artifacts that the operator left out of the comparison. */
  discarded: ReadonlySet<string>;
  /** All by artifact id. */
  driftFlags: Readonly<Record<string, readonly DriftFlag[]>>;
  comparisonNotes: Readonly<Record<string, string>>;
  returnBodies: Readonly<Record<string, string>>;
  /** The returns on the board that were held against the decisions. It grows in place. */
  checkedReturns: Set<string>;
  /** The artifact that is being held against the decisions. */
  comparedArtifactId: string | null;
  /** Written only by the reading of returns. */
  boardRead: BoardRead | null;
  /** The returns that were held against their changes, by lane key. */
  reconciled: Readonly<Record<string, ReturnAnchorEntry>>;
  /** The status card points at its next step. */
  isResumePrimed: boolean;
  /** The agent whose return is being pasted. */
  pastedAgentId: string | null;
  /** The lane whose record is being resolved, by its key. */
  witnessedLane: string | null;
}

export type TaskPageStore = StoreApi<TaskPageState>;

export function createTaskPageStore(): TaskPageStore {
  return createStore<TaskPageState>()(() => ({
    tab: "preview",
    isPanelOpen: false,
    isEditingSource: false,
    openArtifactId: null,
    isComparing: false,
    discarded: new Set(),
    driftFlags: {},
    comparisonNotes: {},
    returnBodies: {},
    checkedReturns: new Set(),
    comparedArtifactId: null,
    boardRead: null,
    reconciled: {},
    isResumePrimed: false,
    pastedAgentId: null,
    witnessedLane: null,
  }));
}

export const TaskPageContext = createContext<TaskPageStore | null>(null);

export function useTaskPageStore(): TaskPageStore {
  const store = useContext(TaskPageContext);
  if (!store) throw new Error("Only the page of a task has this state.");
  return store;
}

/** The last reading, unless the project or its source has changed since. */
export function useBoardRead(project: ProjectRecord): BoardRead | null {
  const folderPath = useBoard((board) => board.folderPath);
  const read = useTaskPage((state) => state.boardRead);
  const isCurrent =
    read?.projectId === project.id &&
    read.boardFolderPath === folderPath &&
    read.sourceIdentity === sourceIdentity(project);
  return isCurrent ? read : null;
}

export function useTaskPage<Selected>(select: (state: TaskPageState) => Selected): Selected {
  return useStore(useTaskPageStore(), select);
}
