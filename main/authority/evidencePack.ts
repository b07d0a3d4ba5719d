/**
 * Packs one project's history into an archive that ordinary tools can check: its mission logs, the
 * same events as a hash chain, and its disputes. The board is only read.
 */

import { mkdir, stat } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createGzip } from "node:zlib";
import { pack } from "tar-stream";
import type { EvidencePackResult } from "../../common/authority/evidencePack.js";
import type { MissionLine } from "../../common/authority/missions.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  membersOf,
  parseJson,
  prettyJson,
  textOrAbsent,
} from "../../common/lib/json.js";
import { byFixedCollation, slugOfText } from "../../common/lib/signalText.js";
import type { VerifyAttestation } from "../board/acceptance/verifyAttestation.js";
import { walkWithSecondLook } from "../board/lanes/secondLook.js";
import { hashOfFile } from "../platform/downloads.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { sha256 } from "../platform/sha256.js";
import { cutIntoSlices, flatMapLines } from "../platform/slices.js";
import { compactTimestamp } from "../platform/times.js";
import {
  namesInFolder,
  pathPresent,
  removeQuietly,
  writeTempSynced,
} from "../platform/wholeFiles.js";
import { eventPathOf } from "../record/headRecords.js";
import type { EvidenceManifest } from "./evidenceManifest.js";
import { evidenceReadme } from "./evidenceReadme.js";
import { LOG_SUFFIX, missionsFolder } from "./missionStore.js";
import { placePack } from "./packFiles.js";

interface EvidencePackRequest {
  projectId: string;
  projectName: string;
  projectKind: string;
  boardFolderPath: string;
  outputDir: string;
  corvaneVersion: string;
  /**
   * Its lanes add their tasks to those whose disputes belong in the pack, and it is packed as a
   * member of its own.
   */
  verifyAttestation?: VerifyAttestation;
  /**
   * Written as given into the manifest and read as a date for the filename's stamp. When absent,
   * the time of the build is used.
   */
  generatedAt?: string;
}

/**
 * The output folder is made before the history is searched, so a refusal for lack of events can
 * leave an empty folder behind.
 */
export async function buildEvidencePack(request: EvidencePackRequest): Promise<EvidencePackResult> {
  const { boardFolderPath, outputDir, projectId, verifyAttestation } = request;
  const { lanes = [] } = verifyAttestation ?? {};
  const refusal = (error: Extract<EvidencePackResult, { ok: false }>["error"], message: string) =>
    ({ ok: false, error, message }) as const;

  // A relative path is refused even if it exists, because its meaning would depend on the working
  // directory of the process.
  if (!path.isAbsolute(boardFolderPath) || !(await pathPresent(boardFolderPath))) {
    return refusal("board_folder_missing", `Board folder not found: ${boardFolderPath}`);
  }
  try {
    // Thrown inside the try so that a relative path gets the same refusal as a folder that can't
    // be made.
    if (!path.isAbsolute(outputDir)) throw new Error("the path must be an absolute one");
    await mkdir(outputDir, { recursive: true });
  } catch (error) {
    const reason = errorMessageOf(error);
    return refusal("output_dir_unwritable", `Could not create output dir ${outputDir}: ${reason}`);
  }
  const missions = await selectMissionLogs(boardFolderPath, projectId);
  // A log or lane without a task adds nothing: logs with tasks t1 and none, and a lane with t2,
  // give t1 and t2. If undefined got into the set, a filed dispute naming neither task nor project
  // would count as this project's.
  const taskIds = new Set<unknown>([...missions, ...lanes].flatMap(({ taskId }) => taskId ?? []));
  const authorityLines = await selectAuthorityLines(boardFolderPath, projectId, taskIds);
  // Either kind is enough. With disputes alone, missions.jsonl is empty and the chain head stays
  // at the genesis value.
  if (missions.length === 0 && authorityLines.length === 0) {
    return refusal(
      "no_missions_for_project",
      `No missions or authority events found for project ${projectId} in ${boardFolderPath}.`,
    );
  }
  try {
    // The await is needed here: a promise returned without it would reject outside this try, and
    // the caller would get an exception instead of a refusal.
    return await writePack(request, missions, authorityLines);
  } catch (error) {
    return refusal("write_failed", `Pack build failed: ${errorMessageOf(error)}`);
  }
}

function evidencePackFilename(projectName: string, generatedAt: Date): string {
  // The pattern serves only for its length of 13 characters, which cuts the stamp after the
  // minutes. Two packs of one project within the same minute therefore ask for the same filename.
  const stamp = compactTimestamp(generatedAt, { utc: true }).slice(0, "YYYYMMDDTHHMM".length);
  return `corvane-evidence-${projectSlug(projectName)}-${stamp}.tar.gz`;
}

function projectSlug(projectName: string): string {
  return slugOfText(projectName, 40) || "project";
}

// What belongs to the project

interface MissionLog {
  /**
   * Taken from the log's filename, not from what its lines say.
   */
  missionId: string;
  /** The task that the project was made for. Missing in older logs. */
  taskId: string | undefined;
  lines: readonly string[];
}

/**
 * A log belongs to the project if its first line is a mission_init with this project's id. Later
 * lines aren't consulted for that.
 */
async function selectMissionLogs(board: string, projectId: string): Promise<MissionLog[]> {
  const selected: (MissionLog & { at: string })[] = [];
  const folder = missionsFolder(board);
  for (const name of await namesInFolder(folder)) {
    if (!name.endsWith(LOG_SUFFIX)) continue;
    // An unreadable log counts as empty. It then has no mission_init and is passed over, so one
    // bad file doesn't stop the pack.
    const text = await readRegularFile(path.join(folder, name), "utf8").catch(() => "");
    const [first = ""] = text.trimStart().split("\n", 1);
    const init: MissionLine = membersOf(parseJson(first));
    if (init.type !== "mission_init" || init.projectId !== projectId) continue;
    selected.push({
      missionId: name.slice(0, -LOG_SUFFIX.length),
      taskId: textOrAbsent(init.taskId),
      at: typeof init.at === "string" ? init.at : "",
      lines: await flatMapLines(text, (line) => [line]),
    });
  }
  // Logs that began at the same time go by their id, not by the order in which the folder lists
  // them.
  return selected.sort(
    (a, b) => byFixedCollation(a.at, b.at) || byFixedCollation(a.missionId, b.missionId),
  );
}

/**
 * Records that name the project are its disputes, and later ones that name such a dispute settle it.
 * One from before there was a project names only its task. Lines outside the chain are left out,
 * because anybody could have written them. If the record is broken, all lines are kept and the pack
 * says so.
 */
async function selectAuthorityLines(
  board: string,
  projectId: string,
  taskIds: ReadonlySet<unknown>,
): Promise<string[]> {
  const text = await readRegularFile(eventPathOf(board), "utf8").catch(() => "");
  const walk = await walkWithSecondLook(eventPathOf(board)).catch(() => undefined);
  // Undefined turns the check against the chain off. An empty set would instead leave out every
  // line.
  const recorded = walk?.anchorValid
    ? new Set<unknown>(walk.chained.map(({ chainHash }) => chainHash))
    : undefined;
  // Filled while the lines are read in order, so a line can match only a dispute whose own record
  // came earlier.
  const disputes = new Set<unknown>();
  // With task t1 in the set, a dispute_filed for t1 that names no project is kept, but one for t1
  // that names another project isn't.
  const isOfProject = ({ type, taskId, projectId: named }: JsonObject) =>
    named === undefined ? type === "dispute_filed" && taskIds.has(taskId) : named === projectId;
  return await flatMapLines(text, (line) => {
    const { chainHash, disputeId, ...record } = membersOf(parseJson(line));
    if (recorded && !recorded.has(chainHash)) return [];
    if (!isOfProject(record)) return disputes.has(disputeId) ? [line] : [];
    // Only a present id is remembered. With undefined in the set, every line without a disputeId
    // would pass the test above.
    if (disputeId !== undefined) disputes.add(disputeId);
    return [line];
  });
}

// The chain

const GENESIS_PREVHASH = "0".repeat(64);

/** Members stand in the order in which they are written. */
interface EvidenceChainRecord {
  /**
   * Counts from 0 through all missions together, since they share one chain.
   */
  index: number;
  prevHash: string;
  /**
   * A hash over the previous hash and the event's original line, so that any tool can recompute it.
   */
  thisHash: string;
  /**
   * Empty if the event carries none of the known times.
   */
  at: string;
  type: string;
  missionId: string;
  /**
   * The parsed event, for reading. The hash is over the trimmed text of the line, so writing this
   * out again need not give the bytes that were hashed.
   */
  payload: JsonObject;
}

/**
 * Works in two passes, because a hash depends on the position of its event: first the events of
 * all missions are gathered and sorted, then they are linked. Lines that aren't JSON objects are
 * left out.
 */
async function deriveChainRecords(missions: readonly MissionLog[]): Promise<EvidenceChainRecord[]> {
  const slices = cutIntoSlices();
  const events: { missionId: string; at: string; line: string; payload: JsonObject }[] = [];
  for (const { missionId, lines } of missions) {
    for (const stored of lines) {
      const line = stored.trim();
      const payload = parseJson(line);
      if (isJsonObject(payload)) events.push({ missionId, at: timeOf(payload), line, payload });
      if (slices.isDue(line.length)) await slices.rest();
    }
  }
  events.sort((a, b) => {
    if (a.at && b.at && a.at !== b.at) return a.at < b.at ? -1 : 1;
    // For two events of the same mission this gives 0, and since the sort is stable they stay in
    // the order of their log.
    return a.missionId < b.missionId ? -1 : a.missionId > b.missionId ? 1 : 0;
  });

  const records: EvidenceChainRecord[] = [];
  let prevHash = GENESIS_PREVHASH;
  for (const [index, { missionId, at, line, payload }] of events.entries()) {
    // Record 0 hashes the genesis value followed by its line, and record 1 hashes the result
    // followed by its own line. Changing one line therefore changes its hash and those of all
    // later records.
    const thisHash = sha256(prevHash + line);
    const type = typeof payload.type === "string" ? payload.type : "unknown";
    records.push({ index, prevHash, thisHash, at, type, missionId, payload });
    prevHash = thisHash;
    if (slices.isDue(line.length)) await slices.rest();
  }
  return records;
}

/**
 * In order of preference: an event with both `at` and `failedAt` is placed by `at`.
 */
const TIMES = [
  "at",
  "dispatchedAt",
  "respondedAt",
  "invokedAt",
  "completedAt",
  "failedAt",
  "skippedAt",
];

function timeOf(event: JsonObject): string {
  const times = TIMES.map((key) => event[key]);
  // What is found is already a string, and toString only makes that plain to the compiler.
  return times.find((time) => typeof time === "string" && time !== "")?.toString() ?? "";
}

// The archive

interface Member {
  name: string;
  /**
   * Kept as bytes, so that the sizes and hashes in the manifest are those of the member as packed.
   */
  content: Buffer;
}

async function writePack(
  request: EvidencePackRequest,
  missions: readonly MissionLog[],
  authorityLines: readonly string[],
): Promise<EvidencePackResult> {
  const { projectId: id, projectName: name, projectKind: kind, verifyAttestation } = request;
  const { generatedAt = new Date().toISOString(), corvaneVersion } = request;
  // These are counted as events even where a line isn't a JSON object, so the count of events can
  // be higher than that of chain records.
  const missionLines = missions.flatMap(({ lines }) => lines);
  const chain = await deriveChainRecords(missions);
  const facts = {
    schemaVersion: 1,
    kind: "corvane.evidence-pack",
    generatedAt,
    corvaneVersion,
    project: { id, name, kind },
    counts: {
      missions: missions.length,
      events: missionLines.length,
      authorityEvents: authorityLines.length,
      chainRecords: chain.length,
    },
    chainHead: chain.at(-1)?.thisHash ?? GENESIS_PREVHASH,
  } as const;

  const readme = member("README.md", evidenceReadme(facts, verifyAttestation));
  const records = [
    member("missions.jsonl", await textOfLines(missionLines, (line) => line)),
    member("chain-records.jsonl", await textOfLines(chain, (record) => JSON.stringify(record))),
  ];
  if (authorityLines.length > 0) {
    const text = await textOfLines(authorityLines, (line) => line);
    records.push(member("authority-events.jsonl", text));
  }
  if (verifyAttestation) {
    records.push(member("verify-attestation.json", prettyJson(verifyAttestation)));
  }
  // The manifest contains this list, so it can't list its own hash. SHA256SUMS is made from the
  // same list and covers neither the manifest nor itself.
  const files = [...records, readme].map(({ name, content }) => ({
    name,
    sizeBytes: content.length,
    sha256: sha256(content),
  }));
  const manifest: EvidenceManifest = { ...facts, files };
  // Hash, two spaces and name are the form that `sha256sum -c` reads.
  const sums = files.map(({ name, sha256 }) => `${sha256}  ${name}\n`).join("");
  const members = [
    readme,
    member("manifest.json", prettyJson(manifest)),
    ...records,
    member("SHA256SUMS", sums),
  ];
  const filename = evidencePackFilename(name, new Date(generatedAt));
  const packPath = await writeArchive(members, request.outputDir, filename);
  return {
    ok: true,
    path: packPath,
    filename: path.basename(packPath),
    sizeBytes: (await stat(packPath)).size,
    sha256: await hashOfFile(packPath, "sha256"),
    missionCount: facts.counts.missions,
    eventCount: facts.counts.events,
    authorityEventCount: facts.counts.authorityEvents,
  };
}

function member(name: string, text: string): Member {
  return { name, content: Buffer.from(text) };
}

/**
 * The last line gets its line break too: entries a and b give "a\nb\n", and no entries give an
 * empty text.
 */
async function textOfLines<Entry>(
  entries: readonly Entry[],
  lineOf: (entry: Entry) => string,
): Promise<string> {
  const slices = cutIntoSlices();
  let text = "";
  for (const entry of entries) {
    const line = lineOf(entry);
    text += `${line}\n`;
    if (slices.isDue(line.length)) await slices.rest();
  }
  return text;
}

/** Writes to a temporary name first, so that a pack is always complete. */
async function writeArchive(
  members: readonly Member[],
  folder: string,
  filename: string,
): Promise<string> {
  const archive = pack();
  for (const { name, content } of members) archive.entry({ name, mtime: new Date() }, content);
  // Marks the end of the archive. Without it the pipeline would wait for more members.
  archive.finalize();
  let temporary = "";
  let failure: unknown;
  await pipeline(archive, createGzip(), async (bytes: AsyncIterable<Buffer>) => {
    try {
      temporary = await writeTempSynced(path.join(folder, filename), bytes);
    } catch (error) {
      // Kept for after the pipeline, whose own error might only say that the stream was closed
      // early.
      failure = error;
    }
  }).catch((error) => {
    // A failed write also ends the archive, but only the write's error tells the reason.
    throw failure ?? error;
  });
  // The error was caught inside the pipeline, which may therefore end as if all had gone well.
  if (failure) throw failure;
  try {
    // Without the await, the temporary file would be removed while placePack was still at work.
    return await placePack(temporary, folder, filename);
  } finally {
    await removeQuietly(temporary);
  }
}
