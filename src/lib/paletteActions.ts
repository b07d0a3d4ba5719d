import type { LucideIcon } from "lucide-react";
import { useEffect } from "react";
import { createStore, useStore } from "zustand";

/** An entry of the command palette. */
export interface PaletteAction {
  id: string;
  label: string;
  hint: string;
  /** Found by these as well, but not shown. */
  keywords: string;
  icon: LucideIcon;
  disabled?: boolean;
  run(): void;
}

const offered = createStore<{ actions: readonly PaletteAction[] }>()(() => ({ actions: [] }));

/** Adds what the page on the screen can do, for as long as it is there. */
export function useOfferedActions(actions: readonly PaletteAction[]): void {
  useEffect(() => {
    offered.setState({ actions });
    return () => offered.setState({ actions: [] });
  }, [actions]);
}

export function useActionsOfPage(): readonly PaletteAction[] {
  return useStore(offered, ({ actions }) => actions);
}
