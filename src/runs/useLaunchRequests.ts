import { useCallback, useEffect, useRef, useState } from "react";
import { useLocation } from "react-router";
import { isJsonObject } from "../../common/lib/json.js";
import { useGoTo } from "../lib/goTo.js";

interface LaunchRequests {
  /** Goes up with each request, which resets the form. */
  count: number;
  /** The agent that should get a task. */
  assignAgent: string;
  /**
   * The agent, by id or name, whose model company another page asked to declare. Empty for a new
   * agent.
   */
  declareAgent: string | null;
  assign(agentId: string): void;
  clearDeclare(): void;
}

/**
 * Requests to open the form that gives an agent a task. They come from this page or from links on
 * other pages.
 */
export function useLaunchRequests(): LaunchRequests {
  const { pathname, state, key } = useLocation();
  const goTo = useGoTo();
  const asked = declareAgentFromState(state);
  const [request, setRequest] = useState({
    count: asked === null ? 0 : 1,
    assignAgent: "",
    declareAgent: asked,
  });
  const takenKey = useRef(asked === null ? null : key);

  useEffect(() => {
    if (asked === null) return;
    if (key !== takenKey.current) {
      takenKey.current = key;
      setRequest(({ count }) => ({ count: count + 1, assignAgent: "", declareAgent: asked }));
    }
    // Removes the request from the history, so that reloading or going back doesn't repeat it.
    goTo(pathname, { replace: true });
  }, [asked, key, pathname, goTo]);

  const assign = useCallback(
    (assignAgent: string) =>
      setRequest(({ count }) => ({ count: count + 1, assignAgent, declareAgent: null })),
    [],
  );
  const clearDeclare = useCallback(
    () => setRequest((held) => ({ ...held, declareAgent: null })),
    [],
  );
  return { ...request, assign, clearDeclare };
}

function declareAgentFromState(state: unknown): string | null {
  const agent = isJsonObject(state) ? state.declareAgent : undefined;
  return typeof agent === "string" ? agent.trim() : null;
}
