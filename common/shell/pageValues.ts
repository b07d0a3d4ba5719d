/** What the page keeps on this computer: texts by key. On the desktop they are the main process's files. */

/**
 * Under this key a browser's page keeps all its projects. On the desktop each project is a value of its
 * own, under this key, a slash and the project's id.
 */
export const PROJECTS_KEY = "corvane.projects.v1";

export interface LoadedPageValues {
  values: readonly (readonly [key: string, text: string])[];
  /** Those that may not be on the disk yet. */
  unsaved: readonly string[];
  /** What couldn't be read since the application started. */
  unreadable: readonly UnreadableFile[];
}

export interface UnreadableFile {
  holds: "settings" | "project";
  /** Where it lies now. */
  path: string;
}

export interface PageValueChange {
  key: string;
  /** Null removes the value. */
  text: string | null;
}

export type PageValueSaved = { ok: true } | { ok: false; reason: string };
