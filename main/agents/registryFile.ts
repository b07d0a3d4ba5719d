import { rename } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJsonOrThrow,
  prettyJson,
} from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { singleLine } from "../../common/lib/signalText.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { compactTimestamp } from "../platform/times.js";
import { createWholeFile, writeFileAtomic } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../record/boardPathSafety.js";

/**
 * A board has two lists that the operator edits: its agents and its shared places. Each is a JSON
 * file in a folder to which agents can write, and both are read and written in the same way.
 */

export interface RegistryKind<Entry> {
  /** The name that refusals use. */
  name: string;
  /** The file in the board's record folder. */
  file: string;
  /** The member of the file that contains the list. */
  list: string;
  normalize(raw: unknown, index: number): Entry;
  defaults(boardFolderPath: string): Entry[];
  /** Can leave out stored entries before they are validated. */
  select?(file: RegistryFile): Promise<readonly JsonValue[]>;
}

/** A list as read from its file. */
export interface RegistryFile {
  path: string;
  boardFolderPath: string;
  text: string;
  content: JsonObject;
  entries: readonly JsonValue[];
}

/** The file can be read but contains no valid list. */
export class DamagedRegistryError extends Error {}

export function registryPathOf(kind: RegistryKind<unknown>, boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", kind.file);
}

/**
 * The first read on a started board creates the file. An invalid file is refused and not changed.
 */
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

/** Undefined when the file doesn't exist. */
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

/** Renames a damaged list and returns the new name. The next read creates a new list. */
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
  await makeBoardFolder(boardFolderPath, path.dirname(registryPath));
  await createWholeFile(registryPath, registryText(kind, defaults));
  // If another writer created the file first, its list counts.
  return (await readExisting(kind, registryPath, boardFolderPath)) ?? normalized(kind, defaults);
}

function normalized<Entry>(kind: RegistryKind<Entry>, raw: readonly unknown[]): Entry[] {
  return raw.map((entry, index) => kind.normalize(entry, index));
}

/** Replaces the list. Fails when the folder isn't a started board. */
export async function writeRegistry<Entry>(
  kind: RegistryKind<Entry>,
  registryPath: string,
  entries: readonly Entry[],
): Promise<void> {
  const folder = path.dirname(registryPath);
  const board = path.dirname(folder);
  await requireStartedBoard(board);
  await makeBoardFolder(board, folder);
  await withRegistryWrite(registryPath, () =>
    writeFileAtomic(registryPath, registryText(kind, entries)),
  );
}

const writes = createKeyedQueue();

/** Allows one write to a list at a time. This lock is always taken last and can't be nested. */
export function withRegistryWrite<Result>(
  registryPath: string,
  action: () => Promise<Result>,
): Promise<Result> {
  return writes.run(path.resolve(registryPath), action);
}

function registryText<Entry>(kind: RegistryKind<Entry>, entries: readonly Entry[]): string {
  return prettyJson({ version: 1, [kind.list]: entries });
}

/** Entries with these ids come first, in this order; all others are sorted by name. */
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

// Shared by both lists to validate their fields

/** The text on one line, or undefined when it is blank or not a string. */
export function oneLine(value: unknown): string | undefined {
  return (typeof value === "string" && singleLine(value)) || undefined;
}
