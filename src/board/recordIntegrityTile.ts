/*
 * Chooses the value, caption and tone of the tile on the record's integrity. As long as no
 * snapshot exists, it shows a dash with a caption that says whether reading failed or is still
 * going on. After that, the snapshot's verdict picks the entry.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { RecordVerdict } from "../../common/board/recordVerdict.js";
import { shownVerdictOf } from "./chainHead.js";
import { eventChainTexts } from "./eventChainProblem.js";
import { integrityLabels } from "./stateLabels.js";

interface IntegrityTile {
  valueText: string;
  caption?: string;
  tone?: "ok" | "bad";
  /** What the operator can do about it. */
  advice?: string;
}

/**
 * Two verdicts share this entry: `unanchored` and `cut-off` both read as a record that can't be
 * checked.
 */
const UNCONFIRMED: IntegrityTile = { valueText: integrityLabels.unverifiable, tone: "bad" };
/**
 * Entries without a tone make no judgement, such as a record with no linked entries.
 */
const TILES: Record<RecordVerdict["kind"] | "unreadable", IntegrityTile> = {
  valid: { valueText: integrityLabels.verified, tone: "ok" },
  nothing: { valueText: "—", caption: "no linked entries yet" },
  unrecorded: {
    valueText: "—",
    caption: eventChainTexts.unrecordedReadout,
    advice: eventChainTexts.unrecorded,
  },
  missing: { valueText: "Entries missing", tone: "bad" },
  broken: { valueText: eventChainTexts.changedTile, tone: "bad" },
  unanchored: UNCONFIRMED,
  "cut-off": UNCONFIRMED,
  unreadable: { valueText: "—", caption: eventChainTexts.unreadableCaption },
};

/** Never claims more than the record's snapshot has shown. */
export function recordIntegrityTile(
  ops: OpsSnapshot | null,
  readError: string | null,
): IntegrityTile {
  if (!ops) return readError ? TILES.unreadable : { valueText: "—", caption: "verifying…" };
  return TILES[shownVerdictOf(ops)];
}
