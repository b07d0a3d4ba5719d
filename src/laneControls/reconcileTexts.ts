/**
 * Texts for the comparison of an agent's statements with its own evidence. They must not claim more
 * than that shows.
 */

const METHOD_BANNERS: Readonly<Record<string, string>> = {
  "llm-nli": "Governed NLI — reconciled against the supplied evidence.",
  "lexical-fallback":
    "Lexical fallback (no NLI key) — flags unconfirmed claims only; it cannot detect contradictions.",
};

export function reconcileMethodBanner(method: string): string {
  const banner = Object.hasOwn(METHOD_BANNERS, method) ? METHOD_BANNERS[method] : undefined;
  return banner ?? "No checkable claims were found in the narrative.";
}

export const reconcileAlignedText =
  "No divergence between the narrative and its own evidence (ordinal check, not a correctness judgment).";
export const reconcileNoClaimsText =
  "No checkable claims were found in the narrative — nothing was reconciled.";
