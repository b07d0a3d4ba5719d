import { stat } from "node:fs/promises";
import { replaceOrInsertState } from "../../common/board/packet/packet.js";
import type { RunRecord, RunReturnLane } from "../../common/runs/runs.js";
import { arrivalStateOf, changePacketFile } from "../board/packets/packetFile.js";
import { readForeignText } from "../platform/foreignText.js";
import { pause } from "../platform/heldFiles.js";
import { canonicalRunReturn, signalStateOf } from "./canonicalReturn.js";
import { signalBlocks } from "./signalBlocks.js";

/** Packets are a few kilobytes. */
const STAGED_PACKET_MAX_BYTES = 1024 * 1024;

interface AgentOutput {
  /** The last new return that the agent printed. */
  printedReturn: string | undefined;
  /** The agent's own copy of the packet, when it worked on one. */
  stagedPacketPath: string | null;
}

type ReturningRun = Pick<RunRecord, "taskId" | "agent">;

/**
 * Reads printed blocks as returns of a run. One that the packet carried when the run began is none:
 * agents print what they read.
 */
export function printedReturnReader(
  { taskId, agent }: ReturningRun,
  packetAtStart: string,
): (block: string) => string | null {
  const read = (block: string) => canonicalRunReturn(block, taskId, agent);
  const earlier = new Set(signalBlocks(packetAtStart).map((block) => read(block) ?? block));
  return (block) => {
    const returned = read(block);
    return returned === null || earlier.has(returned) ? null : returned;
  };
}

/**
 * Sees to it that the packet carries what the agent returned, once: as the agent wrote it there,
 * or rebuilt from what it printed or wrote into its own copy of the packet.
 */
export async function ingestRunReturn(
  run: ReturningRun,
  packetPath: string,
  packetAtStart: string,
  { printedReturn, stagedPacketPath }: AgentOutput,
): Promise<RunReturnLane | null> {
  const lastReturnOf = (blocks: string[]) =>
    addedTo(signalBlocks(packetAtStart), blocks)
      .flatMap((block) => canonicalRunReturn(block, run.taskId, run.agent) ?? [])
      .at(-1);
  const returned = printedReturn ?? lastReturnOf(await stagedBlocks(stagedPacketPath));

  // Another agent, or the operator, may be writing the same packet: what follows is one change of the
  // text as it then stands, and so is a return with the State that it brings.
  const withStateOf = (text: string, block: string) => {
    const state = arrivalStateOf(packetPath, text, signalStateOf(block), run.taskId);
    return state ? replaceOrInsertState(text, state) : text;
  };
  const withReturn = (text: string, block: string) =>
    withStateOf(`${text}\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${block}\n\`\`\`\n`, block);
  let lane: RunReturnLane | null = null;
  let carried: string | undefined;
  await changePacketFile(packetPath, (text) => {
    // Not simply the last one: that may be another agent's return.
    const own = lastReturnOf(signalBlocks(text));
    carried = own ?? returned;
    lane = own !== undefined ? "agent-direct" : returned !== undefined ? "log-fallback" : null;
    if (carried === undefined) return undefined;
    return own === undefined ? withReturn(text, carried) : withStateOf(text, own);
  });
  if (carried !== undefined) {
    const block = carried;
    void keepInPacket(packetPath, (text) =>
      lastReturnOf(signalBlocks(text)) === undefined ? withReturn(text, block) : undefined,
    );
  }
  return lane;
}

/** By then whoever had read the packet before has saved it, or the record has the return. */
const LOOKS = 4;
const LOOK_EVERY_MS = 100;

/** Another program may have read the packet before the return came, and save its text over it. */
async function keepInPacket(
  packetPath: string,
  putBack: (text: string) => string | undefined,
): Promise<void> {
  for (let look = 0; look < LOOKS; look++) {
    await pause(LOOK_EVERY_MS, { ref: false });
    await changePacketFile(packetPath, putBack).catch(() => {});
  }
}

/** An agent may return twice in the same words, so equal blocks are counted. */
function addedTo(earlier: string[], blocks: string[]): string[] {
  const left = [...earlier];
  return blocks.filter((block) => {
    const at = left.indexOf(block);
    if (at !== -1) left.splice(at, 1);
    return at === -1;
  });
}

async function stagedBlocks(stagedPacketPath: string | null): Promise<string[]> {
  if (stagedPacketPath === null) return [];
  try {
    const entry = await stat(stagedPacketPath);
    if (!entry.isFile() || entry.size > STAGED_PACKET_MAX_BYTES) return [];
    return signalBlocks(await readForeignText(stagedPacketPath));
  } catch {
    return [];
  }
}
