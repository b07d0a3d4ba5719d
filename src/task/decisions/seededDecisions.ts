import { stripDontDoPrefix } from "../../drift/textCheck/dontDo.js";
import { extractPacketDecisions } from "../../drift/textCheck/packetDecisions.js";
import { truncateWithEllipsis } from "../../lib/shortTexts.js";
import {
  appendCanonDecisionRecord,
  DECISION_CHARS,
  emptyContinuityCanon,
  MAX_DECISIONS,
} from "../../project/canonChanges.js";
import type { ProjectRecord } from "../../project/projectRecord.js";

/** How many decisions can be added at once. */
const MAX_SEEDED = 25;

/**
 * Adds what these tasks require to the project's decisions. It only fills free places, so that no
 * decision of the operator is lost, and it doesn't add again what he has removed. What an agent
 * `proposed` first isn't his decision, also where a later task repeats it.
 */
export function withSeededDecisions(
  project: ProjectRecord,
  packetTexts: readonly string[],
  proposed: readonly string[] = [],
): ProjectRecord {
  const canon = project.canon ?? emptyContinuityCanon(project.id);
  const seeded = project.seededDecisions ?? [];
  const texts = newDecisionTexts(
    packetTexts,
    proposed,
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
  proposed: readonly string[],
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
      if (!proposed.includes(packetText)) texts.push(text);
    }
  }
  return texts;
}

/** Normalizes a decision for comparison: shortened as it would be stored, and in lower case. */
function seedKey(text: string): string {
  return truncateWithEllipsis(text.trim(), DECISION_CHARS).trim().toLowerCase();
}
