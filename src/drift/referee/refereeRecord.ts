/** Adds a referee's findings about one return to the board's record. */

import type { AutoRefereeRecordRequest } from "../../../common/board/lanes.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareResult } from "../../../common/hosted/referee.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { quoted, removedPassagesText } from "./refereeTexts.js";

/**
 * `reason` is put in brackets within a sentence, so it should be a phrase without a full stop.
 */
export type SaveResult = { saved: true } | { saved: false; reason: string };

const ONE_VERDICT = "the record keeps the first check of each return";

/** Never throws. */
export async function saveVerdict(
  bridge: Pick<TavrinBridge, "appendAutoReferee">,
  verdict: AutoRefereeRecordRequest,
): Promise<SaveResult> {
  try {
    const record = await bridge.appendAutoReferee(verdict);
    if (!record.ok) return { saved: false, reason: record.reason };
    // A duplicate counts as not saved although the call succeeded, because the board keeps the
    // earlier verdict and not this one.
    return record.alreadyRecorded ? { saved: false, reason: ONE_VERDICT } : { saved: true };
  } catch (error) {
    return { saved: false, reason: plainErrorText(error) };
  }
}

type CheckedReturn = Pick<
  Extract<DriftCompareResult, { ok: true }>,
  "contradictions" | "passagesRemoved"
>;

/**
 * Limits only the quotes in the summary. With five contradictions, three are quoted, but
 * `contradictionCount` is still 5.
 */
const QUOTED_CONTRADICTIONS = 3;

/** Summarizes the findings. `noneFound` is the text for when there are none. */
export function findingOf(
  { contradictions, passagesRemoved }: CheckedReturn,
  noneFound: string,
): Pick<
  AutoRefereeRecordRequest,
  "outcome" | "contradictionCount" | "passagesRemoved" | "summary"
> {
  const quotes = contradictions
    .slice(0, QUOTED_CONTRADICTIONS)
    .map(({ claim, agent_side, quote, referee_side }) => {
      // Only the agent's literal words get quotation marks. Without a quote, the text says that
      // the wording is the referee's, so nobody takes it for the agent's.
      const agent = quote ? `agent said ${quoted(quote)}` : `in the referee's words, ${agent_side}`;
      return `${claim}: ${agent}; referee read ${referee_side}`;
    });
  // The note on removed passages goes first, where shortening can't reach it. `noneFound` steps in
  // when there are no quotes, so the summary is never empty as long as that text isn't.
  return {
    outcome: contradictions.length > 0 ? "confirmed" : "no_contradiction",
    contradictionCount: contradictions.length,
    passagesRemoved,
    // The end of a long summary is cut off.
    summary: [removedPassagesText(passagesRemoved), quotes.join(" | ") || noneFound]
      .filter(Boolean)
      .join(" | "),
  };
}
