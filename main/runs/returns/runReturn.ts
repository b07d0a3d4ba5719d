import { lstat } from "node:fs/promises";
import path from "node:path";
import { replaceOrInsertState } from "../../../common/board/packet/packet.js";
import { closingSignal, parseSignalBody } from "../../../common/board/packet/signalPayloads.js";
import type { RunRecord, RunReturnLane } from "../../../common/runs/runs.js";
import { hasLostTask } from "../../board/dispatch/runDispatchMatch.js";
import { arrivalStateOf } from "../../board/packets/arrivalState.js";
import { changePacketFile } from "../../board/packets/packetFile.js";
import { packetFileOf } from "../../board/packets/packetPlace.js";
import { unfilledLinesOf } from "../../board/returns/returnTemplate.js";
import { readForeignText } from "../../platform/foreignText.js";
import { pause } from "../../platform/heldFiles.js";
import type { OpenReturn } from "../command/stagedTaskFiles.js";
import {
  canonicalNote,
  canonicalRunReturn,
  noteAsReturn,
  signalStateOf,
} from "./canonicalReturn.js";
import type { PrintedSignals } from "./printedReturn.js";
import { SignalBlockScanner, signalBlocks } from "./signalBlocks.js";

/** Packets normally have a few kilobytes. */
const STAGED_PACKET_MAX_BYTES = 1024 * 1024;

interface AgentOutput {
  /** What it printed, if anybody read that. */
  printed?: PrintedSignals;
  /** The agent's own copy of the packet, if it had one. */
  stagedPacketPath: string | null;
}

type ReturningRun = Pick<RunRecord, "boardFolderPath" | "taskId" | "agent" | "status">;

/**
 * Recognises returns among the signal blocks that an agent printed. Blocks that were already in the
 * packet at the start are ignored, because agents print what they read. Only the block at the end of
 * the output counts in any case: the agent may return twice with the same text.
 */
export function printedReturnReader(
  { taskId, agent }: Pick<ReturningRun, "taskId" | "agent">,
  packetAtStart: string,
): (block: string, endsOutput?: boolean) => string | null {
  const read = (block: string) => canonicalRunReturn(block, taskId, agent);
  const earlier = new Set(signalBlocks(packetAtStart).map((block) => read(block) ?? block));
  return (block, endsOutput = false) => {
    const returned = read(block);
    return returned !== null && (endsOutput || !earlier.has(returned)) ? returned : null;
  };
}

/**
 * Makes sure that the packet contains the agent's return exactly once: as the agent wrote it there,
 * or rebuilt from its output or its own copy of the packet. One with an unfilled line is kept there
 * too, so that the operator learns of it, but it is no return.
 */
export async function ingestRunReturn(
  run: ReturningRun,
  packetPathAtStart: string,
  packetAtStart: string,
  { printed = {}, stagedPacketPath }: AgentOutput,
): Promise<RunReturnLane | null> {
  const earlier = signalBlocks(packetAtStart);
  const lastReturnOf = (blocks: string[]) =>
    addedTo(earlier, blocks)
      .flatMap((block) => canonicalRunReturn(block, run.taskId, run.agent) ?? [])
      .at(-1);
  const scanner = new SignalBlockScanner();
  const staged = scanner.push(await readStaged(stagedPacketPath));
  const lastInCopy = scanner.endsWithBlock ? addedTo(earlier, staged).at(-1) : undefined;
  const returned =
    printed.returned ??
    lastReturnOf(staged) ??
    closingNote(run, earlier, printed.lastWords, lastInCopy);
  const packet = { taskId: run.taskId, packetPath: packetPathAtStart };
  const packetPath = await packetFileOf(run.boardFolderPath, packet);
  // The agent may have written its return under the name that the file had when it started.
  const besides =
    packetPath === packetPathAtStart
      ? undefined
      : lastReturnOf(signalBlocks(await readForeignText(packetPathAtStart).catch(() => "")));

  // Once another agent has the task, the State is about that one's work. While the record doesn't verify,
  // nothing else tells of the return.
  const hasLost = await hasLostTask(run).catch(() => false);
  // The return and the resulting State are written in one change, because another agent or the
  // operator may be changing the packet too.
  const withStateOf = (text: string, block: string) => {
    if (hasLost || isUnfilled(block)) return text;
    const state = arrivalStateOf(packetPath, text, signalStateOf(block), run.taskId);
    return state ? replaceOrInsertState(text, state) : text;
  };
  const withReturn = (text: string, block: string) =>
    withStateOf(`${text}\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${block}\n\`\`\`\n`, block);
  let lane: RunReturnLane | null = null;
  let carried: string | undefined;
  await changePacketFile(run.boardFolderPath, packetPath, (text) => {
    // The last block alone isn't enough, since it may be another agent's return.
    const own = lastReturnOf(signalBlocks(text));
    const written = own ?? besides;
    carried = written ?? returned;
    if (carried === undefined) return undefined;
    lane = isUnfilled(carried) ? null : written === undefined ? "log-fallback" : "agent-direct";
    return written === undefined ? withReturn(text, carried) : withStateOf(text, written);
  });
  if (carried !== undefined && besides === undefined) {
    const block = carried;
    void keepInPacket(run.boardFolderPath, packetPath, (text) =>
      lastReturnOf(signalBlocks(text)) === undefined ? withReturn(text, block) : undefined,
    );
  }
  return lane;
}

/**
 * The return of an agent that was seen to end by itself, and with a block that only says how far it
 * is. Otherwise it may have been cut short, as by the first line that it prints after a crash. A last
 * block that can't be read may be its real return, so that no note in its copy counts instead.
 */
function closingNote(
  { taskId, agent, status }: ReturningRun,
  earlier: string[],
  lastWords: string | undefined,
  lastInCopy: string | undefined,
): string | undefined {
  if (status !== "exited") return undefined;
  const read = (block: string) => canonicalNote(block, taskId, agent);
  const note = read(lastWords ?? lastInCopy ?? "");
  // Agents print what they read.
  const isQuoted = lastWords !== undefined && earlier.some((block) => read(block) === note);
  return note === null || isQuoted ? undefined : noteAsReturn(note);
}

function isUnfilled(block: string): boolean {
  return unfilledLinesOf(parseSignalBody(block) ?? new Map()).length > 0;
}

/**
 * After this many checks, a program that had read the earlier packet has saved it, or the return is
 * on the record.
 */
const LOOKS = 4;
const LOOK_EVERY_MS = 100;

/** Restores the return if another program overwrites it with an earlier version of the packet. */
async function keepInPacket(
  boardFolderPath: string,
  packetPath: string,
  putBack: (text: string) => string | undefined,
): Promise<void> {
  for (let look = 0; look < LOOKS; look++) {
    await pause(LOOK_EVERY_MS, { ref: false });
    await changePacketFile(boardFolderPath, packetPath, putBack).catch(() => {});
  }
}

/** Counts equal blocks, because an agent may return twice with the same text. */
function addedTo(earlier: string[], blocks: string[]): string[] {
  const left = [...earlier];
  return blocks.filter((block) => {
    const at = left.indexOf(block);
    if (at !== -1) left.splice(at, 1);
    return at === -1;
  });
}

/** What an agent added to its copy of the packet at the end as its return, readable or not. */
export async function closingSignalInCopy({
  stagedPacketPath,
  packetAtStart,
}: OpenReturn): Promise<string | undefined> {
  const signal = closingSignal(await readStaged(stagedPacketPath));
  return signal !== closingSignal(packetAtStart) ? signal : undefined;
}

/** Empty if there is no such copy, or none that an agent would write. */
async function readStaged(stagedPacketPath: string | null): Promise<string> {
  if (stagedPacketPath === null) return "";
  try {
    // The agent could have put a link in the place of either.
    const folder = await lstat(path.dirname(stagedPacketPath));
    const entry = await lstat(stagedPacketPath);
    if (!folder.isDirectory() || !entry.isFile()) return "";
    if (entry.size > STAGED_PACKET_MAX_BYTES) return "";
    return await readForeignText(stagedPacketPath);
  } catch {
    return "";
  }
}
