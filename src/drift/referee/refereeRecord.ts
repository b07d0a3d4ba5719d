/** Adds a referee's findings about one return to the board's record. */

import type { AutoRefereeRecordRequest } from "../../../common/board/lanes.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { Contradiction } from "../../../common/hosted/referee.js";
import { plainErrorText } from "../../lib/errorTexts.js";

export type SaveResult = { saved: true } | { saved: false; reason: string };

/** Never throws. */
export async function saveVerdict(
  bridge: Pick<TavrinBridge, "appendAutoReferee">,
  verdict: AutoRefereeRecordRequest,
): Promise<SaveResult> {
  try {
    const record = await bridge.appendAutoReferee(verdict);
    return record.ok ? { saved: true } : { saved: false, reason: record.reason };
  } catch (error) {
    return { saved: false, reason: plainErrorText(error) };
  }
}

const QUOTED_CONTRADICTIONS = 3;

/** Summarizes the findings. `noneFound` is the text for when there are none. */
export function findingOf(
  contradictions: readonly Contradiction[],
  noneFound: string,
): Pick<AutoRefereeRecordRequest, "outcome" | "contradictionCount" | "summary"> {
  const quotes = contradictions
    .slice(0, QUOTED_CONTRADICTIONS)
    .map(
      (each) => `${each.claim}: agent said ${each.agent_side}; referee read ${each.referee_side}`,
    );
  return {
    outcome: contradictions.length > 0 ? "confirmed" : "no_contradiction",
    contradictionCount: contradictions.length,
    summary: quotes.join(" | ") || noneFound,
  };
}
