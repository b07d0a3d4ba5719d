/** Checks how well the runs of all open tasks keep to the recorded decisions. */
import type { AutoRefereeVerdict, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { isSettledState } from "../../common/board/packet/states.js";
import { byCollation } from "../../common/lib/signalText.js";
import type { RunRecord } from "../../common/runs/runs.js";
import type { Tone } from "../components/ui/tone.js";
import type { LedgerRow, TruthGap } from "../lanes/ledger/ledgerRow.js";
import { truthGapOrder } from "../lanes/ledger/whoseMove.js";
import { countNoun } from "../lib/shortTexts.js";

/**
 * One open task that has been started. `agent` keeps the owner's spelling, as only the lookup keys
 * are normalized.
 */
interface FleetRow {
  taskId: string;
  agent: string;
  gap: TruthGap;
  /** Its newest run is over, and the agent hasn't returned. */
  hasNoReturn: boolean;
  /** How often the agent had to be reminded of a decision. */
  regroundCount: number;
  /** The referee found that the newest work of one of the task's agents contradicts a decision. */
  isContradicted: boolean;
}

interface FleetFacts {
  lanes: readonly LedgerRow[];
  autoRegrounds: OpsSnapshot["autoRegrounds"];
  autoReferees: OpsSnapshot["autoReferees"];
  normalizeAgent: (agent: string) => string;
}

/**
 * Joins the lanes with the reminders and the newest verdicts. Reminders are matched by task and
 * owner, but contradictions by task alone, so a finding against another agent of the task marks
 * its row too. The rows are sorted by gap and then by task id, and `fleetSummary` needs this order
 * to choose the task it links to.
 */
export function fleetRows(facts: FleetFacts): FleetRow[] {
  const { lanes, normalizeAgent } = facts;
  const regrounds = new Map<string, number>();
  // Used for storing and for looking up, so that different spellings of an agent meet under one
  // key.
  const laneKey = (taskId: string, agent: string) => `${taskId} ${normalizeAgent(agent)}`;
  for (const { taskId, agent } of facts.autoRegrounds) {
    const key = laneKey(taskId, agent);
    regrounds.set(key, (regrounds.get(key) ?? 0) + 1);
  }
  const verdicts = new Map<string, AutoRefereeVerdict>();
  for (const verdict of facts.autoReferees) {
    const key = laneKey(verdict.taskId, verdict.agent);
    const known = verdicts.get(key);
    // Keeps the newest verdict whatever the order of the list, and the later entry if the times
    // are equal. The times are compared as they are, which for strings needs one common format.
    if (!known || verdict.at >= known.at) verdicts.set(key, verdict);
  }
  // Built only after the loop, so that a confirmed verdict no longer counts once a newer one has
  // cleared the same agent's work.
  const contradicted = new Set(
    [...verdicts.values()]
      .filter(
        ({ outcome, contradictionCount }) => outcome === "confirmed" && contradictionCount > 0,
      )
      .map(({ taskId }) => taskId),
  );
  // Settled and unstarted tasks drop out here, so they are missing from each count of the summary.
  // Below, a silent death is enough for `hasNoReturn`, while a drifted task also needs an ended
  // run that brought nothing back.
  return lanes
    .filter(({ state, standing }) => !isSettledState(state) && standing.stage !== "new")
    .map(({ taskId, owner, truthGap, standing, run }) => ({
      taskId,
      agent: owner,
      gap: truthGap,
      hasNoReturn:
        truthGap === "died_silently" ||
        (truthGap === "drifted" && standing.stage === "ended" && run != null && !hasReturned(run)),
      regroundCount: regrounds.get(laneKey(taskId, owner)) ?? 0,
      isContradicted: contradicted.has(taskId),
    }))
    .sort((a, b) => truthGapOrder[a.gap] - truthGapOrder[b.gap] || byCollation(a.taskId, b.taskId));
}

/** Its return may not be on the record yet. */
function hasReturned({ returnLane, returnProblem }: RunRecord): boolean {
  // A return that ran into a problem still counts, which keeps its task among the drifted ones
  // instead of the stopped ones.
  return Boolean(returnLane || returnProblem);
}

export interface FleetSentence {
  kind: "stopped" | "drifted" | "contradiction" | "reground";
  count: number;
  text: string;
  firstTaskId: string;
  tone: Extract<Tone, "urgent" | "attention" | "neutral">;
}

export interface FleetSummary {
  sentences: readonly FleetSentence[];
  calm: string;
  alignedCount: number;
  unobservedCount: number;
  /**
   * Can exceed the sum of the two counts above, since rows with other gaps are included.
   */
  totalLive: number;
}

interface Concern extends Pick<FleetSentence, "kind"> {
  /** Of a sentence whose most urgent row is this. */
  tone: (first: FleetRow) => FleetSentence["tone"];
  concerns: (row: FleetRow) => boolean;
  text: (count: number) => string;
}

/**
 * The sentences appear in this order. A row can count for several of them, but "stopped" and
 * "drifted" exclude each other through `hasNoReturn`.
 */
const CONCERNS: readonly Concern[] = [
  {
    kind: "stopped",
    // Looks at the first row alone, so "urgent" depends on silent deaths being sorted ahead of
    // drifted rows.
    tone: ({ gap }) => (gap === "died_silently" ? "urgent" : "attention"),
    concerns: ({ hasNoReturn }) => hasNoReturn,
    text: (count) => `${countNoun(count, "run")} stopped without a return`,
  },
  {
    kind: "drifted",
    tone: () => "attention",
    concerns: ({ gap, hasNoReturn }) => gap === "drifted" && !hasNoReturn,
    text: (count) => `${countNoun(count, "task")} out of sync with the record`,
  },
  {
    kind: "contradiction",
    tone: () => "attention",
    concerns: ({ isContradicted }) => isContradicted,
    text: (count) =>
      `${countNoun(count, "return")} ${count === 1 ? "contradicts" : "contradict"} a recorded decision — referee`,
  },
  {
    kind: "reground",
    tone: () => "neutral",
    // Counts rows, not reminders: a run reminded three times adds 1.
    concerns: ({ regroundCount }) => regroundCount > 0,
    text: (count) =>
      `${countNoun(count, "run")} reminded of a decision — a return may have gone against it, local check`,
  },
];

export function fleetSummary(rows: readonly FleetRow[]): FleetSummary {
  const sentences = CONCERNS.flatMap(({ kind, tone, concerns, text }) => {
    const concerned = rows.filter(concerns);
    const first = concerned[0];
    const count = concerned.length;
    // `flatMap` drops the empty array, so a concern without rows leaves no sentence.
    if (!first) return [];
    return { kind, tone: tone(first), count, text: text(count), firstTaskId: first.taskId };
  });
  const alignedCount = rows.filter(({ gap }) => gap === "aligned").length;
  const unobservedCount = rows.filter(({ gap }) => gap === "unobserved").length;
  // With 1 aligned and 2 unobserved rows the calm line is "1 aligned · 2 unobserved", and "Fleet
  // on task — " goes in front only if there are no sentences.
  const aligned = `${alignedCount} aligned`;
  const unobserved = unobservedCount > 0 ? ` · ${unobservedCount} unobserved` : "";
  return {
    sentences,
    calm: `${sentences.length === 0 ? `Fleet on task — ${aligned}` : aligned}${unobserved}`,
    alignedCount,
    unobservedCount,
    totalLive: rows.length,
  };
}
