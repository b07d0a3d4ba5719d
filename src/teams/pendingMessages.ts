/** Messages on their way to a team, by conversation. A page that comes back finds its own. */
const pending = new Map<string, PendingMessage>();

export interface PendingMessage {
  /** Stays the same for every try, so that the team gets the message once. */
  id: string;
  text: string;
}

export function pendingMessageKey(sessionGeneration: number, workspaceId: string): string {
  return JSON.stringify([sessionGeneration, workspaceId]);
}

export function readPendingMessage(key: string): PendingMessage | undefined {
  return pending.get(key);
}

export function rememberPendingMessage(key: string, message: PendingMessage): void {
  pending.set(key, message);
}

/** A newer message that was sent meanwhile stays. */
export function forgetPendingMessage(key: string, id: string): void {
  if (pending.get(key)?.id === id) pending.delete(key);
}
