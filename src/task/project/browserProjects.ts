/**
 * The projects of a browser's page: one text for all of them, which the browser's tabs share. Others may
 * have changed it meanwhile.
 */
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, parseJson } from "../../../common/lib/json.js";
import { PROJECTS_KEY } from "../../../common/shell/pageValues.js";
import { keepUnchanged } from "../../lib/keepUnchanged.js";
import { readStored, writeStored, writeStoredOrThrow } from "../../lib/storedValues.js";
import type { ProjectsById } from "./projectRecord.js";
import { restoreProject } from "./restoreProject.js";

const UNREADABLE_KEY = `${PROJECTS_KEY}.unreadable`;

/** What loading couldn't read in full. It is set aside before the first change replaces it. */
let unreadableText: string | null = null;

/** As this page last read or wrote it. Another text comes from another tab of the browser. */
let knownText: string | null = null;
/** This page's operator has signed out. It lives on until it is loaded again. */
let isEnded = false;
/** The projects whose newest change isn't stored yet. */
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

/** A change that can't be stored stays in memory, and the next one stores it too. */
export function persistBrowserProjects(
  held: ProjectsById,
  before: ProjectsById,
): { byId: ProjectsById; isUnsaved: boolean } {
  if (isEnded) return { byId: held, isUnsaved: false };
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
    return { byId, isUnsaved: false };
  } catch (error) {
    console.warn(
      `[projectsStore] persist failed — recent changes may not survive a reload: ${errorMessageOf(error)}`,
    );
    return { byId, isUnsaved: true };
  }
}

/** What is stored now, under what this page has changed and couldn't store. */
function withOtherTabs(held: ProjectsById): ProjectsById {
  const own = Object.entries(held).filter(([id]) => unstored.has(id));
  return keepUnchanged(held, { ...loadBrowserProjects(), ...Object.fromEntries(own) });
}

/** Calls back when another tab has stored projects. Without a window nobody else can. */
export function watchOtherTabs(current: () => ProjectsById, adopt: (all: ProjectsById) => void) {
  globalThis.window?.addEventListener("storage", ({ key, newValue }) => {
    if (key === PROJECTS_KEY && newValue !== null) adopt(withOtherTabs(current()));
  });
}

/** For a page that is being loaded again: what it still holds is somebody else's by now. */
export function endStoringProjects(): void {
  isEnded = true;
}

/** The projects in memory stay until the page is loaded again. */
export function clearStoredProjects(): void {
  unreadableText = null;
  writeStored(PROJECTS_KEY, null);
  writeStored(UNREADABLE_KEY, null);
}
