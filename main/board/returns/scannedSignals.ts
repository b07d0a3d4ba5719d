import { setImmediate as nextTurn } from "node:timers/promises";
import {
  packetFieldFromMarkdown,
  packetTaskIdFromMarkdown,
} from "../../../common/board/packet/packet.js";
import {
  everySignalBlock,
  type SignalPayload,
} from "../../../common/board/packet/signalPayloads.js";
import { sha256 } from "../../platform/sha256.js";
import type { ScannedSignalSource } from "../signalScan.js";
import { type FoundReturn, returnFromPayload } from "./signalRecord.js";

/**
 * The returns in each board's files when they were last read, by the file's path and the SHA-256 of
 * its text.
 */
const readFiles = new Map<string, Map<string, FoundReturn[]>>();

const TURN_MS = 10;

/** The returns in the given files, in the order of the files and of their blocks. */
export async function returnsInSources(
  boardFolderPath: string,
  sources: ScannedSignalSource[],
): Promise<FoundReturn[]> {
  const before = readFiles.get(boardFolderPath);
  const now = new Map<string, FoundReturn[]>();
  let turnEnds = performance.now() + TURN_MS;
  const leaveATurn = async () => {
    if (performance.now() < turnEnds) return;
    await nextTurn();
    turnEnds = performance.now() + TURN_MS;
  };
  for (const source of sources) {
    const key = `${sha256(source.content)} ${source.path}`;
    const known = before?.get(key);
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
  readFiles.set(boardFolderPath, now);
  return [...now.values()].flat();
}

function* returnsIn(
  boardFolderPath: string,
  { path: sourcePath, mtimeMs, content, origin }: ScannedSignalSource,
): Generator<FoundReturn> {
  const taskId = packetTaskIdFromMarkdown(content);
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
