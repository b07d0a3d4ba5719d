import path from "node:path";
import type { RecordLine } from "../../../common/board/recordTypes.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { membersOf, parseJson } from "../../../common/lib/json.js";
import { shownName } from "../../../common/lib/signalText.js";
import { errorCodeOf, isMissing, retryWhileHeld } from "../../platform/heldFiles.js";
import { writeFileAtomic } from "../../platform/wholeFiles.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";

/**
 * A dispatch writes two instruction files before its record. If the record can't be written, they
 * must go, because an agent could be given them. A companion program uses the same sentences.
 */

/** How long to retry while another program holds the file open. After that the file is renamed. */
const RETRY = { pauseMs: 25, budgetMs: 2000 };
/** Agents are only ever given `.md` files, so this ending puts a file out of reach. */
const SET_ASIDE_SUFFIX = ".not-started";

/** The files of a dispatch that isn't on the record yet. */
export interface UnlandedStart {
  boardFolderPath: string;
  instructionPath: string;
  handoffPath: string;
  /** The content of the hand-off file before this dispatch; undefined when it didn't exist. */
  earlierHandoff: Uint8Array | undefined;
}

type DispatchOnRecord = "landed" | "absent" | { unknown: string };

/**
 * Whether a dispatch got onto the record although its append failed. An incomplete line doesn't
 * count.
 */
export async function findDispatchOnRecord(
  eventPath: string,
  dispatchId: string,
  effects = realEffects,
): Promise<DispatchOnRecord> {
  let log: string;
  try {
    log = await effects.files.readFile(eventPath, "utf8");
  } catch (error) {
    if (isMissing(error)) return "absent";
    const name = error instanceof Error ? error.name : "";
    return { unknown: errorCodeOf(error) || name || "unknown error" };
  }
  const found = log.split("\n").some((line) => {
    const record: RecordLine = line.includes(dispatchId) ? membersOf(parseJson(line)) : {};
    return record.type === "dispatch" && record.id === dispatchId;
  });
  return found ? "landed" : "absent";
}

/**
 * Removes the files, then throws the original error. The message names each file that couldn't be
 * removed.
 */
export async function takeBackUnlanded(
  start: UnlandedStart,
  error: unknown,
  effects = realEffects,
): Promise<never> {
  const { boardFolderPath, instructionPath, handoffPath, earlierHandoff } = start;
  const sentences: string[] = [];
  const instructionKept = await withdrawStartFile(instructionPath, effects);
  if (instructionKept !== null) {
    sentences.push(
      dispatchFileNotRemovedText(
        "its task instructions",
        boardRelativePath(boardFolderPath, instructionPath),
        instructionKept,
      ),
    );
  }
  const handoffFile = boardRelativePath(boardFolderPath, handoffPath);
  const handoff = await restoreStartFallback(handoffPath, earlierHandoff, effects);
  if (handoff.outcome === "left") {
    const what = "the fallback task instructions that hold it";
    sentences.push(dispatchFileNotRemovedText(what, handoffFile, handoff.code));
  }
  if (handoff.outcome === "removed") {
    sentences.push(
      `The earlier fallback task instructions (${handoffFile}) couldn't be put back as they were (${handoff.code}), so the file was removed (or renamed with ${SET_ASIDE_SUFFIX}) instead, and its earlier words are gone.`,
    );
  }
  if (sentences.length === 0) throw error;
  const message = errorMessageOf(error);
  throw new Error([message, ...sentences].join(" "), { cause: error });
}

/**
 * Null when no agent can be given the file any more, otherwise the code of the error that prevented
 * it.
 */
async function withdrawStartFile(file: string, effects = realEffects): Promise<string | null> {
  try {
    await retryWhileHeld(() => effects.files.unlink(file), { ...RETRY, clock: effects });
    return null;
  } catch (error) {
    if (isMissing(error)) return null;
    try {
      await effects.files.rename(file, file + SET_ASIDE_SUFFIX);
      return null;
    } catch {
      return codeOf(error);
    }
  }
}

type Restored = { outcome: "restored" } | { outcome: "removed" | "left"; code: string };

/** Restores the earlier text. If that fails, the new text must not stay either. */
async function restoreStartFallback(
  file: string,
  earlier: Uint8Array | undefined,
  effects: BoardEffects,
): Promise<Restored> {
  let writeCode: string | undefined;
  if (earlier) {
    try {
      await writeFileAtomic(file, earlier, { effects });
      return { outcome: "restored" };
    } catch (error) {
      writeCode = codeOf(error);
    }
  }
  const kept = await withdrawStartFile(file, effects);
  if (kept !== null) return { outcome: "left", code: kept };
  return writeCode === undefined
    ? { outcome: "restored" }
    : { outcome: "removed", code: writeCode };
}

function codeOf(error: unknown): string {
  return errorCodeOf(error) || "unknown error";
}

/** Relative to the board, with forward slashes and without misleading characters. */
function boardRelativePath(boardFolderPath: string, file: string): string {
  return shownName(path.relative(boardFolderPath, file).split(path.sep).join("/"));
}

function dispatchFileNotRemovedText(what: string, file: string, code: string): string {
  return `This start was not recorded, but ${what} couldn't be removed (${file}: ${code}), so an agent could still be given them. Delete that file before you start this task again.`;
}

export function dispatchStateUnknownText(code: string): string {
  return `This start may or may not have been saved: the board's record couldn't be read back to check (${code}). Its task instructions were kept, so an agent can still be given them. Check the board's record (Verify chain) to see whether it was recorded before you start this task again.`;
}

/** The refusal of a dispatch that couldn't be undone if it failed. */
export function fallbackUnreadableText(
  { boardFolderPath, handoffPath }: Pick<UnlandedStart, "boardFolderPath" | "handoffPath">,
  error: unknown,
): string {
  const file = boardRelativePath(boardFolderPath, handoffPath);
  return `Nothing was started: the fallback task instructions for this agent (${file}) couldn't be read (${codeOf(error)}), so they couldn't be put back if this start failed. Nothing was recorded. If another program has the file open, wait a moment and try again.`;
}
