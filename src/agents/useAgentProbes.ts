import { useCallback, useEffect, useState } from "react";
import type { AgentAuthState } from "../../common/agents.js";
import { getTavrinBridge } from "../lib/bridge.js";

/** What was seen of the agents' sign-ins: when the page opened, and each time the window came back. */
export function useAgentProbes(): {
  /** Null: nothing is known. */
  probes: readonly AgentAuthState[] | null;
  probe(): Promise<void>;
} {
  const [probes, setProbes] = useState<readonly AgentAuthState[] | null>(null);
  const probe = useCallback(async () => {
    setProbes(
      (await getTavrinBridge()
        ?.probeAgentAuth()
        .catch(() => null)) ?? null,
    );
  }, []);
  useEffect(() => {
    const look = () => void probe();
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [probe]);
  return { probes, probe };
}
