import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { type Authority, createAuthority } from "./authorityClient.js";

/** Only for components that are created again for each board. */
export function useAuthority(bridge: TavrinBridge, boardFolderPath: string): Authority {
  const [store] = useState(() => createAuthority(bridge, boardFolderPath));
  useEffect(() => void store.getState().refresh(), [store]);
  return useStore(store);
}
