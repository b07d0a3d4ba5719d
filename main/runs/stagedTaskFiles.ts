import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { readForeignText } from "../platform/foreignText.js";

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
  const stageDir = path.join(tempDir, "task");
  const staged = stagedPaths(stageDir, handoffPath, packetPath);
  if (!staged) return null;
  try {
    await mkdir(stageDir, { recursive: true, mode: 0o700 });
    await writeFile(staged.handoff, await readForeignText(handoffPath), { mode: 0o600 });
    await writeFile(staged.packet, await readForeignText(packetPath), { mode: 0o600 });
    return stageDir;
  } catch {
    return null;
  }
}
