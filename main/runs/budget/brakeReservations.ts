import type { RunRecord, RunStartInput } from "../../../common/runs/runs.js";
import { boardUsageKey } from "../runFolders.js";
import { emitRun } from "../runRecords.js";
import type { LiveUsage } from "./boardUsage.js";
import { budgetCeilingFromEnv } from "./budgetCeiling.js";
import {
  checkBudget,
  holdStartsForRunningUsage,
  refuseIfBreached,
  runningUsageHold,
} from "./budgetGuard.js";
import { scanCodexUsageChunk } from "./reportedUsage.js";

/**
 * A run that passed the start brake and hasn't ended. Until its log is closed, its reported usage
 * is kept here. After that the log is read, so that each run counts once.
 */
export interface BrakeReservation {
  boardKey: string;
  /** Null until the run has its id. */
  logName: string | null;
  phase: "pending" | "running";
  tokens: number | null;
  /** The end of the output so far, because a report may arrive in two parts. */
  carry: string;
  /** Resolves when the latest reported usage was compared with the brake. Never rejects. */
  usageChecked: Promise<void>;
  /** This and the next member are as they were at the first check. */
  ceiling: number;
  othersWereLive: boolean;
}

const reservations = new Set<BrakeReservation>();

type StartName = Pick<RunStartInput, "boardFolderPath" | "agent" | "taskId">;

/**
 * Reserves a start, or refuses it at the brake. The reservation comes before the measurement, so
 * that two starts on one board always see each other and both are checked again.
 */
export async function reserveAtBrake(start: StartName): Promise<BrakeReservation> {
  const boardKey = boardUsageKey(start.boardFolderPath);
  const ceiling = budgetCeilingFromEnv();
  const reservation: BrakeReservation = {
    boardKey,
    logName: null,
    phase: "pending",
    tokens: null,
    carry: "",
    usageChecked: Promise.resolve(),
    ceiling,
    othersWereLive: onBoard(boardKey).length > 0,
  };
  reservations.add(reservation);
  try {
    await refuseAtBrake(start, ceiling);
    return reservation;
  } catch (error) {
    dropReservation(reservation);
    throw error;
  }
}

/** Refuses a start for which nothing has been written yet, and reserves nothing. */
export function assertBelowBrake(start: StartName): Promise<void> {
  return refuseAtBrake(start, budgetCeilingFromEnv());
}

/** Shortly before the spawn: measures again if anything may have changed since the first check. */
export async function checkBrakeAgain(
  reservation: BrakeReservation,
  start: StartName,
  waited: boolean,
): Promise<void> {
  const ceiling = budgetCeilingFromEnv();
  const mayHaveChanged =
    reservation.othersWereLive ||
    waited ||
    ceiling !== reservation.ceiling ||
    onBoard(reservation.boardKey).length > 1;
  if (mayHaveChanged) await refuseAtBrake(start, ceiling);
}

export function dropReservation(reservation: BrakeReservation): void {
  reservations.delete(reservation);
}

/**
 * Reads the usage that a running agent reports. When it reaches the brake, the agent is warned but
 * not stopped.
 */
export function takeReportedUsage(
  record: RunRecord,
  reservation: BrakeReservation,
  output: string,
): void {
  const { tokens, carry } = scanCodexUsageChunk(reservation.carry, output);
  reservation.carry = carry;
  if (tokens === null || tokens === reservation.tokens) return;
  reservation.tokens = tokens;
  record.reportedTokens = tokens;
  if (record.status !== "running") return;
  // One measurement at a time, and none for a figure that a newer one has replaced.
  reservation.usageChecked = reservation.usageChecked.then(async () => {
    if (tokens === reservation.tokens) await warnIfRunningUsageCrossedBrake(record);
  });
}

export function brakeReservationCounts(boardFolderPath: string): {
  pending: number;
  running: number;
  unreported: number;
} {
  const own = onBoard(boardUsageKey(boardFolderPath));
  return {
    pending: own.filter(({ phase }) => phase === "pending").length,
    running: own.filter(({ phase }) => phase === "running").length,
    unreported: own.filter(({ tokens }) => tokens === null).length,
  };
}

async function refuseAtBrake(start: StartName, ceiling: number): Promise<void> {
  const { boardFolderPath } = start;
  const verdict = await checkBudget(boardFolderPath, ceiling, liveUsageForBoard(boardFolderPath));
  await refuseIfBreached(start, verdict);
}

async function warnIfRunningUsageCrossedBrake(record: RunRecord): Promise<void> {
  const { boardFolderPath, runId, agent, taskId } = record;
  const ceiling = budgetCeilingFromEnv();
  if (ceiling === 0 || runningUsageHold(boardFolderPath, ceiling)) return;
  const verdict = await checkBudget(boardFolderPath, ceiling, liveUsageForBoard(boardFolderPath));
  if (!verdict || verdict.measuredTokens < ceiling) return;
  const observedTokens = verdict.measuredTokens;
  const at = new Date().toISOString();
  holdStartsForRunningUsage(boardFolderPath, {
    ceiling,
    observedTokens,
    runId,
    agent,
    taskId,
    at,
  });
  record.usageWarning = `Recognized usage on this board reached ${grouped(observedTokens)} tokens (a lower bound), at or past the start brake of ${grouped(ceiling)}. This agent keeps running — warned, not stopped. New starts are refused until the brake is raised.`;
  emitRun(record);
}

function liveUsageForBoard(boardFolderPath: string): LiveUsage {
  const usage = new Map<string, number>();
  for (const { logName, tokens } of onBoard(boardUsageKey(boardFolderPath))) {
    if (logName !== null && tokens !== null) usage.set(logName, tokens);
  }
  return usage;
}

function onBoard(boardKey: string): BrakeReservation[] {
  return [...reservations].filter((reservation) => reservation.boardKey === boardKey);
}

function grouped(tokens: number): string {
  return tokens.toLocaleString("en-US");
}
