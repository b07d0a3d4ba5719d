import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, type JsonValue, prettyJson } from "../../common/lib/json.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { replaceUnlessChanged } from "../platform/wholeFiles.js";
import { type RegistryFile, withRegistryWrite } from "./registryFile.js";
import { folderWakeCommand } from "./wakeCommands.js";

/**
 * Older versions added this person to every new board. The entry is removed from boards where
 * nobody edited it and nothing refers to it. It is no longer added.
 */
export const LEGACY_FOUNDER_AGENT = {
  id: "bostel",
  name: "Bostel",
  kind: "human",
  role: "Governor / product owner",
  description:
    "Approves direction, resolves conflicts, supplies credentials interactively, and accepts final handoffs.",
  capabilities: ["approval", "direction", "credential mediation", "pilot readiness"],
  launchHint: "Review the decision brief, approve or redirect, then send the next packet.",
} as const;

/** Matches the id as a separate word in branches, file names, lane ids and lines of packets. */
const FOUNDER_ID_REFERENCE = /(?<![a-z0-9])bostel(?![a-z0-9])/i;

/**
 * Returns the remaining entries, and corrects the file too, because the companion program also
 * reads it.
 */
export async function withoutLegacyFounder(file: RegistryFile): Promise<readonly JsonValue[]> {
  const kept = file.entries.filter((entry) => !isUnmodifiedLegacyFounderAgent(entry));
  if (kept.length === file.entries.length) return file.entries;
  if (await boardReferencesLegacyFounder(file.boardFolderPath)) return file.entries;
  await persistLegacyFounderRemoval(file, kept);
  return kept;
}

function isUnmodifiedLegacyFounderAgent(raw: unknown): boolean {
  if (!isJsonObject(raw)) return false;
  const { launchCommand, launchCwd, ...rest } = raw;
  const sameFields =
    Object.keys(rest).length === Object.keys(LEGACY_FOUNDER_AGENT).length &&
    Object.entries(LEGACY_FOUNDER_AGENT).every(
      ([key, value]) => JSON.stringify(rest[key]) === JSON.stringify(value),
    );
  if (!sameFields) return false;
  if (!("launchCommand" in raw) && !("launchCwd" in raw)) return true;
  return typeof launchCwd === "string" && launchCommand === folderWakeCommand(launchCwd);
}

/** Doesn't overwrite somebody else's change. If it fails, a later read tries again. */
async function persistLegacyFounderRemoval(
  { path: registryPath, text, content }: RegistryFile,
  agents: JsonValue[],
): Promise<void> {
  await withRegistryWrite(registryPath, () =>
    replaceUnlessChanged(registryPath, Buffer.from(text), prettyJson({ ...content, agents })),
  ).catch(() => {});
}

/** Boards that keep the entry, remembered until the application quits. */
const boardsReferencingFounder = new Set<string>();

/** In case of doubt it answers yes, which merely keeps the entry. */
async function boardReferencesLegacyFounder(boardFolderPath: string): Promise<boolean> {
  const board = path.resolve(boardFolderPath);
  if (boardsReferencingFounder.has(board)) return true;
  const referenced = await scanBoardForFounderReference(board).catch(() => true);
  if (referenced) boardsReferencingFounder.add(board);
  return referenced;
}

const FOUNDER_SCAN_MAX_FILES = 20_000;
const FOUNDER_SCAN_MAX_BYTES = 64 * 1024 * 1024;
const DEEPEST_FOLDER = 4;

const EXAMINED_FILES = [".tavrin/events.jsonl", ".tavrin/operator-overrides.json"] as const;
const EXAMINED_TREES = [
  ...["queue", "inbox", "handoffs"],
  ...[".tavrin/run-history", ".tavrin/orchestration", ".tavrin/disputes"],
  ".tavrin/manual-returns",
] as const;
/** In run logs only the file names count, because their content is whatever agents printed. */
const TREES_BY_NAME = [".tavrin/runs"] as const;

async function scanBoardForFounderReference(board: string): Promise<boolean> {
  const files = EXAMINED_FILES.map((file) => path.join(board, file));
  let seen = 0;

  /** True when a name refers to the id, or when there are too many files to check. */
  const walk = async (folder: string, depth: number, examine: boolean): Promise<boolean> => {
    for (const entry of await listFolder(folder)) {
      seen++;
      if (seen > FOUNDER_SCAN_MAX_FILES || FOUNDER_ID_REFERENCE.test(entry.name)) return true;
      const entryPath = path.join(folder, entry.name);
      if (entry.isDirectory() && depth < DEEPEST_FOLDER) {
        if (await walk(entryPath, depth + 1, examine)) return true;
      } else if (entry.isFile() && examine) {
        files.push(entryPath);
      }
    }
    return false;
  };

  for (const tree of EXAMINED_TREES) {
    if (await walk(path.join(board, tree), 0, true)) return true;
  }
  for (const tree of TREES_BY_NAME) {
    if (await walk(path.join(board, tree), 0, false)) return true;
  }
  for (const file of files) {
    if (await fileReferencesFounder(file)) return true;
  }
  return false;
}

async function listFolder(folder: string) {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

async function fileReferencesFounder(file: string): Promise<boolean> {
  try {
    if ((await lstat(file)).size > FOUNDER_SCAN_MAX_BYTES) return true;
    return FOUNDER_ID_REFERENCE.test(await readRegularFile(file, "utf8"));
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
