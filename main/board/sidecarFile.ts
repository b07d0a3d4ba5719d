import path from "node:path";
import type { SidecarSaveResult } from "../../common/board/boardRecord.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  parseJsonOrThrow,
  prettyJson,
} from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../record/boardPathSafety.js";

/**
 * Files in which a board keeps copies of the page's data, so that a new installation can restore
 * it. They aren't part of the record, and the console works without them, so errors are logged or
 * returned, never thrown.
 */
export interface Sidecar {
  fileName: string;
  /** Begins each log message about the file. */
  label: string;
  /** The versions that can be read. */
  versions: readonly number[];
}

const SIDECAR_FOLDER = ".corvane";

export function sidecarPath(boardFolderPath: string, { fileName }: Sidecar): string {
  return path.join(boardFolderPath, SIDECAR_FOLDER, fileName);
}

type SidecarRead =
  | { kind: "read"; document: JsonObject }
  | { kind: "missing" }
  /** The disk refuses to read the file, so its content isn't known. */
  | { kind: "unreadable"; problem: string }
  /** The content isn't valid. */
  | { kind: "damaged"; problem: string };

export async function readSidecar(sidecar: Sidecar, boardFolderPath: string): Promise<SidecarRead> {
  const file = sidecarPath(boardFolderPath, sidecar);
  let text: string;
  try {
    text = await readRegularFile(file, "utf8");
  } catch (error) {
    if (isMissing(error)) return { kind: "missing" };
    return { kind: "unreadable", problem: `unreadable (${file}): ${errorMessageOf(error)}` };
  }
  try {
    const document = parseJsonOrThrow(text);
    if (
      isJsonObject(document) &&
      sidecar.versions.some((version) => version === document.version)
    ) {
      return { kind: "read", document };
    }
  } catch (error) {
    return { kind: "damaged", problem: `corrupt JSON (${file}): ${errorMessageOf(error)}` };
  }
  const expected = sidecar.versions.join(" or ");
  return {
    kind: "damaged",
    problem: `has unsupported shape/version (${file}); expected version ${expected} — ignoring`,
  };
}

/** The document, or null after logging the reason. A missing file isn't logged. */
export async function loadSidecar(
  sidecar: Sidecar,
  boardFolderPath: string,
): Promise<JsonObject | null> {
  const read = await readSidecar(sidecar, boardFolderPath);
  if (read.kind === "read") return read.document;
  if (read.kind !== "missing") console.warn(`${sidecar.label} ${read.problem}`);
  return null;
}

export function logDroppedEntries(
  sidecar: Sidecar,
  boardFolderPath: string,
  names: readonly string[],
): void {
  if (names.length === 0) return;
  const entries = names.length === 1 ? "entry" : "entries";
  console.warn(
    `${sidecar.label} (${sidecarPath(boardFolderPath, sidecar)}) dropped ${names.length} invalid ${entries}: ${names.join(", ")}`,
  );
}

const saves = createKeyedQueue();

/**
 * Replaces the whole file. Saves run one at a time, so `documentFor` may read the file that it
 * replaces. The folder must be a started board.
 */
export async function saveSidecar(
  sidecar: Sidecar,
  boardFolderPath: unknown,
  documentFor: (boardFolderPath: string) => Promise<unknown>,
): Promise<SidecarSaveResult> {
  if (typeof boardFolderPath !== "string" || !path.isAbsolute(boardFolderPath)) {
    return { ok: false, reason: "boardFolderPath must be an absolute path" };
  }
  try {
    assertBoardPathSafe(boardFolderPath);
    await requireStartedBoard(boardFolderPath);
    const file = sidecarPath(boardFolderPath, sidecar);
    await saves.run(file, async () => {
      await makeBoardFolder(boardFolderPath, path.dirname(file));
      const document = await documentFor(boardFolderPath);
      await writeFileAtomic(file, prettyJson(document));
    });
    return { ok: true };
  } catch (error) {
    return { ok: false, reason: errorMessageOf(error) };
  }
}
