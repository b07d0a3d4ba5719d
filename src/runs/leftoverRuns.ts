import {
  isJsonObject,
  isNonEmptyText,
  type JsonObject,
  nonEmptyTextOrNull,
} from "../../common/lib/json.js";

/**
 * Reads which processes are still running from an earlier start of the app, and the result of
 * stopping them.
 */

export interface OrphanRun {
  pid: number;
  name: string;
  startedAt: string | null;
  summary: string;
}

/** Reads the list that the main process made when it started. Null means that it made none. */
export function parseOrphanRuns(survey: unknown): OrphanRun[] {
  const orphans = isJsonObject(survey) ? survey.corvaneOrphans : undefined;
  return processesIn(orphans).map(({ pid, name, startedAt, summary }) => ({
    pid,
    name: nonEmptyTextOrNull(name) ?? "unknown process",
    startedAt: typeof startedAt === "string" ? startedAt : null,
    summary: nonEmptyTextOrNull(summary) ?? `pid ${pid}`,
  }));
}

interface StopOutcome {
  text: string;
  stoppedPids: number[];
}

/** Describes for each process whether it was stopped. */
export function stopOutcomeText(answer: unknown, submitted: readonly OrphanRun[]): StopOutcome {
  const { notActed, ownProcessesKilled, approvedForeignOutcomes, resultNotRecorded, warning } =
    isJsonObject(answer) ? answer : {};
  if (isNonEmptyText(notActed)) return { text: notActed, stoppedPids: [] };
  const outcomes = [...processesIn(ownProcessesKilled), ...processesIn(approvedForeignOutcomes)];
  const stopped = new Set(outcomes.filter(({ killed }) => killed === true).map(({ pid }) => pid));
  const stoppedPids = submitted.map(({ pid }) => pid).filter((pid) => stopped.has(pid));
  const notes = submitted
    .filter(({ pid }) => !stopped.has(pid))
    .map(({ pid }) => {
      const refusal = outcomes.find((one) => one.pid === pid && isNonEmptyText(one.refusedReason));
      return `pid ${pid}: ${refusal?.refusedReason ?? "no outcome was reported for it"}`;
    });
  const sentences = [`Stopped ${stoppedPids.length} of ${submitted.length}.`, ...notes];
  return {
    text: [...sentences, resultNotRecorded, warning].filter(isNonEmptyText).join(" "),
    stoppedPids,
  };
}

function processesIn(list: unknown): (JsonObject & { pid: number })[] {
  const entries: readonly unknown[] = Array.isArray(list) ? list : [];
  return entries.filter(
    (entry): entry is JsonObject & { pid: number } =>
      isJsonObject(entry) && Number.isInteger(entry.pid) && Number(entry.pid) > 0,
  );
}
