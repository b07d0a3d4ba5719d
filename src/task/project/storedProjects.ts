import { PROJECTS_KEY } from "../../../common/shell/pageValues.js";
import { isWebShell } from "../../lib/bridge.js";
import { readStoredUnder, writeStored } from "../../lib/storedValues.js";
import { loadBrowserProjects, persistBrowserProjects } from "./browserProjects.js";
import type { ProjectsById } from "./projectRecord.js";
import { restoreProject } from "./restoreProject.js";

/** What holds no project is left out, and stays stored. */
export function loadStoredProjects(): ProjectsById {
  if (isWebShell()) return loadBrowserProjects();
  const projects = readStoredUnder(PROJECTS_KEY).flatMap(([id, text]) => {
    // The main process has seen that it is JSON, however long it is.
    const project = restoreProject(JSON.parse(text));
    return project ? [[id, project] as const] : [];
  });
  return Object.fromEntries(projects);
}

/** Stores what changed since `before`, and answers all projects as they are then. */
export function persistProjects(
  held: ProjectsById,
  before: ProjectsById,
): { byId: ProjectsById; isUnsaved: boolean } {
  if (isWebShell()) return persistBrowserProjects(held, before);
  for (const [id, project] of Object.entries(held)) {
    if (project === before[id] || project.isDogfood) continue;
    writeStored(`${PROJECTS_KEY}/${id}`, JSON.stringify(project));
  }
  return { byId: held, isUnsaved: false };
}
