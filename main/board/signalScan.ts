import type { BigIntStats } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import type { SignalDeferral } from "../../common/board/packet/returns.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { byCollation } from "../../common/lib/signalText.js";
import { fileVersion, isSettled } from "../platform/fileVersion.js";
import { readForeignText } from "../platform/foreignText.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { mapWithConcurrency } from "../platform/mapWithConcurrency.js";
import { sha256 } from "../platform/sha256.js";

/**
 * Reads every Markdown file in which an agent may have left a return. Boards only grow, so each
 * pass has limits and reports those that it reached. No lock is taken, because this can take longer
 * than other writers wait for theirs.
 */

const DEFAULT_SIGNAL_SCAN_LIMITS = {
  maxFileBytes: 1_000_000,
  maxFiles: 2000,
  maxTotalBytes: 64 * 1024 * 1024,
  maxReportRoots: 64,
  /** How many paths are listed. */
  maxCandidates: 20_000,
  /** How many files are examined or read at once. */
  concurrency: 8,
};

export type SignalScanLimits = typeof DEFAULT_SIGNAL_SCAN_LIMITS;

export interface ScanRoot {
  /** An absolute path. */
  root: string;
  /** How many levels of folders below the root are searched too. */
  maxDepth: number;
}

/** `board` means the board's own folders, `report` a repository's report folder. */
export type SignalOrigin = "board" | "report";

export interface ScannedSignalSource {
  path: string;
  mtimeMs: number;
  origin: SignalOrigin;
  /** Of its text. */
  sha256: string;
  /** The place for reports that it names. */
  reportTarget: string | null;
  /** Absent if the file is unchanged and the caller knows what it says. */
  content?: string;
}

/** Saves reading unchanged files again. The caller keeps it for the next pass over the same board. */
export interface SignalScanMemory {
  /** By path. Written by the scan. */
  files: Map<string, Pick<ScannedSignalSource, "sha256" | "reportTarget"> & { version: string }>;
  /** Whether the caller still knows what a file with this text says. */
  knows(file: string, sha256: string): boolean;
}

export interface SignalScanResult {
  /**
   * The board's own files come first, then those of report folders. Both parts are sorted newest
   * first.
   */
  sources: ScannedSignalSource[];
  filesRead: number;
  bytesRead: number;
  candidatesFound: number;
  reportRootsScanned: number;
  /** At most one entry for each limit. */
  deferrals: SignalDeferral[];
  /** Files that are too large, and folders that can't be listed. */
  skipped: { path: string; reason: string }[];
}

interface FolderEntry {
  name: string;
  isFolder: boolean;
  isFile: boolean;
}

type ListEntries = (folder: string) => Promise<FolderEntry[]>;

interface SignalScanOptions {
  boardRoots: ScanRoot[];
  /** Report folders that the agent list names. */
  registryRoots: string[];
  /** Finds the place for reports that a board file names. */
  deriveReportTarget: (text: string) => string | null;
  /** Whether such a place may be looked at. */
  mayLookAt?: (place: string) => boolean;
  memory?: SignalScanMemory;
  limits?: Partial<SignalScanLimits>;
  listEntries?: ListEntries;
}

/** Never rejects: a problem with one folder must not keep the operator from the board. */
export async function scanAgentSignalSources(
  options: SignalScanOptions,
): Promise<SignalScanResult> {
  const { listEntries = listFolder, mayLookAt = () => true } = options;
  const limits = { ...DEFAULT_SIGNAL_SCAN_LIMITS, ...options.limits };
  const seen = new Set<string>();
  const deferred = { candidates: 0, files: 0, bytes: 0, reportRoots: 0 };
  const pass: BatchState = { limits, deferred, sources: [], bytesRead: 0, skipped: [] };
  const memory = options.memory ?? { files: new Map(), knows: () => false };
  const read = readerOf(memory, options.deriveReportTarget);

  const candidatesOf = async (roots: ScanRoot[]): Promise<string[]> => {
    const candidates: string[] = [];
    for (const { root, maxDepth } of roots) {
      const remaining = limits.maxCandidates - seen.size;
      if (remaining <= 0) {
        deferred.candidates += 1;
        continue;
      }
      const found = await enumerateMarkdown(root, maxDepth, remaining, listEntries);
      deferred.candidates += found.beyond;
      pass.skipped.push(...found.unlisted);
      for (const file of found.paths) {
        if (seen.has(file)) continue;
        seen.add(file);
        candidates.push(file);
      }
    }
    return candidates;
  };

  await readBatch(await candidatesOf(options.boardRoots), "board", pass, read);
  const targets = new Set(pass.sources.map(({ reportTarget }) => reportTarget ?? ""));
  const reports = await reportRootsOf(
    options.registryRoots.filter(mayLookAt),
    [...targets].filter((target) => path.isAbsolute(target) && mayLookAt(target)),
    limits.maxReportRoots,
  );
  deferred.reportRoots = reports.refused;
  const reportRoots = reports.roots.map((root) => ({ root, maxDepth: 1 }));
  await readBatch(await candidatesOf(reportRoots), "report", pass, read);
  for (const file of memory.files.keys()) if (!seen.has(file)) memory.files.delete(file);

  return {
    sources: pass.sources,
    filesRead: pass.sources.length,
    bytesRead: pass.bytesRead,
    candidatesFound: seen.size,
    reportRootsScanned: reportRoots.length,
    deferrals: deferralsOf(deferred, limits),
    skipped: pass.skipped,
  };
}

/**
 * Symbolic links are skipped, because they could lead out of the board. That of a packet counts: its
 * task is listed and can be started, so its returns must be seen too.
 */
async function listFolder(folder: string): Promise<FolderEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.map((entry) => ({
    name: entry.name,
    isFolder: entry.isDirectory(),
    isFile: entry.isFile() || (entry.isSymbolicLink() && TASK_FILE_RE.test(entry.name)),
  }));
}

/** Folders for a board's record and for saved output. */
const WITHOUT_RETURNS = [".tavrin", "artifacts"];

/**
 * Returns at most `remaining` paths, the number of further ones, and the folders that can't be
 * listed.
 */
async function enumerateMarkdown(
  root: string,
  maxDepth: number,
  remaining: number,
  listEntries: ListEntries,
): Promise<{ paths: string[]; beyond: number; unlisted: SignalScanResult["skipped"] }> {
  const paths: string[] = [];
  const unlisted: SignalScanResult["skipped"] = [];
  let beyond = 0;
  const walk = async (folder: string, depth: number): Promise<void> => {
    const entries = await listEntries(folder).catch((error: unknown) => {
      if (errorCodeOf(error) !== "ENOENT") {
        const reason = `can't be listed (${errorCodeOf(error) || errorMessageOf(error)}); its signals are NOT ingested until it can`;
        unlisted.push({ path: folder, reason });
      }
      return [];
    });
    for (const entry of entries.sort((a, b) => byCollation(a.name, b.name))) {
      const file = path.join(folder, entry.name);
      const mayHoldReturns = entry.isFolder && !WITHOUT_RETURNS.includes(entry.name);
      if (mayHoldReturns && depth > 0) await walk(file, depth - 1);
      if (!entry.isFile || !/\.md$/i.test(entry.name)) continue;
      if (paths.length < remaining) paths.push(file);
      else beyond += 1;
    }
  };
  await walk(root, maxDepth);
  return { paths, beyond, unlisted };
}

/**
 * The report folders that agents' entries and board files name. Names that differ only in letter
 * case count as one folder, but the original spelling is used.
 */
async function reportRootsOf(
  registryRoots: readonly string[],
  targets: readonly string[],
  maxReportRoots: number,
): Promise<{ roots: string[]; refused: number }> {
  const roots = new Map<string, string>();
  const refused = new Set<string>();
  const add = (root: string) => {
    const key = path.normalize(root).toLowerCase();
    if (roots.has(key)) return;
    if (roots.size < maxReportRoots) roots.set(key, root);
    else refused.add(key);
  };
  registryRoots.forEach(add);
  for (const target of targets) {
    // A packet may name a path that no longer exists or belongs to another machine.
    const status = await stat(target).catch(() => undefined);
    if (!status) continue;
    add(path.join(status.isDirectory() ? target : path.dirname(target), "docs", "audits"));
  }
  return { roots: [...roots.values()], refused: refused.size };
}

/** The state that both parts of a pass share. */
interface BatchState {
  limits: SignalScanLimits;
  deferred: Record<"files" | "bytes", number>;
  sources: ScannedSignalSource[];
  bytesRead: number;
  skipped: SignalScanResult["skipped"];
}

interface DatedFile {
  path: string;
  mtimeMs: number;
}

interface FoundFile extends DatedFile {
  size: number;
  status: BigIntStats;
}

/** Newest first, so that a fresh return is read even when the limits are reached. */
function byFreshness(a: DatedFile, b: DatedFile): number {
  return b.mtimeMs - a.mtimeMs || byCollation(a.path, b.path);
}

async function readBatch(
  paths: string[],
  origin: SignalOrigin,
  pass: BatchState,
  read: Reader,
): Promise<void> {
  const { limits, deferred, skipped } = pass;
  const statuses = await mapWithConcurrency(paths, limits.concurrency, async (file) => {
    const status = await stat(file, { bigint: true }).catch(() => undefined);
    if (!status?.isFile()) return [];
    return [{ path: file, mtimeMs: modifiedAt(status), size: Number(status.size), status }];
  });
  const admitted: FoundFile[] = [];
  for (const file of statuses.flat().sort(byFreshness)) {
    if (file.size > limits.maxFileBytes) {
      skipped.push({
        path: file.path,
        reason: `exceeds the ${limits.maxFileBytes}-byte per-file cap (${file.size} bytes); its signals are NOT ingested until it shrinks`,
      });
    } else if (pass.sources.length + admitted.length >= limits.maxFiles) {
      deferred.files += 1;
    } else if (pass.bytesRead + file.size > limits.maxTotalBytes) {
      deferred.bytes += 1;
    } else {
      admitted.push(file);
      pass.bytesRead += file.size;
    }
  }
  const sources = await mapWithConcurrency(admitted, limits.concurrency, async (file) => {
    const facts = await read(file);
    return facts ? [{ path: file.path, mtimeMs: file.mtimeMs, origin, ...facts }] : [];
  });
  pass.sources.push(...sources.flat());
}

type Facts = Pick<ScannedSignalSource, "sha256" | "reportTarget" | "content">;
type Reader = (file: FoundFile) => Promise<Facts | undefined>;

function readerOf(
  { files, knows }: SignalScanMemory,
  deriveReportTarget: SignalScanOptions["deriveReportTarget"],
): Reader {
  return async ({ path: file, status }) => {
    const version = fileVersion(status);
    const held = files.get(file);
    if (held?.version === version && knows(file, held.sha256)) {
      return { sha256: held.sha256, reportTarget: held.reportTarget };
    }
    const mayRemember = isSettled(status);
    const content = await readForeignText(file).catch(() => undefined);
    // The file was removed meanwhile; the next pass reads the current state.
    if (content === undefined) return undefined;
    const facts = { sha256: sha256(content), reportTarget: deriveReportTarget(content) };
    if (mayRemember) files.set(file, { version, ...facts });
    else files.delete(file);
    return { ...facts, content };
  };
}

/** The same number as `mtimeMs` of a status without `bigint`. */
function modifiedAt({ mtimeNs }: BigIntStats): number {
  const second = 1_000_000_000n;
  return Number(mtimeNs / second) * 1000 + Number(mtimeNs % second) / 1e6;
}

function deferralsOf(
  deferred: Record<"candidates" | "files" | "bytes" | "reportRoots", number>,
  { maxCandidates, maxFiles, maxTotalBytes, maxReportRoots }: SignalScanLimits,
): SignalDeferral[] {
  const { candidates, files, bytes, reportRoots } = deferred;
  const deferrals: SignalDeferral[] = [
    {
      axis: "candidates",
      limit: maxCandidates,
      deferred: candidates,
      detail: `the board tree holds more than ${maxCandidates} markdown files; at least ${candidates} were not enumerated this pass. Archive completed packets and reports out of the board folder.`,
    },
    {
      axis: "files",
      limit: maxFiles,
      deferred: files,
      detail: `this pass read ${maxFiles} markdown files; ${files} older file(s) were not read. Newest files are read first, so agent returns are not delayed; archive completed packets to close the gap.`,
    },
    {
      axis: "bytes",
      limit: maxTotalBytes,
      deferred: bytes,
      detail: `this pass read ${maxTotalBytes} bytes of markdown; ${bytes} older file(s) did not fit. Newest files are read first.`,
    },
    {
      axis: "reportRoots",
      limit: maxReportRoots,
      deferred: reportRoots,
      detail: `board markdown named more than ${maxReportRoots} report roots; ${reportRoots} were not walked this pass. A packet's 'Mission source target' field is agent-writable, so this can be an agent widening the scan.`,
    },
  ];
  return deferrals.filter((deferral) => deferral.deferred > 0);
}
