import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { createGuardSettings, type GuardSettings } from "./guardSettings.js";

/** Coming back to the window is heard twice: as its focus and as its visibility. */
const REFRESH_GAP_MS = 1000;

/**
 * The guard's settings of this board, read again whenever the operator comes back to the window: he
 * may have changed the file. For a component that is made anew for another board.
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
