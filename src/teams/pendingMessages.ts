/**
 * Messages that were sent but not confirmed, by conversation, so that a page that is opened again
 * finds its own.
 */
const pending = new Map<string, PendingMessage>();

export interface PendingMessage {
  /** The same for each attempt, so that the team gets the message only once. */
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

/** Keeps a newer message that was sent meanwhile. */
export function forgetPendingMessage(key: string, id: string): void {
  if (pending.get(key)?.id === id) pending.delete(key);
}
