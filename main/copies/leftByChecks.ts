import type { Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { isTextList, type JsonValue, membersOf, textsIn } from "../../common/lib/json.js";
import { foldersAround } from "./folderNames.js";

/**
 * What the checks of a copy left there beyond its commit. Their record notes it, and until the next
 * checks nobody takes it for the agent's.
 */
export interface ChecksOutput {
  /** Files, and folders that hold nothing else. */
  names: readonly string[];
  /** When the last of these files changed, in milliseconds. */
  until: number;
  /** Those that the checks deleted, since a deleted file has no time. */
  deleted: readonly string[];
  /** The agent has got new instructions since, so what changed later may be its work. */
  isBeforeRound?: true;
}

/** Null for records of an earlier version, and for checks that left nothing. */
export function checksOutputOf(value: JsonValue | undefined): ChecksOutput | null {
  const { names, until, deleted } = membersOf(value);
  return isTextList(names) && typeof until === "number"
    ? { names, until, deleted: textsIn(deleted) }
    : null;
}

/** Tells whether a file or folder is one of these, or lies in one. */
export function isIn(names: readonly string[] = []): (name: string) => boolean {
  const noted = new Set(names.map(asFolder));
  return (name) => foldersAround(asFolder(name)).some((folder) => noted.has(folder));
}

/** Tells whether a file is still as the checks left it. */
export function isAsLeftBy(
  output: ChecksOutput | null | undefined,
): (name: string, change: LastChange) => boolean {
  const isOutput = isIn(output?.names);
  const isDeleted = isIn(output?.deleted);
  const until = output?.until ?? 0;
  return (name, { at }) => (at === null ? isDeleted(name) : at <= until && isOutput(name));
}

/** When files last changed, by name. */
export type ChangeTimes = ReadonlyMap<string, LastChange>;

interface LastChange {
  /**
   * In milliseconds. Unlike a file's other times, an agent can't set this one. Null for a deleted file,
   * and for a folder that can't be read.
   */
  at: number | null;
  /** Another text once the file is written, but not when only its rights or its owner change. */
  writing: string;
}

/** The times of these files, and of all files in these folders. */
export async function changeTimes(top: string, names: readonly string[]): Promise<ChangeTimes> {
  return new Map(await timesOf(top, names));
}

async function timesOf(top: string, names: readonly string[]): Promise<[string, LastChange][]> {
  const times: [string, LastChange][] = [];
  for (const name of names) {
    const place = path.join(top, name);
    const status = await lstat(place).catch(() => null);
    const inside = status?.isDirectory() ? await readdir(place).catch(() => null) : null;
    if (inside) {
      const files = inside.map((each) => path.posix.join(name, each));
      for (const each of await timesOf(top, files)) times.push(each);
    } else {
      times.push([name, lastChange(status)]);
    }
  }
  return times;
}

function lastChange(status: Stats | null): LastChange {
  if (status === null || status.isDirectory()) return { at: null, writing: "" };
  const { ctimeMs, mtimeMs, birthtimeMs, ino, size } = status;
  return { at: ctimeMs, writing: [mtimeMs, birthtimeMs, ino, size].join() };
}

const asFolder = (name: string) => (name.endsWith("/") ? name : `${name}/`);
