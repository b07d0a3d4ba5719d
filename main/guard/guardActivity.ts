import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { GuardActivityRow, RunGuardSummary } from "../../common/board/opsSnapshot.js";
import { usualSpelling } from "../platform/paths.js";

/**
 * What the command guard refused or asked about, from validated records only. Each decision is
 * assigned to the run in whose copy the command was given. The command itself and the folder are
 * never shown.
 */

const ACTIVITY_ROWS = 10;

/** The newest decisions, newest first. */
export function projectGuardActivity(
  records: readonly BoardEventRecord[],
  verified: boolean,
): GuardActivityRow[] {
  const rows: GuardActivityRow[] = [];
  for (let index = records.length - 1; verified && index >= 0; index -= 1) {
    const row = guardActivityRow(records[index], index + 1);
    if (row && rows.push(row) === ACTIVITY_ROWS) break;
  }
  return rows;
}

export const CHAIN_HASH_RE = /^[0-9a-f]{64}$/;
const CANON_RULE_ID_RE = /^[0-9a-f]{12}$/;
const RULE_ID_RE = /^[A-Za-z0-9_.:-]{1,80}$/;
const ALSO_MAX = 12;

function guardActivityRow(
  record: BoardEventRecord | undefined,
  chainPosition: number,
): GuardActivityRow | undefined {
  if (record?.type !== "guard") return undefined;
  const { decision, unasked, chainHash, rule, title, at, toolName, canonRuleId, also } = record;
  if (
    (decision !== "ask" && decision !== "deny") ||
    !CHAIN_HASH_RE.test(chainHash) ||
    typeof rule !== "string" ||
    typeof title !== "string" ||
    typeof at !== "string"
  ) {
    return undefined;
  }
  const others = (Array.isArray(also) ? also : []).flatMap((id) =>
    typeof id === "string" && RULE_ID_RE.test(id) && id !== rule ? [id] : [],
  );
  return {
    chainHash,
    chainPosition,
    at: at.slice(0, 64),
    rule: rule.slice(0, 80),
    title: title.slice(0, 160),
    decision,
    ...(decision === "deny" && unasked === true && { unasked }),
    toolName: typeof toolName === "string" ? toolName.slice(0, 80) : "unknown tool",
    ...(typeof canonRuleId === "string" && CANON_RULE_ID_RE.test(canonRuleId) && { canonRuleId }),
    also: [...new Set(others)].slice(0, ALSO_MAX),
  };
}

/** A dispatch with its own copy, and the return that ended the run. */
export interface GuardRun {
  dispatchId: string;
  dispatchPosition: number;
  /** The path of the copy. */
  workspace: string;
  returnPosition?: number;
}

interface TrackedRun {
  summary: RunGuardSummary;
  folder: string;
  /** The last position at which a decision without a usable folder may belong to this run. */
  end: number;
}

const RUN_GUARD_LATEST = 3;

/** The guard's decisions for each run. Their order on the record counts, not their clock times. */
export function projectRunGuards(
  records: readonly BoardEventRecord[],
  verified: boolean,
  runs: readonly GuardRun[],
  platform: NodeJS.Platform,
): RunGuardSummary[] {
  const tracked = verified ? trackedRuns(runs, platform) : [];
  const keys = new Map<unknown, string | undefined>();
  const folderOf = (cwd: unknown) => {
    if (!keys.has(cwd)) keys.set(cwd, guardFolderKey(cwd, platform));
    return keys.get(cwd);
  };
  const first = Math.min(...tracked.map(({ summary }) => summary.dispatchPosition));
  for (let position = first + 1; position <= records.length; position += 1) {
    const record = records[position - 1];
    const row = guardActivityRow(record, position);
    if (record && row) placeDecision(row, folderOf(record.cwd), tracked);
  }
  for (const { summary } of tracked) summary.latest.reverse();
  return tracked.map(({ summary }) => summary);
}

function trackedRuns(runs: readonly GuardRun[], platform: NodeJS.Platform): TrackedRun[] {
  const tracked = runs.flatMap((run): TrackedRun[] => {
    const { dispatchId, dispatchPosition, returnPosition = 0 } = run;
    const folder = guardFolderKey(run.workspace, platform);
    if (folder === undefined || !Number.isInteger(dispatchPosition) || dispatchPosition < 1) {
      return [];
    }
    const returned = Number.isInteger(returnPosition) && returnPosition > dispatchPosition;
    const summary: RunGuardSummary = {
      dispatchId,
      dispatchPosition,
      ...(returned && { returnPosition }),
      asks: 0,
      denies: 0,
      afterReturn: { asks: 0, denies: 0 },
      unplaced: 0,
      outside: 0,
      latest: [],
    };
    return [{ summary, folder, end: returned ? returnPosition : Number.POSITIVE_INFINITY }];
  });
  // A later dispatch into the same copy ends the previous run.
  for (const run of tracked.filter(({ summary }) => summary.returnPosition === undefined)) {
    const later = tracked
      .filter(({ folder }) => folder === run.folder)
      .map(({ summary }) => summary.dispatchPosition)
      .filter((position) => position > run.summary.dispatchPosition);
    run.end = Math.min(...later);
  }
  return tracked;
}

function placeDecision(
  row: GuardActivityRow,
  folder: string | undefined,
  tracked: readonly TrackedRun[],
): void {
  const started = tracked.filter(({ summary }) => summary.dispatchPosition < row.chainPosition);
  // The innermost copy that contains the folder and, if it had several runs, the newest.
  const owner = started
    .filter((run) => folder !== undefined && holds(run.folder, folder))
    .reduce<TrackedRun | undefined>(
      (best, run) => (best && !outranks(run, best) ? best : run),
      undefined,
    );
  if (!owner) {
    const kind = folder === undefined ? "unplaced" : "outside";
    for (const { summary, end } of started) {
      if (end >= row.chainPosition) summary[kind] += 1;
    }
    return;
  }
  const { summary } = owner;
  const counted = row.decision === "ask" ? "asks" : "denies";
  if (summary.returnPosition !== undefined && row.chainPosition > summary.returnPosition) {
    summary.afterReturn[counted] += 1;
    return;
  }
  summary[counted] += 1;
  summary.latest.push(row);
  if (summary.latest.length > RUN_GUARD_LATEST) summary.latest.shift();
}

function outranks(run: TrackedRun, other: TrackedRun): boolean {
  const deeper = run.folder.length - other.folder.length;
  return (
    deeper > 0 || (deeper === 0 && run.summary.dispatchPosition > other.summary.dispatchPosition)
  );
}

function holds(folder: string, cwd: string): boolean {
  return cwd === folder || cwd.startsWith(`${folder}/`);
}

/**
 * A folder's path in a form that can be compared, without a final slash. Undefined when it isn't a
 * full path. Links needn't be resolved, because the pin and the agent both use the real path.
 */
export function guardFolderKey(value: unknown, platform: NodeJS.Platform): string | undefined {
  if (typeof value !== "string" || value.includes("\0")) return undefined;
  const windows = platform === "win32";
  const path = windows ? windowsRootAndRest(value) : posixRootAndRest(value);
  if (!path) return undefined;
  const names: string[] = [];
  for (const name of path.rest.split("/")) {
    if (name === "..") names.pop();
    else if (name !== "" && name !== ".") names.push(name);
  }
  const key = [path.root, ...names].join("/");
  return usualSpelling(key, platform);
}

function posixRootAndRest(value: string): { root: string; rest: string } | undefined {
  return value.startsWith("/") ? { root: "", rest: value } : undefined;
}

function windowsRootAndRest(value: string): { root: string; rest: string } | undefined {
  const path = value
    .replaceAll("\\", "/")
    .replace(/^\/\/[?.]\/UNC\//i, "//")
    .replace(/^\/\/[?.]\//, "");
  const [, root, rest] = /^([a-z]:|\/\/[^/]+\/[^/]+)(\/.*|$)/is.exec(path) ?? [];
  if (root === undefined || rest === undefined) return undefined;
  // `C:` alone means the current folder of that drive.
  return rest === "" && root.endsWith(":") ? undefined : { root, rest };
}
