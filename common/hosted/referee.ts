/** Asks the hosted referee whether a return contradicts recorded decisions. */
import { plainLine } from "../lib/serviceWords.js";

export interface DriftCompareRequest {
  /** The company whose models the agent runs on. */
  primaryVendor: string;
  /** Further companies that the referee must not be from. */
  avoidVendors?: readonly string[];
  decisions: readonly { summary: string }[];
  agentReturn: string;
  /** `auto` means that the check began without the operator's click. */
  origin?: "auto";
}

export interface Contradiction {
  claim: string;
  agent_side: string;
  /** The agent wrote its side word for word. Otherwise it's the referee's own wording. */
  isQuote: boolean;
  referee_side: string;
}

/**
 * `ok` means that an independent referee gave a valid answer. Only then does an empty list mean
 * that there is no drift.
 */
export type DriftCompareResult =
  | {
      ok: true;
      contradictions: readonly Contradiction[];
      refereeVendor: string;
      refereeModel: string;
      seals: number | null;
      /** How many secrets were removed from what the referee read. */
      passagesRemoved: number;
    }
  | DriftCompareFailure;

export interface DriftCompareFailure {
  ok: false;
  error: "no_licence" | "expired" | "network" | "invalid_request" | "could_not_check";
  message: string;
  /** `held_by_boundary`: a rule of the operator forbade the check, and nothing was sent. */
  code?: "referee_not_independent" | "vendor_not_supported" | "held_by_boundary";
}

/** Whether these words stand in the text, as whole words and in the same order. */
export function standsIn(text: string, words: string): boolean {
  const quote = plainLine(words).replace(/^["'“”‘’«»….]+|["'“”‘’«»….]+$/g, "");
  const written = plainLine(text);
  const isWordAt = (place: number) => /[\p{L}\p{N}]/u.test(written.charAt(place));
  for (let at = written.indexOf(quote); quote && at !== -1; at = written.indexOf(quote, at + 1)) {
    if (!isWordAt(at - 1) && !isWordAt(at + quote.length)) return true;
  }
  return false;
}
