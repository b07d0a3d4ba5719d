import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { createGuardSettings, type GuardSettings } from "./guardSettings.js";

/**
 * Returning to the window fires two events, `focus` and `visibilitychange`. The second is ignored.
 */
const REFRESH_GAP_MS = 1000;

/**
 * The guard settings of this board. They are read again when the operator returns to the window,
 * because he may have edited the file. Only for components that are created again for each board.
 */
export function useGuardSettings(bridge: TavrinBridge, boardFolderPath: string): GuardSettings {
  const [store] = useState(() => createGuardSettings(bridge, boardFolderPath));
  useEffect(() => {
    const { refresh } = store.getState();
    void refresh();
    let lastMs = Number.NEGATIVE_INFINITY;
    const comeBack = () => {
      const now = performance.now();
      if (document.hidden || now - lastMs < REFRESH_GAP_MS) return;
      lastMs = now;
      void refresh();
    };
    window.addEventListener("focus", comeBack);
    document.addEventListener("visibilitychange", comeBack);
    return () => {
      window.removeEventListener("focus", comeBack);
      document.removeEventListener("visibilitychange", comeBack);
    };
  }, [store]);
  return useStore(store);
}
