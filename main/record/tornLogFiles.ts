import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { isJsonObject } from "../../common/lib/json.js";
import { hashRegularFile } from "../platform/regularFiles.js";
import type { BoardEffects } from "./effects.js";

/**
 * The names of files in which a repair saves a partial record that it cut from the log. They are
 * never changed or deleted, and their content never gets into the chain.
 */
export const TORN_LOG_PREFIX = "events.jsonl.torn-";
const TORN_FILE = /^events\.jsonl\.torn-[A-Za-z0-9]+-[0-9a-f]{6}$/;

/** Larger files aren't read, because the lock is held meanwhile. */
const TORN_HASH_MAX_BYTES = 64 * 1024 * 1024;
const TORN_COMPARE_MAX_BYTES = 1024 * 1024;

export interface KeptFile {
  file: string;
  bytes: number;
  /** Null when the file is too large to read. */
  sha256: string | null;
}

/** Such files that no repair record names. It can't be known why they weren't recorded. */
export async function unrecordedQuarantines(
  eventPath: string,
  chained: readonly BoardEventRecord[],
  effects: BoardEffects,
): Promise<KeptFile[]> {
  const folder = path.dirname(eventPath);
  const recorded = recordedQuarantineNames(chained);
  const names = await effects.files.readdir(folder).catch(() => []);
  const kept: KeptFile[] = [];
  for (const name of names.sort()) {
    if (!TORN_FILE.test(name) || recorded.has(name)) continue;
    const limit = { atMost: TORN_HASH_MAX_BYTES };
    const hashed = await hashRegularFile(path.join(folder, name), limit).catch(() => null);
    if (hashed) kept.push({ file: name, bytes: hashed.size, sha256: hashed.sha256 });
  }
  return kept;
}

function recordedQuarantineNames(chained: readonly BoardEventRecord[]): Set<unknown> {
  return new Set(
    chained
      .filter(
        ({ type, action }) =>
          type === "operator_maintenance" && action === "repair_crash_leftovers",
      )
      .flatMap(({ quarantineFile, recordedQuarantines }) => [
        quarantineFile,
        ...(Array.isArray(recordedQuarantines) ? recordedQuarantines : []).map((kept) =>
          isJsonObject(kept) ? kept.file : undefined,
        ),
      ]),
  );
}

/**
 * Whether a file already contains this partial record, from an earlier repair that was interrupted.
 */
export async function keptFileMatchesTail(
  file: string,
  tail: Buffer,
  effects: BoardEffects,
): Promise<boolean> {
  if (tail.length > TORN_COMPARE_MAX_BYTES) return false;
  try {
    const { size } = await effects.files.stat(file);
    return size === tail.length && (await effects.files.readFile(file)).equals(tail);
  } catch {
    return false;
  }
}
