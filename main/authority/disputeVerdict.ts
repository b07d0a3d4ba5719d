/**
 * Decides a dispute by the operator's rules. The same dispute and sources always give the same
 * verdict. It lists every source that was considered, so that anybody can follow the decision.
 */
import type {
  AuthorityLayer,
  CandidateScore,
  CanonDoc,
  CascadeStep,
  DisputeCandidate,
  DisputeRecord,
  FrameworkRef,
  OperatorOverride,
  ResolutionRecord,
  ResolutionVerdict,
} from "../../common/authority/authority.js";
import { tokenOverlap } from "../../common/lib/contentTokens.js";
import { removedPassages } from "../../common/lib/redaction.js";
import { singleLine } from "../../common/lib/signalText.js";
import { sha256 } from "../platform/sha256.js";

type PriorDecision = Pick<
  ResolutionRecord,
  | "id"
  | "disputeId"
  | "questionHash"
  | "question"
  | "verdict"
  | "cascadeStop"
  | "trace"
  | "resolvedAt"
>;

interface AuthoritySources {
  /** In the order in which they are considered. */
  canonDocs: readonly CanonDoc[];
  /** Newest first. */
  priorDecisions: readonly PriorDecision[];
  operatorOverrides: readonly OperatorOverride[];
  /** Whether the board's record has a ruling on the question with this hash. */
  isRuledOn?: (questionHash: string) => boolean;
  frameworkRefs: readonly FrameworkRef[];
}

interface ResolveOptions {
  nowIso?: string;
  prevResolutionHash?: string | null;
}

export function resolveDispute(
  dispute: DisputeRecord,
  sources: AuthoritySources,
  { nowIso = new Date().toISOString(), prevResolutionHash = null }: ResolveOptions = {},
): ResolutionRecord {
  const hash = questionHash(dispute.question, dispute.id);
  const trace: CascadeStep[] = [];
  for (const [layer, consult] of CASCADE) {
    const { steps, verdict } = consult(dispute, hash, sources);
    trace.push(...steps.map((step) => ({ layer, ...step })));
    if (verdict) {
      return finalize(dispute, hash, { layer, verdict, trace }, nowIso, prevResolutionHash);
    }
  }
  throw new Error("the last layer always decides");
}

function finalize(
  { id: disputeId, taskId, question }: DisputeRecord,
  hashOfQuestion: string,
  decided: { layer: AuthorityLayer; verdict: ResolutionVerdict; trace: CascadeStep[] },
  resolvedAt: string,
  prevResolutionHash: string | null,
): ResolutionRecord {
  const { layer: cascadeStop, verdict, trace } = decided;
  const resolution = {
    id: `resolution-${sha256(`${disputeId}\n${resolvedAt}`).slice(0, 20)}`,
    disputeId,
    taskId,
    question,
    questionHash: hashOfQuestion,
    verdict,
    cascadeStop,
    trace,
    resolvedAt,
    prevResolutionHash,
  };
  return { ...resolution, hash: resolutionHash(resolution) };
}

/** In the order in which they are hashed. */
const HASHED_MEMBERS = [
  "disputeId",
  "taskId",
  "question",
  "cascadeStop",
  "verdict",
  "resolvedAt",
  "prevResolutionHash",
] as const;

/** Covers everything that the resolution decides, but not its trace. */
export function resolutionHash(
  resolution: Pick<ResolutionRecord, (typeof HASHED_MEMBERS)[number]>,
): string {
  const hashed = Object.fromEntries(HASHED_MEMBERS.map((name) => [name, resolution[name]]));
  return sha256(JSON.stringify(hashed)).slice(0, 32);
}

// Questions

/**
 * The same for questions that differ only in letter case, white space and punctuation at the end.
 * If a secret was removed from a question, others that read alike can ask for something else. It
 * then has a hash of its own in each dispute.
 */
export function questionHash(question: string, disputeId = ""): string {
  const isOwn = disputeId !== "" && removedPassages(question) > 0;
  return sha256(`${isOwn ? `${disputeId}\n` : ""}${normalized(question)}`).slice(0, 24);
}

function normalized(words: string): string {
  const text = singleLine(words.toLowerCase());
  let end = text.length;
  while (end > 0 && "?.!".includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end).trim();
}

// The layers

interface Consultation {
  steps: Omit<CascadeStep, "layer">[];
  verdict?: ResolutionVerdict;
}

type Consult = (
  dispute: DisputeRecord,
  questionHash: string,
  sources: AuthoritySources,
) => Consultation;

const CASCADE: readonly (readonly [AuthorityLayer, Consult])[] = [
  ["operator_override", askOverrides],
  ["project_canon", askCanon],
  ["prior_decision", askPriorDecisions],
  ["framework_docs", countFrameworkRefs],
  ["repo_evidence", () => passed("repo evidence matcher not yet implemented (v0.2)")],
  ["reviewer_strength", () => passed("reviewer-strength weighting not yet implemented (v0.2)")],
  ["escalate", escalate],
];

function passed(consulted: string, excerpt?: string): Consultation {
  return { steps: [{ consulted, matched: false, ...(excerpt !== undefined && { excerpt }) }] };
}

function askOverrides(
  _dispute: DisputeRecord,
  hash: string,
  { operatorOverrides, isRuledOn }: AuthoritySources,
): Consultation {
  const count = operatorOverrides.length;
  const consulted = count === 0 ? "no overrides registered" : `${count} override(s)`;
  const ruling = operatorOverrides.find((override) => override.questionHash === hash);
  if (!ruling && isRuledOn?.(hash)) {
    // An older decision could say the opposite of what the operator ruled.
    const reason = "the board’s files no longer have your ruling as it was recorded";
    return {
      steps: [{ consulted, matched: true, excerpt: reason }],
      verdict: { kind: "operator_required", reason },
    };
  }
  if (!ruling) return passed(consulted);
  const { verdict } = ruling;
  return {
    steps: [{ consulted, matched: true, excerpt: verdict }],
    verdict: { kind: "override", verdict },
  };
}

/**
 * Only a decision on exactly this question counts, because similar words can ask for something
 * else.
 */
function askPriorDecisions(
  { question, candidates }: DisputeRecord,
  hash: string,
  { priorDecisions }: AuthoritySources,
): Consultation {
  // Decisions that were themselves taken from an earlier one are ignored, since that may have been
  // about another question. Earlier versions let a rule decide for the side that it forbids.
  const decisions = priorDecisions.filter(({ cascadeStop, trace, verdict }) => {
    if (cascadeStop !== "project_canon") return cascadeStop !== "prior_decision";
    const winner = verdict.kind === "candidate" ? verdict.candidatePosition : "";
    return ![trace.at(-1)?.excerpt ?? "", winner].some(saysWhatNotToDo);
  });
  const same = decisions.find((prior) => prior.questionHash === hash);
  if (same) {
    const { id, verdict, resolvedAt } = same;
    const consulted = `RESOLUTION ${id}`;
    if (!hasItsSide(verdict, candidates)) {
      return passed(consulted, "prior verdict for a position that its agent doesn't hold here");
    }
    const excerpt = `prior verdict on identical question (resolved ${resolvedAt})`;
    return { steps: [{ consulted, matched: true, excerpt }], verdict };
  }
  const closest = highest(decisions, (prior) => tokenOverlap(question, prior.question));
  if (!closest) return passed("no prior decisions");
  const overlap = closest.score.toFixed(2);
  if (closest.score >= PRIOR_OVERLAP_MIN) {
    const prior = closest.entry;
    return passed(
      `RESOLUTION ${prior.id}`,
      `similar prior question (overlap ${overlap}), not the same one: "${prior.question}"`,
    );
  }
  return passed(
    `${decisions.length} prior decision(s) — no close match`,
    `best prior overlap ${overlap} (below 0.40 threshold)`,
  );
}

const PRIOR_OVERLAP_MIN = 0.4;

/**
 * A verdict for one side is usable only if the dispute has that side. Without their secrets, two
 * different sides can read alike.
 */
function hasItsSide(verdict: ResolutionVerdict, candidates: readonly DisputeCandidate[]): boolean {
  if (verdict.kind !== "candidate") return true;
  const { candidateAgent, candidatePosition } = verdict;
  if (removedPassages(candidatePosition) > 0) return false;
  return candidates.some(
    ({ agent, position }) =>
      agent === candidateAgent && normalized(position) === normalized(candidatePosition),
  );
}

/** Their content isn't considered, because nothing is downloaded to decide a dispute. */
function countFrameworkRefs(
  _dispute: DisputeRecord,
  _hash: string,
  { frameworkRefs }: AuthoritySources,
): Consultation {
  const count = frameworkRefs.length;
  return passed(
    count === 0
      ? "no framework refs registered"
      : `${count} ref(s) registered — v0.2 will fetch + match`,
  );
}

function escalate(): Consultation {
  return {
    steps: [{ consulted: "cascade exhausted — operator decision required", matched: true }],
    verdict: { kind: "operator_required", reason: "cascade exhausted" },
  };
}

// The operator's written rules

const RULE_SCORE_MIN = 0.2;

function askCanon(
  dispute: DisputeRecord,
  _hash: string,
  { canonDocs }: AuthoritySources,
): Consultation {
  const steps: Consultation["steps"] = [];
  for (const doc of canonDocs) {
    const asked = askDocument(doc, dispute);
    steps.push(...asked.steps);
    if (asked.verdict) return { steps, verdict: asked.verdict };
  }
  return { steps };
}

function askDocument(doc: CanonDoc, { question, tags, candidates }: DisputeRecord): Consultation {
  const consulted = doc.path;
  const concerns = tags.some((tag) => doc.tags.includes(tag.toLowerCase()));
  if (tags.length > 0 && doc.tags.length > 0 && !concerns) {
    const [canon, asked] = [doc.tags.join(", "), tags.join(", ")];
    return passed(consulted, `tag mismatch (canon: [${canon}], dispute: [${asked}])`);
  }
  const best = highest(extractCanonRules(doc), ({ heading, body }) =>
    Math.max(tokenOverlap(question, `${heading}\n${body}`), tokenOverlap(heading, question)),
  );
  if (!best) return passed(consulted, "no headings found");
  const { heading, body } = best.entry;
  if (best.score < RULE_SCORE_MIN) {
    const score = best.score.toFixed(2);
    return passed(consulted, `best rule "${heading}" scored ${score} (below 0.20 threshold)`);
  }
  const excerpt = `${heading}\n\n${body}`;
  const candidateScores = scoreCandidates(excerpt, candidates);
  const found = { consulted, matched: true, excerpt, candidateScores };
  const winner = [excerpt, ...candidates.map(({ position }) => position)].some(saysWhatNotToDo)
    ? { tie: "the rule or a position says what not to do" }
    : pickWinner(candidateScores);
  if ("tie" in winner) {
    const ambiguous = `canon evidence found but candidate alignment ambiguous: ${winner.tie}`;
    return { steps: [found, { consulted, matched: false, excerpt: ambiguous }] };
  }
  return {
    steps: [found],
    verdict: {
      kind: "candidate",
      candidateAgent: winner.agent,
      candidatePosition: winner.position,
    },
  };
}

/**
 * Common words tell what a text is about, but not whether it wants or forbids that. The rule "auth
 * uses sessions, not JWT" has more of them with "Auth with JWT" than with "Cookies for auth".
 */
function saysWhatNotToDo(text: string): boolean {
  return NOT_TO_DO.test(text);
}

/** With a word too many, the operator decides. With one too few, the wrong side wins. */
const NOT_TO_DO = new RegExp(
  [
    "\\b(?:no|not|nor|neither|never|none|cannot|dont|without|instead|rather than|over|except|unless)\\b",
    "\\b(?:avoid|deprecat|disallow|exclud|forbid|prohibit|refus|reject|replac|stop)",
    "\\bban(?:s|ned)?\\b|n['’]t\\b",
  ].join("|"),
  "i",
);

/** Headings of the second and third level, each with the text below it. */
function extractCanonRules({ body }: CanonDoc): { heading: string; body: string }[] {
  const rules: { heading: string; lines: string[] }[] = [];
  for (const line of body.split(/\r?\n/)) {
    const heading = /^#{2,3}\s+(\S.*)$/.exec(line)?.[1];
    if (heading !== undefined) rules.push({ heading: heading.trim(), lines: [] });
    else rules.at(-1)?.lines.push(line);
  }
  return rules.map(({ heading, lines }) => ({ heading, body: lines.join("\n").trim() }));
}

function scoreCandidates(
  excerpt: string,
  candidates: readonly DisputeCandidate[],
): CandidateScore[] {
  return candidates.map(({ agent, position }) => ({
    agent,
    position,
    score: tokenOverlap(position, excerpt),
  }));
}

const TOP_SCORE_MIN = 0.1;
const CANDIDATE_DECIDING_MARGIN = 0.15;

/** A rule decides only if it clearly supports one candidate. */
function pickWinner(scores: readonly CandidateScore[]): CandidateScore | { tie: string } {
  const [top, second] = scores.toSorted((a, b) => b.score - a.score);
  if (!top) return { tie: "no candidates" };
  if (!second) return top.score === 0 ? { tie: "single candidate with zero score" } : top;
  if (top.score < TOP_SCORE_MIN) return { tie: "top score below floor (0.1)" };
  const margin = top.score - second.score;
  return margin < CANDIDATE_DECIDING_MARGIN
    ? { tie: `margin ${margin.toFixed(2)} below threshold 0.15` }
    : top;
}

/** If several have the same score, the first one. */
function highest<Entry>(
  entries: readonly Entry[],
  scoreOf: (entry: Entry) => number,
): { entry: Entry; score: number } | undefined {
  let best: { entry: Entry; score: number } | undefined;
  for (const entry of entries) {
    const score = scoreOf(entry);
    if (!best || score > best.score) best = { entry, score };
  }
  return best;
}
