/**
 * Decides whether an answer that depends on the account may still be shown. If the operator has
 * signed in or out since the request, it belongs to another account; if a newer request has
 * finished, it is outdated.
 */
interface AccountLane {
  /** Returns the number of a request that begins now. */
  begin(): number;
  /** Null when the request's answer is still valid. */
  newerThan(read: number): Overtaken | null;
  /** The same. A valid answer also becomes the newest one of this handle. */
  land(read: number, answer: unknown): Overtaken | null;
  accountChanged(): void;
  /**
   * Call this at the start of a longer account change, and the returned function when it is over,
   * whether it succeeded or not.
   */
  beginAccountChange(): () => void;
  changingAccount(): boolean;
  accountChangeOverdue(): boolean;
  onAccountChange(listener: AccountChangeListener): () => void;
  onAccountChangeOverdue(listener: () => void): () => void;
  /** The number of the last account change. */
  account(): number;
  /** A separate handle on the same account, for another panel. */
  lane(): AccountLane;
}

interface Overtaken {
  confirmed: null;
  /** Absent when the account has changed. */
  newerRead?: { answer: unknown };
}

/**
 * `own`: this handle made the change. `quiet`: no other change is in progress, so data can be read
 * again.
 */
type AccountChangeListener = (change: { own: boolean; quiet: boolean }) => void;

const ACCOUNT_CHANGE_OVERDUE_MS = 30_000;

export function createAccountLane(): AccountLane {
  let sequence = 0;
  let lastChange = 0;
  let changesInProgress = 0;
  let overdueChanges = 0;
  const changeListeners = new Set<(maker: AccountLane) => void>();
  const overdueListeners = new Set<() => void>();

  function accountChanged(maker: AccountLane): void {
    sequence += 1;
    lastChange = sequence;
    for (const listener of [...changeListeners]) listener(maker);
  }

  function setOverdue(difference: 1 | -1): void {
    overdueChanges += difference;
    for (const listener of [...overdueListeners]) listener();
  }

  function beginAccountChange(maker: AccountLane): () => void {
    let isOver = false;
    let isOverdue = false;
    changesInProgress += 1;
    const timer = setTimeout(() => {
      isOverdue = true;
      setOverdue(1);
    }, ACCOUNT_CHANGE_OVERDUE_MS);
    accountChanged(maker);
    return () => {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      changesInProgress -= 1;
      if (isOverdue) setOverdue(-1);
      accountChanged(maker);
    };
  }

  function makeHandle(): AccountLane {
    let newest: { read: number; answer: unknown } | undefined;
    const handle: AccountLane = {
      begin() {
        sequence += 1;
        return sequence;
      },
      newerThan(read) {
        if (changesInProgress > 0 || lastChange >= read) return { confirmed: null };
        if (!newest || newest.read <= read) return null;
        return { confirmed: null, newerRead: { answer: newest.answer } };
      },
      land(read, answer) {
        const overtaken = handle.newerThan(read);
        const isPresent = answer !== null && answer !== undefined;
        if (!overtaken && isPresent) newest = { read, answer };
        return overtaken;
      },
      accountChanged: () => accountChanged(handle),
      beginAccountChange: () => beginAccountChange(handle),
      changingAccount: () => changesInProgress > 0,
      accountChangeOverdue: () => overdueChanges > 0,
      onAccountChange: (listener) =>
        listen(changeListeners, (maker) =>
          listener({ own: maker === handle, quiet: changesInProgress === 0 }),
        ),
      onAccountChangeOverdue: (listener) => listen(overdueListeners, () => listener()),
      account: () => lastChange,
      lane: makeHandle,
    };
    return handle;
  }
  return makeHandle();
}

function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** The account of the whole page. Each panel takes its own `lane()`. */
export const pageAccount = createAccountLane();
