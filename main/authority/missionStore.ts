/**
 * The log of each project's conversation, `<board>/missions/<missionId>.jsonl`. It isn't part of
 * the board's record: lines aren't flushed to disk, so a crash may lose the last one.
 */
import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { type FileHandle, stat } from "node:fs/promises";
import path from "node:path";
import type {
  MissionLine,
  MissionListEntry,
  ReplayedMission,
} from "../../common/authority/missions.js";
import { isJsonObject, type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { openRegularFile } from "../platform/regularFiles.js";
import { flatMapLines } from "../platform/slices.js";
import { createWholeFile, namesInFolder, readBytes } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  placeOnBoard,
  requireStartedBoard,
} from "../record/boardPathSafety.js";
import { replayMission } from "./missionReplay.js";

const MISSION_ID = /^[a-zA-Z0-9_-]+$/;
export const LOG_SUFFIX = ".jsonl";

export function generateMissionId(): string {
  return `mission-${randomUUID().replaceAll("-", "").slice(0, 12)}`;
}

/**
 * Calls enter the queue before anything is awaited, so that lines keep the order in which they were
 * sent.
 */
const appends = createKeyedQueue();

/** Removes secrets, because evidence packs contain the log unchanged. */
export function appendMissionEvent(input: unknown): Promise<{ ok: true }> {
  const { boardFolderPath, ...lines } = membersOf(input);
  const { event, init } = withoutSecrets(lines);
  const board = String(boardFolderPath ?? "");
  const line = membersOf(event);
  return appends.run(JSON.stringify([board, line.missionId]), async () => {
    const log = await prepareMissionAppend(board, line, init);
    await appendLine(log, line, isJsonObject(init) ? init : line);
    return { ok: true };
  });
}

/** Performs all checks of an append without writing a line. Returns the path of the log. */
export async function prepareMissionAppend(
  boardFolderPath: string,
  event: JsonObject,
  init?: unknown,
): Promise<string> {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("appendMissionEvent: boardFolderPath must be an absolute path");
  }
  assertBoardPathSafe(boardFolderPath);
  await requireStartedBoard(boardFolderPath);
  const log = missionFilePath(boardFolderPath, event.missionId);
  if (init !== undefined && !isInitOf(membersOf(init), event)) {
    throw new Error("appendMissionEvent: init must be the mission_init of the same mission");
  }
  await makeBoardFolder(boardFolderPath, path.dirname(log));
  return placeOnBoard(boardFolderPath, log);
}

function isInitOf(init: MissionLine, { missionId }: JsonObject): boolean {
  const { type, projectId } = init;
  return type === "mission_init" && typeof projectId === "string" && init.missionId === missionId;
}

async function appendLine(log: string, event: JsonObject, first: MissionLine): Promise<void> {
  const beginsLog = first.type === "mission_init" && (await createWholeFile(log, lineOf(first)));
  if (beginsLog && first === event) return;
  const { O_APPEND, O_CREAT, O_RDWR } = constants;
  const handle = await openRegularFile(log, O_APPEND | O_CREAT | O_RDWR);
  try {
    const start = (await endsWithinLine(handle)) ? "\n" : "";
    await handle.appendFile(start + lineOf(event));
  } finally {
    await handle.close();
  }
}

/** After a crash, the last line may have no end. The next line must not be joined to it. */
async function endsWithinLine(handle: FileHandle): Promise<boolean> {
  const { size } = await handle.stat();
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1));
  return bytesRead === 1 && buffer.toString() !== "\n";
}

function lineOf(event: JsonObject): string {
  return `${JSON.stringify(event)}\n`;
}

export async function loadMission(input: unknown): Promise<ReplayedMission | null> {
  const { boardFolderPath, missionId } = membersOf(input);
  const events = await readMissionEvents(String(boardFolderPath ?? ""), missionId);
  return replayMission(String(missionId), events);
}

/**
 * Null if the newest log doesn't say which project it belongs to. An older log isn't used, since it
 * would show another mission.
 */
export async function loadMostRecentMission(
  boardFolderPath: string,
): Promise<ReplayedMission | null> {
  const [newest] = await listMissions(boardFolderPath);
  return newest ? await loadMission({ boardFolderPath, missionId: newest.missionId }) : null;
}

/** The log that was written last comes first. */
export async function listMissions(boardFolderPath: string): Promise<MissionListEntry[]> {
  const folder = missionsFolder(boardFolderPath);
  const ids = (await namesInFolder(folder))
    .filter((name) => name.endsWith(LOG_SUFFIX))
    .map((name) => name.slice(0, -LOG_SUFFIX.length))
    .filter((id) => MISSION_ID.test(id));
  const entries = await Promise.all(
    ids.map(async (missionId) => {
      const file = missionFilePath(boardFolderPath, missionId);
      // A link may lead nowhere, and a log may just have been removed.
      const entry = await stat(file).catch(() => undefined);
      return entry ? [{ missionId, mtimeMs: entry.mtimeMs }] : [];
    }),
  );
  return entries.flat().sort((a, b) => b.mtimeMs - a.mtimeMs);
}

async function readMissionEvents(
  boardFolderPath: string,
  missionId: unknown,
): Promise<MissionLine[]> {
  const log = missionFilePath(boardFolderPath, missionId);
  const text = (await readBytes(log))?.toString("utf8") ?? "";
  return await flatMapLines(text, (line, lineNumber) => {
    const event = parseJson(line);
    if (isJsonObject(event)) return [event];
    console.warn(`[missionStore] skipped unparseable event at line ${lineNumber} of ${log}`);
    return [];
  });
}

/** The id becomes the file's name, so it must not lead to another folder. */
function missionFilePath(boardFolderPath: string, missionId: unknown): string {
  if (typeof missionId !== "string" || !MISSION_ID.test(missionId)) {
    throw new Error(
      `missionStore: invalid missionId (must be [a-zA-Z0-9_-]+): ${String(missionId)}`,
    );
  }
  return path.join(missionsFolder(boardFolderPath), missionId + LOG_SUFFIX);
}

export function missionsFolder(boardFolderPath: string): string {
  return path.join(boardFolderPath, "missions");
}
