import type { GuardDryRunResult, GuardSetup } from "../../common/guard/guardStatus.js";
import { runGuardDryRun } from "./guardDryRun.js";

/**
 * A line in a log that shows how long the first successful test of the guard took. It contains no
 * command, path or folder.
 */
interface GuardWalkLine {
  at: string;
  type: "guard.dry-run";
  outcome: "caught" | "allowed" | "did-not-run";
  decision?: "deny" | "ask";
  rule?: string;
  connectToCatchMs: number | null;
  launchToCatchMs: number | null;
}

interface WalkTimes {
  now: number;
  /** When Connect first ran in this session. */
  connectedAt: number | null;
  launchedAt: number;
}

function guardWalkRecord(
  result: GuardDryRunResult,
  { now, connectedAt, launchedAt }: WalkTimes,
): GuardWalkLine {
  const line = { at: new Date(now).toISOString(), type: "guard.dry-run" } as const;
  const untimed = { connectToCatchMs: null, launchToCatchMs: null };
  if (!result.ok) return { ...line, outcome: "did-not-run", ...untimed };
  const { verdict } = result;
  if (verdict.decision === "allowed") return { ...line, outcome: "allowed", ...untimed };
  return {
    ...line,
    outcome: "caught",
    decision: verdict.decision,
    rule: verdict.rule,
    connectToCatchMs: connectedAt === null ? null : Math.max(0, now - connectedAt),
    launchToCatchMs: Math.max(0, now - launchedAt),
  };
}

interface GuardDryRunnerDeps {
  readSetup(): Promise<GuardSetup>;
  run?: (setup: GuardSetup) => Promise<GuardDryRunResult>;
  now?: () => number;
  connectedAt(): number | null;
  launchedAt: number;
  /** Appends to that log. */
  appendLine(text: string): Promise<void>;
  log?: (text: string) => void;
}

/** Runs one test at a time. A second click gets the result of the first. */
export function createGuardDryRunner({
  readSetup,
  run = runGuardDryRun,
  now = Date.now,
  connectedAt,
  launchedAt,
  appendLine,
  log,
}: GuardDryRunnerDeps): () => Promise<GuardDryRunResult> {
  let running: Promise<GuardDryRunResult> | undefined;

  // Only for diagnosis: a failure here doesn't change the answer.
  const note = async (result: GuardDryRunResult) => {
    const line = guardWalkRecord(result, { now: now(), connectedAt: connectedAt(), launchedAt });
    void appendLine(`${JSON.stringify(line)}\n`).catch(() => {});
    const { outcome, connectToCatchMs } = line;
    const taken = connectToCatchMs === null ? "" : `, ${connectToCatchMs} ms from Connect`;
    log?.(`[first-run walk] guard dry run: ${outcome}${taken}`);
  };

  return () => {
    running ??= readSetup()
      .then(run)
      .then((result) => {
        void note(result).catch(() => {});
        return result;
      })
      .finally(() => {
        running = undefined;
      });
    return running;
  };
}
