/** What the page knows of its board when it decides where to begin. */
export interface BoardGate {
  hasFolder: boolean;
  isLoading: boolean;
  /** A folder was open the last time. */
  hasPersistedFolder: boolean;
  boardError: string | null;
}

export function boardGateState(gate: BoardGate): "ready" | "restoring" | "no-folder" {
  if (gate.hasFolder) return "ready";
  if (gate.isLoading || (gate.hasPersistedFolder && !gate.boardError)) return "restoring";
  return "no-folder";
}

/** Where "/" leads. */
export function homeRoute(gate: BoardGate): "/ledger" | "/welcome" {
  const isRemembered = gate.hasPersistedFolder && !gate.boardError;
  return gate.hasFolder || isRemembered ? "/ledger" : "/welcome";
}
