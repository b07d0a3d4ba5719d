import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { membersOf, parseJson } from "../../../common/lib/json.js";
import { readForeignText } from "../../platform/foreignText.js";

/** Copies of a task's files, which an agent may edit without access to the board. */
interface StagedPaths {
  handoff: string;
  packet: string;
}

/** Null when both copies would have the same name. */
export function stagedPaths(
  stageDir: string,
  handoffPath: string,
  packetPath: string,
): StagedPaths | null {
  const handoff = path.join(stageDir, path.basename(handoffPath));
  const packet = path.join(stageDir, path.basename(packetPath));
  return handoff === packet ? null : { handoff, packet };
}

/**
 * Copies the task's files into a separate folder. It isn't the run's temporary folder itself,
 * because that contains the marker. Null on failure; then the agent gets no copies.
 */
export async function stageTaskFiles(
  tempDir: string,
  handoffPath: string,
  packetPath: string,
): Promise<string | null> {
  const stageDir = stageDirOf(tempDir);
  const staged = stagedPaths(stageDir, handoffPath, packetPath);
  if (!staged) return null;
  try {
    await mkdir(stageDir, { recursive: true, mode: 0o700 });
    const handoffAtStart = await readForeignText(handoffPath);
    const packetAtStart = await readForeignText(packetPath);
    await writeFile(staged.handoff, handoffAtStart, { mode: 0o600 });
    await writeFile(staged.packet, packetAtStart, { mode: 0o600 });
    const atStart = JSON.stringify({ packetPath, packetAtStart, handoffAtStart });
    await writeFile(path.join(tempDir, AT_START), atStart, { mode: 0o600 });
    return stageDir;
  } catch {
    return null;
  }
}

const stageDirOf = (tempDir: string) => path.join(tempDir, "task");

/**
 * Both files as they were at the run's start. Without them, nobody could tell later what its agent
 * has added. They lie there until the agent's return was taken.
 */
const AT_START = "packet-at-start.json";

export interface OpenReturn {
  packetPath: string;
  packetAtStart: string;
  /** Earlier versions didn't note it. */
  handoffAtStart: unknown;
  stagedPacketPath: string;
}

/** What is needed to take a run's return from its folder. Undefined when that was done. */
export async function readOpenReturn(tempDir: string): Promise<OpenReturn | undefined> {
  const atStart = await readForeignText(path.join(tempDir, AT_START)).catch(() => "");
  const { packetPath, packetAtStart, handoffAtStart } = membersOf(parseJson(atStart));
  if (typeof packetPath !== "string" || typeof packetAtStart !== "string") return undefined;
  const stagedPacketPath = path.join(stageDirOf(tempDir), path.basename(packetPath));
  return { packetPath, packetAtStart, handoffAtStart, stagedPacketPath };
}

/** Whether the agent has left nothing there but the two files as it got them. */
export async function isUntouched(open: OpenReturn): Promise<boolean> {
  const stageDir = path.dirname(open.stagedPacketPath);
  try {
    for (const name of await readdir(stageDir)) {
      const text = await readForeignText(path.join(stageDir, name));
      if (text !== open.packetAtStart && text !== open.handoffAtStart) return false;
    }
    return true;
  } catch {
    return false;
  }
}

export async function closeReturn(tempDir: string): Promise<void> {
  await rm(path.join(tempDir, AT_START), { force: true }).catch(() => {});
}
