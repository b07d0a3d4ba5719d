import type { GuardInstallState, RecentGuardStatus } from "../../common/guard/guardStatus.js";

/** Every look starts the guard program, so one that was made for this board lately serves again. */
const GUARD_STATUS_REUSE_MS = 30_000;

interface GuardStatusReader {
  /** Always a look of its own: the operator may just have fixed something. */
  fresh(): Promise<GuardInstallState>;
  /** Joins the look that runs, or reuses an answer younger than half a minute. */
  recent(): Promise<RecentGuardStatus>;
  /** A Connect wrote the hook anew: nothing from before counts any more. */
  forget(): void;
}

interface Look {
  board: string | null;
  startedAt: number;
  /** Tells later looks from earlier ones, whichever answers last. */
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
  /** Looks that started up to this one were forgotten. */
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
