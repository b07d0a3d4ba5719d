/** The cards of My work: one for each project, and one for each task outside of any project. */
import { acceptedStates } from "../../common/board/packet/states.js";
import { acceptedLabel, acceptedOverrideLabel } from "../board/stateLabels.js";
import type { Tone } from "../components/ui/tone.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { agentReportsWorking } from "../lanes/ledger/whoseMove.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { tasksOfProject } from "../project/tasksOfProject.js";
import { isAtWork } from "../runs/runStates.js";

/** In the order in which their groups are shown. */
export const JOB_STATES = [
  "needs-you",
  "working",
  "queued",
  "proven",
  "accepted-override",
  "parked",
] as const;
export type JobCardState = (typeof JOB_STATES)[number];

export const jobCardStates: Readonly<Record<JobCardState, { label: string; tone: Tone }>> = {
  "needs-you": { label: "Needs you", tone: "attention" },
  working: { label: "Working", tone: "working" },
  queued: { label: "Backlog", tone: "muted" },
  proven: { label: acceptedLabel, tone: "verified" },
  "accepted-override": { label: acceptedOverrideLabel, tone: "muted" },
  parked: { label: "Parked", tone: "muted" },
};

/** The tooltip of a state. */
export function jobStateDefinition(state: JobCardState): string | undefined {
  if (state === "proven") {
    return "Checks you ran passed and you accepted it; the record can show that. It does not mean the work is correct.";
  }
  return state === "accepted-override"
    ? "You accepted this without passing checks; your reason is on the record. It is kept apart from work whose checks passed."
    : undefined;
}

export interface JobCard {
  /** The id of the project, or of the task. */
  jobId: string;
  title: string;
  state: JobCardState;
  agents: readonly string[];
  lastEventAt: string | null;
  /** Null if it wasn't measured. */
  costTokens: number | null;
  projectId?: string;
  /** The task that the card opens. */
  taskId?: string;
  packetPath?: string;
  /** The card counts as working only because its agent says so. */
  agentReportsWorking?: true;
}

interface JobFacts {
  anyLaneLive?: boolean;
  parked?: boolean;
  needsOperator?: boolean;
  agentReportsWorking?: boolean;
  verifiedAndAccepted?: boolean;
  acceptedWithOverride?: boolean;
  queued?: boolean;
}

export function jobCardState(facts: JobFacts): JobCardState {
  if (facts.anyLaneLive) return "working";
  if (facts.parked) return "parked";
  if (facts.needsOperator) return "needs-you";
  if (facts.agentReportsWorking) return "working";
  if (facts.verifiedAndAccepted) return "proven";
  if (facts.acceptedWithOverride) return "accepted-override";
  return facts.queued ? "queued" : "needs-you";
}

interface AcceptedWork {
  /** Whether the record proves the acceptance. */
  chainClaimVerified: boolean;
  overrideAcceptedTaskIds: ReadonlySet<string>;
}

export function jobCardFromLedgerRow(row: LedgerRow, accepted: AcceptedWork): JobCard {
  const { taskId, state, awaitingDispatch } = row;
  const isAccepted = accepted.chainClaimVerified && acceptedStates.has(state);
  const isOverride = accepted.overrideAcceptedTaskIds.has(taskId);
  const anyLaneLive = isAtWork(row.run);
  const reportsWorking = agentReportsWorking(row);
  const cardState = jobCardState({
    anyLaneLive,
    parked: state === "DEFERRED" || state === "CLOSED",
    needsOperator: isOperatorsMove(row) && !awaitingDispatch,
    agentReportsWorking: reportsWorking,
    verifiedAndAccepted: isAccepted && !isOverride,
    acceptedWithOverride: isAccepted && isOverride,
    queued: awaitingDispatch,
  });
  return {
    jobId: taskId,
    title: row.title ?? taskId,
    state: cardState,
    agents: row.ownerName ? [row.ownerName] : [],
    lastEventAt: row.chainTruth.at,
    costTokens: row.burn.tokens,
    taskId,
    packetPath: row.packetPath,
    ...(cardState === "working" && !anyLaneLive && { agentReportsWorking: true }),
  };
}

function isOperatorsMove({ whoseMove }: LedgerRow): boolean {
  return whoseMove === "your";
}

type Project = Pick<ProjectRecord, "id" | "title" | "taskId" | "agents" | "crewStatus">;

export function buildJobCards(
  projects: readonly Project[],
  rows: readonly LedgerRow[],
  accepted: AcceptedWork,
): JobCard[] {
  const claimed = new Set(projects.flatMap(tasksOfProject));
  const rowsByTask = new Map<string, LedgerRow[]>();
  for (const row of rows) {
    const taskId = row.taskId.toUpperCase();
    if (claimed.has(taskId)) rowsByTask.set(taskId, [...(rowsByTask.get(taskId) ?? []), row]);
  }
  return [
    ...projects.map((project) => {
      const ownRows = tasksOfProject(project).flatMap((taskId) => rowsByTask.get(taskId) ?? []);
      const lead = leadRow(ownRows);
      return lead ? cardOfLead(project, lead, accepted) : cardWithoutTask(project);
    }),
    ...rows
      .filter(({ taskId }) => !claimed.has(taskId.toUpperCase()))
      .map((row) => jobCardFromLedgerRow(row, accepted)),
  ];
}

/** The most informative task of a project. */
function leadRow(rows: readonly LedgerRow[]): LedgerRow | undefined {
  return (
    rows.find(({ run }) => isAtWork(run)) ??
    rows.find((row) => isOperatorsMove(row) && !row.awaitingDispatch) ??
    rows.find(agentReportsWorking) ??
    rows.find(isOperatorsMove) ??
    rows.find(({ state }) => acceptedStates.has(state)) ??
    rows.toSorted((a, b) => newestFirst(a.chainTruth.at, b.chainTruth.at))[0]
  );
}

function cardOfLead({ id, title }: Project, lead: LedgerRow, accepted: AcceptedWork): JobCard {
  const card = jobCardFromLedgerRow(lead, accepted);
  return { ...card, jobId: id, projectId: id, title: title || card.title };
}

function cardWithoutTask({ id, title, agents = [], crewStatus = [] }: Project): JobCard {
  const times = crewStatus.map(({ lastEventAt }) => lastEventAt ?? null);
  return {
    jobId: id,
    projectId: id,
    title,
    state: jobCardState({ needsOperator: true }),
    agents,
    lastEventAt: times.sort(newestFirst)[0] ?? null,
    costTokens: null,
  };
}

/** Compares the times as text. Missing ones come last. */
function newestFirst(a: string | null, b: string | null): number {
  const [left, right] = [a ?? "", b ?? ""];
  return left === right ? 0 : left < right ? 1 : -1;
}

export interface JobCardGroup {
  state: JobCardState;
  label: string;
  cards: readonly JobCard[];
}

export function groupJobCards(cards: readonly JobCard[]): JobCardGroup[] {
  return JOB_STATES.map((state) => ({
    state,
    label: jobCardStates[state].label,
    cards: cards
      .filter((card) => card.state === state)
      .sort((a, b) => newestFirst(a.lastEventAt, b.lastEventAt)),
  })).filter((group) => group.cards.length > 0);
}

/** The cards shown before a group is expanded, and the number of hidden ones. */
export function limitCards<Card>(
  cards: readonly Card[],
  isExpanded: boolean,
  limit = 5,
): { shown: readonly Card[]; hidden: number } {
  const shown = isExpanded ? cards : cards.slice(0, limit);
  return { shown, hidden: cards.length - shown.length };
}

/** One sentence for when nothing waits for the operator. Null if something does. */
export function nothingNeedsYouSummary(groups: readonly JobCardGroup[]): string | null {
  if (groups.length === 0 || groups.some(({ state }) => state === "needs-you")) return null;
  const cardsIn = (wanted: JobCardState) =>
    groups.find(({ state }) => state === wanted)?.cards ?? [];
  const working = cardsIn("working");
  const reported = working.filter((card) => card.agentReportsWorking).length;
  const parts: [count: number, words: string][] = [
    [working.length - reported, "running"],
    [reported, `reported working by ${reported === 1 ? "its agent" : "their agents"}`],
    [cardsIn("proven").length, "accepted"],
    [cardsIn("accepted-override").length, "accepted with an override"],
    [cardsIn("queued").length, "in the backlog"],
  ];
  const counted = parts.filter(([count]) => count > 0).map(([count, words]) => `${count} ${words}`);
  return counted.length > 0 ? `Nothing needs you. ${counted.join(" · ")}.` : "Nothing needs you.";
}
