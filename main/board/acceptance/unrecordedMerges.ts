import path from "node:path";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isText, membersOf } from "../../../common/lib/json.js";
import { pause } from "../../platform/heldFiles.js";
import { readProfileFile, writeProfileFile } from "../../platform/profileFiles.js";
import { makeDataFolder } from "../../platform/userFolders.js";
import { namesInFolder, removeQuietly } from "../../platform/wholeFiles.js";
import { appendEventLine, type NewBoardEvent } from "../../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { containsCommit } from "../../repository/git/containsCommit.js";

/** The record of a merge. */
interface PromotionRecord extends NewBoardEvent {
  type: "promotion";
  baseBranch: string;
  mergeCommit: string;
}

/** A merge that git is about to bring into the operator's branch, with what belongs on the record. */
interface UnrecordedMerge {
  boardFolderPath: string;
  repository: string;
  promotion: PromotionRecord;
}

const FOLDER = "merges";

/**
 * Git brings a merge to its end also without this process. So its record is kept in the data folder
 * until it is on the board. Returns how to forget it.
 */
export async function noteUnrecordedMerge(
  dataFolder: string,
  merge: UnrecordedMerge,
): Promise<() => Promise<void>> {
  const name = `${merge.promotion.mergeCommit}.json`;
  const file = path.join(makeDataFolder(dataFolder, FOLDER), name);
  await writeProfileFile(file, merge);
  return () => removeQuietly(file);
}

const FIRST_WAIT_MS = 1000;
const LONGEST_WAIT_MS = 60 * 60_000;

/**
 * Puts those merges on the record that an earlier process didn't see to their end. Git may still be
 * writing files, and a crash can have left the board locked, so this looks again until all are done.
 */
export async function recordEarlierMerges(dataFolder: string): Promise<void> {
  const folder = path.join(dataFolder, FOLDER);
  const names = (await namesInFolder(folder).catch(() => [])).filter((name) =>
    name.endsWith(".json"),
  );
  let files = names.map((name) => path.join(folder, name));
  for (let wait = FIRST_WAIT_MS; ; wait = Math.min(2 * wait, LONGEST_WAIT_MS)) {
    const areDone = await Promise.all(files.map(isDone));
    files = files.filter((_, at) => !areDone[at]);
    if (files.length === 0) return;
    await pause(wait, { ref: false });
  }
}

async function isDone(file: string): Promise<boolean> {
  const merge = unrecordedMergeIn(await readProfileFile(file));
  // Another program may hold the file, so it stays for the next start.
  if (merge === undefined) return true;
  try {
    if (!(await isRecorded(merge))) return false;
  } catch (error) {
    console.warn(`[merge] not on the record yet: ${errorMessageOf(error)} (${file})`);
    return false;
  }
  await removeQuietly(file);
  return true;
}

/** True also for a merge that never came into the branch, and has nothing to be recorded. */
async function isRecorded({
  boardFolderPath,
  repository,
  promotion,
}: UnrecordedMerge): Promise<boolean> {
  const { baseBranch, mergeCommit, id, at } = promotion;
  if (!(await containsCommit(repository, `refs/heads/${baseBranch}`, mergeCommit))) {
    return Date.now() - Date.parse(at) > LONGEST_WAIT_MS;
  }
  const eventPath = eventPathOf(boardFolderPath);
  const { chained } = await walkAnchoredEventChain(eventPath);
  if (!chained.some((record) => record.id === id)) await appendEventLine(eventPath, promotion);
  return true;
}

/** Undefined if the file is damaged, or can't be read. */
function unrecordedMergeIn(value: unknown): UnrecordedMerge | undefined {
  const { boardFolderPath, repository, promotion } = membersOf(value);
  const { id, at, baseBranch, mergeCommit, ...others } = membersOf(promotion);
  return isText(boardFolderPath) &&
    isText(repository) &&
    isText(id) &&
    isText(at) &&
    isText(baseBranch) &&
    isText(mergeCommit)
    ? {
        boardFolderPath,
        repository,
        promotion: { ...others, id, at, baseBranch, mergeCommit, type: "promotion" },
      }
    : undefined;
}
