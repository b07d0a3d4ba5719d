import type { BoardCanon } from "../../../common/board/canon.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { getTavrinBridge, savedBoardFolderPath } from "../../lib/bridge.js";
import { readStored, writeStored } from "../../lib/storedValues.js";
import { validateContinuityCanon } from "../../project/canonChanges.js";
import type { ProjectsById } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { isOfBoard, tasksOfProject } from "../../project/tasksOfProject.js";
import { mergeContinuityCanon } from "./canonMerge.js";

/**
 * Keeps a copy of the canons with the board, so that a page whose storage was lost can restore
 * them. While a change is unsaved, the copy isn't read, because that would bring back what was just
 * deleted.
 */

const SAVE_DELAY_MS = 500;
const READ_EVERY_MS = 30_000;

/** Stores which board hasn't received the newest change, so that this is known after a reload. */
const UNSAVED_KEY = "corvane.canon.unsaved";

/** Sends the newest change. Undefined when the board has it. */
let unsaved: (() => Promise<void>) | undefined;
let changes = 0;
let timer: ReturnType<typeof setTimeout> | undefined;
let isMerging = false;

/** Saves each change of a canon to the board, and reads the board's copy at regular intervals. */
export function startCanonMirror(): void {
  projectsStore.subscribe(({ byId }, before) => {
    const changed = Object.values(byId).some(({ id, canon }) => canon !== before.byId[id]?.canon);
    if (changed && !isMerging) scheduleCanonSidecarSave(byId);
  });
  if (readStored(UNSAVED_KEY) === savedBoardFolderPath()) {
    scheduleCanonSidecarSave(projectsStore.getState().byId);
  }
  void hydrateCanonsFromBoard();
  setInterval(() => void hydrateCanonsFromBoard(), READ_EVERY_MS);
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
  changes += 1;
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

export async function hydrateCanonsFromBoard(): Promise<void> {
  // A change that couldn't be saved is sent first.
  if (unsaved) return flushCanonSidecarSave();
  const folder = savedBoardFolderPath();
  const bridge = getTavrinBridge();
  if (!folder || !bridge) return;
  const changesBefore = changes;
  try {
    const file = await bridge.loadContinuityCanon(folder);
    if (file?.version !== 1 || changes !== changesBefore) return;
    for (const [projectId, stored] of Object.entries(file.canons)) {
      mergeCanon(projectId, stored, folder);
    }
  } catch (error) {
    console.warn(`[continuity-canon] sidecar hydrate failed: ${errorMessageOf(error)}`);
  }
}

function mergeCanon(projectId: string, stored: unknown, folder: string): void {
  const canon = validateContinuityCanon(stored);
  const project = projectsStore.getState().get(projectId);
  if (!canon || !project || project.isDogfood || !isOfBoard(project, folder)) return;
  const merged = mergeContinuityCanon(project.canon, canon);
  if (merged === project.canon) return;
  isMerging = true;
  projectsStore.setState(({ byId }) => ({
    byId: { ...byId, [projectId]: { ...project, canon: merged } },
  }));
  isMerging = false;
}
