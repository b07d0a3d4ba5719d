/** Decides who has to act next on a task, and whether the packet, the record and the run agree. */
import type {
  AgentReport,
  LaneAttention,
  LaneObservation,
  LedgerRow,
  LedgerState,
  TruthGap,
  WhoseMove,
} from "./ledgerRow.js";

/** In the order in which they are shown. */
export const whoseMoveGroups: readonly { key: WhoseMove; label: string }[] = [
  { key: "your", label: "Your move" },
  { key: "model", label: "Model's move" },
  { key: "gate", label: "Gate's move" },
  { key: "parked", label: "Parked" },
];

const MOVES: Readonly<Record<LedgerState, WhoseMove>> = {
  integrity: "your",
  needs: "your",
  held: "your",
  blocked: "your",
  dispatch: "your",
  running: "model",
  unobserved: "model",
  review: "gate",
  merge: "your",
  parked: "parked",
};

export function whoseMoveOf(state: LedgerState): WhoseMove {
  return MOVES[state];
}

const UNSEEN: ReadonlySet<LaneAttention | null> = new Set<LaneAttention | null>([
  "never-ignited",
  "agent-quiet",
  "run-unknown",
]);

/** Nobody saw how the agent's work ended, so nothing can contradict the record. */
export function isUnseen(attention: LaneAttention | null): boolean {
  return UNSEEN.has(attention);
}

export function truthGapOf({
  attention,
  conflict,
  agentReportDecides,
}: Pick<LaneObservation, "attention" | "conflict" | "agentReportDecides">): TruthGap {
  if (attention === "died-silently") return "died_silently";
  if (isUnseen(attention)) return "unobserved";
  if (conflict || attention === "state-conflict") return "drifted";
  return agentReportDecides ? "unobserved" : "aligned";
}

/** The most urgent first. */
export const truthGapOrder: Readonly<Record<TruthGap, number>> = {
  died_silently: 0,
  drifted: 1,
  aligned: 2,
  unobserved: 3,
};

/** If the list of runs is incomplete, a missing run doesn't mean that the task has none. */
export function runForTask<Run>(
  taskId: string,
  runs: ReadonlyMap<string, readonly Run[]> | undefined,
  isComplete: boolean,
): Run | null | undefined {
  return runs?.get(taskId)?.[0] ?? (runs && isComplete ? null : undefined);
}

type ReportFacts = Pick<LedgerRow, "whoseMove" | "agentReport" | "lane">;

/** The agent's own report, unless something more reliable contradicts it. */
export function visibleAgentReport({
  whoseMove,
  agentReport,
  lane,
}: ReportFacts): AgentReport | null {
  const isShown =
    agentReport?.status === "working"
      ? whoseMove === "model"
      : lane.attentionReason === "agent-quiet";
  return isShown ? agentReport : null;
}

export function agentReportsWorking(row: ReportFacts): boolean {
  return visibleAgentReport(row)?.status === "working";
}
