/**
 * Answers "How's it going?" from the board's record alone. Each sentence names the entries that it
 * is based on.
 */
import type {
  OpsSnapshot,
  RecentDispatch,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { clipOneLine, countNoun } from "../../lib/shortTexts.js";
import {
  type Activity,
  citationOf,
  foldItems,
  itemOf,
  latestTime,
  newestPerTask,
  policyDenial,
  TOWER_BURN_NOTE,
  type TowerCitation,
  type TowerItem,
  type TowerItemKind,
  verifyHoldReason,
} from "./narration.js";
import { isTakenSince } from "./openReturns.js";
import {
  currentVerifies,
  newestReports,
  type Report,
  reportItem,
  UNPROVEN,
  withheldItems,
} from "./reports.js";

export interface TowerSynthesis {
  headline: string;
  /** Always "Needs you", "In flight" and "Settled". */
  buckets: readonly { label: string; items: readonly TowerItem[] }[];
  errata: readonly { text: string; citations: readonly TowerCitation[] }[];
  /** The time of the newest entry. */
  asOf?: string;
}

export function buildTowerSynthesis(ops: OpsSnapshot): TowerSynthesis {
  const activity: Activity = new Map();
  const verifies = currentVerifies(ops);
  const reports = newestReports(ops);
  // The order matters, because each step updates the time of the last event of its tasks.
  const items = [
    ...withheldItems(ops, activity),
    ...[...reports.values()].flatMap((report) => {
      const item = reportItem(report, verifies, ops, activity);
      return item.kind === "settled" || !isTakenSince(report, ops) ? item : [];
    }),
    ...dispatchItems(ops, reports, activity),
    ...laneHoldItems(ops, activity),
  ];
  const open = verifies.filter((verify) => !isTakenSince(verify, ops));
  items.push(...verifyHoldItems(open, items), ...authorityItems(ops, activity));
  const activityOf = (item: TowerItem) => activity.get(taskOf(item)) ?? "";
  items.sort((a, b) => {
    const [newer, older] = [activityOf(a), activityOf(b)];
    if (newer !== older) return newer < older ? 1 : -1;
    return taskOf(a).localeCompare(taskOf(b));
  });

  const ofKind = (kind: TowerItemKind) => items.filter((item) => item.kind === kind);
  const isHeadKnown = ops.chainHeadPosition !== undefined;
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

function taskOf({ folded }: TowerItem): string {
  return folded[0]?.taskId ?? "";
}

// Tasks that were dispatched without any report since

function dispatchItems(
  ops: OpsSnapshot,
  reports: ReadonlyMap<string, Report>,
  activity: Activity,
): TowerItem[] {
  const silent = new Map<string, RecentDispatch>();
  for (const dispatch of ops.recentDispatches) {
    const { taskId } = dispatch;
    const isSaid = reports.has(taskId) || silent.has(taskId) || isTakenSince(dispatch, ops);
    if (!isSaid) silent.set(taskId, dispatch);
  }
  return [...silent.values()].map((dispatch) => {
    const { taskId, agent, mode, at } = dispatch;
    noteTime(activity, taskId, at);
    return itemOf(
      "lane",
      taskId,
      `${taskId} is in flight — dispatched to ${agent} (${mode}), no report in the window yet.`,
      `dispatched to ${agent}, no report yet`,
      [citationOf("dispatch", dispatch)],
    );
  });
}

function noteTime(activity: Activity, taskId: string, at: string): void {
  if (at > (activity.get(taskId) ?? "")) activity.set(taskId, at);
}

// Holds

function laneHoldItems(ops: OpsSnapshot, activity: Activity): TowerItem[] {
  if (ops.laneControlIntegrity !== "verified") {
    const text =
      "Lane holds: UNVERIFIABLE — the event chain cannot currently prove held or unheld state. HOLD-sensitive verbs remain fail-closed.";
    const note = "held/unheld state unverifiable — verbs fail-closed";
    return [itemOf("decision", "lane-control", text, note, [])];
  }
  return ops.heldLanes.map((hold) => {
    const { taskId, laneId, reason, at } = hold;
    noteTime(activity, taskId, at);
    const note = `held by operator — ${reason}`;
    return itemOf("hold", taskId, `${laneId} ${note}`, note, [citationOf("hold", hold)]);
  });
}

/** Holds caused by a check, unless there is a more important sentence about the task. */
function verifyHoldItems(
  verifies: readonly RecentVerify[],
  said: readonly TowerItem[],
): TowerItem[] {
  const settled = new Set(
    said.filter(({ kind }) => kind !== "lane" && kind !== "decision").map(taskOf),
  );
  return [...newestPerTask(verifies).values()].flatMap((verify) => {
    const { taskId, pinStatus } = verify;
    const reason = verifyHoldReason(verify);
    if (!reason || settled.has(taskId)) return [];
    const citations = [citationOf("verify", verify)];
    if (reason === "pin_drift") {
      const text = `${taskId} is on hold — the dispatch-time exam pin drifted (${pinStatus}); verification results are not bound to the dispatched config.`;
      const note = `exam pin ${pinStatus} — results not bound to the dispatched config`;
      return [itemOf("hold", taskId, text, note, citations)];
    }
    const { denied, why } = policyDenial(verify);
    const summary = clipOneLine(verify.summary, 90);
    const [outcome, short] = denied
      ? ["DENIED the return at verification", "denied"]
      : [`could not be checked at verification (${why})`, `could not be checked (${why})`];
    const text = `${taskId} is on hold — scope policy ${outcome}: ${summary}.`;
    return [itemOf("hold", taskId, text, `scope policy ${short} — ${summary}`, citations)];
  });
}

// Questions to the operator, and his decisions

function authorityItems(
  { recentAuthorityEvents: events }: OpsSnapshot,
  activity: Activity,
): TowerItem[] {
  const resolved = new Set(
    events.flatMap((event) => (event.type === "resolution_recorded" ? event.disputeId : [])),
  );
  const disputes = events.flatMap((event) => {
    if (event.type !== "dispute_filed" || resolved.has(event.disputeId)) return [];
    const { taskId, disputeId, at } = event;
    if (!activity.has(taskId)) activity.set(taskId, at);
    const question = clipOneLine(event.question, 80);
    const text = `Decision needed on ${taskId}: “${question}” (${disputeId}).`;
    const cited = { kind: "dispute", id: disputeId } as const;
    return itemOf("decision", taskId, text, `${disputeId} — ${question}`, [cited]);
  });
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
  const parts = [
    merges > 0 && `${countNoun(merges, "merge")} awaiting review`,
    decisions > 0 && countNoun(decisions, "open decision"),
    holds > 0 && countNoun(holds, "active hold"),
  ].filter(Boolean);
  return `${countNoun(needed, "item needs", "items need")} you: ${parts.join(" · ")}.`;
}

function errataOf(ops: OpsSnapshot): TowerSynthesis["errata"] {
  const { chainHeadPosition: head } = ops;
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

function newestTime(ops: OpsSnapshot): string | undefined {
  return latestTime([...windowOf(ops), ops.heldLanes].flat().map(({ at }) => at));
}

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
