import { setImmediate as nextTurn } from "node:timers/promises";
import type { AgentSignalRecord } from "../../../common/packet/returns.js";
import { type ParsedSignal, parseSignalPayloads } from "../../../common/packet/signalPayloads.js";
import { sha256 } from "../../platform/sha256.js";
import type { ScannedSignalSource } from "../signalScan.js";
import { signalRecordFromPayload } from "./signalRecord.js";

/** The blocks of each board's files as last read, by the SHA-256 of the file's text. */
const parsedTexts = new Map<string, Map<string, ParsedSignal[]>>();

const TURN_MS = 10;

/** The returns that the files report, in the order of the files and of their blocks. */
export async function signalsInSources(
  boardFolderPath: string,
  sources: ScannedSignalSource[],
): Promise<AgentSignalRecord[]> {
  const before = parsedTexts.get(boardFolderPath);
  const now = new Map<string, ParsedSignal[]>();
  const signals: AgentSignalRecord[] = [];
  let turnEnds = performance.now() + TURN_MS;
  for (const { path: sourcePath, mtimeMs, content, origin } of sources) {
    const digest = sha256(content);
    const blocks = before?.get(digest) ?? parseSignalPayloads(content);
    now.set(digest, blocks);
    const sourceMtime = new Date(mtimeMs);
    for (const { payload } of blocks) {
      const found = { boardFolderPath, sourcePath, sourceMtime, payload, origin };
      const signal = signalRecordFromPayload(found);
      if (signal) signals.push(signal);
    }
    if (performance.now() >= turnEnds) {
      await nextTurn();
      turnEnds = performance.now() + TURN_MS;
    }
  }
  parsedTexts.set(boardFolderPath, now);
  return signals;
}
