/**
 * Errors reach the page as text only. This marker tells a start that failed before its isolated copy
 * existed, and so left no record, from every other failure.
 */
export const WORKSPACE_NOT_MADE_MARKER = "[isolated copy not made]";

export function workspaceNotMadeMessage(reason: string): string {
  return `${WORKSPACE_NOT_MADE_MARKER} ${reason.trim()}`;
}

/** The reason behind the marker, wherever the marker stands; null when it doesn't occur. */
export function workspaceNotMadeReason(message: string | null | undefined): string | null {
  const [, ...reason] = (message ?? "").split(WORKSPACE_NOT_MADE_MARKER);
  return reason.length === 0 ? null : reason.join(WORKSPACE_NOT_MADE_MARKER).trim();
}
