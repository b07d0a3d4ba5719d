import type { BoardCanon } from "../../../common/board/canon.js";
import { getTavrinBridge, savedBoardFolderPath } from "../../lib/bridge.js";
import { readStored, writeStored } from "../../lib/storedValues.js";
import type { ProjectsById } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { isOfBoard, tasksOfProject } from "../../project/tasksOfProject.js";

/**
 * Keeps a copy of the canons with the board, so that a page whose storage was lost can restore
 * them. Only `dispatch/boardNotes.ts` reads it, because others can write there too.
 */

const SAVE_DELAY_MS = 500;
const TRY_AGAIN_EVERY_MS = 30_000;

/** Stores which board hasn't received the newest change, so that this is known after a reload. */
const UNSAVED_KEY = "corvane.canon.unsaved";

/** Sends the newest change. Undefined when the board has it. */
let unsaved: (() => Promise<void>) | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Saves each change of a canon to the board, again and again until the board has it. */
export function startCanonMirror(): void {
  projectsStore.subscribe(({ byId }, before) => {
    const changed = Object.values(byId).some(({ id, canon }) => canon !== before.byId[id]?.canon);
    if (changed) scheduleCanonSidecarSave(byId);
  });
  if (readStored(UNSAVED_KEY) === savedBoardFolderPath()) {
    scheduleCanonSidecarSave(projectsStore.getState().byId);
  }
  setInterval(flushCanonSidecarSave, TRY_AGAIN_EVERY_MS);
  window.addEventListener("beforeunload", flushCanonSidecarSave);
}

/** Several changes within a short time are saved together. */
export function scheduleCanonSidecarSave(projects: ProjectsById): void {
  const folder = savedBoardFolderPath();
  const bridge = getTavrinBridge();
  if (!folder || !bridge) return;
  const canons = canonsOf(projects, folder);
  if (Object.keys(canons).length === 0) return;
  const save = async () => {
    const { ok } = await bridge.saveContinuityCanon(folder, { version: 1, canons });
    if (!ok || unsaved !== save) return;
    unsaved = undefined;
    writeStored(UNSAVED_KEY, null);
  };
  unsaved = save;
  writeStored(UNSAVED_KEY, folder);
  clearTimeout(timer);
  timer = setTimeout(flushCanonSidecarSave, SAVE_DELAY_MS);
}

/** Only projects of this board are saved with it. */
function canonsOf(projects: ProjectsById, folder: string): Record<string, BoardCanon> {
  return Object.fromEntries(
    Object.values(projects).flatMap((project) => {
      const { id, isDogfood, canon } = project;
      if (!canon || isDogfood || !isOfBoard(project, folder)) return [];
      return [[id, { ...canon, taskIds: tasksOfProject(project) }] as const];
    }),
  );
}

export function flushCanonSidecarSave(): void {
  clearTimeout(timer);
  unsaved?.().catch(() => {});
}
