import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { isTextList, type JsonValue, membersOf } from "../../common/lib/json.js";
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
  /** The agent has got new instructions since, so what changed later may be its work. */
  isBeforeRound?: true;
}

/** Null for records of an earlier version, and for checks that left nothing. */
export function checksOutputOf(value: JsonValue | undefined): ChecksOutput | null {
  const { names, until } = membersOf(value);
  return isTextList(names) && typeof until === "number" ? { names, until } : null;
}

/** Tells whether a file or folder belongs to the output. */
export function isIn(output: ChecksOutput | null | undefined): (name: string) => boolean {
  if (!output) return () => false;
  const noted = new Set(output.names.map(asFolder));
  return (name) => foldersAround(asFolder(name)).some((folder) => noted.has(folder));
}

/** When files last changed, by name. Unlike a file's other times, an agent can't set this one. */
export type ChangeTimes = ReadonlyMap<string, number>;

/** The times of these files, and of all files in these folders. */
export async function changeTimes(top: string, names: readonly string[]): Promise<ChangeTimes> {
  return new Map(await timesOf(top, names));
}

async function timesOf(top: string, names: readonly string[]): Promise<[string, number][]> {
  const times: [string, number][] = [];
  for (const name of names) {
    const place = path.join(top, name);
    const status = await lstat(place).catch(() => null);
    const inside = status?.isDirectory() ? await readdir(place).catch(() => null) : null;
    if (inside) {
      const files = inside.map((each) => path.posix.join(name, each));
      for (const each of await timesOf(top, files)) times.push(each);
    } else {
      // A deleted file has no time, and neither has a folder that can't be read.
      times.push([name, status?.isDirectory() === false ? status.ctimeMs : 0]);
    }
  }
  return times;
}

const asFolder = (name: string) => (name.endsWith("/") ? name : `${name}/`);
