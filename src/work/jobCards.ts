/** The cards of My work: one for each task, and one for each project that has none yet. */
import { isParkedState } from "../../common/board/packet/states.js";
import { addTo } from "../../common/lib/groups.js";
import { acceptedLabel, acceptedOverrideLabel } from "../board/stateLabels.js";
import type { MarkState } from "../components/ui/Mark.js";
import type { Tone } from "../components/ui/tone.js";
import { JOB_STATES, type JobCardState, jobCardState, waitsFor } from "../lanes/ledger/jobState.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { byTime } from "../lib/times.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { tasksOfProject } from "../project/tasksOfProject.js";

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
  /** The id of the project that the card stands for, or else of the task. */
  jobId: string;
  title: string;
  state: JobCardState;
  agents: readonly string[];
  lastEventAt: string | null;
  /** Null if it wasn't measured. */
  costTokens: number | null;
  /** There is nothing to measure yet. */
  hasNeverRun?: true;
  /** The project to which the task belongs. */
  projectId?: string;
  /** The task that the card opens. */
  taskId?: string;
  packetPath?: string;
  /** The card counts as working only because its agent says so. */
  agentReportsWorking?: true;
  /** The run of the agent that the card names waits for its turn. */
  isQueued?: true;
  /** The operator has parked it, and its agent is still working. */
  isParkedAtWork?: true;
  /** What each of its agents waits for. */
  waits?: string;
  /** Names returns that don't count, which the operator has to know of. */
  lostReturns?: string;
}

export function jobCardFromLedgerRow(row: LedgerRow): JobCard {
  const { taskId, standing, run } = row;
  const waits = waitsFor(standing);
  const state = jobCardState(row);
  return {
    jobId: taskId,
    title: row.title ?? taskId,
    state,
    agents: row.ownerName ? [row.ownerName] : [],
    lastEventAt: row.chainTruth.at,
    costTokens: row.burn.tokens,
    ...(row.lastRun === null && { hasNeverRun: true }),
    taskId,
    packetPath: row.packetPath,
    ...(state === "working" && run === null && { agentReportsWorking: true }),
    ...(run?.status === "queued" && run.agent === row.owner && { isQueued: true }),
    ...(state === "working" && isParkedState(standing.state) && { isParkedAtWork: true }),
    // While one agent works, another one may wait for the operator.
    ...((state === "needs-you" || state === "working") && waits && { waits }),
    ...(state === "needs-you" &&
      row.lostReturns.length > 0 && {
        lostReturns: row.lostReturns.map(({ label }) => label).join(", "),
      }),
  };
}

type Project = Pick<ProjectRecord, "id" | "title" | "taskId" | "agents" | "crewStatus">;

export function buildJobCards(projects: readonly Project[], rows: readonly LedgerRow[]): JobCard[] {
  const cards = rows.map(jobCardFromLedgerRow);
  const cardsByTask = new Map<string, JobCard[]>();
  for (const card of cards) addTo(cardsByTask, card.jobId.toUpperCase(), card);
  const withoutTask: JobCard[] = [];
  for (const project of projects) {
    const { id: projectId } = project;
    const taskIds = tasksOfProject(project);
    if (taskIds.length === 0) withoutTask.push(cardWithoutTask(project));
    // Without a file on the board, a task waits for nobody.
    const own = taskIds.flatMap((taskId) => cardsByTask.get(taskId) ?? []);
    for (const card of own) card.projectId ??= projectId;
    const lead = leadCard(own);
    if (lead) Object.assign(lead, { jobId: projectId, projectId });
  }
  return [...withoutTask, ...cards];
}

/** The most informative task of a project, and of several the one with the newest entry. */
function leadCard(cards: readonly JobCard[]): JobCard | undefined {
  const newestFirst = cards.toSorted((a, b) => byTime(b.lastEventAt, a.lastEventAt));
  const inState = (wanted: JobCardState) => newestFirst.find(({ state }) => state === wanted);
  return (
    inState("working") ??
    inState("needs-you") ??
    inState("queued") ??
    inState("proven") ??
    inState("accepted-override") ??
    newestFirst[0]
  );
}

function cardWithoutTask({ id, title, agents = [], crewStatus = [] }: Project): JobCard {
  const times = crewStatus.map(({ lastEventAt }) => lastEventAt ?? null);
  return {
    jobId: id,
    projectId: id,
    title,
    state: "needs-you",
    agents,
    lastEventAt: times.sort(byTime).at(-1) ?? null,
    costTokens: null,
    hasNeverRun: true,
  };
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
      .sort((a, b) => byTime(b.lastEventAt, a.lastEventAt)),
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
  if (working.some(({ waits }) => waits)) return null;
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

export const jobMarks: Readonly<Record<JobCardState, MarkState>> = {
  "needs-you": "yours",
  working: "working",
  queued: "waiting",
  proven: "done",
  "accepted-override": "override",
  parked: "parked",
};
