/*
 * Connects the bridge's menu commands to the theme, the new task sheet and the pages. Each command
 * is first turned into an action, then attributed to a shortcut, the menu or the jump list, and
 * finally carried out.
 */
import { useEffect } from "react";
import type { TavrinBridge } from "../../../common/bridge.js";
import { analyticsEvents } from "../../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../../analytics/usageStore.js";
import { saveThemeChoice } from "../../lib/theme.js";
import { openNewTaskSheet } from "../../newTask/newTaskSheetStore.js";
import { menuCommandAction, menuCommandSource } from "./menuCommands.js";
import { useOpenPlace } from "./useOpenPlace.js";

/** Carries out commands of the menu, its shortcuts and the taskbar menu. */
export function useMenuCommands(bridge: TavrinBridge): void {
  const openPlace = useOpenPlace();
  // The effect returns the result of `onMenuCommand`, which React calls as the clean-up before
  // subscribing again.
  useEffect(
    () =>
      bridge.onMenuCommand((command, source) => {
        const action = menuCommandAction(command);
        if (!action) return;
        const { shortcut, via, taskSource } = menuCommandSource(command, source);
        // Counted in addition to the action's own event: "navigate:/agents" from the menu records
        // ctrl_2 here, then the visit in `openPlace`.
        if (shortcut) recordUsageEvent(analyticsEvents.shortcutUsed(shortcut));
        if (action.kind === "new-task") {
          openNewTaskSheet(taskSource);
        } else if (action.kind === "theme") {
          saveThemeChoice(action.theme);
          recordUsageEvent(analyticsEvents.settingsChanged("theme", action.theme));
        } else {
          openPlace(action.to, via);
        }
      }),
    [bridge, openPlace],
  );
}
