/*
 * The two exported functions take an unknown value and build a new object from it, field by field,
 * so properties that aren't named here are not carried over. Their checks run inside
 * `withoutBadInput`, where a thrown `BadInput` becomes a console warning and the result undefined.
 * Another kind of error goes on to the caller.
 */
import { DISPATCH_CANON_MAX_CHARS } from "../../../common/board/canon.js";
import type { DispatchCanon } from "../../../common/board/dispatch.js";
import type { WendrelBundle, WendrelBundleRecord } from "../../../common/board/evidenceLinks.js";
import { isJsonObject, textOrNull } from "../../../common/lib/json.js";
import { singleLine } from "../../../common/lib/signalText.js";

/**
 * Validates two optional parts of the brief that come from the page. An invalid one is logged and
 * left out, and never stops a dispatch.
 */

export function sanitizeWendrelBundle(raw: unknown): WendrelBundle | undefined {
  return withoutBadInput("[wendrel] dispatch bundle dropped", raw, () => {
    if (typeof raw !== "object") throw new BadInput("not an object");
    // Null has already been turned away by `withoutBadInput`. An object that `isJsonObject`
    // doesn't accept yields no fields here and so fails the check below.
    const { bundleHash, scope, assembledAt, records, truncated, note } = isJsonObject(raw)
      ? raw
      : {};
    if (
      typeof bundleHash !== "string" ||
      typeof scope !== "string" ||
      typeof assembledAt !== "string" ||
      !Array.isArray(records)
    ) {
      throw new BadInput("missing required fields");
    }
    // One bad record throws in `bundleRecord` and so drops the whole bundle, not just that record.
    // `truncated` must be exactly true: the text "true" or the number 1 gives false.
    return {
      bundleHash,
      scope,
      assembledAt,
      records: records.map(bundleRecord),
      truncated: truncated === true,
      note: textOrNull(note),
    };
  });
}

function bundleRecord(record: unknown, index: number): WendrelBundleRecord {
  if (typeof record !== "object" || record === null) {
    throw new BadInput(`record[${index}] invalid`);
  }
  const { id, recordType, sourceRef, contentText, thisRecordHash } = isJsonObject(record)
    ? record
    : {};
  if (
    typeof id !== "string" ||
    typeof recordType !== "string" ||
    typeof contentText !== "string" ||
    typeof thisRecordHash !== "string"
  ) {
    throw new BadInput(`record[${index}] missing fields`);
  }
  return { id, recordType, sourceRef: textOrNull(sourceRef), contentText, thisRecordHash };
}

export function sanitizeContinuityCanon(raw: unknown): DispatchCanon | undefined {
  return withoutBadInput("[continuity-canon] dispatch canon dropped", raw, () => {
    if (!isJsonObject(raw)) throw new BadInput("not an object");
    const { projectId, decisionCount } = raw;
    if (typeof projectId !== "string" || projectId.trim() === "") {
      throw new BadInput("missing projectId");
    }
    if (!Array.isArray(raw.lines)) throw new BadInput("lines is not an array");
    const lines = raw.lines.map((line: unknown, index) => {
      if (typeof line !== "string") throw new BadInput(`lines[${index}] not a string`);
      // A line break could start a new section in the brief.
      return line.replace(/[\r\n]+/g, " ");
    });
    // Each line counts one character more than its length, so "ab" and "cde" make 3 + 4 = 7. The
    // sum is taken after line breaks were replaced, and a total equal to the cap still passes.
    const total = lines.reduce((sum, line) => sum + line.length + 1, 0);
    if (total > DISPATCH_CANON_MAX_CHARS) {
      throw new BadInput(
        `payload ${total} chars exceeds the ${DISPATCH_CANON_MAX_CHARS}-char hard cap`,
      );
    }
    // A wrong `decisionCount` doesn't drop the canon: 2.7 becomes 2, while -1, NaN and "3" become
    // 0.
    return {
      projectId: singleLine(projectId),
      lines,
      decisionCount:
        typeof decisionCount === "number" && Number.isFinite(decisionCount) && decisionCount >= 0
          ? Math.floor(decisionCount)
          : 0,
      snapshotRecordId: lineOrNothing(raw.snapshotRecordId),
      snapshotVerifyUrl: lineOrNothing(raw.snapshotVerifyUrl),
    };
  });
}

class BadInput extends Error {}

function withoutBadInput<Input>(label: string, raw: unknown, read: () => Input): Input | undefined {
  if (raw === undefined || raw === null) return undefined;
  try {
    return read();
  } catch (error) {
    // An error of another class is a fault in the program rather than in the input, so it isn't
    // swallowed.
    if (!(error instanceof BadInput)) throw error;
    console.warn(`${label}: ${error.message}`);
    return undefined;
  }
}

/**
 * The `||` also turns a text that `singleLine` leaves empty into undefined.
 */
function lineOrNothing(value: unknown): string | undefined {
  return typeof value === "string" ? singleLine(value) || undefined : undefined;
}
