import { setImmediate as nextTurn } from "node:timers/promises";
import {
  packetFieldFromMarkdown,
  packetTaskIdFromMarkdown,
} from "../../../common/packet/packet.js";
import type { AgentSignalRecord } from "../../../common/packet/returns.js";
import { everySignalBlock, type SignalPayload } from "../../../common/packet/signalPayloads.js";
import { sha256 } from "../../platform/sha256.js";
import type { ScannedSignalSource } from "../signalScan.js";
import { signalRecordFromPayload } from "./signalRecord.js";

/** What was last read in each board's files, by the SHA-256 of the file's text. */
const readTexts = new Map<string, Map<string, TextAsRead>>();

const TURN_MS = 10;

/** The returns that the files report, in the order of the files and of their blocks. */
export async function signalsInSources(
  boardFolderPath: string,
  sources: ScannedSignalSource[],
): Promise<AgentSignalRecord[]> {
  const before = readTexts.get(boardFolderPath);
  const now = new Map<string, TextAsRead>();
  const signals: AgentSignalRecord[] = [];
  let turnEnds = performance.now() + TURN_MS;
  for (const { path: sourcePath, mtimeMs, content, origin } of sources) {
    const digest = sha256(content);
    const { blocks, taskId, fileDispatchId } = before?.get(digest) ?? readText(content);
    now.set(digest, { blocks, taskId, fileDispatchId });
    const file = { boardFolderPath, sourcePath, sourceMtime: new Date(mtimeMs), origin };
    for (const block of blocks) {
      const signal = signalRecordFromPayload({ ...file, ...block, fileDispatchId });
      // A packet speaks for its own task alone: its objective may quote a return of another one.
      const quoted = signal?.sourceKind === "packet" && taskId && signal.taskId !== taskId;
      if (signal && !quoted) signals.push(signal);
    }
    if (performance.now() >= turnEnds) {
      await nextTurn();
      turnEnds = performance.now() + TURN_MS;
    }
  }
  readTexts.set(boardFolderPath, now);
  return signals;
}

interface TextAsRead {
  blocks: { payload: SignalPayload; repetition?: number }[];
  /** Of a packet: the task that its heading names. */
  taskId?: string;
  fileDispatchId?: string;
}

function readText(content: string): TextAsRead {
  return {
    blocks: countedBlocks(content),
    taskId: packetTaskIdFromMarkdown(content),
    fileDispatchId: packetFieldFromMarkdown(content, "Dispatch ID"),
  };
}

/** Two blocks that agree in these say the same. */
const TELLING_KEYS = [
  ...["task", "taskid", "id", "agent", "owner", "reviewer", "dispatch_id", "dispatchid"],
  ...["state", "action", "verdict", "report", "next", "at"],
];

/** Each block once, however many searches found it, and blocks that say the same with their count. */
function countedBlocks(content: string): TextAsRead["blocks"] {
  const blocks = new Map<string, TextAsRead["blocks"][number]>();
  const counts = new Map<string, number>();
  for (const { search, payload } of everySignalBlock(content)) {
    const said = TELLING_KEYS.map((key) => payload.get(key) ?? "").join("\n");
    const count = (counts.get(`${search}\n${said}`) ?? 0) + 1;
    counts.set(`${search}\n${said}`, count);
    const key = `${count}\n${said}`;
    if (!blocks.has(key)) blocks.set(key, { payload, ...(count > 1 && { repetition: count }) });
  }
  return [...blocks.values()];
}
