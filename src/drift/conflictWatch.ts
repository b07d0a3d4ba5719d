/**
 * Notifies the operator of returns that leave their task's scope or change the same files as
 * another one, and has the newest pairs checked by a referee.
 */
import type { AgentProfile } from "../../common/agents/agents.js";
import { acceptedStates, isParkedState } from "../../common/board/packet/states.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { DriftCompareResult } from "../../common/hosted/referee.js";
import { agentOfSignal, latestAgentSignal } from "../board/agentReturn.js";
import type { PacketRecord } from "../board/packetRecord.js";
import {
  agentShortName,
  conflictNotification,
  type DriftNotification,
  scopeViolationNotification,
} from "./driftNotifications.js";
import { conflictInWindow, type FileConflict } from "./fileConflicts.js";
import { automaticRefereeHold } from "./referee/askReferee.js";
import {
  askRefereePermission,
  autoRefereeConsent,
  autoRefereeGate,
  pausesAutoReferee,
} from "./referee/autoRefereeConsent.js";
import { conflictProjectIds, conflictRefereeRequest } from "./referee/conflictReferee.js";
import { checkConflict, conflictVerdicts, isAttemptListFull } from "./referee/conflictVerdicts.js";
import {
  AUTOMATIC_CHECKS_PER_DAY,
  refereeDayBook,
  refereeToday,
} from "./referee/refereeDailyLimit.js";
import { scopeVerdictOfSignal } from "./scopeVerdict.js";

interface ScopeEvent {
  key: string;
  notification: () => DriftNotification;
}

/** The keys of what was already there. Undefined before the first look. */
export interface WatchState {
  scopeSeen?: ReadonlySet<string>;
  conflictSeen?: ReadonlySet<string>;
}

/** Finds what is new since the last look. The first look reports nothing. */
export function watchEventStep(
  state: WatchState,
  packets: readonly PacketRecord[],
  /** Null until it is known which returns belong to the same repository. */
  conflicts: readonly FileConflict[] | null,
  now: number,
): { news: DriftNotification[]; state: WatchState } {
  const scope = newEventsSince(state.scopeSeen, scopeViolationEvents(packets));
  if (!conflicts) {
    return { news: notices(scope.events), state: { ...state, scopeSeen: scope.seen } };
  }
  const shared = newEventsSince(state.conflictSeen, conflicts);
  const young = shared.events.filter((conflict) => conflictInWindow(conflict, now));
  return {
    news: [
      ...notices(scope.events),
      ...young.map((conflict) => conflictNotification(conflict, agentShortName)),
    ],
    state: { scopeSeen: scope.seen, conflictSeen: shared.seen },
  };
}

function notices(events: readonly ScopeEvent[]): DriftNotification[] {
  return events.map(({ notification }) => notification());
}

function newEventsSince<Event extends { key: string }>(
  seen: ReadonlySet<string> | undefined,
  events: readonly Event[],
): { events: readonly Event[]; seen: ReadonlySet<string> } {
  const fresh = events.filter(({ key }) => !seen?.has(key));
  if (seen && fresh.length === 0) return { events: fresh, seen };
  const all = new Set([...(seen ?? []), ...fresh.map(({ key }) => key)]);
  return { events: seen ? fresh : [], seen: all };
}

/** Cached for as long as the packet doesn't change. */
const scopeEvents = new WeakMap<PacketRecord, ScopeEvent | null>();

function scopeViolationEvents(packets: readonly PacketRecord[]): ScopeEvent[] {
  return packets.flatMap((packet) => {
    const known = scopeEvents.get(packet);
    const event = known === undefined ? scopeViolationEvent(packet) : known;
    scopeEvents.set(packet, event);
    return event ?? [];
  });
}

function scopeViolationEvent(packet: PacketRecord): ScopeEvent | null {
  const { id: taskId, state } = packet;
  if (isParkedState(state) || acceptedStates.has(state)) return null;
  const signal = latestAgentSignal(packet);
  const verdict = scopeVerdictOfSignal(signal);
  if (!signal || verdict?.severity !== "critical") return null;
  return {
    key: `scope:${taskId}:${signal.at ?? ""}:${verdict.raw}`,
    notification: () =>
      scopeViolationNotification({
        taskId,
        agentLabel: agentShortName(agentOfSignal(signal)),
        verdict,
      }),
  };
}

// Automatic checks

/** How many checks may start in one pass. */
const AUTO_REFEREE_PER_PASS = 3;

/** `conflicts` holds the recent ones, the newest first. */
export async function runAutomaticChecks({
  conflicts,
  closed,
  bridge,
  profiles,
}: {
  conflicts: readonly FileConflict[];
  /** Why no referee can be asked, or null. */
  closed: string | null;
  bridge: Pick<TavrinBridge, "driftCompare">;
  profiles: readonly AgentProfile[];
}): Promise<void> {
  const mayRun = () => autoRefereeGate(autoRefereeConsent.getState(), closed);
  const gate = mayRun();
  if (!gate.run && gate.reason !== "needs-permission") return;
  const mayBegin = (conflict: FileConflict) => {
    const { attempted, running, verdicts } = conflictVerdicts.getState();
    return (
      conflict.workspace === "same" &&
      ![attempted, running, verdicts].some((known) => known.has(conflict.key)) &&
      conflictRefereeRequest(conflict, profiles).ok &&
      automaticCheckHold(conflict) === null
    );
  };
  if (!gate.run) {
    if (conflicts.some(mayBegin)) askRefereePermission();
    return;
  }
  let begun = 0;
  for (const conflict of conflicts) {
    if (begun === AUTO_REFEREE_PER_PASS || isAttemptListFull(conflictVerdicts.getState())) return;
    if (!mayBegin(conflict)) continue;
    // The operator may have withdrawn his permission during the last check.
    const day = mayRun().run ? refereeDayBook.takeCheck() : null;
    if (day === null) return;
    begun += 1;
    const result = await checkConflict({ conflict, origin: "auto", bridge, profiles });
    if (result && !isPaid(result)) refereeDayBook.refund(day, 1);
    if (result && pausesAutoReferee(result)) return;
  }
}

/** Whether the check counts towards the daily limit. It doesn't if the referee never began. */
function isPaid(answer: DriftCompareResult): boolean {
  return answer.ok || !["vendor_not_supported", "held_by_boundary"].includes(answer.code ?? "");
}

/** Why a pair isn't checked automatically today, or null if it can be. */
export function automaticCheckHold(conflict: FileConflict): string | null {
  const held = automaticRefereeHold(conflictProjectIds(conflict));
  if (held !== null) return held;
  return refereeDayBook.spentOn(refereeToday()) < AUTOMATIC_CHECKS_PER_DAY
    ? null
    : `Not checked automatically: Ostrand has made today’s ${AUTOMATIC_CHECKS_PER_DAY} checks.`;
}
