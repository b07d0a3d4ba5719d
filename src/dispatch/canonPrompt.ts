import {
  type CanonDecision,
  CONTINUITY_CANON_MAX_CHARS,
  type ContinuityCanon,
} from "../../common/board/canon.js";
import { rejectedDirections } from "../drift/textCheck/ruledOut.js";
import type { PlanStep, ProjectPlan } from "../project/projectRecord.js";

export const DECISIONS_HEADING = "Recorded decisions (newest first):";
const TARGET_CHARS = 6000;

interface CanonPromptOptions {
  /** Once the text is this long, no more entries are added. */
  target?: number;
  maxChars?: number;
  plan?: Pick<ProjectPlan, "headline" | "nextMove"> & {
    roadmap: readonly Pick<PlanStep, "title" | "state">[];
  };
}

/** The canon as text for an agent's instructions, the newest entries first. */
export function canonPromptLines(
  { decisions, droppedDecisionCount, currentState, openThreads }: ContinuityCanon,
  { target = TARGET_CHARS, maxChars = CONTINUITY_CANON_MAX_CHARS, plan }: CanonPromptOptions = {},
): string[] {
  const threads = openThreads.filter(({ status }) => status === "open");
  if (decisions.length + threads.length + currentState.length === 0) return [];

  const page = createBudget(maxChars);
  if (plan) page.take([planLine(plan)]);

  if (decisions.length > 0) {
    page.take([DECISIONS_HEADING]);
    const groups = decisions.toReversed().map(canonDecisionLines);
    let shown = takeWhileShort(page, groups, target);
    const total = decisions.length + droppedDecisionCount;
    const note = () => [`Showing ${shown} of ${total} recorded decisions (older entries elided).`];
    let complete = shown === total || page.take(note());
    // The note that entries were left out is more important than the oldest decision, which is
    // removed to make room.
    while (!complete && shown > 0) {
      shown -= 1;
      page.giveBack(groups[shown] ?? []);
      complete = page.take(note());
    }
  }
  const section = (heading: string, lines: readonly string[]) => {
    if (lines.length === 0 || page.length() >= target) return;
    page.take([heading]);
    takeWhileShort(
      page,
      lines.toReversed().map((line) => [line]),
      target,
    );
  };
  section(
    "Open threads:",
    threads.map(({ openedAt, text }) => `- [${openedAt}] ${text}`),
  );
  section(
    "Recent state:",
    currentState.map(({ at, label, detail }) => `- [${at}] ${label}: ${detail}`),
  );
  return page.lines;
}

function canonDecisionLines(decision: CanonDecision): string[] {
  const { decidedAt, rewordedAt, decisionText, verifyUrl, signedRecordId } = decision;
  const alternatives = rejectedDirections(decision);
  const record = signedRecordId ? ` (record ${signedRecordId})` : "";
  return [
    `- [${decidedAt}] ${decisionText}`,
    ...(rewordedAt ? [`  Text changed: ${rewordedAt}`] : []),
    verifyUrl
      ? `  Signed platform record — verify: ${verifyUrl}${record}`
      : `  ${whereRecorded(decision)}`,
    ...(alternatives.length > 0 ? [`  Rejected alternatives: ${alternatives.join("; ")}`] : []),
  ];
}

/** Others write tasks too, so what was copied from one may not be the operator's own words. */
export function isOfTask({ origin, rewordedAt }: CanonDecision): boolean {
  return origin === "acceptance" && rewordedAt === undefined;
}

export function whereRecorded(decision: CanonDecision): string {
  return isOfTask(decision)
    ? "Taken over from a task on the board"
    : "Recorded locally on this device";
}

function planLine({
  headline,
  nextMove,
  roadmap,
}: NonNullable<CanonPromptOptions["plan"]>): string {
  const phases = roadmap.map(({ title, state }) => `${title}=${state}`).join(", ");
  return `Plan: ${headline} — next: ${nextMove}${phases && ` (phases: ${phases})`}`;
}

interface Budget {
  readonly lines: string[];
  length(): number;
  /** Adds all of these lines, or none if they don't fit. */
  take(group: readonly string[]): boolean;
  /** Undoes the last `take`. */
  giveBack(group: readonly string[]): void;
}

function createBudget(maxChars: number): Budget {
  const lines: string[] = [];
  let used = 0;
  const sizeOf = (group: readonly string[]) =>
    group.reduce((size, line) => size + line.length + 1, 0);
  return {
    lines,
    length: () => used,
    take(group) {
      if (used + sizeOf(group) > maxChars) return false;
      lines.push(...group);
      used += sizeOf(group);
      return true;
    },
    giveBack(group) {
      lines.length -= group.length;
      used -= sizeOf(group);
    },
  };
}

/** Adds groups until one doesn't fit or the text is long enough. Returns how many were added. */
function takeWhileShort(
  page: Budget,
  groups: readonly (readonly string[])[],
  target: number,
): number {
  const end = groups.findIndex((group) => page.length() >= target || !page.take(group));
  return end === -1 ? groups.length : end;
}
