import { createReadStream } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { replaceOrInsertState } from "../../common/packet/packet.js";
import type { RunRecord, RunReturnLane } from "../../common/runs.js";
import { arrivalStateOf, changePacketFile } from "../board/packets/packetFile.js";
import { canonicalRunReturn, signalStateOf } from "./canonicalReturn.js";
import { SignalBlockScanner, signalBlocks } from "./signalBlocks.js";

/** Packets are a few kilobytes. */
const STAGED_PACKET_MAX_BYTES = 1024 * 1024;

type ReturningRun = Pick<RunRecord, "taskId" | "agent" | "logPath">;

/**
 * Sees to it that the packet carries what the agent returned, once: as the agent wrote it there,
 * or rebuilt from what it printed or wrote into its own copy of the packet.
 */
export async function ingestSignalFromLog(
  run: ReturningRun,
  packetPath: string,
  packetAtStart: string,
  stagedPacketPath: string | null,
): Promise<RunReturnLane | null> {
  const rebuild = (body: string) => canonicalRunReturn(body, run.taskId, run.agent);
  const carriedBy = (text: string) =>
    new Set(signalBlocks(text).flatMap((body) => [body, rebuild(body) ?? body]));
  const earlier = carriedBy(packetAtStart);

  const printed = await lastPrintedBlock(run.logPath);
  const returned =
    (printed !== undefined && rebuild(printed)) ||
    (await stagedBlocks(stagedPacketPath))
      .map(rebuild)
      .findLast((block) => block !== null && !earlier.has(block)) ||
    null;

  // Another agent, or the operator, may be writing the same packet: all that follows is one change
  // of the text as it then stands, and so is a return with the State that it brings.
  const withStateOf = (text: string, block: string) => {
    const state = arrivalStateOf(packetPath, text, signalStateOf(block), run.taskId);
    return state ? replaceOrInsertState(text, state) : text;
  };
  let lane: RunReturnLane | null = null;
  await changePacketFile(packetPath, (text) => {
    lane = null;
    const own = text === packetAtStart ? undefined : signalBlocks(text).at(-1);
    if (own !== undefined && !earlier.has(own) && rebuild(own) !== null) {
      lane = "agent-direct";
      return withStateOf(text, own);
    }
    if (returned === null || earlier.has(returned) || carriedBy(text).has(returned)) {
      return undefined;
    }
    lane = "log-fallback";
    const block = `\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${returned}\n\`\`\`\n`;
    return withStateOf(text + block, returned);
  });
  return lane;
}

/** The log can be far larger than memory, so it is never held whole. */
async function lastPrintedBlock(logPath: string): Promise<string | undefined> {
  const scanner = new SignalBlockScanner();
  let last: string | undefined;
  try {
    for await (const piece of createReadStream(logPath, { encoding: "utf8" })) {
      last = scanner.push(piece).at(-1) ?? last;
    }
    return last;
  } catch {
    return undefined;
  }
}

async function stagedBlocks(stagedPacketPath: string | null): Promise<string[]> {
  if (stagedPacketPath === null) return [];
  try {
    const entry = await stat(stagedPacketPath);
    if (!entry.isFile() || entry.size > STAGED_PACKET_MAX_BYTES) return [];
    return signalBlocks(await readFile(stagedPacketPath, "utf8"));
  } catch {
    return [];
  }
}
