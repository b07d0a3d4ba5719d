import path from "node:path";
import { TITLE_MAX } from "../../../common/board/packet/newTask.js";
import {
  isNamedAfter,
  packetHeading,
  packetTaskId,
  TASK_FILE_RE,
  TASK_ID_RE,
  taskIdOfFilename,
} from "../../../common/board/packet/packet.js";
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import { requireString } from "../../../common/lib/signalText.js";
import { readForeignText } from "../../platform/foreignText.js";
import { sha256 } from "../../platform/sha256.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { canonicalTaskId } from "../lanes/fields.js";
import { assertQueueChild } from "./packetFile.js";
import { packetFileOf } from "./packetPlace.js";

/**
 * Checks with which every request about one packet begins: operator actions, dispatches, evidence
 * references and verifications. `name` is the operation, with which refusals begin.
 */

export function requestObject(name: string, request: unknown): JsonObject {
  if (!isJsonObject(request)) throw new Error(`${name}: input object required`);
  return request;
}

export interface PacketTarget {
  boardFolderPath: string;
  filePath: string;
  /** On one line and in upper case. */
  taskId: string;
}

export function packetTargetOf(request: JsonObject): PacketTarget {
  return {
    boardFolderPath: requireString(request.boardFolderPath, "boardFolderPath"),
    filePath: requireString(request.filePath, "filePath"),
    taskId: canonicalTaskId(requireString(request.taskId, "taskId")),
  };
}

export function assertBoardPaths(name: string, { boardFolderPath, filePath }: PacketTarget): void {
  if (!path.isAbsolute(boardFolderPath) || !path.isAbsolute(filePath)) {
    throw new Error(`${name}: paths must be absolute`);
  }
  assertBoardPathSafe(boardFolderPath);
}

/** The request with the packet's present file, in case it was renamed. */
export async function withPacketFile<Target extends PacketTarget>(
  name: string,
  target: Target,
): Promise<Target> {
  const { boardFolderPath, taskId, filePath } = target;
  assertQueueChild(boardFolderPath, filePath);
  if (!TASK_FILE_RE.test(path.basename(filePath))) {
    throw new Error(`${name}: target must be a TASK-*.md packet`);
  }
  const packet = { taskId, packetPath: filePath };
  return { ...target, filePath: await packetFileOf(boardFolderPath, packet) };
}

/** Reads a packet after checking that its heading and file name belong to the task. */
export async function readPacketOfTask(filePath: string, taskId: string): Promise<string> {
  const text = await readForeignText(filePath);
  assertPacketTaskId(filePath, taskId, text);
  return text;
}

export function assertPacketTaskId(filePath: string, taskId: string, text: string): void {
  if (!TASK_ID_RE.test(taskId)) {
    throw new Error(`taskId/filePath mismatch: ${taskId || "(empty)"} is not a canonical task id`);
  }
  const file = path.basename(filePath);
  const named = packetTaskId(text, file);
  const fits = named !== undefined && isNamedAfter(file, named);
  if (fits && named === taskId) return;
  const found = named ? `packet declares ${named}` : "packet heading has no canonical task id";
  const title = packetHeading(text)?.title.slice(0, TITLE_MAX) ?? "Title";
  const toWrite = isNamedAfter(file, taskId) ? taskId : taskIdOfFilename(file);
  const advice = fits
    ? "Refresh the board, then try again."
    : `Make this its heading, then try again: "# ${toWrite} - ${title}".`;
  throw new Error(
    `taskId/filePath mismatch: ${taskId} does not identify packet ${file} (${found}). ${advice} Nothing was changed.`,
  );
}

/** Refuses to change a text that the caller hasn't seen. A caller without a hash isn't checked. */
export function assertExpectedHash(
  text: string,
  expectedHash: unknown,
  act: "writing" | "sending" = "writing",
): void {
  if (typeof expectedHash === "string" && expectedHash !== "" && sha256(text) !== expectedHash) {
    throw new Error(`Packet changed on disk. Refresh before ${act}.`);
  }
}
