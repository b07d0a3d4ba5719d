import type { GuardInstallState, RecentGuardStatus } from "../../common/guard/guardStatus.js";

/** Each check starts the guard program, so a recent result for this board is reused. */
const GUARD_STATUS_REUSE_MS = 30_000;

interface GuardStatusReader {
  /** Always checks again, because the operator may just have fixed something. */
  fresh(): Promise<GuardInstallState>;
  /** Waits for a check in progress, or reuses a result that is less than half a minute old. */
  recent(): Promise<RecentGuardStatus>;
  /** Discards earlier results after Connect has written the hook again. */
  forget(): void;
}

interface Look {
  board: string | null;
  startedAt: number;
  /** Numbers the checks, because their results may arrive in another order. */
  sequence: number;
}

export function createGuardStatusReader({
  look,
  board,
  now = Date.now,
  reuseMs = GUARD_STATUS_REUSE_MS,
}: {
  look(): Promise<GuardInstallState>;
  /** The connected board. */
  board(): string | null;
  now?: () => number;
  reuseMs?: number;
}): GuardStatusReader {
  let sequence = 0;
  /** The results of checks up to this number are discarded. */
  let forgotten = 0;
  let running: (Look & { answer: Promise<GuardInstallState> }) | undefined;
  let stored: (Look & { install: GuardInstallState }) | undefined;

  const start = () => {
    sequence += 1;
    const begun = { board: board(), startedAt: now(), sequence };
    const answer = (async () => look())();
    running = { ...begun, answer };
    const settled = () => {
      if (running?.sequence === begun.sequence) running = undefined;
    };
    answer.then((install) => {
      settled();
      if (begun.sequence > forgotten && begun.sequence > (stored?.sequence ?? 0)) {
        stored = { ...begun, install };
      }
    }, settled);
    return { ...begun, answer };
  };

  return {
    fresh: () => start().answer,
    async recent() {
      const here = board();
      let joined = running?.board === here ? running : undefined;
      if (!joined && stored?.board === here && now() - stored.startedAt < reuseMs) {
        return { install: stored.install, checkedAt: stored.startedAt };
      }
      joined ??= start();
      return { install: await joined.answer, checkedAt: joined.startedAt };
    },
    forget() {
      forgotten = sequence;
      running = undefined;
      stored = undefined;
    },
  };
}
