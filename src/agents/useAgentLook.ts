import { useEffect, useState } from "react";
import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentAuthState } from "../../common/agents/agents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { useWindowFocus } from "../lib/useWindowFocus.js";

export interface AgentLook {
  /** Null until the first check is done. */
  detected: readonly KnownAgent[] | null;
  probes: readonly AgentAuthState[] | null;
  lookingAgain: boolean;
  /** The result of a check that the operator asked for. */
  result: "done" | "failed" | null;
  lookAgain(): void;
}

/**
 * Finds out which agent programs are installed and signed in. Checks when the page opens, on
 * request, and when the window gets the focus again, because something may have been installed
 * meanwhile.
 */
export function useAgentLook(bridge: TavrinBridge): AgentLook {
  const [detected, setDetected] = useState<AgentLook["detected"]>(null);
  const [probes, setProbes] = useState<AgentLook["probes"]>(null);
  const [look, setLook] = useState({ asked: false });
  const [lookingAgain, setLookingAgain] = useState(false);
  const [result, setResult] = useState<AgentLook["result"]>(null);

  useEffect(() => {
    // The answer of an earlier check must not replace that of a later one.
    let isNewest = true;
    const whileNewest =
      <Answer>(take: (answer: Answer) => void) =>
      (answer: Answer) => {
        if (isNewest) take(answer);
      };
    const detection = bridge.detectAgents().then(whileNewest(setDetected));
    const signIns = bridge.probeAgentAuth().then(
      whileNewest(setProbes),
      whileNewest(() => setProbes(null)),
    );
    void Promise.allSettled([detection, signIns]).then(
      whileNewest(([{ status }]) => {
        setLookingAgain(false);
        if (look.asked) setResult(status === "fulfilled" ? "done" : "failed");
      }),
    );
    return () => {
      isNewest = false;
    };
  }, [bridge, look]);

  useWindowFocus(() => setLook({ asked: false }));

  return {
    detected,
    probes,
    lookingAgain,
    result,
    lookAgain() {
      setLookingAgain(true);
      setResult(null);
      setLook({ asked: true });
    },
  };
}
