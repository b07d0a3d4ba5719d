import { useCallback } from "react";
import { nameOnBoard } from "../agents/agentNames.js";
import { useBoard } from "./useBoard.js";

/** Returns a function that gives the name of an agent on the open board. */
export function useAgentNames(): (written: string) => string {
  const agents = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  return useCallback((written) => nameOnBoard(written, agents), [agents]);
}
