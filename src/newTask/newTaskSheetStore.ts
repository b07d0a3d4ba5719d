import { createStore } from "zustand/vanilla";
import type { TaskSource } from "../analytics/analyticsEvents.js";

interface NewTaskPrefill {
  title: string;
  objective: string;
}

interface NewTaskSheetState {
  open: boolean;
  /** Where the operator asked for it. */
  source: TaskSource;
  prefill: NewTaskPrefill | null;
  /** Names the opening: what was asked for an earlier one changes nothing in this one. */
  openCount: number;
  /** Goes up when the sheet is asked for while it is open. */
  recallCount: number;
  /** A task is being written, also while its sheet is closed. */
  creating: boolean;
}

/** The sheet is opened from anywhere, and shown as soon as a board is there. */
export const newTaskSheetStore = createStore<NewTaskSheetState>()(() => ({
  open: false,
  source: "sheet",
  prefill: null,
  openCount: 0,
  recallCount: 0,
  creating: false,
}));

/** Only a prefill begins a new form while one is open. */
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
