import {
  type CanonDecision,
  type ContinuityCanon,
  DISPATCH_CANON_MAX_CHARS,
} from "../../common/board/canon.js";
import type { DispatchCanon } from "../../common/board/dispatch.js";
import { ownPlan } from "../project/generatedRoadmap.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { canonPromptLines, DECISIONS_HEADING, isOfTask } from "./canonPrompt.js";

/** Without those copied out of tasks, which say them already. */
export function ownDecisions(canon: ContinuityCanon | undefined): CanonDecision[] {
  return canon?.decisions.filter((decision) => !isOfTask(decision)) ?? [];
}

/**
 * What a project's agents are told about its recorded decisions. Undefined if there is nothing to
 * tell.
 */
export function dispatchCanonFor(
  project: Pick<ProjectRecord, "id" | "canon" | "plan" | "generatedRoadmap">,
): DispatchCanon | undefined {
  const { id: projectId, canon } = project;
  if (!canon) return undefined;
  const room = { target: DISPATCH_CANON_MAX_CHARS, maxChars: DISPATCH_CANON_MAX_CHARS };
  const decisions = ownDecisions(canon);
  // Every decision is sent. If the text is too long, the oldest ones lose their alternatives first.
  for (let bare = 0; ; bare += 1) {
    const shortened = decisions.map((decision, index) =>
      index < bare ? { ...decision, alternatives: [] } : decision,
    );
    const plan = ownPlan(project);
    const lines = canonPromptLines({ ...canon, decisions: shortened }, { ...room, plan });
    const decisionCount = countCanonDecisionLines(lines);
    if (decisionCount < decisions.length && bare < decisions.length) continue;
    return lines.length > 0 ? { projectId, lines, decisionCount } : undefined;
  }
}

/** Matches the headings that can follow the decisions. */
const SECTION_END_RE = /^(?:Open threads:$|Recent state:$|Showing )/;

function countCanonDecisionLines(lines: readonly string[]): number {
  const heading = lines.indexOf(DECISIONS_HEADING);
  if (heading === -1) return 0;
  const following = lines.slice(heading + 1);
  const end = following.findIndex((line) => SECTION_END_RE.test(line));
  const section = end === -1 ? following : following.slice(0, end);
  return section.filter((line) => line.startsWith("- [")).length;
}
