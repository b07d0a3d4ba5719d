/*
 * Sends the tower's sentences to the evidence service and returns the prose it writes, with the
 * model's name if there is one. Input is cut to 40 sentences of 500 characters each, so at most
 * 20,000 characters of them go out.
 */
import { textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { NARRATIVE_ENABLED } from "../../../common/product.js";
import {
  askService,
  EVIDENCE_SERVICE,
  EvidenceServiceError,
  isServiceConfigured,
} from "../../board/evidenceService.js";

/** A model's description of the board. Nothing depends on it. */
export interface TowerNarrative {
  prose: string;
  model?: string;
}

const MAX_SENTENCES = 40;
const SENTENCE_CHARS = 500;
const TIMEOUT_MS = 60_000;

export function towerNarrativeEnabled(): boolean {
  return isServiceConfigured(EVIDENCE_SERVICE) && NARRATIVE_ENABLED;
}

export async function synthesizeTowerNarrative(
  sentences: readonly string[],
): Promise<TowerNarrative> {
  // Checked here as well, so a caller that didn't ask towerNarrativeEnabled first gets an error
  // before askService runs.
  if (!towerNarrativeEnabled()) {
    const message = "Davuz narrative is feature-flagged OFF — no network call is made";
    throw new EvidenceServiceError("Veldrum", 0, "flag_off", message);
  }
  const { prose, text, model } = await askService(EVIDENCE_SERVICE, {
    part: "Veldrum",
    path: "/v1/veldrum/synthesize",
    body: {
      sentences: sentences
        .slice(0, MAX_SENTENCES)
        .map((sentence) => sentence.slice(0, SENTENCE_CHARS)),
    },
    timeoutMs: TIMEOUT_MS,
  });
  // Stays out of the result when empty, so `model` is either a usable name or no key.
  const writtenBy = textOrAbsent(model);
  return {
    prose: textOrAbsent(prose) ?? textOrEmpty(text),
    ...(writtenBy && { model: writtenBy }),
  };
}
