import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  currentStateFromMarkdown,
  packetFieldFromMarkdown,
  packetTaskId,
} from "../../../common/board/packet/packet.js";
import {
  everySignalBlock,
  type SignalPayload,
} from "../../../common/board/packet/signalPayloads.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { ScannedSignalSource, SignalScanMemory } from "../signalScan.js";
import { unfilledLinesOf } from "./returnTemplate.js";
import { type FoundReturn, returnFromPayload, signalSourceKind } from "./signalRecord.js";
import { type ToldStep, type TriedReturn, triedReturn, triedReturnsOf } from "./unfilledReturns.js";

/** What one file says. */
interface FileContent {
  returns: FoundReturn[];
  tried: readonly TriedReturn[];
  /** Absent if the file isn't a packet, or has no State. */
  packet?: { taskId: string; state: StateRead };
}

/** What the last look at a board's files found, so that unchanged files aren't read again. */
export interface BoardMemory extends SignalScanMemory {
  /** By the file's path and the SHA-256 of its text. */
  contents: ReadonlyMap<string, FileContent>;
}

const memories = new Map<string, BoardMemory>();

/** Fetch it once for each look, since another look may replace it meanwhile. */
export function memoryOf(boardFolderPath: string): BoardMemory {
  const { files = new Map(), contents = new Map() } = memories.get(boardFolderPath) ?? {};
  return { files, contents, knows: (file, hash) => contents.has(keyOf(file, hash)) };
}

/** The returns that the last look found. */
export function knownReturns(boardFolderPath: string): readonly FoundReturn[] {
  return [...memoryOf(boardFolderPath).contents.values()].flatMap(({ returns }) => returns);
}

const keyOf = (file: string, hash: string) => `${hash} ${file}`;

const TURN_MS = 10;

export interface SourcesContent {
  /** In the order of the files and of their blocks. */
  returns: readonly FoundReturn[];
  tried: readonly TriedReturn[];
  /** The State of each packet, by task id. */
  states: ReadonlyMap<string, StateRead>;
}

export async function contentOfSources(
  boardFolderPath: string,
  sources: ScannedSignalSource[],
  memory = memoryOf(boardFolderPath),
): Promise<SourcesContent> {
  const now = new Map<string, FileContent>();
  let turnEnds = performance.now() + TURN_MS;
  const leaveATurn = async () => {
    if (performance.now() < turnEnds) return;
    await nextTurn();
    turnEnds = performance.now() + TURN_MS;
  };
  for (const source of sources) {
    const key = keyOf(source.path, source.sha256);
    const known = memory.contents.get(key);
    const content: FileContent = known ?? { returns: [], tried: [] };
    if (!known) {
      // A single file can contain tens of thousands of blocks.
      for (const _ of readBlocks(boardFolderPath, source, content)) await leaveATurn();
    }
    now.set(key, content);
    await leaveATurn();
  }
  memories.set(boardFolderPath, { ...memory, contents: now });
  const contents = [...now.values()];
  return {
    returns: contents.flatMap(({ returns }) => returns),
    tried: contents.flatMap(({ tried }) => tried),
    states: new Map(
      contents.flatMap(({ packet }) => (packet ? [[packet.taskId, packet.state]] : [])),
    ),
  };
}

/** Adds what the file says to `content`. Yields after each block. */
function* readBlocks(
  boardFolderPath: string,
  { path: sourcePath, mtimeMs, content: text = "", origin }: ScannedSignalSource,
  content: FileContent,
): Generator<void> {
  const taskId = packetTaskId(text, path.basename(sourcePath));
  const state = currentStateFromMarkdown(text);
  const isPacket = signalSourceKind(boardFolderPath, sourcePath, origin) === "packet";
  if (isPacket && taskId && state !== "UNKNOWN") content.packet = { taskId, state };
  const fileDispatchId = packetFieldFromMarkdown(text, "Dispatch ID");
  const sourceMtime = new Date(mtimeMs);
  const file = { boardFolderPath, sourcePath, sourceMtime, origin, fileDispatchId };
  const steps: ToldStep[] = [];
  for (const { at, ...block } of countedBlocks(text)) {
    const { payload } = block;
    const found = returnFromPayload({ ...file, ...block });
    const tried = found ? null : triedReturn({ ...file, ...block });
    const signal = (found ?? tried)?.signal;
    // A packet counts only for its own task, since its text may quote another task's return.
    const isQuoted = isPacket && taskId && signal?.taskId !== taskId;
    if (found && !isQuoted) content.returns.push(found);
    if (signal && tried && !isQuoted) {
      const { agent, dispatchId = fileDispatchId } = signal;
      const lines = unfilledLinesOf(payload);
      steps.push({ at, agent, dispatchId, tried: { taskId: signal.taskId, lines } });
    }
    if (payload.get("action") === "dispatch") {
      steps.push({ at, agent: payload.get("agent") ?? "", dispatchId: payload.get("dispatch_id") });
    }
    yield;
  }
  content.tried = triedReturnsOf(steps);
}

/** Blocks with the same values for these keys say the same. */
const TELLING_KEYS = [
  ...["task", "taskid", "id", "agent", "owner", "reviewer", "dispatch_id", "dispatchid"],
  ...["state", "action", "verdict", "report", "next", "at"],
];

interface CountedBlock {
  at: number;
  payload: SignalPayload;
  repetition?: number;
}

/**
 * Yields each block once, even if several searches found it. Blocks that say the same are numbered.
 */
function* countedBlocks(content: string): Generator<CountedBlock> {
  const seen = new Set<string>();
  const counts = new Map<string, number>();
  for (const { search, at, payload } of everySignalBlock(content)) {
    const said = TELLING_KEYS.map((key) => payload.get(key) ?? "").join("\n");
    const count = (counts.get(`${search}\n${said}`) ?? 0) + 1;
    counts.set(`${search}\n${said}`, count);
    const key = `${count}\n${said}`;
    if (seen.has(key)) continue;
    seen.add(key);
    yield { at, payload, ...(count > 1 && { repetition: count }) };
  }
}
