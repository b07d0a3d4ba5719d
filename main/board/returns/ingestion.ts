import path from "node:path";
import { laneControlId } from "../../../common/board/lanes.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import type {
  AgentSignalRecord,
  SignalDeferral,
  SignalIngestReport,
} from "../../../common/board/packet/returns.js";
import type { RecordLine } from "../../../common/board/recordTypes.js";
import { addTo } from "../../../common/lib/groups.js";
import { refusalOf } from "../../../common/lib/refusals.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "../../agents/agentRegistry.js";
import { errorCodeOf, whyUnwritable } from "../../platform/heldFiles.js";
import { mapWithConcurrency } from "../../platform/mapWithConcurrency.js";
import { appendEventLine } from "../../record/appendEvent.js";
import { withEventLogLock } from "../../record/appendLock.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import type { BoardEffects } from "../../record/effects.js";
import {
  type AnchoredEventChainWalk,
  eventPathOf,
  walkAnchoredEventChain,
} from "../../record/headRecords.js";
import { mayLookAt } from "../../record/ownOrders.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { advancePacketStateForArrival } from "../packets/arrivalState.js";
import {
  type ScanRoot,
  type SignalScanLimits,
  type SignalScanResult,
  scanAgentSignalSources,
} from "../signalScan.js";
import { scannedSignalRecord } from "./assignment.js";
import { dispatchedPacketsOf } from "./dispatchedPackets.js";
import { newReturns, type RecordLines, recordLinesOf } from "./newReturns.js";
import { answersAssignment } from "./returnAuthors.js";
import {
  type BoardMemory,
  contentOfSources,
  memoryOf,
  type SourcesContent,
} from "./scannedSignals.js";
import { scopeNoteOf } from "./scopeNote.js";
import { type FoundReturn, reportTargetFromBoardMarkdown } from "./signalRecord.js";

/**
 * Agents return work by writing to the board's files. Every read of the board first puts new
 * returns on the record: each one once, linked to the assignment that it answers. It does so in
 * portions, so that another program that wants to hold a lane never waits long for the lock.
 */

const MAX_SIGNAL_INGESTS_PER_PASS = 200;
const SIGNAL_INGEST_LOCK_BUDGET_MS = 1500;

export interface IngestedBoard extends Pick<SourcesContent, "tried" | "states"> {
  /** The record after this read, validated under the lock. */
  walk: AnchoredEventChainWalk;
  /** The last 200 lines, oldest first, whether validated or not. */
  recentLines: readonly RecordLine[];
  report: SignalIngestReport;
}

interface IngestionOptions {
  limits?: Partial<SignalScanLimits>;
  /** In milliseconds. */
  clock?: () => number;
  /**
   * How long git may begin to look at copies, since the board waits for it. The other returns have
   * their turn in the next pass.
   */
  lookingMs?: number;
  effects?: BoardEffects;
}

export async function readEventLinesWithIngestion(
  boardFolderPath: string,
  eventPath: string,
  { limits, clock = Date.now, lookingMs = LOOKING_MS, effects }: IngestionOptions = {},
): Promise<IngestedBoard> {
  const memory = memoryOf(boardFolderPath);
  const scan = await scanForReturns(boardFolderPath, memory, limits);
  const content = await contentOfSources(boardFolderPath, scan.sources, memory);
  const { tried, states } = content;
  const { returns, left } = await withScopeNotes(
    boardFolderPath,
    eventPath,
    content.returns,
    lookingMs,
  );

  let releaseWarning: string | undefined;
  let appended = 0;
  const board = await withEventLogLock(
    eventPath,
    async () => {
      const before = await readRecord(eventPath);
      if (!before.walk.anchorValid) {
        // Nothing can be added to such a record, and the page must still show what is wrong with it.
        const isWaiting = newReturns(returns, before.lines).length > 0;
        const report = reportOf(scan, NOTHING_TAKEN_IN);
        return {
          walk: before.walk,
          recentLines: before.lines.recent,
          report: isWaiting ? { ...report, complete: false, notTakenIn: RECORD_NOT_WHOLE } : report,
        };
      }
      const pass = await ingestAgentSignals(boardFolderPath, eventPath, returns, before, clock);
      pass.deferred += left;
      appended = pass.appended;
      const { walk, lines } = appended > 0 ? await readRecord(eventPath) : before;
      return { walk, recentLines: lines.recent, report: reportOf(scan, pass) };
    },
    {
      wrote: () => appended > 0,
      onReleaseBlocked: (warning) => (releaseWarning = warning),
      effects,
    },
  ).catch(async (error: unknown) => {
    const notTakenIn = whyUnwritable(refusalOf(error)?.detail ?? errorCodeOf(error));
    if (notTakenIn === undefined) throw error;
    // The board can't be written to, so its record can be read without the lock.
    const { walk, lines } = await readRecord(eventPath);
    const report = { ...reportOf(scan, NOTHING_TAKEN_IN), complete: false, notTakenIn };
    return { walk, recentLines: lines.recent, report };
  });
  return { ...board, tried, states, report: withLandedWarning(board.report, releaseWarning) };
}

/**
 * Returns that were on the record at an earlier look. Without new ones, the record needn't be read
 * here, which takes as long as everything else on a long record.
 */
const recorded = new WeakSet<FoundReturn>();

/** What git saw, for returns that wait for a later pass. */
const scopeNotes = new WeakMap<FoundReturn, string | undefined>();
const LOOKS_AT_ONCE = 4;
const LOOKING_MS = 1500;

interface NotedReturns {
  returns: readonly FoundReturn[];
  /** New ones that are left for the next pass. */
  left: number;
}

/**
 * Lets git look at the copies of new returns, as many as one pass records. This can take long, so it
 * happens before the record is locked.
 */
async function withScopeNotes(
  boardFolderPath: string,
  eventPath: string,
  returns: readonly FoundReturn[],
  lookingMs: number,
): Promise<NotedReturns> {
  if (returns.every((found) => recorded.has(found))) return { returns, left: 0 };
  const record = await readRecord(eventPath, walkWithSecondLook).catch(() => undefined);
  if (!record?.walk.anchorValid) return { returns, left: 0 };
  const { walk, lines } = record;
  const unrecorded = newReturns(returns, lines);
  const isNew = new Set(unrecorded);
  for (const found of returns) if (!isNew.has(found)) recorded.add(found);

  const left = new Set(unrecorded.slice(MAX_SIGNAL_INGESTS_PER_PASS));
  // One return often comes in twice: in the packet, and in the agent's instruction file.
  const lanes = new Map<string, FoundReturn[]>();
  for (const found of unrecorded.slice(0, MAX_SIGNAL_INGESTS_PER_PASS)) {
    const { signal } = found;
    const hasNoCopy = signal.sourceKind === "report" || isConsoleAct(signal);
    if (hasNoCopy || scopeNotes.has(found)) continue;
    addTo(lanes, laneIdOf(signal), found);
  }
  const all = new Map<string, FoundReturn[]>();
  for (const found of lanes.size > 0 ? returns : []) addTo(all, laneIdOf(found.signal), found);
  const begun = performance.now();
  await mapWithConcurrency([...lanes.values()], LOOKS_AT_ONCE, async (ofLane, index) => {
    const signal = ofLane.at(-1)?.signal;
    if (!signal) return;
    if (index >= LOOKS_AT_ONCE && performance.now() > begun + lookingMs) {
      for (const found of ofLane) left.add(found);
      return;
    }
    const filesChanged = ofLane.findLast((found) => found.filesChanged !== undefined)?.filesChanged;
    const others = all.get(laneIdOf(signal)) ?? [];
    const fresh = { signal, filesChanged, others };
    const note = await scopeNoteOf(boardFolderPath, walk.chained, fresh);
    for (const found of ofLane) scopeNotes.set(found, note);
  });
  const noted = returns.flatMap((found) => {
    if (left.has(found)) return [];
    if (!scopeNotes.has(found)) return found;
    return { ...found, signal: { ...found.signal, scopeNote: scopeNotes.get(found) } };
  });
  return { returns: noted, left: left.size };
}

const laneIdOf = ({ taskId, agent }: FoundReturn["signal"]) => laneControlId(taskId, agent);

/**
 * Puts new returns on the record before an action that depends on them or overwrites them. Never
 * rejects: if the record can't be written, the action itself will report that.
 */
export async function takeInReturns(boardFolderPath: string): Promise<void> {
  const takeIn = () => readEventLinesWithIngestion(boardFolderPath, eventPathOf(boardFolderPath));
  let left = true;
  while (left) {
    const report = (await takeIn().catch(() => undefined))?.report;
    left = report?.deferrals.some(({ axis }) => axis === "appends") === true;
    if (!report?.signalsAppended) return;
  }
}

interface RecordAsRead {
  walk: AnchoredEventChainWalk;
  lines: RecordLines;
}

const RECORD_NOT_WHOLE = "its record doesn't verify";

async function readRecord(eventPath: string, look = walkAnchoredEventChain): Promise<RecordAsRead> {
  const walk = await look(eventPath);
  return { walk, lines: await recordLinesOf(eventPath, walk) };
}

async function scanForReturns(
  boardFolderPath: string,
  memory: BoardMemory,
  limits?: Partial<SignalScanLimits>,
): Promise<SignalScanResult> {
  const below = (name: string, maxDepth: number): ScanRoot => ({
    root: path.join(boardFolderPath, name),
    maxDepth,
  });
  // The page reports an agent list that can't be read. Returns are processed all the same.
  const agents = await readAgentRegistryFile(
    agentRegistryPathOf(boardFolderPath),
    boardFolderPath,
  ).catch(() => []);
  return scanAgentSignalSources({
    boardRoots: [below("queue", 1), below("handoffs", 1), below("inbox", 2)],
    registryRoots: agents.flatMap(({ launchCwd }) =>
      launchCwd && path.isAbsolute(launchCwd) ? [path.join(launchCwd, "docs", "audits")] : [],
    ),
    deriveReportTarget: reportTargetFromBoardMarkdown,
    mayLookAt: (place) => mayLookAt(boardFolderPath, place),
    memory,
    limits,
  });
}

interface IngestionPass {
  appended: number;
  /** New returns that were left for the next pass because of the time limit. */
  deferred: number;
  /** New returns that wait until the board has been repaired. */
  waiting: number;
  warnings: (string | undefined)[];
}

const NOTHING_TAKEN_IN: IngestionPass = { appended: 0, deferred: 0, waiting: 0, warnings: [] };

/**
 * One pass over the returns, in the order in which they were read. The caller holds the append
 * lock, and the record verifies.
 */
async function ingestAgentSignals(
  boardFolderPath: string,
  eventPath: string,
  returns: readonly FoundReturn[],
  { walk, lines }: RecordAsRead,
  clock: () => number,
): Promise<IngestionPass> {
  const authority = evaluateLaneCommands(walk.chained);
  let [appended, deferred, waiting] = [0, 0, 0];
  const warnings: (string | undefined)[] = [];
  const arrivals = new Map<string, AgentSignalRecord>();
  const deadline = clock() + SIGNAL_INGEST_LOCK_BUDGET_MS;
  let headBehind = false;
  let spent = false;

  try {
    for (const { signal } of newReturns(returns, lines)) {
      if (headBehind || spent) {
        if (headBehind) waiting += 1;
        else deferred += 1;
        continue;
      }
      const ingestedAt = new Date().toISOString();
      const record = scannedSignalRecord({ ...signal, ingestedAt }, authority);
      const landed = await appendEventLine(eventPath, record, {
        assumeLocked: true,
        addedOnly: true,
      });
      appended += 1;
      warnings.push(landed.warning);
      headBehind = landed.headBehind !== undefined;
      if (record.type === "agent_signal" && answersAssignment(record)) {
        noteArrival(arrivals, record);
      }
      // Checked after the append, so that a pass with new returns always records at least one.
      spent = appended >= MAX_SIGNAL_INGESTS_PER_PASS || clock() >= deadline;
    }
  } finally {
    // This must also run after a failed append, so that returns already on the record don't count
    // as new again.
    const packets = dispatchedPacketsOf(walk.chained);
    for (const { taskId, dispatchId, state, sourceKind, sourcePath } of arrivals.values()) {
      const packetPath =
        packets.byDispatch.get(dispatchId ?? "")?.packetPath ??
        packets.byTask.get(taskId)?.packetPath ??
        (sourceKind === "packet" ? sourcePath : undefined);
      if (packetPath !== undefined) {
        await advancePacketStateForArrival(boardFolderPath, { taskId, packetPath }, state);
      }
    }
  }
  return { appended, deferred, waiting, warnings };
}

/**
 * The latest return of a task decides its packet's State. If two have the same time, the one read
 * later counts.
 */
function noteArrival(arrivals: Map<string, AgentSignalRecord>, record: AgentSignalRecord): void {
  const earlier = arrivals.get(record.taskId);
  if (!earlier || Date.parse(record.at) >= Date.parse(earlier.at)) {
    arrivals.set(record.taskId, record);
  }
}

function reportOf(scan: SignalScanResult, pass: IngestionPass): SignalIngestReport {
  const { appended, deferred, waiting } = pass;
  const deferrals: SignalDeferral[] = [...scan.deferrals];
  if (deferred > 0) {
    deferrals.push({
      axis: "appends",
      limit: MAX_SIGNAL_INGESTS_PER_PASS,
      deferred,
      detail: `this pass appended ${appended} agent signal(s) before its ${SIGNAL_INGEST_LOCK_BUDGET_MS} ms / ${MAX_SIGNAL_INGESTS_PER_PASS}-record event-log-lock budget ran out; ${deferred} more are queued for the next pass. The budget exists so the cross-process HOLD verb can still take the append lock.`,
    });
  }
  if (waiting > 0) {
    deferrals.push({
      axis: "appends",
      limit: appended,
      deferred: waiting,
      detail: `this pass appended ${appended} agent signal(s), but the board's head record couldn't be moved to the last one, so ${waiting} more wait until the board is repaired. Nothing already found is lost: the next pass after Repair picks them up.`,
    });
  }
  const report: SignalIngestReport = {
    complete: deferrals.length === 0 && scan.skipped.length === 0,
    filesScanned: scan.filesRead,
    bytesScanned: scan.bytesRead,
    candidatesFound: scan.candidatesFound,
    reportRootsScanned: scan.reportRootsScanned,
    signalsAppended: appended,
    deferrals,
    skipped: scan.skipped,
  };
  return withLandedWarning(report, ...pass.warnings);
}
