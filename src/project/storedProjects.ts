import { PROJECTS_KEY } from "../../common/shell/pageValues.js";
import { isWebShell } from "../lib/bridge.js";
import { readStoredUnder, writeStored } from "../lib/storedValues.js";
import {
  loadBrowserProjects,
  persistBrowserProjects,
  type UnsavedReason,
} from "./browserProjects.js";
import type { ProjectsById } from "./projectRecord.js";
import { restoreProject } from "./restoreProject.js";

/** Entries that aren't projects are skipped, but remain stored. */
export function loadStoredProjects(): ProjectsById {
  if (isWebShell()) return loadBrowserProjects();
  const projects = readStoredUnder(PROJECTS_KEY).flatMap(([id, text]) => {
    // This can't throw: the main process has already checked that the text is JSON.
    const project = restoreProject(JSON.parse(text));
    return project ? [[id, project] as const] : [];
  });
  return Object.fromEntries(projects);
}

/** Stores what has changed since `before`, and returns all projects as they are afterwards. */
export function persistProjects(
  held: ProjectsById,
  before: ProjectsById,
): { byId: ProjectsById; unsaved: UnsavedReason | null } {
  if (isWebShell()) return persistBrowserProjects(held, before);
  for (const [id, project] of Object.entries(held)) {
    if (project === before[id] || project.isDogfood) continue;
    writeStored(`${PROJECTS_KEY}/${id}`, JSON.stringify(project));
  }
  return { byId: held, unsaved: null };
}
