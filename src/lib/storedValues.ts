/**
 * The one door to what this page keeps on this computer. On the desktop the main process holds all values
 * in files, and the page has them before it is drawn. A browser's page uses the browser's own storage.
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

export interface StorageProblems {
  /** By key: why the newest text isn't on the disk. It is tried again until it is. */
  unsaved: ReadonlyMap<string, string>;
  unreadable: readonly UnreadableFile[];
}

/** The desktop's. What a browser doesn't keep is told to whoever writes it. */
export const storageProblems = createStore<StorageProblems>()(() => ({
  unsaved: new Map(),
  unreadable: [],
}));

const RETRY_MS = 5000;
/** Says when the browser's storage was taken over. */
const TAKEN_OVER_KEY = "corvane.valuesInFilesSince";

let files: { bridge: FileBridge; values: Map<string, string> } | undefined;
const waiting: (() => void)[] = [];
let retry: ReturnType<typeof setTimeout> | undefined;

/**
 * For a store that begins with what is stored. Its module runs before the desktop's values are there, so
 * `load` waits for them. It still comes before the first drawing.
 */
export function whenStoredValuesOpen(load: () => void): void {
  if (files || typeof window === "undefined" || !window.tavrin) load();
  else waiting.push(load);
}

/**
 * Fetches the desktop's values; nothing may read or write any before. Answers whether the settings were
 * lost since the last time.
 */
export async function openStoredValues(
  bridge: FileBridge | undefined,
): Promise<{ lostSettings: boolean }> {
  if (!bridge) return { lostSettings: false };
  const { values, unsaved, unreadable } = await bridge.loadPageValues();
  files = { bridge, values: new Map(values) };
  storageProblems.setState({ unreadable });
  // The page that sent them can't hear any more what became of them.
  for (const key of unsaved) void save(key);
  const isFirstTime = !files.values.has(TAKEN_OVER_KEY);
  const lostSettings = isFirstTime && unreadable.some(({ holds }) => holds === "settings");
  // What the browser still holds is older than what was lost: a consent may have been taken back.
  if (lostSettings || (isFirstTime && (await takeOverBrowserValues(files.values)))) {
    writeStored(TAKEN_OVER_KEY, new Date().toISOString());
  }
  for (const load of waiting.splice(0)) load();
  return { lostSettings };
}

/**
 * Earlier builds kept everything in the browser's storage. It is left there as it is. False: not all of
 * it is on the disk yet, and the next start takes over what is missing.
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

/** Null when there is no such value, or none can be read. */
export function readStored(key: string): string | null {
  try {
    return readStoredOrThrow(key);
  } catch {
    return null;
  }
}

/** For a value that must not count as absent when the browser refuses its storage. */
export function readStoredOrThrow(key: string): string | null {
  return files ? (files.values.get(key) ?? null) : localStorage.getItem(key);
}

/** The values whose keys are this one, a slash and a name. */
export function readStoredUnder(key: string): [name: string, text: string][] {
  const all = files ? [...files.values] : Object.entries({ ...localStorage });
  const start = `${key}/`;
  return all.flatMap(([each, text]) =>
    each.startsWith(start) ? [[each.slice(start.length), text] satisfies [string, string]] : [],
  );
}

/** Null removes the value. Answers whether the change was kept. */
export function writeStored(key: string, text: string | null): boolean {
  try {
    writeStoredOrThrow(key, text);
    return true;
  } catch {
    return false;
  }
}

/** For those who say why the browser didn't keep it. */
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

/** Whether the browser keeps anything for this page at all. */
export function canStore(): boolean {
  const key = "corvane.storageTry";
  return writeStored(key, "1") && writeStored(key, null);
}

/** For the desktop's one script that runs before the values are there. It may find an older text. */
export function leaveForFirstPaint(key: string, text: string): void {
  try {
    if (files) localStorage.setItem(key, text);
  } catch {
    // The page then begins in another colour, for a moment.
  }
}

/** Sends the newest text, and sees to it that it gets to the disk. False: not yet. */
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
