/*
 * Builds the palette's entries for one project and passes them to `useOfferedActions`. Their `run`
 * functions mostly just write to the page's store, and the panes that read it do the rest; asking
 * is left to the caller's `onAsk`.
 */
import { Cloud, Columns2, FileCheck, FolderGit2 } from "lucide-react";
import { useMemo } from "react";
import { CHARGED_TEXT } from "../../account/credits.js";
import { isWebShell } from "../../lib/bridge.js";
import { type PaletteAction, useOfferedActions } from "../../lib/paletteActions.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { openTab } from "./RightPane.js";

/** Adds the actions on the open project to the command palette. */
export function usePaletteActions(
  { chat, isDogfood }: ProjectRecord,
  /** Undefined if there is no hosted service or a review is running. */
  onAsk: (() => void) | undefined,
): void {
  const page = useTaskPageStore();
  // Counts chat messages that carry an artifact: one isn't enough, two are.
  const canCompare = chat.filter(({ artifact }) => artifact).length > 1;
  // The list stays the same object until a dependency changes. A caller that passes a new `onAsk`
  // on each render therefore gets a new list each time.
  const actions = useMemo((): PaletteAction[] => {
    const attach: PaletteAction = {
      id: "attach-source",
      label: "Attach source",
      hint: "Open the working notes' details and edit the task's source",
      keywords: "repo folder files url source context",
      icon: FolderGit2,
      run: () => page.setState({ isPanelOpen: true, isEditingSource: true }),
    };
    // Listed only if `onAsk` is given. In a sample project it is listed but disabled.
    const ask: PaletteAction = {
      id: "run-cloud-synth",
      label: "Ask Ostrand",
      hint: `Ask Ostrand for a brief on the current task · ${CHARGED_TEXT}`,
      keywords: "ask brief synth synthesis generate run cloud",
      icon: Cloud,
      disabled: isDogfood,
      run: () => onAsk?.(),
    };
    // Stays listed while disabled, so that its hint can say what is lacking.
    const compare: PaletteAction = {
      id: "compare",
      label: "Compare candidates",
      hint: canCompare ? "Open the compare-and-choose canvas" : "Needs at least two artifacts",
      keywords: "compare choose candidates alternatives",
      icon: Columns2,
      disabled: !canCompare,
      run: () => page.setState({ isComparing: true }),
    };
    const evidence: PaletteAction = {
      id: "export-evidence",
      label: "Export evidence",
      hint: "Open the Evidence tab for this task",
      keywords: "evidence export pack proof",
      icon: FileCheck,
      run: () => openTab(page, "evidence"),
    };
    // In a browser, that tab only refers to the desktop app.
    return [attach, ...(onAsk ? [ask] : []), compare, ...(isWebShell() ? [] : [evidence])];
  }, [page, isDogfood, canCompare, onAsk]);
  useOfferedActions(actions);
}
