import { stripDontDoPrefix } from "../../drift/textCheck/dontDo.js";
import { extractPacketDecisions } from "../../drift/textCheck/packetDecisions.js";
import { truncateWithEllipsis } from "../../lib/shortTexts.js";
import {
  appendCanonDecisionRecord,
  DECISION_CHARS,
  emptyContinuityCanon,
  MAX_DECISIONS,
} from "../canon/canonChanges.js";
import type { ProjectRecord } from "../project/projectRecord.js";

/** The most that one look takes over. */
const MAX_SEEDED = 25;

/**
 * The project with what these tasks ask for among its decisions. It only fills free places, so no
 * decision of the operator is pushed out, and what he removed doesn't come back.
 */
export function withSeededDecisions(
  project: ProjectRecord,
  packetTexts: readonly string[],
): ProjectRecord {
  const canon = project.canon ?? emptyContinuityCanon(project.id);
  const seeded = project.seededDecisions ?? [];
  const texts = newDecisionTexts(
    packetTexts,
    [...seeded, ...canon.decisions.map(({ decisionText }) => seedKey(decisionText))],
    Math.min(MAX_SEEDED, MAX_DECISIONS - canon.decisions.length),
  );
  if (texts.length === 0) return project;
  return {
    ...project,
    seededDecisions: [...seeded, ...texts.map(seedKey)],
    canon: texts.reduce(
      (grown, decisionText) =>
        appendCanonDecisionRecord(grown, { decisionText, alternatives: [], origin: "acceptance" })
          .canon,
      canon,
    ),
  };
}

function newDecisionTexts(
  packetTexts: readonly string[],
  knownKeys: readonly string[],
  limit: number,
): string[] {
  const known = new Set(knownKeys);
  const texts: string[] = [];
  for (const packetText of packetTexts) {
    for (const text of texts.length < limit ? extractPacketDecisions(packetText) : []) {
      if (texts.length >= limit) break;
      if (known.has(seedKey(text)) || stripDontDoPrefix(text) !== undefined) continue;
      known.add(seedKey(text));
      texts.push(text);
    }
  }
  return texts;
}

/** A decision as it is compared: as it would be stored, whatever its capitals. */
function seedKey(text: string): string {
  return truncateWithEllipsis(text.trim(), DECISION_CHARS).trim().toLowerCase();
}
