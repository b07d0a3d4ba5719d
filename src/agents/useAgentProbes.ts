import { useCallback, useEffect, useRef, useState } from "react";
import type { AgentAuthState } from "../../common/agents/agents.js";
import { getTavrinBridge } from "../lib/bridge.js";

/** What was seen of the agents' sign-ins: when the page opened, and each time the window came back. */
export function useAgentProbes(): {
  /** Null: nothing is known. */
  probes: readonly AgentAuthState[] | null;
  probe(): Promise<void>;
} {
  const [probes, setProbes] = useState<readonly AgentAuthState[] | null>(null);
  const looks = useRef(0);
  const probe = useCallback(async () => {
    looks.current += 1;
    const look = looks.current;
    const answer = await getTavrinBridge()
      ?.probeAgentAuth()
      .catch(() => null);
    // An earlier look that took longer is out of date.
    if (look === looks.current) setProbes(answer ?? null);
  }, []);
  useEffect(() => {
    const look = () => void probe();
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [probe]);
  return { probes, probe };
}
