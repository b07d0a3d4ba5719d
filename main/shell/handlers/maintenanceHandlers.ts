/*
 * Turns loosely typed payloads into arguments for the automatic lane records, the lock clean-up
 * and broadcasts. The three kinds fail differently. The records go through `onSafeBoard`, which
 * answers problems as `{ ok: false, reason }`, the lock request lets its errors reach the page,
 * and a broadcast ends in an error whatever it contains. A board path must pass
 * `assertBoardPathSafe` before the record or lock code receives it.
 */
import { AUTO_REGROUND_REFUSED } from "../../../common/board/lanes.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, textOrEmpty } from "../../../common/lib/json.js";
import { appendAutoReferee } from "../../board/lanes/autoReferee.js";
import { appendAutoReground } from "../../board/lanes/autoReground.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { clearStaleEventLock } from "../../record/clearLock.js";
import type { RequestHandlers } from "./requestHandlers.js";

/**
 * Records that the system creates by itself, clearing the append lock, and broadcasts, which this
 * build can't send.
 */
export function maintenanceHandlers() {
  return {
    // These two must never throw, because the page's drift check has to continue.
    "board:appendAutoReground": (_request, payload) =>
      onSafeBoard(payload, AUTO_REGROUND_REFUSED, (boardFolderPath, fields) =>
        appendAutoReground({
          boardFolderPath,
          taskId: textOrEmpty(fields.taskId),
          agentId: textOrEmpty(fields.agentId),
          regroundedDecisionId: textOrEmpty(fields.regroundedDecisionId),
          note: textOrEmpty(fields.note),
        }),
      ),
    "board:appendAutoReferee": (_request, payload) =>
      onSafeBoard(payload, "auto_referee refused: ", (boardFolderPath, fields) =>
        appendAutoReferee({
          boardFolderPath,
          taskId: textOrEmpty(fields.taskId),
          agentId: textOrEmpty(fields.agentId),
          signalId: textOrEmpty(fields.signalId),
          summary: textOrEmpty(fields.summary),
          decisionIds: Array.isArray(fields.decisionIds) ? fields.decisionIds.map(textOrEmpty) : [],
          outcome: textOrEmpty(fields.outcome),
          // A missing count becomes negative, which is always refused.
          contradictionCount:
            typeof fields.contradictionCount === "number" ? fields.contradictionCount : -1,
          ...(typeof fields.passagesRemoved === "number" && {
            passagesRemoved: fields.passagesRemoved,
          }),
          refereeVendor: typeof fields.refereeVendor === "string" ? fields.refereeVendor : null,
        }),
      ),

    "board:clearStaleLock"(_request, boardFolderPath, options) {
      // Without the fallback, an absent path would become the text `undefined` and look like a
      // folder name.
      const board = String(boardFolderPath ?? "");
      assertBoardPathSafe(board);
      // Only a literal `true` confirms. Absent options, or the text `"true"`, count as no
      // confirmation.
      const confirmUnreadable = isJsonObject(options) && options.confirmUnreadable === true;
      return clearStaleEventLock(board, { confirmUnreadable });
    },

    "fleet:dispatchBroadcast": (_request, payload) => refuseBroadcast(payload),
  } satisfies RequestHandlers;
}

/**
 * The `refused` prefix is used only for a missing board; later failures carry the error's own
 * message.
 */
async function onSafeBoard<Result>(
  payload: unknown,
  refused: string,
  append: (boardFolderPath: string, fields: JsonObject) => Promise<Result>,
): Promise<Result | { ok: false; reason: string }> {
  // A payload that isn't an object is treated as empty, so it ends at the missing board below and
  // not in an error.
  const fields = isJsonObject(payload) ? payload : {};
  const boardFolderPath = textOrEmpty(fields.boardFolderPath);
  if (!boardFolderPath) return { ok: false, reason: `${refused}boardFolderPath is required.` };
  try {
    assertBoardPathSafe(boardFolderPath);
    // The `await` matters: without it, a rejected append would bypass the `catch` and reach the
    // page as an error.
    return await append(boardFolderPath, fields);
  } catch (error) {
    return { ok: false, reason: errorMessageOf(error) };
  }
}

/** This build has no way to send broadcasts, so even a valid request is refused. */
function refuseBroadcast(payload: unknown): never {
  // Some calls below are written `return refuse(...)` because the compiler doesn't take a bare
  // call of this constant as the end of the function, and so wouldn't narrow the types after it.
  const refuse = (problem: string): never => {
    throw new Error(`fleetDispatchBroadcast: ${problem}`);
  };
  if (!isJsonObject(payload)) return refuse("input must be an object");
  const requireText = (value: unknown, name: string) => {
    // Only the empty string is refused; a single space passes.
    if (typeof value !== "string" || value === "") refuse(`${name} must be a non-empty string`);
  };
  // Checking stops at the first problem, so the order of the names decides which message the page
  // gets.
  for (const name of ["broadcastId", "missionId", "text"]) requireText(payload[name], name);
  const { targets, recordCount } = payload;
  if (!Array.isArray(targets) || targets.length === 0) {
    return refuse("targets must be a non-empty array");
  }
  // Positions count from zero: `["codex", ""]` is refused for `targets[1]`.
  for (const [index, target] of targets.entries()) requireText(target, `targets[${index}]`);
  for (const name of ["bundleHash", "scope", "dispatchedAt"]) requireText(payload[name], name);
  // `Number.isFinite` doesn't convert, so `"1"` is refused while 0 passes.
  if (!Number.isFinite(recordCount)) refuse("recordCount must be a finite number");
  throw new Error(
    "Broadcast transport is unavailable. Assign recorded tasks through Agent runs; no broadcast was sent.",
  );
}
