/*
 * Stores a board's canons, keyed by project id, in one JSON file, and leaves the file handling to
 * the sidecar functions. Loading is lenient: it leaves out invalid entries and logs their names.
 * Saving checks only the outer shape and merges what it is given over the raw stored entries, not
 * over the filtered result of a load. An entry that loading skips therefore stays in the file
 * until its project is saved again.
 */
import { rename } from "node:fs/promises";
import type { SidecarSaveResult } from "../../common/board/boardRecord.js";
import {
  type ContinuityCanon,
  type ContinuityCanonFile,
  readStoredCanon,
} from "../../common/board/canon.js";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";
import {
  loadSidecar,
  logDroppedEntries,
  readSidecar,
  type Sidecar,
  saveSidecar,
  sidecarPath,
} from "./sidecarFile.js";

/** The board's copy of each project's recorded decisions. */
const CANON_SIDECAR: Sidecar = {
  fileName: "continuity-canon.json",
  label: "[continuity-canon] sidecar",
  versions: [1],
};

export function continuityCanonPath(boardFolderPath: string): string {
  return sidecarPath(boardFolderPath, CANON_SIDECAR);
}

export async function loadContinuityCanon(
  boardFolderPath: string,
): Promise<ContinuityCanonFile | null> {
  const document = await loadSidecar(CANON_SIDECAR, boardFolderPath);
  if (!document) return null;
  const canons: [projectId: string, canon: ContinuityCanon][] = [];
  const dropped: string[] = [];
  for (const [projectId, stored] of Object.entries(canonsOf(document))) {
    const name = `canons[${projectId}]`;
    const read = readStoredCanon(stored);
    // A canon can fail as a whole, logged as `canons[p-2]`, or lose single entries, logged as
    // `canons[p-1].decisions[0]`.
    if ("problem" in read) {
      dropped.push(name);
      continue;
    }
    canons.push([projectId, read.canon]);
    dropped.push(...read.dropped.map((entry) => `${name}.${entry}`));
  }
  logDroppedEntries(CANON_SIDECAR, boardFolderPath, dropped);
  return { version: 1, canons: Object.fromEntries(canons) };
}

/**
 * Keeps the canons of projects that the page doesn't send. Once its storage was cleared, the page
 * no longer knows older projects.
 */
export function saveContinuityCanon(
  boardFolderPath: unknown,
  document: unknown,
): Promise<SidecarSaveResult> {
  return saveSidecar(CANON_SIDECAR, boardFolderPath, async (board) => {
    // An error thrown in this callback reaches the caller as `{ ok: false, reason }`, not as a
    // rejection.
    if (!isJsonObject(document) || document.version !== 1 || !isJsonObject(document.canons)) {
      throw new Error("The decisions to save aren't a continuity canon file. Nothing was changed.");
    }
    // The sent canons come last and replace stored ones whole. With old and p-1 stored, sending
    // p-1 and p-2 leaves old, the new p-1 and p-2.
    return { ...document, canons: { ...(await storedCanons(board)), ...document.canons } };
  });
}

async function storedCanons(boardFolderPath: string): Promise<JsonObject> {
  const read = await readSidecar(CANON_SIDECAR, boardFolderPath);
  if (read.kind === "read") return canonsOf(read.document);
  // Stops the save. Going on with an empty object would overwrite canons that merely couldn't be
  // read this time.
  if (read.kind === "unreadable") throw new Error(`${CANON_SIDECAR.label} ${read.problem}`);
  if (read.kind === "damaged") {
    // Keeps the damaged file, from which somebody may still recover the decisions.
    const file = continuityCanonPath(boardFolderPath);
    await rename(file, `${file}.unreadable`);
  }
  // Reached when there is no file yet or the damaged one was moved away, so the save starts with
  // only the sent canons.
  return {};
}

function canonsOf({ canons }: JsonObject): JsonObject {
  return isJsonObject(canons) ? canons : {};
}
