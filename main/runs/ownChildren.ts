import { readdir } from "node:fs/promises";
import path from "node:path";
import type { ProcessEvidence, ProcessSample } from "../../common/runs/leftovers.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { type LiveProcess, processStartMark, readProcessTable } from "../platform/processTable.js";
import { readProcessInventory } from "./processInventory.js";
import {
  findRecordedRun,
  isRecorded,
  type ProcessFinder,
  type RecordedProcess,
  runProcessFinder,
} from "./runProcesses.js";
import { type RecordedLaunch, readMarker, tempRoot } from "./runTempLifecycle.js";

/** A process that some start of this application recorded for a run. A claim, not yet a proof. */
export interface OwnChildRecord extends RecordedProcess {
  /** The application's process that started it. */
  ownerPid: number;
  ownerStartMark?: string | undefined;
  recordedAt: string;
  tempDir: string;
  launch: RecordedLaunch | null;
  /** As it was recorded last; one that was live then reads "unknown-after-quit". */
  run?: RunRecord | undefined;
}

/** A child is recorded right after its start, so its start lies just before the record. */
const OWN_CHILD_LOOKBEHIND_MS = 5 * 60_000;
const OWN_CHILD_LOOKAHEAD_MS = 60_000;
const EVIDENCE_COMMAND_LINE_MAX = 200;

/** Every claim in the run temp folders. A folder without a readable marker makes none. */
export async function readOwnChildRegistry(base?: string): Promise<OwnChildRecord[]> {
  const root = tempRoot(base);
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const records = await Promise.all(
    entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => readOwnChild(path.join(root, name))),
  );
  return records.filter((record) => record !== undefined);
}

async function readOwnChild(tempDir: string): Promise<OwnChildRecord | undefined> {
  const marker = await readMarker(tempDir);
  if (marker?.childPid === undefined) return undefined;
  const { childPid, childRecordedAt, childStartMark, createdAt, launch = null } = marker;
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

/** Whether the application that started it still runs. Another process may have its id by now. */
export async function isOwnerAlive(child: OwnChildRecord): Promise<boolean> {
  const { ownerPid, ownerStartMark } = child;
  if (!isProcessAlive(ownerPid)) return false;
  const mark = ownerStartMark && (await processStartMark(ownerPid));
  return !mark || mark === ownerStartMark;
}

/** One record for each process id: the latest, or the first when their times don't tell. */
export function mergeOwnChildren(
  base: readonly OwnChildRecord[],
  extra: readonly OwnChildRecord[],
): OwnChildRecord[] {
  const byPid = new Map<number, OwnChildRecord>();
  for (const record of [...base, ...extra]) {
    const held = byPid.get(record.pid);
    const isLater = held && Date.parse(record.recordedAt) > Date.parse(held.recordedAt);
    if (!held || isLater) byPid.set(record.pid, record);
  }
  return [...byPid.values()];
}

/** A recorded process as the process table shows it. */
export interface OwnChild extends OwnChildRecord {
  ownerLives: boolean;
  /** Null on Windows: there its start time and command line have to prove it. */
  proof: ProcessEvidence[] | null;
}

/**
 * What lives of the recorded runs: their own processes, or what outlived those. What lives below one of
 * them isn't listed again, since it goes with it.
 */
export async function findOwnChildren(records: readonly OwnChildRecord[]): Promise<OwnChild[]> {
  const table = await readProcessTable().catch(() => []);
  const found = records.map(async (record): Promise<OwnChild[]> => {
    const ownerLives = await isOwnerAlive(record);
    if (!table) return [{ ...record, ownerLives, proof: null }];
    const living = findRecordedRun(table, record);
    return living
      .filter(({ ppid }) => !living.some(({ pid }) => pid === ppid))
      .map(({ pid }) => ({ ...record, pid, ownerLives, proof: markEvidence(record, pid) }));
  });
  return (await Promise.all(found)).flat();
}

function markEvidence(record: OwnChildRecord, pid: number): ProcessEvidence[] {
  if (pid !== record.pid) {
    const detail = `it was started by run ${record.runId}, whose own process (pid ${record.pid}) has ended`;
    return [{ kind: "started-by-run", detail }];
  }
  const detail = "it began at the very moment that was recorded, so no other process got its id";
  return [recordedEvidence(record), { kind: "start-mark-matched", detail }];
}

/** Looks for what lives of one recorded run, as often as it is asked. */
export function ownProcessFinder(record: OwnChildRecord): ProcessFinder {
  if (process.platform === "win32") return () => findOnWindows(record);
  return runProcessFinder(record.runId, (process) => isRecorded(record, process));
}

async function findOnWindows(record: OwnChildRecord): Promise<LiveProcess[]> {
  const { ok, error, samples } = await readProcessInventory();
  if (!ok) throw new Error(`The computer's processes can't be read: ${error}`);
  const sample = samples.find(({ pid }) => pid === record.pid);
  if (!sample || !attributeOwnChild({ ...record, proof: null }, sample).ours) return [];
  const { pid, name, startedAt } = sample;
  return [{ pid, ppid: sample.ppid ?? 0, name, startMark: startedAt ?? "" }];
}

/** Proves that a live process is the recorded one, and not a stranger that got its id. */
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
