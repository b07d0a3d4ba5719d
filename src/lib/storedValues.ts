/**
 * All access to the values that the page stores on this computer. On the desktop, the main process
 * keeps them in files and sends them before the page renders. In a browser, the page uses the
 * browser's own storage.
 */
import { createStore } from "zustand/vanilla";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { parseJson } from "../../common/lib/json.js";
import {
  isStoredProject,
  PROJECTS_KEY,
  type UnreadableFile,
} from "../../common/shell/pageValues.js";

type FileBridge = Pick<TavrinBridge, "loadPageValues" | "savePageValue">;

interface StorageProblems {
  /** Why the newest text of a key isn't on disk yet. Saving is tried again until it succeeds. */
  unsaved: ReadonlyMap<string, string>;
  unreadable: readonly UnreadableFile[];
}

/** Only for the desktop. In a browser, each write reports its own failure. */
export const storageProblems = createStore<StorageProblems>()(() => ({
  unsaved: new Map(),
  unreadable: [],
}));

const RETRY_MS = 5000;
/** Stores when the values from the browser's storage were moved to files. */
const TAKEN_OVER_KEY = "corvane.valuesInFilesSince";

let files: { bridge: FileBridge; values: Map<string, string> } | undefined;
const waiting: (() => void)[] = [];
let retry: ReturnType<typeof setTimeout> | undefined;

/**
 * For stores whose initial state is read from storage. On the desktop their modules run before the
 * values have arrived, so `load` is called later, but still before the first rendering.
 */
export function whenStoredValuesOpen(load: () => void): void {
  if (files || typeof window === "undefined" || !window.tavrin) load();
  else waiting.push(load);
}

/**
 * Gets the stored values from the main process. Nothing may be read or written before this. Returns
 * whether the settings were lost since the last start.
 */
export async function openStoredValues(
  bridge: FileBridge | undefined,
): Promise<{ lostSettings: boolean }> {
  if (!bridge) return { lostSettings: false };
  const { values, unsaved, unreadable } = await bridge.loadPageValues();
  files = { bridge, values: new Map(values) };
  storageProblems.setState({ unreadable });
  // These were sent by an earlier page, which can no longer receive the result, so they are saved
  // again.
  for (const key of unsaved) void save(key);
  const isFirstTime = !files.values.has(TAKEN_OVER_KEY);
  const lostSettings = isFirstTime && unreadable.some(({ holds }) => holds === "settings");
  // If the settings were lost, the browser's older copy isn't used, because the operator may have
  // withdrawn a consent since.
  if (lostSettings || (isFirstTime && (await takeOverBrowserValues(files.values)))) {
    writeStored(TAKEN_OVER_KEY, new Date().toISOString());
  }
  for (const load of waiting.splice(0)) load();
  return { lostSettings };
}

/**
 * Earlier versions stored everything in the browser's storage, which is left unchanged. Returns
 * false if some values aren't on disk yet; the next start then moves the missing ones.
 */
async function takeOverBrowserValues(values: Map<string, string>): Promise<boolean> {
  const missing = browserValues().filter(([key]) => !values.has(key));
  for (const [key, text] of missing) values.set(key, text);
  const saved = await Promise.all(missing.map(([key]) => save(key)));
  return saved.every(Boolean);
}

function browserValues(): [key: string, text: string][] {
  const { [PROJECTS_KEY]: projects, ...others }: Record<string, string> = { ...localStorage };
  return [
    ...Object.entries(others).filter(([key]) => !key.startsWith(PROJECTS_KEY)),
    ...Object.entries(parseJson(projects ?? "") ?? {}).flatMap(([id, project]) =>
      isStoredProject(project)
        ? [[`${PROJECTS_KEY}/${id}`, JSON.stringify(project)] satisfies [string, string]]
        : [],
    ),
  ];
}

/** Null if there is no such value, or if it can't be read. */
export function readStored(key: string): string | null {
  try {
    return readStoredOrThrow(key);
  } catch {
    return null;
  }
}

/** Use this if a value that can't be read must not be treated as missing. */
export function readStoredOrThrow(key: string): string | null {
  return files ? (files.values.get(key) ?? null) : localStorage.getItem(key);
}

/** All values whose key begins with this one and a slash, with the rest of their key as name. */
export function readStoredUnder(key: string): [name: string, text: string][] {
  const start = `${key}/`;
  return storedKeys()
    .filter((each) => each.startsWith(start))
    .map((each) => [each.slice(start.length), readStored(each) ?? ""]);
}

function storedKeys(): string[] {
  try {
    return files ? [...files.values.keys()] : Object.keys(localStorage);
  } catch {
    return [];
  }
}

/** Null removes the value. Returns false if the change couldn't be stored. */
export function writeStored(key: string, text: string | null): boolean {
  try {
    writeStoredOrThrow(key, text);
    return true;
  } catch {
    return false;
  }
}

/** Use this to tell the operator why the browser refused to store a value. */
export function writeStoredOrThrow(key: string, text: string | null): void {
  if (!files) {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return;
  }
  if (readStored(key) === text) return;
  if (text === null) files.values.delete(key);
  else files.values.set(key, text);
  void save(key);
}

/** Whether the browser stores anything for this page, even if there is no more room now. */
export function canStore(): boolean {
  const key = "corvane.storageTry";
  try {
    writeStoredOrThrow(key, "1");
    writeStoredOrThrow(key, null);
    return true;
  } catch (error) {
    return isStorageFull(error);
  }
}

/** Some browsers also report a storage as full that they don't let the page use at all. */
export function isStorageFull(error: unknown): boolean {
  const isFull = error instanceof DOMException && error.name === "QuotaExceededError";
  return isFull && localStorage.length > 0;
}

/** Whether a browser has refused the page all access to its storage, so that nothing can be there. */
export function isStorageClosed(error: unknown): boolean {
  return !files && error instanceof DOMException && error.name === "SecurityError";
}

export const NOTHING_KEPT_TEXT =
  "This browser doesn’t let Ostrand save anything. What you write here is gone when you close the page.";

/** A sentence about saved work, or the truth in a browser that saves nothing. */
export function savedHereText(text: string): string {
  return canStore() ? text : NOTHING_KEPT_TEXT;
}

/**
 * Also puts a value into the browser's storage, for the one script on the desktop that runs before
 * the files have been read. That script may see an older value.
 */
export function leaveForFirstPaint(key: string, text: string): void {
  try {
    if (files) localStorage.setItem(key, text);
  } catch {
    // The page then starts in the wrong colours for a moment.
  }
}

/**
 * Sends the newest text to the main process, and tries again until it is on disk. Returns false if
 * it isn't yet.
 */
async function save(key: string): Promise<boolean> {
  if (!files) return false;
  const { bridge, values } = files;
  const answer = await bridge
    .savePageValue({ key, text: values.get(key) ?? null })
    .catch((error) => ({ ok: false as const, reason: errorMessageOf(error) }));
  const { unsaved } = storageProblems.getState();
  if (answer.ok ? unsaved.has(key) : unsaved.get(key) !== answer.reason) {
    const others = [...unsaved].filter(([other]) => other !== key);
    const own = answer.ok ? [] : [[key, answer.reason] as const];
    storageProblems.setState({ unsaved: new Map([...others, ...own]) });
  }
  if (!answer.ok) {
    clearTimeout(retry);
    retry = setTimeout(saveAgain, RETRY_MS);
  }
  return answer.ok;
}

function saveAgain(): void {
  for (const key of storageProblems.getState().unsaved.keys()) void save(key);
}
