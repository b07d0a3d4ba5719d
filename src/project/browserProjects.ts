/**
 * Stores the projects in a browser, as one text for all of them. All tabs of the browser share it,
 * so another tab may have changed it.
 */
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { PROJECTS_KEY } from "../../common/shell/pageValues.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { isStorageFull, readStored, writeStored, writeStoredOrThrow } from "../lib/storedValues.js";
import type { ProjectsById } from "./projectRecord.js";
import { restoreProject } from "./restoreProject.js";

const UNREADABLE_KEY = `${PROJECTS_KEY}.unreadable`;

/**
 * The stored text if parts of it couldn't be read. It is saved separately before the first change
 * replaces it.
 */
let unreadableText: string | null = null;

/**
 * The text that this page last read or wrote. If the stored one differs, another tab has changed
 * it.
 */
let knownText: string | null = null;
/** The operator has signed out. Until this page reloads, it must not store anything more. */
let isEnded = false;
/** Why the browser didn't store the latest changes. */
export type UnsavedReason = "full" | "refused";

/** Projects whose newest change isn't stored yet. */
const unstored = new Set<string>();

export function loadBrowserProjects(): ProjectsById {
  const text = readStored(PROJECTS_KEY);
  knownText = text;
  if (text === null) return {};
  const stored = parseJson(text);
  const entries = isJsonObject(stored) ? Object.entries(stored) : [];
  const projects = entries.flatMap(([key, entry]) => {
    const project = restoreProject(entry);
    return project ? [[key, project] as const] : [];
  });
  const isWhole = isJsonObject(stored) && projects.length === entries.length;
  unreadableText = isWhole ? null : text;
  return Object.fromEntries(projects);
}

/** Whether the browser holds projects that this version can't read. */
export function hasUnreadableProjects(): boolean {
  return unreadableText !== null || readStored(UNREADABLE_KEY) !== null;
}

/** If a change can't be stored, it stays in memory and is stored together with the next one. */
export function persistBrowserProjects(
  held: ProjectsById,
  before: ProjectsById,
): { byId: ProjectsById; unsaved: UnsavedReason | null } {
  if (isEnded) return { byId: held, unsaved: null };
  for (const [id, project] of Object.entries(held)) {
    if (project !== before[id]) unstored.add(id);
  }
  const byId = readStored(PROJECTS_KEY) === knownText ? held : withOtherTabs(held);
  try {
    if (unreadableText !== null) {
      writeStoredOrThrow(UNREADABLE_KEY, unreadableText);
      unreadableText = null;
    }
    const own = Object.entries(byId).filter(([, { isDogfood }]) => !isDogfood);
    const text = JSON.stringify(Object.fromEntries(own));
    writeStoredOrThrow(PROJECTS_KEY, text);
    knownText = text;
    unstored.clear();
    return { byId, unsaved: null };
  } catch (error) {
    console.warn(
      `[projectsStore] persist failed — recent changes may not survive a reload: ${errorMessageOf(error)}`,
    );
    return { byId, unsaved: isStorageFull(error) ? "full" : "refused" };
  }
}

/** The stored projects, with this page's unsaved changes on top. */
function withOtherTabs(held: ProjectsById): ProjectsById {
  const own = Object.entries(held).filter(([id]) => unstored.has(id));
  return keepUnchanged(held, { ...loadBrowserProjects(), ...Object.fromEntries(own) });
}

/** Calls `adopt` when another tab has stored projects. */
export function watchOtherTabs(current: () => ProjectsById, adopt: (all: ProjectsById) => void) {
  globalThis.window?.addEventListener("storage", ({ key, newValue }) => {
    if (key === PROJECTS_KEY && newValue !== null) adopt(withOtherTabs(current()));
  });
}

/** Lets the browser ask before it closes or reloads the page while changes aren't stored. */
export function askBeforeLoss(): void {
  globalThis.window?.addEventListener("beforeunload", (event) => {
    if (unstored.size > 0 && !isEnded) event.preventDefault();
  });
}

/**
 * Call this before reloading the page after signing out: its projects must not be stored for the
 * next person.
 */
export function endStoringProjects(): void {
  isEnded = true;
}

/** The projects stay in memory until the page reloads. */
export function clearStoredProjects(): void {
  unreadableText = null;
  writeStored(PROJECTS_KEY, null);
  writeStored(UNREADABLE_KEY, null);
}
