import type { ProcessEvidence, ProcessSample } from "../../../common/runs/leftovers.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { isProcessAlive } from "../../platform/processFacts.js";
import {
  type LiveProcess,
  processStartMark,
  readProcessTable,
} from "../../platform/processTable.js";
import {
  findRecordedRun,
  isRecordedProcess,
  type ProcessFinder,
  type RecordedProcess,
  runProcessFinder,
} from "../runProcesses.js";
import { readProcessInventory } from "./processInventory.js";
import { type RecordedLaunch, readMarker, runTempDirs } from "./runTempLifecycle.js";

/**
 * A process that this application recorded for a run, now or in an earlier session. Whether the
 * process still is the same one remains to be proven.
 */
export interface OwnChildRecord extends RecordedProcess {
  /** The process of the application that started it. */
  ownerPid: number;
  ownerStartMark?: string | undefined;
  recordedAt: string;
  tempDir: string;
  launch: RecordedLaunch | null;
  /** The run as last recorded. A run that was active then has the status "unknown-after-quit". */
  run?: RunRecord | undefined;
}

/** A process is recorded right after it started, so its start time is shortly before the record. */
const OWN_CHILD_LOOKBEHIND_MS = 5 * 60_000;
const OWN_CHILD_LOOKAHEAD_MS = 60_000;
const EVIDENCE_COMMAND_LINE_MAX = 200;

/**
 * Reads the recorded processes from the temporary folders of all runs. Folders without a readable
 * record are skipped.
 */
export async function readOwnChildRegistry(base?: string): Promise<OwnChildRecord[]> {
  const records = await Promise.all((await runTempDirs(base)).map(readOwnChild));
  return records.filter((record) => record !== undefined);
}

async function readOwnChild(tempDir: string): Promise<OwnChildRecord | undefined> {
  const marker = await readMarker(tempDir);
  if (!marker) return undefined;
  const { childPid = null, childRecordedAt, childStartMark, createdAt, launch = null } = marker;
  const { runId, ownerPid, ownerStartMark, run } = marker;
  return {
    pid: childPid,
    startMark: childStartMark,
    runId,
    ownerPid,
    ownerStartMark,
    recordedAt: childRecordedAt ?? createdAt,
    tempDir,
    launch,
    run,
  };
}

/**
 * Whether the application that started the process is still running. Its id may belong to another
 * process by now.
 */
export async function isOwnerAlive(child: OwnChildRecord): Promise<boolean> {
  const { ownerPid, ownerStartMark } = child;
  if (!isProcessAlive(ownerPid)) return false;
  const mark = ownerStartMark && (await processStartMark(ownerPid));
  return !mark || mark === ownerStartMark;
}

/**
 * Keeps one record for each process id, or each run without one: the latest, or the first when
 * their times can't be compared.
 */
export function mergeOwnChildren(
  base: readonly OwnChildRecord[],
  extra: readonly OwnChildRecord[],
): OwnChildRecord[] {
  const byPid = new Map<number | string, OwnChildRecord>();
  for (const record of [...base, ...extra]) {
    const key = record.pid ?? record.runId;
    const held = byPid.get(key);
    const isLater = held && Date.parse(record.recordedAt) > Date.parse(held.recordedAt);
    if (!held || isLater) byPid.set(key, record);
  }
  return [...byPid.values()];
}

/** A recorded process that was found in the process table. */
export interface OwnChild extends OwnChildRecord {
  pid: number;
  ownerLives: boolean;
  /** Null on Windows, where start time and command line have to prove it. */
  proof: ProcessEvidence[] | null;
}

/**
 * The running processes of the recorded runs, including those that outlived their parent.
 * Descendants of a listed process aren't listed, because they are ended together with it.
 */
export async function findOwnChildren(records: readonly OwnChildRecord[]): Promise<OwnChild[]> {
  const table = await readProcessTable().catch(() => []);
  const found = records.map(async (record): Promise<OwnChild[]> => {
    const ownerLives = await isOwnerAlive(record);
    if (!table) {
      return record.pid === null ? [] : [{ ...record, pid: record.pid, ownerLives, proof: null }];
    }
    const living = findRecordedRun(table, record);
    return living
      .filter(({ ppid }) => !living.some(({ pid }) => pid === ppid))
      .map(({ pid }) => ({ ...record, pid, ownerLives, proof: markEvidence(record, pid) }));
  });
  return (await Promise.all(found)).flat();
}

function markEvidence(record: OwnChildRecord, pid: number): ProcessEvidence[] {
  if (pid !== record.pid) {
    const ended = record.pid === null ? "" : `, whose own process (pid ${record.pid}) has ended`;
    const detail = `it was started by run ${record.runId}${ended}`;
    return [{ kind: "started-by-run", detail }];
  }
  const detail = "it began at the very moment that was recorded, so no other process got its id";
  return [recordedEvidence(record), { kind: "start-mark-matched", detail }];
}

/** Returns a function that finds the running processes of one recorded run. */
export function ownProcessFinder(record: OwnChildRecord): ProcessFinder {
  if (process.platform === "win32") return () => findOnWindows(record);
  return runProcessFinder(record.runId, (process) => isRecordedProcess(record, process));
}

async function findOnWindows(record: OwnChildRecord): Promise<LiveProcess[]> {
  const { ok, error, samples } = await readProcessInventory();
  if (!ok) throw new Error(`The computer's processes can't be read: ${error}`);
  const sample = samples.find(({ pid }) => pid === record.pid);
  if (!sample || !attributeOwnChild({ ...record, proof: null }, sample).ours) return [];
  const { pid, name, startedAt } = sample;
  return [{ pid, ppid: sample.ppid ?? 0, name, startMark: startedAt ?? "" }];
}

/** Checks whether a running process is the recorded one and not another that got the same id. */
export function attributeOwnChild(
  child: OwnChildRecord & Pick<OwnChild, "proof">,
  { startedAt, commandLine }: ProcessSample,
): { ours: boolean; evidence: ProcessEvidence[] } {
  const { recordedAt, launch, proof } = child;
  if (proof) return { ours: true, evidence: proof };
  const startedAfterRecord = Date.parse(startedAt ?? "") - Date.parse(recordedAt);
  const isInWindow =
    startedAfterRecord >= -OWN_CHILD_LOOKBEHIND_MS && startedAfterRecord <= OWN_CHILD_LOOKAHEAD_MS;
  const comparable = (text: string | null | undefined) => text?.trim().toLowerCase() || null;
  const line = comparable(commandLine);
  if (!isInWindow || line === null || line !== comparable(launch?.commandLine)) {
    return { ours: false, evidence: [] };
  }
  return {
    ours: true,
    evidence: [recordedEvidence(child), commandLineEvidence(commandLine ?? "")],
  };
}

function recordedEvidence({ pid, runId, recordedAt }: OwnChildRecord): ProcessEvidence {
  return {
    kind: "recorded-child",
    detail: `Ostrand recorded spawning pid ${pid} for run ${runId} at ${recordedAt}`,
  };
}

function commandLineEvidence(commandLine: string): ProcessEvidence {
  const text = commandLine.trim();
  const shown =
    text.length > EVIDENCE_COMMAND_LINE_MAX ? `${text.slice(0, EVIDENCE_COMMAND_LINE_MAX)}…` : text;
  return {
    kind: "command-line-matched",
    detail: `its command line is the launch Ostrand recorded: ${shown}`,
  };
}
