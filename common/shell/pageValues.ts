/**
 * Texts by key that the page stores on this computer. On the desktop, the main process keeps them
 * in files.
 */

import { isJsonObject, isText, type JsonObject, type JsonValue } from "../lib/json.js";

/**
 * In a browser, this key holds all projects. On the desktop each project has its own key: this one,
 * a slash and the project's id.
 */
export const PROJECTS_KEY = "corvane.projects.v1";
/** The folder of the open board. */
export const BOARD_FOLDER_STORAGE_KEY = "tavrin-desktop.boardFolderPath";
/** The repository that agents get a copy of, unless a dispatch names another. */
export const DEFAULT_REPO_KEY = "corvane.sandboxRepoPath";

/** Other properties aren't checked here. The page repairs them when it reads the project. */
export type StoredProject = JsonObject & { id: string; title: string; chat: JsonValue[] };

/** Only the page writes projects, so these three properties are enough to recognize one. */
export function isStoredProject(value: unknown): value is StoredProject {
  return (
    isJsonObject(value) && isText(value.id) && isText(value.title) && Array.isArray(value.chat)
  );
}

export interface LoadedPageValues {
  values: readonly (readonly [key: string, text: string])[];
  /** Keys whose value may not be on the disk yet. */
  unsaved: readonly string[];
  /** Files that couldn't be read since the application started. */
  unreadable: readonly UnreadableFile[];
}

export interface UnreadableFile {
  holds: "settings" | "project";
  /** Where the file is now. */
  path: string;
}

export interface PageValueChange {
  key: string;
  /** Null removes the value. */
  text: string | null;
}

export type PageValueSaved = { ok: true } | { ok: false; reason: string };
