import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import {
  isStoredProject,
  type LoadedPageValues,
  type PageValueChange,
  type PageValueSaved,
  PROJECTS_KEY,
  type UnreadableFile,
} from "../../common/shell/pageValues.js";
import { sweepAbandonedFiles } from "../platform/abandonedFiles.js";
import { realFileEffects } from "../platform/fileEffects.js";
import { retryWhileHeld, whyNotWritten } from "../platform/heldFiles.js";
import { namesInFolder, readBytes, writeFileAtomic } from "../platform/wholeFiles.js";

/**
 * Stores the page's data: one file for each project, and one for settings and the like. The values
 * in memory count, and the files are updated afterwards.
 */
export interface PageValues {
  /**
   * Reads the files on the first call. A reloaded page gets the values that the previous one had
   * sent.
   */
  load(): Promise<LoadedPageValues>;
  /** Resolves when the change is on the disk, or with the reason why it can't be saved. */
  save(change: PageValueChange): Promise<PageValueSaved>;
  /** Resolves when everything that can be saved is on the disk. */
  saved(): Promise<void>;
}

/**
 * Projects with any other id are stored together with the settings, because some disks would change
 * such a file name.
 */
const PROJECT_ID = /^[a-z0-9-]{1,100}$/;
const FILE_ENDING = ".json";
const HALF_WRITTEN = /\.json\.tmp-(\d+)-[0-9a-f]{8}$/;

export function openPageValues(folder: string, effects = realFileEffects): PageValues {
  const settingsFile = join(folder, `settings${FILE_ENDING}`);
  const projectsFolder = join(folder, "projects");
  const values = new Map<string, string>();
  const unreadable: UnreadableFile[] = [];
  /** Files that don't contain the newest change yet. */
  const outdated = new Set<string>();
  const writes = createKeyedQueue();
  let reading: Promise<void> | undefined;

  function read(): Promise<void> {
    reading ??= readFiles().catch((error) => {
      reading = undefined;
      throw new Error(
        `Ostrand can't open what it keeps in ${folder}: ${whyNotWritten(error)}. Nothing in it was changed.`,
      );
    });
    return reading;
  }

  async function readFiles(): Promise<void> {
    const settings = await readOrSetAside(settingsFile, "settings");
    for (const [key, text] of Object.entries(settings?.content ?? {})) {
      if (typeof text === "string") values.set(key, text);
    }
    // The ids begin with the time, so this sorts the projects by creation.
    for (const name of (await namesInFolder(projectsFolder)).sort()) {
      const id = basename(name, FILE_ENDING);
      if (name !== id + FILE_ENDING || !PROJECT_ID.test(id)) continue;
      const project = await readOrSetAside(join(projectsFolder, name), "project");
      // A file copied by hand contains the id of the original, so it is skipped.
      if (project?.content.id === id) values.set(`${PROJECTS_KEY}/${id}`, project.text);
    }
    for (const place of [folder, projectsFolder]) void sweepAbandonedFiles(place, HALF_WRITTEN);
  }

  /** Renames a file that can't be read, so that it is never overwritten. */
  async function readOrSetAside(
    file: string,
    holds: UnreadableFile["holds"],
  ): Promise<{ text: string; content: JsonObject } | undefined> {
    const patience = { pauseMs: 50, budgetMs: 2000 };
    try {
      const text = (await retryWhileHeld(() => readBytes(file), patience))?.toString();
      if (text === undefined) return undefined;
      // The size isn't limited here, because agents can't write to this file.
      const content: unknown = JSON.parse(text);
      const isRight = holds === "project" ? isStoredProject : isJsonObject;
      if (!isRight(content)) throw new TypeError("The page never wrote this.");
      return { text, content };
    } catch {
      const path = `${file}.unreadable-${effects.now()}`;
      await effects.files.rename(file, path);
      unreadable.push({ holds, path });
      return undefined;
    }
  }

  function fileOf(key: string): string {
    const id = key.startsWith(`${PROJECTS_KEY}/`) ? key.slice(PROJECTS_KEY.length + 1) : "";
    return PROJECT_ID.test(id) ? join(projectsFolder, id + FILE_ENDING) : settingsFile;
  }

  function textOf(file: string): string | undefined {
    if (file !== settingsFile) return values.get(`${PROJECTS_KEY}/${basename(file, FILE_ENDING)}`);
    const settings = [...values].filter(([key]) => fileOf(key) === settingsFile);
    return JSON.stringify(Object.fromEntries(settings), null, 2);
  }

  /** One write saves all changes that were made before it. */
  function writeNewest(file: string): Promise<void> {
    return writes.run(file, async () => {
      if (!outdated.delete(file)) return;
      try {
        const text = textOf(file);
        if (text === undefined) return await rm(file, { force: true });
        await effects.files.mkdir(dirname(file), { recursive: true, mode: 0o700 });
        await writeFileAtomic(file, text, { mode: 0o600, effects });
      } catch (error) {
        outdated.add(file);
        throw error;
      }
    });
  }

  return {
    async load() {
      await read();
      const isUnsaved = (file: string) => outdated.has(file) || writes.isBusy(file);
      return {
        values: [...values],
        unsaved: [...values.keys()].filter((key) => isUnsaved(fileOf(key))),
        unreadable,
      };
    },
    async save({ key, text }) {
      await read();
      if (text === null) values.delete(key);
      else values.set(key, text);
      const file = fileOf(key);
      outdated.add(file);
      try {
        await writeNewest(file);
        return { ok: true };
      } catch (error) {
        return { ok: false, reason: whyNotWritten(error) };
      }
    },
    async saved() {
      const files = new Set([...values.keys()].map(fileOf));
      await Promise.allSettled([...files].map(writeNewest));
    },
  };
}
