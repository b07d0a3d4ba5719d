import { createStore } from "zustand/vanilla";
import type { TaskSource } from "../analytics/analyticsEvents.js";

interface NewTaskPrefill {
  title: string;
  objective: string;
}

interface NewTaskSheetState {
  open: boolean;
  /** Which button or key opened the form. */
  source: TaskSource;
  prefill: NewTaskPrefill | null;
  /**
   * Goes up each time the form opens. Results that belong to an earlier opening don't affect this
   * one.
   */
  openCount: number;
  /** Goes up when the operator asks for the form while it is already open. */
  recallCount: number;
  /** A task is being created. This stays true when the form is closed meanwhile. */
  creating: boolean;
}

/** Opens the form for a new task from any page. It appears once a board is open. */
export const newTaskSheetStore = createStore<NewTaskSheetState>()(() => ({
  open: false,
  source: "sheet",
  prefill: null,
  openCount: 0,
  recallCount: 0,
  creating: false,
}));

/** If the form is already open, it stays as it is unless there is a prefill. */
export function openNewTaskSheet(source: TaskSource, prefill: NewTaskPrefill | null = null): void {
  newTaskSheetStore.setState(({ open, openCount, recallCount }) =>
    open && !prefill
      ? { recallCount: recallCount + 1 }
      : { open: true, source, prefill, openCount: openCount + 1 },
  );
}

export function closeNewTaskSheet(): void {
  newTaskSheetStore.setState({ open: false, prefill: null });
}
