/** Messages on their way to a team, by conversation. A page that comes back finds its own. */
const pending = new Map<string, PendingMessage>();

export interface PendingMessage {
  id: string;
}

export function pendingMessageKey(workspace: string, scope: string): string {
  return JSON.stringify([workspace, scope]);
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
