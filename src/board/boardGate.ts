/** What the page needs to know about its board to choose the first screen. */
export interface BoardGate {
  hasFolder: boolean;
  isLoading: boolean;
  /** A folder was open when the app was last used. */
  hasPersistedFolder: boolean;
  boardError: string | null;
}

export function boardGateState(gate: BoardGate): "ready" | "restoring" | "no-folder" {
  if (gate.hasFolder) return "ready";
  if (gate.isLoading || (gate.hasPersistedFolder && !gate.boardError)) return "restoring";
  return "no-folder";
}

/** The page that "/" leads to. */
export function homeRoute(gate: BoardGate): "/ledger" | "/welcome" {
  const isRemembered = gate.hasPersistedFolder && !gate.boardError;
  return gate.hasFolder || isRemembered ? "/ledger" : "/welcome";
}
