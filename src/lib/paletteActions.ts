import type { LucideIcon } from "lucide-react";
import { useEffect } from "react";
import { createStore, useStore } from "zustand";

/** An entry in the command palette. */
export interface PaletteAction {
  id: string;
  label: string;
  hint: string;
  /** Also searched, but not shown. */
  keywords: string;
  icon: LucideIcon;
  disabled?: boolean;
  run(): void;
}

const offered = createStore<{ actions: readonly PaletteAction[] }>()(() => ({ actions: [] }));

/** Adds entries for the page on screen. They disappear with the page. */
export function useOfferedActions(actions: readonly PaletteAction[]): void {
  useEffect(() => {
    offered.setState({ actions });
    return () => offered.setState({ actions: [] });
  }, [actions]);
}

export function useActionsOfPage(): readonly PaletteAction[] {
  return useStore(offered, ({ actions }) => actions);
}
