import { mkdtemp, stat } from "node:fs/promises";
import path from "node:path";
import type { AgentEntry, LaunchAgentRequest } from "../../common/agents/agents.js";
import { makeClosedFolder } from "../platform/userFolders.js";
import { assertCopyIsClosed } from "../repository/copiesAccess.js";
import {
  assertWorkdirOutsideBoard,
  runFolderOverlap,
  writesWithoutAskingLabel,
} from "./boardWorkdir.js";

/**
 * The folder in which an agent is opened: that of the task's source, else the agent's own, else the
 * board. An agent that changes files without asking must not be opened in a folder that overlaps
 * the board.
 */
export async function launchFolderFor(
  entry: AgentEntry,
  boardFolderPath: string,
  request: Partial<LaunchAgentRequest>,
  dataFolder: string,
): Promise<string> {
  let folder = await resolveLaunchWorkingDirectory(
    entry.launchCwd,
    boardFolderPath,
    request.sourcePath,
  );
  if (!path.isAbsolute(folder)) {
    throw new Error(`launchAgent: launchCwd for ${entry.name} must be an absolute path`);
  }
  await stat(folder);
  await assertCopyIsClosed(folder);
  if (
    writesWithoutAskingLabel(entry.kind) &&
    isTaskFreeLaunch(request) &&
    (await runFolderOverlap(folder, boardFolderPath))
  ) {
    // Without a task, an empty folder will do. In the system's folder for temporary files, another
    // agent could add instructions to it.
    folder = await mkdtemp(path.join(makeClosedFolder(dataFolder, "tryouts"), "try-"));
  }
  await assertWorkdirOutsideBoard(entry.kind, folder, boardFolderPath);
  return folder;
}

async function resolveLaunchWorkingDirectory(
  launchCwd: string | undefined,
  boardFolderPath: string,
  sourcePath: string | undefined,
): Promise<string> {
  const source = await existingFolderOf(sourcePath);
  return source ?? (launchCwd?.trim() || boardFolderPath);
}

/**
 * The folder itself, or the one that contains the file. Undefined unless the text is the absolute
 * path of something that exists.
 */
export async function existingFolderOf(place: unknown): Promise<string | undefined> {
  const target = typeof place === "string" ? place.trim() : "";
  if (!path.isAbsolute(target)) return undefined;
  try {
    return (await stat(target)).isDirectory() ? target : path.dirname(target);
  } catch {
    return undefined;
  }
}

/** Whether the agent is opened without a task, just to try it. */
function isTaskFreeLaunch(request: Partial<LaunchAgentRequest>): boolean {
  const { taskId, packetPath, handoffPath, inboxPath, sourcePath } = request;
  return [taskId, packetPath, handoffPath, inboxPath, sourcePath].every((text) => !text?.trim());
}
