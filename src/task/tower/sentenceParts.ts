/** What the tower's sentences are made of, and the rules that several of them share. */
import type {
  RecentSignal,
  RecentVerify,
  RecentWake,
  TrustedPlace,
} from "../../../common/board/opsSnapshot.js";
import {
  normalizeStateForRead,
  RETURN_ON_TABLE_STATES,
} from "../../../common/board/packet/states.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { isPassingVerify } from "../../../common/verify/verifyPass.js";
import { clipOneLine } from "../../lib/shortTexts.js";

export const TOWER_TICK_LIMIT = 50;
export const TOWER_STRIP_TICKS = 12;
export const TOWER_WATCHDOG_LIMIT = 3;
const CITATION_LIMIT = 8;

export const TOWER_BURN_NOTE =
  "Burn: not recorded — the local event log carries no budget or cost fields, and the wallet meter is a network surface outside this lane. No burn number is shown rather than a fabricated one.";
export const WATCHDOG_EMPTY_NOTE =
  "No watchdog signals in the window — session-health observations land here as they are recorded on the chain.";

export interface TowerCitation {
  kind: "signal" | "verify" | "dispatch" | "hold" | "dispute" | "override" | "chain";
  id: string;
  chainPosition?: number;
}

/** One sentence about one entry of the record. */
export interface TowerTick {
  id: string;
  kind: string;
  at: string;
  severity: "advisory" | "amber";
  /** Why the sentence is highlighted, or null. */
  trigger: string | null;
  text: string;
  taskId?: string;
  agent?: string;
  laneId?: string;
  packetPath?: string;
  controlAction?: string;
  chainPosition?: number;
}

/**
 * In this order: a return to review, a decision to make, a hold, work in progress, finished work,
 * and what the operator ruled.
 */
export type TowerItemKind = "merge" | "decision" | "hold" | "lane" | "settled" | "ruling";

/** One sentence about several entries. */
export interface TowerItem {
  kind: TowerItemKind;
  text: string;
  citations: readonly TowerCitation[];
  folded: readonly { taskId: string; note?: string }[];
  errata: readonly string[];
}

// Signals

export function isReturnSignal(signal: { action?: string | null; state?: string | null }): boolean {
  return (
    signal.action === "return" || RETURN_ON_TABLE_STATES.has(normalizeStateForRead(signal.state))
  );
}

/** True if a return says nothing. A placeholder that was never filled in counts as nothing. */
export function verdictMissing(verdict?: string | null, report?: string | null): boolean {
  const text = verdict?.trim() ?? "";
  const isEmpty = text === "" || (text.startsWith("<") && text.endsWith(">"));
  return isEmpty && !report?.trim();
}

/** The number of passed tests that an agent claims, such as "12/12 tests passed". */
export function claimedPassText(verdict: string): string | undefined {
  const words = singleLine(verdict)
    .replace(/ ?\/ ?/g, "/")
    .split(" ");
  for (const [at, word] of words.entries()) {
    const count = /^\W*(\d[\d,]*)(?:\/\d[\d,]*)?$/.exec(word)?.[1];
    const following = words.slice(at + 1, at + 4);
    if (count && following.some((next) => /^pass(?:ed|es)?\b/i.test(next))) {
      return `claims ${count} pass`;
    }
  }
  return undefined;
}

/**
 * Whether the signal has a status that explains why it was withheld, and whether that status is
 * known.
 */
export function assignmentStatusClass(signal: object): "absent" | "valid" | "invalid" {
  if (!("assignmentStatus" in signal)) return "absent";
  const status = signal.assignmentStatus;
  return status === "former_assignee" || status === "assignment_unbound" ? "valid" : "invalid";
}

/** An unknown status, quoted as it was written. */
export function assignmentStatusText({ assignmentStatus }: { assignmentStatus?: unknown }): string {
  return JSON.stringify(assignmentStatus) ?? String(assignmentStatus);
}

export function isWatchdogSignal(signal: Pick<RecentSignal, "action" | "state">): boolean {
  return /watchdog/i.test(`${signal.action ?? ""}\n${signal.state}`);
}

export function wakeTick(wake: RecentWake): TowerTick {
  const { id, at, taskId, agentId, agent, kind, chainPosition } = wake;
  return {
    id,
    kind: "wake",
    at,
    severity: "advisory",
    trigger: null,
    text: `${agent} woke (${kind})${taskId ? ` on ${taskId}` : ""}`,
    ...(taskId && { taskId }),
    ...(chainPosition && { chainPosition }),
    agent: agentId,
  };
}

export function citationOf(
  kind: TowerCitation["kind"],
  record: { id: string } & TrustedPlace,
): TowerCitation {
  const { id, chainPosition } = record;
  return { kind, id, ...(chainPosition !== undefined && { chainPosition }) };
}

// Verifications

export function passedText(count: number | undefined): string {
  if (count === 1) return "1 check passed";
  return count === undefined ? "all checks passed" : `all ${count} checks passed`;
}

/** Only a fully passed verification counts as finished work. */
export function verifySettles(verify: RecentVerify): boolean {
  return isPassingVerify(verify);
}

export function verifyHoldReason(verify: RecentVerify): "scope_escape" | "pin_drift" | undefined {
  if (!verify.policyAllowed) return "scope_escape";
  const isOtherExam = verify.pinStatus === "drift" || verify.pinStatus === "workspace_mismatch";
  return isOtherExam ? "pin_drift" : undefined;
}

const POLICY_ERROR_CHARS = 60;

/** Why the scope policy didn't allow the changes: they were refused, or couldn't be checked. */
export function policyDenial({ policyError }: Pick<RecentVerify, "policyError">): {
  denied: boolean;
  why: string;
} {
  return { denied: !policyError, why: clipOneLine(policyError, POLICY_ERROR_CHARS) };
}

// Combining several entries

export function foldItems(
  items: readonly TowerItem[],
  summarise: (items: readonly TowerItem[]) => string,
): readonly TowerItem[] {
  const [first] = items;
  if (!first || items.length === 1) return items;
  return [
    {
      kind: first.kind,
      text: summarise(items),
      citations: items.flatMap(({ citations }) => citations).slice(0, CITATION_LIMIT),
      folded: items.flatMap(({ folded }) => folded),
      errata: [...new Set(items.flatMap(({ errata }) => errata))],
    },
  ];
}

export function latestTime(times: readonly (string | undefined)[]): string | undefined {
  return times
    .filter((time) => time !== undefined && time !== "")
    .sort()
    .at(-1);
}

/** A failed read must not look like a board on which nothing happens. */
export function towerReadState(
  snapshot: object | null,
  readError: string | null,
): "read-failed" | "ready" | "idle" {
  if (readError) return "read-failed";
  return snapshot ? "ready" : "idle";
}

// Sentences about one task

export function itemOf(
  kind: TowerItemKind,
  taskId: string,
  text: string,
  note: string,
  citations: readonly TowerCitation[],
): TowerItem {
  return { kind, text, citations, folded: [{ taskId, note }], errata: [] };
}
