import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { packetFieldFromMarkdown, packetTaskId } from "../../../common/board/packet/packet.js";
import {
  everySignalBlock,
  type SignalPayload,
} from "../../../common/board/packet/signalPayloads.js";
import type { ScannedSignalSource, SignalScanMemory } from "../signalScan.js";
import { type FoundReturn, returnFromPayload } from "./signalRecord.js";

/** What the last look at a board's files found, so that unchanged files aren't read again. */
export interface BoardMemory extends SignalScanMemory {
  /** By the file's path and the SHA-256 of its text. */
  returns: ReadonlyMap<string, FoundReturn[]>;
}

const memories = new Map<string, BoardMemory>();

/** Fetch it once for each look, since another look may replace it meanwhile. */
export function memoryOf(boardFolderPath: string): BoardMemory {
  const { files = new Map(), returns = new Map() } = memories.get(boardFolderPath) ?? {};
  return { files, returns, knows: (file, hash) => returns.has(keyOf(file, hash)) };
}

const keyOf = (file: string, hash: string) => `${hash} ${file}`;

const TURN_MS = 10;

/** The returns in the given files, in the order of the files and of their blocks. */
export async function returnsInSources(
  boardFolderPath: string,
  sources: ScannedSignalSource[],
  memory = memoryOf(boardFolderPath),
): Promise<FoundReturn[]> {
  const now = new Map<string, FoundReturn[]>();
  let turnEnds = performance.now() + TURN_MS;
  const leaveATurn = async () => {
    if (performance.now() < turnEnds) return;
    await nextTurn();
    turnEnds = performance.now() + TURN_MS;
  };
  for (const source of sources) {
    const key = keyOf(source.path, source.sha256);
    const known = memory.returns.get(key);
    const returns = known ?? [];
    if (!known) {
      // A single file can contain tens of thousands of blocks.
      for (const found of returnsIn(boardFolderPath, source)) {
        returns.push(found);
        await leaveATurn();
      }
    }
    now.set(key, returns);
    await leaveATurn();
  }
  memories.set(boardFolderPath, { ...memory, returns: now });
  return [...now.values()].flat();
}

function* returnsIn(
  boardFolderPath: string,
  { path: sourcePath, mtimeMs, content = "", origin }: ScannedSignalSource,
): Generator<FoundReturn> {
  const taskId = packetTaskId(content, path.basename(sourcePath));
  const fileDispatchId = packetFieldFromMarkdown(content, "Dispatch ID");
  const sourceMtime = new Date(mtimeMs);
  const file = { boardFolderPath, sourcePath, sourceMtime, origin, fileDispatchId };
  for (const block of countedBlocks(content)) {
    const found = returnFromPayload({ ...file, ...block });
    // A packet counts only for its own task, since its text may quote another task's return.
    const { sourceKind, taskId: about } = found?.signal ?? {};
    const quoted = sourceKind === "packet" && taskId && about !== taskId;
    if (found && !quoted) yield found;
  }
}

/** Blocks with the same values for these keys say the same. */
const TELLING_KEYS = [
  ...["task", "taskid", "id", "agent", "owner", "reviewer", "dispatch_id", "dispatchid"],
  ...["state", "action", "verdict", "report", "next", "at"],
];

interface CountedBlock {
  payload: SignalPayload;
  repetition?: number;
}

/**
 * Yields each block once, even if several searches found it. Blocks that say the same are numbered.
 */
function* countedBlocks(content: string): Generator<CountedBlock> {
  const seen = new Set<string>();
  const counts = new Map<string, number>();
  for (const { search, payload } of everySignalBlock(content)) {
    const said = TELLING_KEYS.map((key) => payload.get(key) ?? "").join("\n");
    const count = (counts.get(`${search}\n${said}`) ?? 0) + 1;
    counts.set(`${search}\n${said}`, count);
    const key = `${count}\n${said}`;
    if (seen.has(key)) continue;
    seen.add(key);
    yield { payload, ...(count > 1 && { repetition: count }) };
  }
}
