import { useEffect, useState } from "react";
import type { AgentAuthState, KnownAgent } from "../../common/agents.js";
import { getTavrinBridge } from "../lib/bridge.js";

/** What was found of agents on this machine. Null: nobody has looked yet, or nothing answered. */
export interface AgentLook {
  probes: readonly AgentAuthState[] | null;
  installed: readonly KnownAgent[] | null;
}

/** Looks when the component appears, and again when the operator comes back to the window. */
export function useAgentLook(): AgentLook {
  const [look, setLook] = useState<AgentLook>({ probes: null, installed: null });

  useEffect(() => {
    let newest = 0;
    const lookAgain = async () => {
      newest += 1;
      const own = newest;
      const bridge = getTavrinBridge();
      const [probes, installed] = await Promise.all([
        bridge?.probeAgentAuth().catch(() => null),
        bridge?.detectAgents().catch(() => null),
      ]);
      // A later look, or the end of all looking, makes this answer worthless.
      if (own === newest) setLook({ probes: probes ?? null, installed: installed ?? null });
    };
    void lookAgain();
    window.addEventListener("focus", lookAgain);
    return () => {
      newest += 1;
      window.removeEventListener("focus", lookAgain);
    };
  }, []);

  return look;
}
