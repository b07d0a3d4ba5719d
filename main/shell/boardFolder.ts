import { access, mkdir } from "node:fs/promises";
import path from "node:path";
import type { DefaultBoardAnswer } from "../../common/board/boardRecord.js";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import type { QueueScanResult } from "../../common/board/packet/queueScan.js";
import { isJsonObject } from "../../common/lib/json.js";
import { scanQueueFolder } from "../board/queueScan.js";
import type { AppWindow } from "../platform/desktop.js";
import { whyNotWritten } from "../platform/heldFiles.js";
import { assertBoardPathSafe, isStartedBoard, openBoardFolder } from "../record/boardPathSafety.js";
import { repositoryOfFolder } from "../repository/repositoryOfFolder.js";
import type { Shell } from "./shell.js";

/**
 * Opens a board in a window and lists its packets. A new board is created only if the operator
 * chose the folder.
 */
export async function scanBoard(
  shell: Pick<Shell, "knownBoards" | "lastConnectedBoardFolder">,
  window: AppWindow,
  folder: unknown,
  options: unknown,
): Promise<QueueScanResult> {
  const folderPath = boardFolderArgument("scanFolder", folder);
  const { connect, known } = isJsonObject(options) ? options : {};
  return await shell.knownBoards.whileOpening(window, folderPath, async () => {
    await openBoardFolder(folderPath, { connect: connect === true });
    shell.lastConnectedBoardFolder = folderPath;
    return await scanQueueFolder(folderPath, {
      taskFileRe: TASK_FILE_RE,
      known: new Map(Object.entries(isJsonObject(known) ? known : {})),
    });
  });
}

/** Asks before a repository becomes a board, because agents' work can't be merged where it lies. */
export async function pickBoardFolder(shell: Pick<Shell, "desktop">): Promise<string | null> {
  const { dialogs } = shell.desktop;
  const picker = {
    title: "Connect Ostrand board folder",
    button: "Connect",
    allow: "folders",
  } as const;
  const folder = await dialogs.pickPath(picker);
  if (folder === null || (await isStartedBoard(folder))) return folder;
  const repository = await repositoryOfFolder(folder);
  if (repository.kind !== "repository") return folder;
  const box = {
    kind: "warning",
    title: "A board in a repository",
    message: "This folder belongs to a git repository",
    detail: `Tasks and their record are kept apart from code. While the board lies in the repository ${repository.topLevel}, Ostrand can’t merge agents’ work there, and doesn’t start Codex or Kimi. Nothing was created yet.`,
    buttons: ["Choose another folder", "Use this folder", "Cancel"],
    defaultButton: 0,
    cancelButton: 2,
  } as const;
  const pressed = await dialogs.showMessage(box);
  if (pressed === 0) return await pickBoardFolder(shell);
  return pressed === 1 ? folder : null;
}

/** Validates the folder before anything is stored or created. */
export function boardFolderArgument(operation: string, folder: unknown): string {
  if (typeof folder !== "string" || folder === "") {
    throw new Error(`${operation}: folderPath must be a non-empty string`);
  }
  if (!path.isAbsolute(folder)) {
    throw new Error(`${operation}: folderPath must be an absolute path`);
  }
  assertBoardPathSafe(folder);
  return folder;
}

/** Creates the folder for a first board without asking. The page then connects it. */
export async function connectDefaultBoard(
  shell: Pick<Shell, "desktop" | "dataFolder" | "lastConnectedBoardFolder">,
): Promise<DefaultBoardAnswer> {
  const folder = await defaultBoardFolder(shell);
  try {
    await mkdir(folder, { recursive: true });
  } catch (error) {
    const reason = `The folder for your board, ${folder}, couldn't be made: ${whyNotWritten(error)}. Nothing was changed.`;
    return { ok: false, folder: "", error: reason };
  }
  shell.lastConnectedBoardFolder = folder;
  return { ok: true, folder };
}

/** In the documents folder, unless it is missing, may be synced, or belongs to a repository. */
async function defaultBoardFolder({
  desktop: { facts },
  dataFolder,
}: Pick<Shell, "desktop" | "dataFolder">): Promise<string> {
  try {
    const documents = facts.folder("documents");
    const folder = path.join(documents, "Ostrand");
    assertBoardPathSafe(folder);
    await access(documents);
    if (await isStartedBoard(folder)) return folder;
    // iCloud syncs the documents of many Macs, and the path doesn't show it.
    const isSynced = facts.platform === "darwin";
    if (!isSynced && (await repositoryOfFolder(folder)).kind !== "repository") return folder;
  } catch {
    // The board goes to the data folder.
  }
  return path.join(dataFolder, "board");
}
