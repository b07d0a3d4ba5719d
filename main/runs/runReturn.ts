import { stat } from "node:fs/promises";
import { replaceOrInsertState } from "../../common/packet/packet.js";
import type { RunRecord, RunReturnLane } from "../../common/runs.js";
import { arrivalStateOf, changePacketFile } from "../board/packets/packetFile.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { canonicalRunReturn, signalStateOf } from "./canonicalReturn.js";
import { signalBlocks } from "./signalBlocks.js";

/** Packets are a few kilobytes. */
const STAGED_PACKET_MAX_BYTES = 1024 * 1024;

export interface AgentOutput {
  /** The last signal block that the agent printed. */
  printedBlock: string | undefined;
  /** The agent's own copy of the packet, when it worked on one. */
  stagedPacketPath: string | null;
}

/**
 * Sees to it that the packet carries what the agent returned, once: as the agent wrote it there,
 * or rebuilt from what it printed or wrote into its own copy of the packet.
 */
export async function ingestRunReturn(
  run: Pick<RunRecord, "taskId" | "agent">,
  packetPath: string,
  packetAtStart: string,
  { printedBlock, stagedPacketPath }: AgentOutput,
): Promise<RunReturnLane | null> {
  const rebuild = (body: string) => canonicalRunReturn(body, run.taskId, run.agent);
  const carriedBy = (text: string) =>
    new Set(signalBlocks(text).flatMap((body) => [body, rebuild(body) ?? body]));
  const earlier = carriedBy(packetAtStart);

  const returned =
    (printedBlock !== undefined && rebuild(printedBlock)) ||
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
    // Not simply the last one: that may be another agent's return.
    const own = signalBlocks(text).findLast((body) => !earlier.has(body) && rebuild(body) !== null);
    if (own !== undefined) {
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

async function stagedBlocks(stagedPacketPath: string | null): Promise<string[]> {
  if (stagedPacketPath === null) return [];
  try {
    const entry = await stat(stagedPacketPath);
    if (!entry.isFile() || entry.size > STAGED_PACKET_MAX_BYTES) return [];
    return signalBlocks(await readRegularFile(stagedPacketPath, "utf8"));
  } catch {
    return [];
  }
}
