/** The field that lists one decision per line, and the decisions that can be loaded into it. */
import type { CanonDecision } from "../../../common/board/canon.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { countNoun } from "../../lib/shortTexts.js";
import type { ProjectRecord } from "../../project/projectRecord.js";

/** How many lines can be added at once. */
const MAX_DECISION_LINES_PER_LOAD = 50;

/** Adds the lines that the field doesn't contain yet. Upper and lower case don't matter. */
export function mergeDecisionLines(field: string, candidates: readonly string[]): string {
  // Compared in lower case, but the field keeps its own spelling: "decision 3" blocks "Decision 3"
  // and stays as typed.
  const listed = new Set(linesOf(field).map((line) => line.toLowerCase()));
  const added: string[] = [];
  for (const candidate of candidates) {
    // Only lines that were really added count towards the limit. Candidates that are blank or
    // already listed are skipped without using up a place, so a second load reaches the ones left
    // over.
    if (added.length === MAX_DECISION_LINES_PER_LOAD) break;
    const line = candidate.trim();
    if (line === "" || listed.has(line.toLowerCase())) continue;
    // Without this, two candidates that differ only in case would both be added.
    listed.add(line.toLowerCase());
    added.push(line);
  }
  // Returns the field untouched, including any blank lines at its end, which the next step would
  // trim.
  if (added.length === 0) return field;
  // Trimming the end avoids a gap before the first new line. An empty field is filtered out, so
  // the result doesn't start with a line break.
  return [field.trimEnd(), ...added].filter((text) => text !== "").join("\n");
}

/** Removes each of these lines, if the operator hasn't changed it. */
export function withoutLines(field: string, lines: readonly string[]): string {
  // Unlike merging, this compares case as well, so a line whose case was edited stays. Only the
  // field's lines are trimmed here, so `lines` must come in trimmed.
  const leaving = new Set(lines);
  return field
    .split("\n")
    .filter((line) => !leaving.has(line.trim()))
    .join("\n");
}

export function linesOf(field: string): string[] {
  return field
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
}

/** A recorded decision as one line of the field. */
export function decisionLine({ decisionText }: CanonDecision): string {
  // `linesOf` splits at line breaks, so a break left in the text would count as two decisions.
  return singleLine(decisionText);
}

type DecidedProject = Pick<ProjectRecord, "title" | "isDogfood" | "canon">;

export function projectsWithDecisions<Project extends DecidedProject>(
  projects: readonly Project[],
): Project[] {
  // A project may have no canon at all, which counts the same as an empty list.
  return projects.filter(({ canon }) => canon && canon.decisions.length > 0);
}

export function projectDecisionOption({ title, isDogfood, canon }: DecidedProject): string {
  const count = canon?.decisions.length ?? 0;
  return `${title}${isDogfood ? " (sample)" : ""} — ${countNoun(count, "recorded decision")}`;
}

/**
 * `total` is always `added` + `alreadyListed` + `notLoaded`.
 */
interface DecisionLoadCounts {
  /** The new text of the field. */
  text: string;
  total: number;
  added: number;
  alreadyListed: number;
  notLoaded: number;
}

export function loadProjectDecisions(
  field: string,
  { canon }: Pick<ProjectRecord, "canon">,
): DecisionLoadCounts {
  const candidates = (canon?.decisions ?? []).map(decisionLine).filter((text) => text !== "");
  const text = mergeDecisionLines(field, candidates);
  const listed = linesOf(field).map((line) => line.toLowerCase());
  const known = new Set(listed);
  // A set, so a decision recorded twice counts once as new and once as already listed. For "A",
  // "a" and "B" with an empty field, `total` is 3, `fresh` holds 2, `added` is 2 and
  // `alreadyListed` is 1.
  const fresh = new Set(
    candidates.map((line) => line.toLowerCase()).filter((line) => !known.has(line)),
  );
  const added = linesOf(text).length - listed.length;
  const total = candidates.length;
  const alreadyListed = total - fresh.size;
  return { text, total, added, alreadyListed, notLoaded: fresh.size - added };
}

export function decisionLoadMessage(title: string, counts: DecisionLoadCounts): string {
  const { total, added, alreadyListed, notLoaded } = counts;
  if (total === 0) return `"${title}" has no recorded decisions to load.`;
  // The limit is above zero, so anything new would have led to at least one added line. Zero
  // therefore means that all are listed, not that some were left out.
  if (added === 0) {
    const are = total === 1 ? "is" : "are";
    return `All ${countNoun(total, "recorded decision")} from "${title}" ${are} already listed.`;
  }
  // A sentence whose count is zero becomes `false` and is filtered out before joining.
  return [
    `Loaded ${countNoun(added, "recorded decision")} from "${title}".`,
    alreadyListed > 0 && `${alreadyListed} already listed.`,
    notLoaded > 0 &&
      `${notLoaded} not loaded — one load adds at most ${MAX_DECISION_LINES_PER_LOAD}.`,
  ]
    .filter(Boolean)
    .join(" ");
}
