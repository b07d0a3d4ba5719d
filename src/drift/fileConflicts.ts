/**
 * Finds tasks whose returns changed the same files at about the same time, because the later one
 * may have undone the earlier one. It can't tell which change was right.
 */
import { laneControlId } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  acceptedStates,
  isParkedState,
  RETURN_ON_TABLE_STATES,
} from "../../common/board/packet/states.js";
import { workspaceKey } from "../../common/verify/verifyPass.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { agentOfSignal, latestAgentSignal } from "../board/agentReturn.js";
import type { PacketRecord, SignalRecord } from "../board/packetRecord.js";
import { isOnlyReviewed } from "../lanes/acceptedWork.js";
import { type ChangedFile, signalChangedFiles } from "./changedFiles.js";

export interface FileConflict {
  /** Verdicts are stored under this key, so its format must not change. */
  key: string;
  /**
   * Whether both agents worked in the same repository. If they certainly didn't, there is no
   * conflict.
   */
  workspace: "same" | "unknown";
  /** The paths as the earlier return wrote them. */
  paths: readonly string[];
  /** The earlier return comes first. */
  sides: readonly [ConflictSide, ConflictSide];
}

export interface ConflictSide {
  taskId: string;
  agent: string;
  at: string | null;
  /**
   * `observed` if git showed the change of at least one shared file; `reported` if only the agents
   * said so.
   */
  source: ChangedFile["source"];
  verdict: string | null;
  next: string | null;
  /** Waits for the operator's review. */
  reviewable: boolean;
}

/** The repository of each workspace, by workspace key. Null if it isn't known. */
export type RepositoryIdentities = ReadonlyMap<string, string | null>;

const DAY_MS = 86_400_000;
const PAIR_WINDOW_MS = 7 * DAY_MS;
export const RECENT_WINDOW_MS = 14 * DAY_MS;

interface ConflictWindow {
  now: number;
  windowMs?: number;
}

/** With a time window, the newest conflict comes first. */
export function detectFileConflicts(
  packets: readonly PacketRecord[],
  identities: RepositoryIdentities = new Map(),
  window?: ConflictWindow,
): FileConflict[] {
  const cutoff = window ? window.now - (window.windowMs ?? RECENT_WINDOW_MS) : undefined;
  const conflicts: FileConflict[] = [];
  for (const [a, b] of pairsWithSharedFiles(packets)) {
    const workspace = workspaceOf(a, b, identities);
    if (workspace === undefined || isBefore(cutoff, a, b)) continue;
    conflicts.push(conflictOf(a, b, workspace));
  }
  return window ? conflicts.sort(conflictOrder(window.now)) : conflicts;
}

/** The workspaces whose repositories must be known to decide whether there is a conflict. */
export function workspacesNeedingIdentity(
  packets: readonly PacketRecord[],
): { key: string; raw: string }[] {
  const needed = new Map<string, string>();
  for (const pair of pairsWithSharedFiles(packets)) {
    const [a, b] = pair;
    if (a.workspace === "" || b.workspace === "" || a.workspace === b.workspace) continue;
    for (const { workspace, signal } of pair) {
      if (!needed.has(workspace)) needed.set(workspace, copyOf(signal));
    }
  }
  return [...needed].map(([key, raw]) => ({ key, raw }));
}

// Finding the pairs

interface Candidate {
  packet: PacketRecord;
  signal: SignalRecord;
  /** Empty if the return doesn't name one. */
  workspace: string;
  files: ReadonlyMap<string, ChangedFile>;
  /** NaN if the return has no valid time. */
  time: number;
  /**
   * The conflicts with later packets. They keep their identity until one of the packets changes.
   */
  conflicts: WeakMap<Candidate, FileConflict>;
}

/** The changed files of each packet, computed once per packet object. */
const candidates = new WeakMap<PacketRecord, Candidate | null>();

function candidateOf(packet: PacketRecord): Candidate | null {
  const known = candidates.get(packet);
  if (known !== undefined) return known;
  const signal = isParkedState(packet.state) ? null : latestAgentSignal(packet);
  const files = new Map(signalChangedFiles(signal).map((file) => [file.key, file]));
  const candidate = signal &&
    files.size > 0 && {
      packet,
      signal,
      workspace: workspaceKey(copyOf(signal)),
      files,
      time: Date.parse(signal.at ?? ""),
      conflicts: new WeakMap(),
    };
  candidates.set(packet, candidate || null);
  return candidate || null;
}

/** Agents often don't name the copy in which they worked, and the record knows better. */
function copyOf({ observed, extras }: SignalRecord): string {
  return observed?.workspace ?? extras.workspace?.trim() ?? "";
}

type Pair = readonly [Candidate, Candidate];

/** The result is cached because several callers ask for the pairs of the same list. */
const pairsByList = new WeakMap<readonly PacketRecord[], readonly Pair[]>();

function pairsWithSharedFiles(packets: readonly PacketRecord[]): readonly Pair[] {
  const known = pairsByList.get(packets);
  if (known) return known;
  const pairs = findPairs(packets);
  pairsByList.set(packets, pairs);
  return pairs;
}

/** A return and the position of its packet. */
interface Placed {
  place: number;
  candidate: Candidate;
  /** Later packets that share a file with this one. */
  partners: Placed[];
  /**
   * The last return compared with this one. It prevents duplicates when two returns share several
   * files.
   */
  metBy?: Placed;
}

/**
 * Looks for pairs through the files instead of comparing all packets, because most returns share
 * none. The result follows the order of the packets.
 */
function findPairs(packets: readonly PacketRecord[]): Pair[] {
  const all = packets
    .flatMap((packet) => candidateOf(packet) ?? [])
    .map((candidate, place): Placed => ({ place, candidate, partners: [] }));
  // A return without a time may be from any moment, so it is sorted last and compared with all
  // others.
  const isTimed = ({ candidate }: Placed) => !Number.isNaN(candidate.time);
  const inTime = [
    ...all.filter(isTimed).sort((a, b) => a.candidate.time - b.candidate.time),
    ...all.filter((each) => !isTimed(each)),
  ];
  const byFile = new Map<string, Placed[]>();
  for (const one of inTime) {
    for (const key of one.candidate.files.keys()) {
      const before = byFile.get(key) ?? [];
      for (let at = before.length - 1; at >= 0; at -= 1) {
        const other = before[at];
        if (!other || one.candidate.time - other.candidate.time > PAIR_WINDOW_MS) break;
        if (other.metBy === one) continue;
        other.metBy = one;
        if (one.place < other.place) one.partners.push(other);
        else other.partners.push(one);
      }
      before.push(one);
      byFile.set(key, before);
    }
  }
  const pairs: Pair[] = [];
  for (const { candidate, partners } of all) {
    for (const other of partners.sort((a, b) => a.place - b.place)) {
      if (canConflict(candidate, other.candidate)) pairs.push([candidate, other.candidate]);
    }
  }
  return pairs;
}

function canConflict(a: Candidate, b: Candidate): boolean {
  if (acceptedStates.has(a.packet.state) && acceptedStates.has(b.packet.state)) return false;
  return a.packet.id !== b.packet.id;
}

function isBefore(cutoff: number | undefined, a: Candidate, b: Candidate): boolean {
  return cutoff !== undefined && Math.max(a.time, b.time) < cutoff;
}

function workspaceOf(
  a: Candidate,
  b: Candidate,
  identities: RepositoryIdentities,
): FileConflict["workspace"] | undefined {
  if (a.workspace === "" || b.workspace === "") return "unknown";
  if (a.workspace === b.workspace) return "same";
  const [one, other] = [identities.get(a.workspace), identities.get(b.workspace)];
  if (!one || !other) return "unknown";
  return one === other ? "same" : undefined;
}

// Describing one conflict

function conflictOf(
  a: Candidate,
  b: Candidate,
  workspace: FileConflict["workspace"],
): FileConflict {
  const known = a.conflicts.get(b);
  if (known?.workspace === workspace) return known;
  const conflict = newConflict(a, b, workspace);
  a.conflicts.set(b, conflict);
  return conflict;
}

function newConflict(
  a: Candidate,
  b: Candidate,
  workspace: FileConflict["workspace"],
): FileConflict {
  const [first, second] = isEarlier(a, b) ? [a, b] : [b, a];
  const keys = [...first.files.keys()].filter((key) => second.files.has(key)).sort();
  const times = `${first.signal.at ?? ""}|${second.signal.at ?? ""}`;
  return {
    key: `conflict:${first.packet.id}|${second.packet.id}:${keys.join(",")}:${times}`,
    workspace,
    paths: keys.map((key) => first.files.get(key)?.path ?? key),
    sides: [sideOf(first, keys), sideOf(second, keys)],
  };
}

/** A return without a time counts as later. */
function isEarlier(a: Candidate, b: Candidate): boolean {
  const [hasA, hasB] = [!Number.isNaN(a.time), !Number.isNaN(b.time)];
  if (hasA !== hasB) return hasA;
  return hasA && a.time !== b.time ? a.time < b.time : a.packet.id < b.packet.id;
}

function sideOf({ packet, signal, files }: Candidate, keys: readonly string[]): ConflictSide {
  return {
    taskId: packet.id,
    agent: agentOfSignal(signal),
    at: signal.at,
    source: keys.some((key) => files.get(key)?.source === "observed") ? "observed" : "reported",
    verdict: signal.verdict,
    next: signal.next,
    reviewable: RETURN_ON_TABLE_STATES.has(packet.state),
  };
}

/** A headline, the evidence and the next step. `nameOf` returns an agent's display name. */
export function conflictSentence(
  { paths, sides, workspace }: FileConflict,
  nameOf: (agent: string) => string = (agent) => agent,
): { headline: string; evidence: string; nextStep: string } {
  const further = paths.length - 1;
  const files = further === 1 ? "1 more file" : `${further} more files`;
  const subject = `${paths[0] ?? ""}${further > 0 ? ` and ${files}` : ""}`;
  const them = paths.length === 1 ? "it" : "them";
  const [first, second] = sides.map(({ agent, taskId, source }) => {
    const name = (agent && nameOf(agent)) || "Agent";
    const account =
      source === "observed" ? `git saw ${name} change ${them}` : `${name} said so in its return`;
    return { tag: `${name} (${taskId})`, account };
  });
  const unsure =
    workspace === "unknown"
      ? " Ostrand couldn’t confirm both worked in the same repository, so they may overlap."
      : "";
  return {
    headline: `${first?.tag} and ${second?.tag} both changed ${subject}`,
    evidence: `From the returns: ${first?.account}; ${second?.account}.${unsure}`,
    nextStep: "Open both tasks and check that the later change didn't undo the earlier one.",
  };
}

// Selecting and sorting conflicts

type Merges = Pick<OpsSnapshot, "promotions" | "acceptedTasks" | "taskTimes">;

/**
 * Leaves out pairs where one task was started after the other's work had been merged: it was built on
 * that work.
 */
export function withoutSuccessors(
  conflicts: readonly FileConflict[],
  packets: ReadonlyMap<string, Pick<PacketRecord, "created" | "signals">>,
  { promotions, acceptedTasks, taskTimes }: Merges,
): FileConflict[] {
  const mergedAt = new Map(promotions.map(({ taskId, at }) => [taskId, Date.parse(at)]));
  for (const { taskId, commit, foundAt, fate, bringsNothing, choosesNothing } of acceptedTasks) {
    // Where nothing was left to merge when he accepted it, he had merged it by hand.
    const isOlder =
      fate.kind === "nothingLeft"
        ? commit === undefined
        : fate.kind === "merged" && bringsNothing && !choosesNothing;
    const at = foundAt ?? (isOlder ? taskTimes[taskId]?.accepted : undefined);
    if (at) mergedAt.set(taskId, Math.max(Date.parse(at), mergedAt.get(taskId) ?? 0));
  }
  // Many tasks can have changed the same file, so that there are far more pairs than tasks.
  const starts = new Map<string, number>();
  const startOf = (taskId: string) => {
    const known = starts.get(taskId) ?? startTime(packets.get(taskId));
    starts.set(taskId, known);
    return known;
  };
  const hasBuiltOn = (one: string, later: string) =>
    startOf(later) > (mergedAt.get(one) ?? Number.NaN);
  return conflicts.filter(
    ({ sides: [a, b] }) => !hasBuiltOn(a.taskId, b.taskId) && !hasBuiltOn(b.taskId, a.taskId),
  );
}

/** Its agent got a copy of what the operator's branch held then. NaN if it isn't known. */
function startTime(packet: Pick<PacketRecord, "created" | "signals"> | undefined): number {
  const started = packet?.signals.find(({ action }) => action === "dispatch")?.at;
  return Date.parse(started ?? packet?.created ?? "");
}

/**
 * Leaves out work that won't be merged: the operator accepted another agent's, or gave the task to
 * another one.
 */
export function withoutUnchosen(
  conflicts: readonly FileConflict[],
  {
    acceptedTasks,
    formerAssignees,
    agents,
  }: Pick<OpsSnapshot, "acceptedTasks" | "formerAssignees" | "agents">,
): FileConflict[] {
  const laneOf = (taskId: string, agent: string) =>
    laneControlId(taskId, nameOnBoard(agent, agents));
  const former = new Set(
    formerAssignees.map(({ taskId, formerAgent }) => laneOf(taskId, formerAgent)),
  );
  const chosen = new Map(
    acceptedTasks.flatMap((accepted) => {
      const { taskId, agent, byChecks } = accepted;
      const isChoice = agent !== undefined && !byChecks && !isOnlyReviewed(accepted);
      return isChoice ? [[taskId, laneOf(taskId, agent)]] : [];
    }),
  );
  const isUnchosen = ({ taskId, agent }: ConflictSide) => {
    const lane = laneOf(taskId, agent);
    return former.has(lane) || (chosen.get(taskId) ?? lane) !== lane;
  };
  return conflicts.filter(({ sides }) => !sides.some(isUnchosen));
}

/** Cached, because sorting needs it many times. */
const conflictTimes = new WeakMap<FileConflict, number>();

/** The time of the later return. NaN if either has no time. */
function conflictTime(conflict: FileConflict): number {
  const known = conflictTimes.get(conflict);
  if (known !== undefined) return known;
  const [first, second] = conflict.sides;
  const time = Math.max(Date.parse(first.at ?? ""), Date.parse(second.at ?? ""));
  conflictTimes.set(conflict, time);
  return time;
}

export function conflictInWindow(
  conflict: FileConflict,
  now: number,
  windowMs = RECENT_WINDOW_MS,
): boolean {
  return !(now - conflictTime(conflict) > windowMs);
}

/**
 * Ignores times that are days in the future, so that a wrong clock can't keep a conflict at the
 * top.
 */
export function signalTimeNotFuture(conflict: FileConflict, now: number): number {
  const time = conflictTime(conflict);
  return time - now > DAY_MS ? Number.NaN : time;
}

export function recentConflicts(
  conflicts: readonly FileConflict[],
  now: number,
  windowMs = RECENT_WINDOW_MS,
): FileConflict[] {
  return conflicts
    .filter((conflict) => conflictInWindow(conflict, now, windowMs))
    .sort(conflictOrder(now));
}

/** Newest first. Conflicts without a time come last. */
function conflictOrder(now: number): (a: FileConflict, b: FileConflict) => number {
  return (a, b) => {
    const [one, other] = [signalTimeNotFuture(a, now), signalTimeNotFuture(b, now)];
    const [hasOne, hasOther] = [!Number.isNaN(one), !Number.isNaN(other)];
    if (hasOne !== hasOther) return hasOne ? -1 : 1;
    return (hasOne && other - one) || (a.key < b.key ? -1 : a.key > b.key ? 1 : 0);
  };
}

export function conflictsForTask(
  conflicts: readonly FileConflict[],
  taskId: string,
): FileConflict[] {
  const wanted = taskId.toUpperCase();
  return conflicts.filter(({ sides }) =>
    sides.some((side) => side.taskId.toUpperCase() === wanted),
  );
}

/** The tasks that can be reviewed, the later return first. */
export function reviewableConflictTasks({ sides }: FileConflict): string[] {
  return sides
    .filter(({ reviewable }) => reviewable)
    .map(({ taskId }) => taskId)
    .reverse();
}
