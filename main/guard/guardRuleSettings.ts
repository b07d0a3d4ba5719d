/*
 * Reads and changes the guard rules in a board's settings file on behalf of a caller whose input
 * isn't trusted to have the right shape. A save checks the request, waits its turn for the board,
 * compares the file's digest with the one the caller saw, writes the file and then appends an
 * event to the board's record. Each save that got its turn on a started board is answered together
 * with a fresh read, whose digest the next request has to carry. Failures come back as values with
 * a reason and a message.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import { GUARD_SETTINGS_FILE, type GuardChoice } from "../../common/guard/guardRuleControls.js";
import type {
  GuardRuleChange,
  GuardRulesRead,
  GuardRulesRefusal,
  GuardRulesSaveResult,
} from "../../common/guard/guardSettings.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { sha256 } from "../platform/sha256.js";
import { compactTimestamp } from "../platform/times.js";
import { readBytes, replaceUnlessChanged } from "../platform/wholeFiles.js";
import { appendBoardEventLine, recordedGuardSettingsRules } from "../record/appendEvent.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireBoardRoot,
  requireStartedBoard,
} from "../record/boardPathSafety.js";
import { applyGuardChanges, readGuardSettings } from "./guardSettingsFile.js";
import { unconfirmedChoices, withoutChoices } from "./milderRules.js";

/** The setting of each guard rule on a board. Creates nothing and never rejects. */
export async function readGuardRuleSettings(input: unknown): Promise<GuardRulesRead> {
  // The path check throws too, so it has to stay inside the block for the promise never to reject.
  try {
    const board = boardOf(input);
    await requireBoardRoot(board);
    return await readBoard(board);
  } catch (error) {
    return { ok: false, message: errorMessageOf(error) };
  }
}

async function readBoard(board: string): Promise<GuardRulesRead> {
  const filePath = settingsPath(board);
  // A failed read of the file becomes a value, so the recorded rules still reach the caller. An
  // error without a code is reported as EIO.
  const [file, recordedRules] = await Promise.all([
    readBytes(filePath).then(
      (bytes) => ({ bytes }),
      (error: unknown) => ({ readError: errorCodeOf(error) || "EIO" }),
    ),
    recordedGuardSettingsRules(board),
  ]);
  const place = { ok: true, filePath, recordedRules } as const;
  if ("readError" in file) {
    // The order of the spreads matters: reading undefined supplies the view of a board without a
    // file, and the later `state` replaces the one it brings.
    return {
      ...place,
      digest: null,
      ...file,
      ...readGuardSettings(undefined),
      state: "unreadable",
      unconfirmed: [],
    };
  }
  const view = readGuardSettings(file.bytes);
  // Choices that aren't confirmed are taken out of the settings and listed separately. The digest
  // still covers the whole file, because a save compares whole files.
  const unconfirmed = await unconfirmedChoices(board, file.bytes);
  const settings = withoutChoices(unconfirmed, view.settings);
  return { ...place, digest: digestOf(file.bytes), ...view, settings, unconfirmed };
}

/**
 * Shared by all saves in this process. Without it, two saves could both pass the digest check
 * before either one writes.
 */
const saves = createKeyedQueue();

/**
 * Changes rules, provided that the file is still as the page read it. The file is written first and
 * the change recorded afterwards. `notRecorded` in the answer means that only the second step
 * failed. Never rejects.
 */
export async function saveGuardRuleSettings(input: unknown): Promise<GuardRulesSaveResult> {
  const request = isJsonObject(input) ? input : {};
  const { baseDigest } = request;
  const changes = validChanges(request.changes);
  // An empty list passes here and is refused later as "no_changes". A missing digest doesn't count
  // as null, so a caller can't skip the comparison by leaving it out.
  if (!changes || !isDigest(baseDigest)) return refused("invalid");
  try {
    const board = boardOf(input);
    // In lower case, because some disks ignore letter case. Two boards that share a key merely wait
    // for each other.
    return await saves.run(path.resolve(board).toLowerCase(), async () => {
      // Asked only here, or a later request could overtake this one.
      await requireStartedBoard(board);
      const result = await save(board, changes, baseDigest);
      // The read happens before the queue lets the next save in, so its digest belongs to the
      // state this save left, unless something outside the queue edits the file.
      return { ...result, read: await readGuardRuleSettings(board) };
    });
  } catch (error) {
    // Reached by a bad path, a board that isn't started or a folder that can't be made. All of
    // these fail before the file is written.
    return { ok: false, reason: "board", message: `Nothing was saved: ${errorMessageOf(error)}` };
  }
}

/**
 * The outcome before the fresh read is added. A null `chainPosition` goes with `notRecorded`: the
 * file was saved, but the event wasn't.
 */
type Saved =
  | { ok: true; chainPosition: number | null; warning?: string; notRecorded?: string }
  | { ok: false; reason: GuardRulesRefusal; message: string };

async function save(
  board: string,
  changes: GuardRuleChange[],
  baseDigest: string | null,
): Promise<Saved> {
  const file = settingsPath(board);
  let bytes: Buffer | undefined;
  try {
    bytes = await readBytes(file);
  } catch {
    return refused("unreadable");
  }
  // An absent file has the digest null, so a request with null succeeds only while there is no
  // file.
  if (digestOf(bytes) !== baseDigest) return refused("changed");
  const applied = applyGuardChanges(bytes, changes);
  if (!applied.ok) return refused(applied.reason);

  // Made only after the refusals above, so a refused change doesn't leave a new folder behind.
  await makeBoardFolder(board, path.dirname(file));
  try {
    // The file can be edited by hand between the read and this write. The bytes from the read are
    // passed along so that such an edit is kept and the save is refused.
    if (!(await replaceUnlessChanged(file, bytes, applied.text))) return refused("changed");
  } catch (error) {
    const code = errorCodeOf(error) || errorMessageOf(error);
    const message = `guard.json couldn't be saved (${code}). Nothing was changed.`;
    return { ok: false, reason: "write_failed", message };
  }
  // `baseDigest` was found equal to the digest of the old file, so it can serve as the previous
  // one. It is null when this save created the file.
  return record(board, {
    changes: changes.map(({ rule, choice }) => ({
      rule,
      from: applied.from.get(rule),
      to: choice,
    })),
    fileSha256: sha256(applied.text),
    previousFileSha256: baseDigest,
  });
}

/**
 * The digests before and after tie the event to the exact contents of the file, not just to the
 * rules that were changed.
 */
interface GuardSettingsChange {
  changes: { rule: string; from: GuardChoice | undefined; to: GuardChoice }[];
  fileSha256: string;
  previousFileSha256: string | null;
}

/**
 * A failure here still answers with `ok: true`, because the file has already been replaced. The
 * six random hex digits keep ids apart when two events share a time stamp.
 */
async function record(board: string, change: GuardSettingsChange): Promise<Saved> {
  const now = new Date();
  const stamp = compactTimestamp(now, { utc: true });
  try {
    const { chainPosition, warning } = await appendBoardEventLine(board, {
      id: `guard-settings-${stamp}-${randomBytes(3).toString("hex")}`,
      type: "guard_settings",
      action: "change_rules",
      actor: "operator",
      ...change,
      at: now.toISOString(),
    });
    return { ok: true, chainPosition, ...(warning !== undefined && { warning }) };
  } catch (error) {
    return { ok: true, chainPosition: null, notRecorded: errorMessageOf(error) };
  }
}

/**
 * "board" and "write_failed" have no entry because their messages include the error at hand. A
 * refusal passed to `refused` without a text here doesn't compile.
 */
const REFUSED = {
  invalid: "The change could not be read, so nothing was saved.",
  changed:
    "guard.json changed after this page read it, so nothing was saved. The page now shows what is there.",
  unreadable:
    "guard.json in this board can't be read, so the app won't write over it. Nothing was saved. Fix or remove the file by hand.",
  disabled_not_a_list:
    'In guard.json, "disabled" is not a list, so the guard ignores it. The app won\'t replace it. Nothing was saved. Fix it by hand.',
  decisions_not_an_object:
    'In guard.json, "decisions" is not a set of rule names and answers, so the guard ignores it. The app won\'t replace it. Nothing was saved. Fix it by hand.',
  fixed: "That answer isn't a setting, so nothing was saved.",
  unknown_rule: "The guard has no rule by that name, so nothing was saved.",
  choice_not_offered: "That rule doesn't offer that choice, so nothing was saved.",
  not_preserved:
    "guard.json holds a value the app couldn't write back unchanged, so nothing was saved. Change the rule in the file by hand.",
  no_changes: "Nothing was chosen, so nothing was saved.",
} as const satisfies Partial<Record<GuardRulesRefusal, string>>;

function refused(reason: keyof typeof REFUSED) {
  return { ok: false, reason, message: REFUSED[reason] } as const;
}

// What a request may hold

const MAX_CHANGES = 40;
const MAX_RULE_ID = 100;

/**
 * One bad entry rejects the whole list, so a request is never carried out in part.
 */
function validChanges(list: unknown): GuardRuleChange[] | undefined {
  return Array.isArray(list) && list.length <= MAX_CHANGES && list.every(isChange)
    ? list
    : undefined;
}

/**
 * Choices must match exactly, so "Off" is refused. Rule ids may not contain control characters
 * such as a tab or a line break.
 */
function isChange(value: unknown): value is GuardRuleChange {
  if (!isJsonObject(value)) return false;
  const { rule, choice } = value;
  return (
    typeof rule === "string" &&
    rule.length >= 1 &&
    rule.length <= MAX_RULE_ID &&
    !/[\u0000-\u001f]/.test(rule) &&
    (choice === "deny" || choice === "ask" || choice === "off")
  );
}

/**
 * Only lower-case hex passes, since digests are compared as plain strings.
 */
function isDigest(value: unknown): value is string | null {
  return value === null || (typeof value === "string" && /^[0-9a-f]{64}$/.test(value));
}

/**
 * Takes either the bare path or a request that holds it, so reads and saves share the same checks.
 */
function boardOf(input: unknown): string {
  const board = isJsonObject(input) ? input.boardFolderPath : input;
  if (typeof board !== "string" || board.includes("\0") || !path.isAbsolute(board)) {
    throw new Error("guard rules: the board folder must be a full path");
  }
  assertBoardPathSafe(board);
  return board;
}

function settingsPath(board: string): string {
  return path.join(board, ".tavrin", GUARD_SETTINGS_FILE);
}

/**
 * An empty file has a digest like any other content, which keeps it distinct from an absent one.
 */
function digestOf(bytes: Uint8Array | undefined): string | null {
  return bytes === undefined ? null : sha256(bytes);
}
