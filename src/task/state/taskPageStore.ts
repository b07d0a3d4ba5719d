import { createContext, useContext } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import { useBoard } from "../../board/useBoard.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { type BoardRead, sourceIdentity } from "./laneEvidence.js";
import type { TaskTab } from "./taskTabs.js";

/** The state of a project's page while it is open. None of it is stored. */
interface TaskPageState {
  tab: TaskTab;
  isPanelOpen: boolean;
  /** The panel shows the form for the source. */
  isEditingSource: boolean;
  /** The artifact shown instead of the tabs. */
  openArtifactId: string | null;
  isComparing: boolean;
  /** Artifacts that the operator removed from the comparison. */
  discarded: ReadonlySet<string>;
  /**
   * Returns on the board that were already compared with the decisions. New ones are added to this
   * set.
   */
  checkedReturns: Set<string>;
  /** Only the component that reads returns writes this. */
  boardRead: BoardRead | null;
  /** The status card highlights its next step. */
  isResumePrimed: boolean;
  /** The agent whose answer the operator is pasting. */
  pastedAgentId: string | null;
  /** The key of the lane whose record is open. */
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
    checkedReturns: new Set(),
    boardRead: null,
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

/**
 * The board's data as last read. Null if the project, its source or the board has changed since.
 */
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
