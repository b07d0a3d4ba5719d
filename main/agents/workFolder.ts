import { mkdtemp, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { AgentEntry, LaunchAgentRequest } from "../../common/agents/agents.js";
import {
  assertWorkdirOutsideBoard,
  runFolderOverlap,
  writesWithoutAskingLabel,
} from "./boardWorkdir.js";

/**
 * The folder an agent is opened in: that of the task's source, else the agent's own, else the
 * board. An agent that changes files without asking is refused every folder that touches the board.
 */
export async function launchFolderFor(
  entry: AgentEntry,
  boardFolderPath: string,
  request: Partial<LaunchAgentRequest>,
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
  if (
    writesWithoutAskingLabel(entry.kind) &&
    isTaskFreeLaunch(request) &&
    (await runFolderOverlap(folder, boardFolderPath))
  ) {
    // A test open asks for no work, so an empty folder serves as well as the board.
    folder = await mkdtemp(path.join(tmpdir(), "ostrand-test-open-"));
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
 * Where a run that is named by this path would work: the folder itself, or the one that holds the
 * file. None for anything but the full path of something that exists.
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

/** The operator only tries whether the agent opens. */
function isTaskFreeLaunch(request: Partial<LaunchAgentRequest>): boolean {
  const { taskId, packetPath, handoffPath, inboxPath, sourcePath } = request;
  return [taskId, packetPath, handoffPath, inboxPath, sourcePath].every((text) => !text?.trim());
}
