import { mkdir, rename } from "node:fs/promises";
import path from "node:path";
import { singleLine } from "../../common/board/signalText.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJsonOrThrow,
} from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { compactTimestamp } from "../platform/times.js";
import { createWholeFile, writeFileAtomic } from "../platform/wholeFiles.js";
import { assertBoardPathSafe, requireStartedBoard } from "../record/boardPathSafety.js";

/*
 * A board keeps two lists that the operator edits: its agents and its shared places. Both are one
 * JSON file in a folder that agents can write, read and written the same way.
 */

export interface RegistryKind<Entry> {
  /** As refusals name it. */
  name: string;
  /** In the board's record folder. */
  file: string;
  /** The member of the file that holds the list. */
  list: string;
  normalize(raw: unknown, index: number): Entry;
  defaults(boardFolderPath: string): Entry[];
  /** May leave raw entries out before they are normalised. */
  select?(file: RegistryFile): Promise<readonly JsonValue[]>;
}

/** A registry as it was read. */
export interface RegistryFile {
  path: string;
  boardFolderPath: string;
  text: string;
  content: JsonObject;
  entries: readonly JsonValue[];
}

/** The file is there and can be read, but holds no list. */
export class DamagedRegistryError extends Error {}

export function registryPathOf(kind: RegistryKind<unknown>, boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", kind.file);
}

/** The first read on a started board creates the file. A bad file is refused and keeps its bytes. */
export async function readRegistry<Entry>(
  kind: RegistryKind<Entry>,
  registryPath: string,
  boardFolderPath: string,
): Promise<Entry[]> {
  assertBoardPathSafe(boardFolderPath);
  return (
    (await readExisting(kind, registryPath, boardFolderPath)) ??
    (await seed(kind, registryPath, boardFolderPath))
  );
}

/** undefined: there is no file. */
async function readExisting<Entry>(
  kind: RegistryKind<Entry>,
  registryPath: string,
  boardFolderPath: string,
): Promise<Entry[] | undefined> {
  try {
    const text = await readRegularFile(registryPath, "utf8");
    const file = { path: registryPath, boardFolderPath, text, ...parseRegistry(kind, text) };
    const selected = kind.select ? await kind.select(file) : file.entries;
    return normalized(kind, selected.length > 0 ? selected : kind.defaults(boardFolderPath));
  } catch (error) {
    if (isMissing(error)) return undefined;
    const message = `Invalid Tavrin ${kind.name} registry at ${registryPath}: ${errorMessageOf(error)}`;
    throw error instanceof DamagedRegistryError
      ? new DamagedRegistryError(message)
      : new Error(message);
  }
}

function parseRegistry(
  { list }: RegistryKind<unknown>,
  text: string,
): Pick<RegistryFile, "content" | "entries"> {
  let content: JsonValue;
  try {
    content = parseJsonOrThrow(text);
  } catch (error) {
    throw new DamagedRegistryError(errorMessageOf(error));
  }
  const entries = isJsonObject(content) ? content[list] : undefined;
  if (!isJsonObject(content) || !Array.isArray(entries)) {
    throw new DamagedRegistryError(`${list} must be an array`);
  }
  return { content, entries };
}

/** Keeps a damaged registry under another name, which is answered. The next read makes a new one. */
export async function setRegistryAside(registryPath: string): Promise<string> {
  const { dir, name, ext } = path.parse(registryPath);
  const kept = `${name}.damaged-${compactTimestamp()}${ext}`;
  await rename(registryPath, path.join(dir, kept));
  return kept;
}

async function seed<Entry>(
  kind: RegistryKind<Entry>,
  registryPath: string,
  boardFolderPath: string,
): Promise<Entry[]> {
  const defaults = kind.defaults(boardFolderPath);
  await requireStartedBoard(boardFolderPath);
  await mkdir(path.dirname(registryPath), { recursive: true });
  await createWholeFile(registryPath, registryText(kind, defaults));
  // When another writer was first, its list counts.
  return (await readExisting(kind, registryPath, boardFolderPath)) ?? normalized(kind, defaults);
}

function normalized<Entry>(kind: RegistryKind<Entry>, raw: readonly unknown[]): Entry[] {
  return raw.map((entry, index) => kind.normalize(entry, index));
}

/** Replaces the list. Never starts a board. */
export async function writeRegistry<Entry>(
  kind: RegistryKind<Entry>,
  registryPath: string,
  entries: readonly Entry[],
): Promise<void> {
  await requireStartedBoard(path.dirname(path.dirname(registryPath)));
  await mkdir(path.dirname(registryPath), { recursive: true });
  await withRegistryWrite(registryPath, () =>
    writeFileAtomic(registryPath, registryText(kind, entries)),
  );
}

const writes = createKeyedQueue();

/** One write of a registry at a time: the innermost of all locks, and not re-entrant. */
export function withRegistryWrite<Result>(
  registryPath: string,
  action: () => Promise<Result>,
): Promise<Result> {
  return writes.run(path.resolve(registryPath), action);
}

function registryText<Entry>(kind: RegistryKind<Entry>, entries: readonly Entry[]): string {
  return prettyJson({ version: 1, [kind.list]: entries });
}

export function prettyJson(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** Entries with these ids first, in this order; then all others by name. */
export function sortedEntries<Entry extends { id: string; name: string }>(
  entries: readonly Entry[],
  firstIds: readonly string[],
): Entry[] {
  const place = ({ id }: Entry) => (firstIds.includes(id) ? firstIds.indexOf(id) : firstIds.length);
  return entries.toSorted(
    (a, b) =>
      place(a) - place(b) || (place(a) < firstIds.length ? 0 : a.name.localeCompare(b.name)),
  );
}

// The shapes that both registries read their fields in

/** Text without the blanks around it; undefined when nothing is left, or when it isn't text. */
export function trimmedText(value: unknown): string | undefined {
  return (typeof value === "string" && value.trim()) || undefined;
}

/** The same, made one line. */
export function oneLine(value: unknown): string | undefined {
  return (typeof value === "string" && singleLine(value)) || undefined;
}
