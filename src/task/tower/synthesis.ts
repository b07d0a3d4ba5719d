/**
 * Answers "How's it going?". The ledger says how each task stands, as on My work. The sentences name
 * the entries of the record that they are based on.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { LedgerRow } from "../../lanes/ledger/ledgerRow.js";
import { clipOneLine, countNoun } from "../../lib/shortTexts.js";
import {
  foldItems,
  itemOf,
  latestTime,
  TOWER_BURN_NOTE,
  type TowerCitation,
  type TowerItem,
  type TowerItemKind,
} from "./sentenceParts.js";
import { taskItems, UNPROVEN } from "./taskSentences.js";

export interface TowerSynthesis {
  headline: string;
  /** Always "Needs you", "In flight" and "Settled". */
  buckets: readonly { label: string; items: readonly TowerItem[] }[];
  /**
   * Remarks on the snapshot as a whole, while an item's own `errata` concern that item.
   */
  errata: readonly { text: string; citations: readonly TowerCitation[] }[];
  /** The time of the newest entry. */
  asOf?: string;
}

/**
 * Collects one list of items, sorts it by the time of each task, splits it by kind and folds each
 * kind into at most one item per bucket. The headline gets the lists from before folding, so its
 * counts are those of the single items.
 */
export function buildTowerSynthesis(ops: OpsSnapshot, rows: readonly LedgerRow[]): TowerSynthesis {
  // If lane control can't be verified, no sentence about a ledger row is made, since each could
  // rest on a wrong hold state. One decision item stands in for them; disputes and rulings are
  // still told.
  const isVerified = ops.laneControlIntegrity === "verified";
  const items = [
    ...(isVerified ? rows.flatMap((row) => taskItems(row, ops)) : [UNVERIFIABLE]),
    ...authorityItems(ops),
  ];
  // Later entries replace earlier ones in a Map, so a task's ledger row decides its time, and a
  // dispute's time counts only for tasks without a row.
  const activity = new Map([
    ...ops.recentAuthorityEvents.flatMap((event) =>
      event.type === "dispute_filed" ? [[event.taskId, event.at] as const] : [],
    ),
    ...rows.map(({ taskId, chainTruth }) => [taskId, chainTruth.at ?? ""] as const),
  ]);
  const activityOf = (item: TowerItem) => activity.get(taskOf(item)) ?? "";
  // Newest first, and by task id when the times are equal. Times are compared as strings, and
  // items without one come last because "" is the smallest.
  items.sort((a, b) => {
    const [newer, older] = [activityOf(a), activityOf(b)];
    if (newer !== older) return newer < older ? 1 : -1;
    return taskOf(a).localeCompare(taskOf(b));
  });

  const ofKind = (kind: TowerItemKind) => items.filter((item) => item.kind === kind);
  const isHeadKnown = ops.chainHeadPosition !== undefined;
  // Every merge item gets the remark, and foldItems reduces equal ones to a single one. The items
  // are copied, because `items` still holds the originals.
  const merges = ofKind("merge").map((item) =>
    isHeadKnown ? item : { ...item, errata: [HEAD_UNAVAILABLE] },
  );
  const [decisions, holds] = [ofKind("decision"), ofKind("hold")];
  const [lanes, settled] = [ofKind("lane"), ofKind("settled")];
  const asOf = newestTime(ops);
  return {
    headline: headlineOf({ merges, decisions, holds, lanes, settled }),
    buckets: [
      {
        label: "Needs you",
        items: [
          ...foldItems(merges, mergesText),
          ...foldItems(decisions, ({ length }) => `${length} open decisions await you.`),
          ...foldItems(
            holds,
            ({ length }) => `${length} active holds — verbatim reasons in the expanded list.`,
          ),
        ],
      },
      { label: "In flight", items: foldItems(lanes, ({ length }) => `${length} lanes in flight.`) },
      {
        label: "Settled",
        items: [
          ...foldItems(
            settled,
            ({ length }) => `${length} lanes settled this window — checks passed.`,
          ),
          ...foldItems(ofKind("ruling"), ({ length }) => `${length} of your rulings on record.`),
        ],
      },
    ],
    errata: errataOf(ops),
    ...(asOf && { asOf }),
  };
}

/**
 * Meant for items before folding, which have exactly one entry here. Of a combined item it would
 * name just the first task.
 */
function taskOf({ folded }: TowerItem): string {
  return folded[0]?.taskId ?? "";
}

const UNVERIFIABLE = itemOf(
  "decision",
  "lane-control",
  "Lane holds: UNVERIFIABLE — the event chain cannot currently prove held or unheld state. HOLD-sensitive verbs remain fail-closed.",
  "held/unheld state unverifiable — verbs fail-closed",
  [],
);

// Questions to the operator, and his decisions

function authorityItems({ recentAuthorityEvents: events }: OpsSnapshot): TowerItem[] {
  // A resolution can also be that the operator has to decide.
  const resolved = new Set(
    events.flatMap((event) =>
      event.type === "resolution_recorded" && event.verdictKind !== "operator_required"
        ? event.disputeId
        : [],
    ),
  );
  // The resolved ids are gathered from all events first, so the order of a dispute and its
  // resolution doesn't matter. A dispute resolved as "operator_required" stays open and is listed.
  const disputes = events.flatMap((event) => {
    if (event.type !== "dispute_filed" || resolved.has(event.disputeId)) return [];
    const { taskId, disputeId } = event;
    const question = clipOneLine(event.question, 80);
    const text = `Decision needed on ${taskId}: “${question}” (${disputeId}).`;
    const cited = { kind: "dispute", id: disputeId } as const;
    return itemOf("decision", taskId, text, `${disputeId} — ${question}`, [cited]);
  });
  // An override has no task here, so its own id fills the place of the task id, for sorting as
  // well as in `folded`.
  const overrides = events.flatMap((event) => {
    if (event.type !== "operator_override_filed") return [];
    const { overrideId, filedBy } = event;
    const text = `Operator override on record — filed by ${filedBy} (${overrideId}).`;
    const cited = { kind: "override", id: overrideId } as const;
    const note = `operator override filed by ${filedBy}`;
    return itemOf("ruling", overrideId, text, note, [cited]);
  });
  return [...disputes, ...overrides];
}

// Sentences about all tasks

const HEAD_UNAVAILABLE =
  "Chain head unavailable — the validated head this review would cite could not be confirmed.";

/**
 * Recognizes unproven returns by how their note begins, so verificationBindingLine has to keep
 * UNPROVEN at the start. With three merges, two of them unproven, the text is "3 lanes await your
 * review — 2 claimed, not proven."
 */
function mergesText(merges: readonly TowerItem[]): string {
  const unproven = merges.filter(({ folded }) => folded[0]?.note?.startsWith(UNPROVEN)).length;
  const claims = unproven > 0 ? ` — ${unproven} ${UNPROVEN}` : "";
  return `${merges.length} lanes await your review${claims}.`;
}

function headlineOf(items: {
  merges: readonly unknown[];
  decisions: readonly unknown[];
  holds: readonly unknown[];
  lanes: readonly unknown[];
  settled: readonly unknown[];
}): string {
  const merges = items.merges.length;
  const decisions = items.decisions.length;
  const holds = items.holds.length;
  // Lanes in flight and settled ones are mentioned only when this is 0. Rulings aren't passed in
  // at all, as they ask nothing of the operator.
  const needed = merges + decisions + holds;
  if (needed === 0) {
    const lanes = items.lanes.length;
    const settled = items.settled.length;
    const flying = lanes === 0 ? "no lanes in flight" : `${countNoun(lanes, "lane")} in flight`;
    const done =
      settled === 0
        ? "nothing settled yet this window"
        : `${countNoun(settled, "lane")} settled this window`;
    return `Nothing needs you right now — ${flying}, ${done}.`;
  }
  // A count of 0 yields false and is filtered out: 2 merges, no decision and 1 hold make 3 items,
  // described in two parts.
  const parts = [
    merges > 0 && `${countNoun(merges, "merge")} awaiting review`,
    decisions > 0 && countNoun(decisions, "open decision"),
    holds > 0 && countNoun(holds, "active hold"),
  ].filter(Boolean);
  return `${countNoun(needed, "item needs", "items need")} you: ${parts.join(" · ")}.`;
}

function errataOf(ops: OpsSnapshot): TowerSynthesis["errata"] {
  const { chainHeadPosition: head } = ops;
  // Lane commands are counted here but have no part in newestTime; with held lanes it is the other
  // way round.
  const records = [...windowOf(ops), ops.recentLaneCommands].flat().length;
  const place = head === undefined ? "chain head unavailable" : `chain head #${head}`;
  return [
    { text: TOWER_BURN_NOTE, citations: [] },
    {
      text: `Window: ${records} snapshot records · ${place}.`,
      citations: head === undefined ? [] : [{ kind: "chain", id: "head", chainPosition: head }],
    },
  ];
}

/**
 * Undefined if no record has a time, and then the synthesis has no `asOf`.
 */
function newestTime(ops: OpsSnapshot): string | undefined {
  return latestTime([...windowOf(ops), ops.heldLanes].flat().map(({ at }) => at));
}

/**
 * Shared by the record count and the newest time, so a list added here changes both.
 */
function windowOf(ops: OpsSnapshot): readonly (readonly { at: string }[])[] {
  return [
    ops.recentDispatches,
    ops.recentWakes,
    ops.recentSignals,
    ops.recentVerifies,
    ops.recentAuthorityEvents,
    ops.recentLaneControls,
  ];
}
