import { createHash } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { lstat, opendir, readlink } from "node:fs/promises";
import path from "node:path";
import type { CheckInputRecord, CheckInputState } from "../../../common/verify/checkInputs.js";
import { CHECK_INPUTS_VERSION } from "../../../common/verify/checkInputs.js";
import { byDeadline } from "../../platform/deadlines.js";
import { isMissing } from "../../platform/heldFiles.js";
import { hashRegularFile } from "../../platform/regularFiles.js";
import {
  captureInputKeys,
  foldersAbove,
  isNpmConfigKey,
  orderCheapestFirst,
  unique,
} from "./checkInputKeys.js";

/**
 * Reads the files and folders that check inputs refer to. It has limits, never follows a link, and
 * never waits on anything that isn't a regular file. The companion program records the same states
 * and hashes.
 */

export const CHECK_INPUT_MAX_ENTRIES = 10_000;
export const CHECK_INPUT_MAX_BYTES = 64 * 1024 * 1024;
/** The time limit while no lock is held. */
export const CHECK_INPUT_AHEAD_BOUND_MS = 60_000;
/** The time limit for what is still read while other writers of the board wait. */
export const CHECK_INPUT_LOCKED_BOUND_MS = 2000;

interface ReadingLimits {
  maxEntries?: number;
  maxBytes?: number;
  /** A point in time, in milliseconds. */
  deadline?: number;
}

/** One state for each key, in order. Never rejects: an input that can't be read is a state too. */
export async function readCheckInputs(
  runCopy: string,
  keys: readonly string[],
  limits: ReadingLimits = {},
): Promise<CheckInputState[]> {
  const states: CheckInputState[] = [];
  for (const at of keys) {
    const unread = (): CheckInputState => ({ at, state: "unread" });
    states.push(
      await byDeadline(() => readCheckInput(runCopy, at, limits), limits.deadline, unread),
    );
  }
  return states;
}

interface CaptureOptions extends ReadingLimits {
  /** The keys of npm's settings files. */
  extraKeys?: readonly string[];
  /** States that were read earlier and are still valid. */
  known?: readonly CheckInputState[];
}

/** Records every check input of a copy. */
export async function captureCheckInputs(
  runCopy: string,
  commands: readonly (readonly string[])[],
  { extraKeys = [], known = [], ...limits }: CaptureOptions = {},
): Promise<CheckInputRecord> {
  const captured = captureInputKeys(commands, foldersAbove(runCopy), process.platform, runCopy);
  const keys = orderCheapestFirst(unique([...captured, ...extraKeys]));
  const states = new Map(known.map((state) => [state.at, state]));
  const missing = keys.filter((key) => !states.has(key));
  for (const state of await readCheckInputs(runCopy, missing, limits)) states.set(state.at, state);
  const inputs = keys.map((at): CheckInputState => states.get(at) ?? { at, state: "unread" });
  return { version: CHECK_INPUTS_VERSION, inputs };
}

class TooLarge extends Error {}
class DeadlinePassed extends Error {}

async function readCheckInput(
  runCopy: string,
  at: string,
  limits: ReadingLimits,
): Promise<CheckInputState> {
  try {
    return await walkToInput(runCopy, at, limits);
  } catch (error) {
    if (error instanceof TooLarge) return { at, state: "too_large" };
    return { at, state: error instanceof DeadlinePassed ? "unread" : "unreadable" };
  }
}

async function walkToInput(
  runCopy: string,
  at: string,
  limits: ReadingLimits,
): Promise<CheckInputState> {
  const { start, parts, nameOf } = wayTo(runCopy, at);
  let current = start;
  for (const [index, part] of parts.entries()) {
    current = path.join(current, part);
    const status = await lstat(current).catch((error) => {
      if (isMissing(error)) return null;
      throw error;
    });
    if (status === null) break;
    if (status.isSymbolicLink()) {
      const target = normalizeLinkTarget(await readlink(current));
      return { at, state: "link", via: nameOf(index), target };
    }
    if (index < parts.length - 1) {
      // No tool reads anything below a file.
      if (!status.isDirectory()) break;
    } else if (status.isFile()) {
      return await readFileState(current, at, status, limits);
    } else if (status.isDirectory()) {
      return { at, state: "folder", ...(await readFolder(current, limits)) };
    } else {
      return { at, state: "other" };
    }
  }
  return { at, state: "absent" };
}

interface Way {
  start: string;
  parts: string[];
  /** How to name a link at this part of the path. */
  nameOf(index: number): string;
}

function wayTo(runCopy: string, at: string): Way {
  if (isNpmConfigKey(at)) {
    const file = at.slice(at.indexOf(":") + 1);
    const { root } = path.parse(file);
    const parts = file
      .slice(root.length)
      .split(path.sep === "\\" ? /[\\/]/ : "/")
      .filter(Boolean);
    const nameOf = (index: number) =>
      index === parts.length - 1 ? at : root + parts.slice(0, index + 1).join(path.sep);
    return { start: root, parts, nameOf };
  }
  const all = at.split("/");
  const ups = all.filter((part) => part === "..").length;
  return {
    start: path.join(runCopy, ...all.slice(0, ups)),
    parts: all.slice(ups),
    nameOf: (index) => all.slice(0, ups + index + 1).join("/"),
  };
}

async function readFileState(
  file: string,
  at: string,
  status: Stats,
  { maxBytes = CHECK_INPUT_MAX_BYTES }: ReadingLimits,
): Promise<CheckInputState> {
  if (status.size > maxBytes) throw new TooLarge();
  const { sha256 } = await hashInput(file, maxBytes);
  return { at, state: "file", sha256, ...(mayBeRun(status) && { exec: true }) };
}

/** Prevents following a link that has replaced the file since it was examined. */
const OPEN_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);

async function hashInput(
  file: string,
  maxBytes: number,
): Promise<{ sha256: string; size: number }> {
  const { sha256, size } = await hashRegularFile(file, { atMost: maxBytes, flags: OPEN_FLAGS });
  if (sha256 === null) throw new TooLarge();
  return { sha256, size };
}

// Folders

interface FolderDigestEntry {
  name: string;
  type: "link" | "exec" | "file" | "folder" | "other";
  /** The SHA-256 of a file or the target of a link; empty otherwise. */
  value: string;
}

const ENTRY_READS_AT_ONCE = 16;

async function readFolder(
  folder: string,
  {
    maxEntries = CHECK_INPUT_MAX_ENTRIES,
    maxBytes = CHECK_INPUT_MAX_BYTES,
    deadline = Number.POSITIVE_INFINITY,
  }: ReadingLimits,
): Promise<{ entries: number; sha256: string }> {
  const inTime = () => {
    if (performance.now() >= deadline) throw new DeadlinePassed();
  };
  const names: string[] = [];
  // Read name by name, so that a folder with millions of entries is abandoned at the limit.
  for await (const { name } of await opendir(folder)) {
    inTime();
    if (names.push(name) > maxEntries) throw new TooLarge();
  }

  let bytes = 0;
  const count = (more: number) => {
    bytes += more;
    if (bytes > maxBytes) throw new TooLarge();
  };
  const readEntry = async (name: string): Promise<FolderDigestEntry> => {
    const entry = path.join(folder, name);
    const status = await lstat(entry);
    if (status.isSymbolicLink()) {
      return { name, type: "link", value: normalizeLinkTarget(await readlink(entry)) };
    }
    if (!status.isFile())
      return { name, type: status.isDirectory() ? "folder" : "other", value: "" };
    count(status.size);
    const { sha256, size } = await hashInput(entry, maxBytes);
    count(size - status.size);
    return { name, type: mayBeRun(status) ? "exec" : "file", value: sha256 };
  };

  const entries: FolderDigestEntry[] = [];
  const waiting = names.values();
  let failed = false;
  const readWaiting = async () => {
    for (const name of waiting) {
      if (failed) return;
      inTime();
      entries.push(await readEntry(name));
    }
  };
  const readers = Array.from({ length: ENTRY_READS_AT_ONCE }, () =>
    readWaiting().catch((error) => {
      failed = true;
      throw error;
    }),
  );
  await Promise.all(readers);
  return { entries: names.length, sha256: folderDigest(entries) };
}

function folderDigest(entries: readonly FolderDigestEntry[]): string {
  const hash = createHash("sha256");
  const named = entries.map((entry) => ({ ...entry, bytes: Buffer.from(entry.name) }));
  named.sort((one, other) => Buffer.compare(one.bytes, other.bytes));
  for (const { type, name, value } of named) hash.update(`${type}\0${name}\0${value}\0`);
  return hash.digest("hex");
}

function mayBeRun(status: Stats): boolean {
  return process.platform !== "win32" && (status.mode & 0o111) !== 0;
}

/**
 * Windows reports the target of the same link sometimes with and sometimes without its long-path
 * prefix.
 */
export function normalizeLinkTarget(target: string): string {
  return target
    .replace(/^\\(?:\\|\?)\?\\UNC\\/i, "\\\\")
    .replace(/^\\(?:\\|\?)\?\\(?=[a-z]:)/i, "");
}
