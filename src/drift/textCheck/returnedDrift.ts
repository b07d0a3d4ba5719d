import type { ContinuityCanon } from "../../../common/board/canon.js";
import type { RecentSignal } from "../../../common/board/opsSnapshot.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { namesAgent } from "../../agents/assignee.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import type { DriftResult } from "../driftNotifications.js";
import { joinReportParts } from "../reportText.js";
import { type DriftFlag, detectDecisionDrift } from "./decisionDrift.js";

type Signal = Pick<
  RecentSignal,
  "id" | "taskId" | "agent" | "at" | "ingestedAt" | "verdict" | "next" | "report" | "chainPosition"
>;

interface ReturnedUpdates {
  canon: ContinuityCanon | null;
  /** The lanes of the crew that changed since the last look. */
  updates: readonly CrewLaneStatus[];
  /** The newest signals of the record. */
  signals: readonly Signal[];
  /** Returns that were already checked. New ones are added, so that each is checked only once. */
  checkedSignalIds: Set<string>;
  /** Returns null if the file can't be read. */
  readReport: (path: string, lane: CrewLaneStatus) => Promise<string | null>;
}

/** Finds new returns that seem to go against recorded decisions. Never throws. */
export async function detectDriftOnReturns({
  canon,
  updates,
  signals,
  checkedSignalIds,
  readReport,
}: ReturnedUpdates): Promise<DriftResult[]> {
  if (!canon || canon.decisions.length === 0) return [];
  const crewIds = updates.map(({ id }) => id);
  const results: DriftResult[] = [];
  for (const update of updates) {
    const signal = returnSignalOf(update, signals, crewIds);
    if (!signal || checkedSignalIds.has(signal.id)) continue;
    checkedSignalIds.add(signal.id);
    const returnBody = joinReportParts(
      { verdict: signal.verdict ?? null, next: signal.next ?? null },
      await reportOf(signal, (path) => readReport(path, update)),
    );
    const flags = flagsOf(signal.id, returnBody, canonAt(signal, canon));
    if (flags.length === 0) continue;
    const { id: signalId, taskId, chainPosition } = signal;
    results.push({ signalId, agentId: update.id, taskId, chainPosition, returnBody, flags });
  }
  return results;
}

function returnSignalOf(
  { id, status, taskId, lastEventAt }: CrewLaneStatus,
  signals: readonly Signal[],
  crewIds: readonly string[],
): Signal | undefined {
  if (status !== "returned" || !taskId || !lastEventAt) return undefined;
  const signal = signals.find(
    (each) =>
      each.taskId === taskId && each.at === lastEventAt && namesAgent(each.agent, id, crewIds),
  );
  return signal?.id ? signal : undefined;
}

async function reportOf(
  { report }: Signal,
  readReport: (path: string) => Promise<string | null>,
): Promise<string | null> {
  const path = report?.trim();
  if (!path) return null;
  try {
    return await readReport(path);
  } catch (error) {
    console.warn(
      `[drift-detect] sync report read failed (falling back to verdict+next): ${errorMessageOf(error)}`,
    );
    return null;
  }
}

/**
 * Leaves out decisions that were made or reworded after the return. For example, when the operator
 * chooses one agent's proposal, the others didn't go against that choice.
 */
function canonAt({ ingestedAt }: Signal, canon: ContinuityCanon): ContinuityCanon {
  const decisions = canon.decisions.filter(
    ({ decidedAt, rewordedAt = decidedAt }) => rewordedAt <= ingestedAt,
  );
  return { ...canon, decisions };
}

function flagsOf(signalId: string, returnBody: string, canon: ContinuityCanon): DriftFlag[] {
  try {
    return detectDecisionDrift({ returnBody, canon });
  } catch (error) {
    console.warn(
      `[drift-detect] sync detection failed for ${signalId} (return still lands): ${errorMessageOf(error)}`,
    );
    return [];
  }
}
