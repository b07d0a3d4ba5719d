/*
 * Serves and updates the facts in project-truth.json together with a log in which each line holds
 * a full copy of the facts, linked by hash to the line before. A read checks the whole chain and,
 * separately, compares the facts with the last entry. A change runs under the lock of the board's
 * event log: it verifies the log, merges the new lists into the last entry's facts, appends the
 * result and then replaces the facts file. If it stops between the two writes, the log is ahead,
 * and the next change goes on from there.
 */
import path from "node:path";
import type { ProjectTruthRead, TruthLogCheck } from "../../common/board/boardRecord.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  parseJson,
  prettyJson,
  textOrAbsent,
} from "../../common/lib/json.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import { withEventLogLock } from "../record/appendLock.js";
import { assertBoardPathSafe } from "../record/boardPathSafety.js";
import { chainCanonicalJson } from "../record/chainCanonicalJson.js";
import { appendDurableLine } from "../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../record/effects.js";
import { computeChainHash, isHashedRight } from "../record/eventChain.js";

/**
 * A board keeps facts about the project, and a chained log of every change to them. Agents write
 * both through their tools. Whatever can't be read never counts as verified.
 */

export async function readProjectTruth(
  boardFolderPath: string,
  effects: BoardEffects = realEffects,
): Promise<ProjectTruthRead> {
  assertBoardPathSafe(boardFolderPath);
  const recordFolder = recordFolderOf(boardFolderPath);
  // Used up to three times: without the lock, again under it, and once more without it if that
  // attempt fails.
  const read = () => readProjectTruthOnce(recordFolder, effects);
  const first = await read();
  // The facts are read before the log, so a change that lands in between looks like an edit by
  // hand. Other results are returned without waiting for the lock.
  if (first.recordVsChain !== "differs") return first;
  // A change writes first the log and then the facts, both under this lock.
  return withEventLogLock(path.join(recordFolder, "events.jsonl"), read, { effects }).catch(read);
}

function recordFolderOf(boardFolderPath: string): string {
  // Accepts the board or its record folder: "/work" becomes "/work/.tavrin", while "/work/.Tavrin"
  // stays as it is.
  return path.basename(boardFolderPath).toLowerCase() === ".tavrin"
    ? boardFolderPath
    : path.join(boardFolderPath, ".tavrin");
}

/** Each list that is given replaces the old one; the others stay. */
interface ProjectTruthChange {
  products?: JsonObject[];
  decisions?: JsonObject[];
  state?: string[];
}

/** Refuses to add to a log that doesn't verify, because the new entry would make it look intact. */
export async function changeProjectTruth(
  boardFolderPath: string,
  change: ProjectTruthChange,
  changedBy: string,
  effects: BoardEffects = realEffects,
): Promise<void> {
  const recordFolder = recordFolderOf(boardFolderPath);
  const logFile = path.join(recordFolder, LOG_FILE);
  // The lock spans the read and both writes. Otherwise two changes could build on the same last
  // entry and append the same position twice.
  await withEventLogLock(
    path.join(recordFolder, "events.jsonl"),
    async () => {
      // Reads without locking, because the lock is already held here.
      const { present, truth, chain } = await readProjectTruthOnce(recordFolder, effects);
      const log = await readTruthLog(logFile, effects.files);
      // For a missing facts file the read reports a verified chain without looking at the log, so
      // the log is verified here. The read's own result counts when the file is there but gave no
      // facts.
      const { why } = present && truth === null ? chain : verifyProjectTruthLog(log);
      // The second condition also narrows the type, so that the lines and the size can be used
      // below.
      if (why || "unreadable" in log) {
        throw new Error(
          `The project's truth can't be changed, because what is there can't be trusted (${why}). Nothing was written. Ask the operator to look at ${logFile}.`,
        );
      }
      const updated = new Date().toISOString();
      // With an empty log this has no members, so chainPrev becomes null and the position 1.
      const last = membersOf(parseJson(log.lines.at(-1) ?? ""));
      // The file counts only until the first change, or an edit of it would become an agent's word.
      const before = log.lines.length > 0 ? last.truth : truth;
      // The order of the spreads decides: given lists replace the earlier ones, and the time and
      // author come last so that neither source can override them. For example, state ["a"] with
      // products, changed by state ["b"], gives state ["b"] and the same products.
      const changed = {
        ...membersOf(before),
        ...definedMembers(change),
        updated,
        updated_by: changedBy,
      };
      const chainPrev = textOrAbsent(last.chainHash) ?? null;
      // The log has just been verified, so its number of lines is also the last position: after
      // two lines the new entry gets 3.
      const entry = { truth: changed, at: updated, chainPrev, chainPosition: log.lines.length + 1 };
      // Computed before chainHash is added, since an entry can't contain its own hash while being
      // hashed.
      const chainHash = computeChainHash(entry, chainPrev);
      // The size that was read goes along, so that the entry isn't added to a log other than the
      // one verified above. This must come before the facts file is written, because later changes
      // build on the log.
      await appendDurableLine(logFile, JSON.stringify({ ...entry, chainHash }), log.size, effects);
      const text = prettyJson(changed);
      await writeFileAtomic(path.join(recordFolder, RECORD_FILE), text, { effects });
    },
    { effects },
  );
}

/**
 * A member that is present but undefined would overwrite the old list when spread, and the list
 * would then be missing from the JSON.
 */
function definedMembers(change: ProjectTruthChange): JsonObject {
  return Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined));
}

const RECORD_FILE = "project-truth.json";
const LOG_FILE = "project-truth-log.jsonl";

async function readProjectTruthOnce(
  recordFolder: string,
  { files }: BoardEffects,
): Promise<ProjectTruthRead> {
  // Something is there but can't be used, so present stays true, and no comparison with the log is
  // given.
  const unverified = (why: string): ProjectTruthRead => ({
    present: true,
    truth: null,
    chain: { verified: false, length: 0, why },
  });
  let text: string;
  try {
    text = await files.readFile(path.join(recordFolder, RECORD_FILE), "utf8");
  } catch (error) {
    const code = errorCodeOf(error);
    // Only ENOENT means that there is no record. Any other failure is reported, as in
    // "project-truth.json unreadable (EISDIR)".
    return code === "ENOENT"
      ? { present: false, truth: null, chain: { verified: true, length: 0 } }
      : unverified(`project-truth.json unreadable (${code || "read error"})`);
  }
  const truth = parseJson(text);
  // A list or null is valid JSON and passes here; the comparison below then deals with it.
  if (truth === undefined) return unverified("project-truth.json is unparseable");
  const log = await readTruthLog(path.join(recordFolder, LOG_FILE), files);
  // The two results are independent: a damaged early entry fails the chain even if the facts equal
  // the last entry.
  return {
    present: true,
    truth,
    chain: verifyProjectTruthLog(log),
    recordVsChain: servedRecordVsChain(truth, log),
  };
}

/** With its size in bytes. */
type TruthLogLines = { lines: string[]; size: number } | { unreadable: string };

async function readTruthLog(file: string, files: BoardEffects["files"]): Promise<TruthLogLines> {
  try {
    // Read as bytes, because the size must count bytes and not characters.
    const bytes = await files.readFile(file);
    const lines = bytes.toString().split("\n");
    // Drops blank lines and trailing carriage returns: "a\r\n\nb\n" gives "a" and "b". The size
    // still covers the whole file.
    return { lines: lines.flatMap((line) => line.trim() || []), size: bytes.length };
  } catch (error) {
    const code = errorCodeOf(error);
    // A missing log is an empty one, which lets the first change start it.
    return code === "ENOENT" ? { lines: [], size: 0 } : { unreadable: code || "read error" };
  }
}

/** Unlike in the board's own log, every line must be chained, and no head record marks the end. */
function verifyProjectTruthLog(log: TruthLogLines): TruthLogCheck {
  if ("unreadable" in log) {
    return { verified: false, length: 0, why: `truth log unreadable (${log.unreadable})` };
  }
  // Counts every line, also those after a break: two entries followed by "{" give length 3 and
  // brokenAt 3.
  const { length } = log.lines;
  let previous: string | null = null;
  for (const [index, line] of log.lines.entries()) {
    const entry = parseJson(line);
    const why = entryDefect(line, entry, previous, index + 1);
    if (why) return { verified: false, length, brokenAt: index + 1, why };
    previous = isJsonObject(entry) && typeof entry.chainHash === "string" ? entry.chainHash : null;
  }
  return { verified: true, length };
}

function entryDefect(
  line: string,
  entry: JsonValue | undefined,
  previous: string | null,
  position: number,
): string | undefined {
  if (entry === undefined) return "unparseable log line";
  // Compared strictly, so a position "1" as text fails, and so does a first entry that lacks
  // chainPrev instead of holding null.
  if (!isJsonObject(entry) || entry.chainPrev !== previous || entry.chainPosition !== position) {
    return "chain linkage mismatch";
  }
  // The raw line is needed too, because parsing can lose what the text held, such as a member
  // named twice.
  return isHashedRight(line, entry, previous)
    ? undefined
    : "hash mismatch (content altered after recording)";
}

/** Whether the facts equal those in the log's last entry. Compares the values, not the bytes. */
function servedRecordVsChain(
  truth: JsonValue,
  log: TruthLogLines,
): ProjectTruthRead["recordVsChain"] {
  if ("unreadable" in log) return "unreadable";
  const line = log.lines.at(-1);
  if (line === undefined) return "not-chained";
  const last = parseJson(line);
  if (!isJsonObject(last) || !isJsonObject(last.truth)) return "unreadable";
  // Comes after the checks of the log, so a list without any log is "not-chained" and not
  // "differs".
  if (!isJsonObject(truth)) return "differs";
  try {
    // Throws for values that have no canonical form; that must not make the whole read fail.
    return chainCanonicalJson(truth) === chainCanonicalJson(last.truth) ? "matches" : "differs";
  } catch {
    return "unreadable";
  }
}
