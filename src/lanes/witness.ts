/**
 * Checks for any position in the record whether a lane's return, the verification that names it,
 * and the end of the record belong together. Stored results aren't used, and nothing is guessed.
 */
import type { LatestLaneReturn, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { sameWorkspacePath } from "../../common/verify/verifyPass.js";
import {
  hasChainPosition,
  isLaneRecordFor,
  latestDispatchFor,
  latestLaneReturn,
  taskVerifies,
} from "./laneRecords.js";
import { latestVerifyOnPin, trustedDispatchPin, type VerifyState } from "./verifyState.js";
import {
  type ChainRef,
  chainPositionLabel,
  laneReturnRef,
  safeVerifyState,
  snapshotAtPosition,
  toChainRef,
  unavailablePremise,
  validatedChainHead,
  type WitnessPremise,
} from "./witnessRecords.js";
import { type WitnessVerdict, witnessVerdict } from "./witnessVerdict.js";

type Head = NonNullable<ReturnType<typeof validatedChainHead>>;

interface PinnedDispatch {
  id: string;
  position: number;
  workspacePath: string;
  packetPath: string;
}

/**
 * Both ends can be selected. `min` is the position of the pinned dispatch and `max` the validated
 * head, so they are equal if nothing follows the dispatch.
 */
interface WitnessRange {
  min: number;
  max: number;
  /** The positions at which one of the conditions becomes true. */
  stops: readonly number[];
  /** The next such position after the selected one. */
  nextStop: number | null;
}

export interface Witness {
  taskId: string;
  agentId: string;
  /**
   * Null exactly when `range` is null. `head` or `dispatch` can still be set then, because one of
   * them alone gives no range.
   */
  selectedPosition: number | null;
  head: Head | null;
  dispatch: PinnedDispatch | null;
  /** The return visible at the selected position. */
  record: ChainRef | null;
  /** The verification visible at the selected position. */
  fact: ChainRef | null;
  range: WitnessRange | null;
  premises: { record: WitnessPremise; fact: WitnessPremise; current: WitnessPremise };
  boundCount: number;
  /** The state according to the whole record. */
  laneState: VerifyState;
  verdict: WitnessVerdict;
  /**
   * True only with the head selected, the lane's newest return in view, the first two premises
   * bound and the whole record resolving to "passed". A passed `laneState` alone isn't enough.
   */
  derivedVerified: boolean;
}

interface WitnessQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  /**
   * Any number is accepted. It is truncated and clamped to the range, and without a finite one the
   * dispatch's position is selected.
   */
  selectedPosition?: number;
}

/**
 * The returns of the lane that can be identified exactly. If two different ones claim the same
 * position, neither is used.
 */
export function witnessReturnRefs(ops: OpsSnapshot, taskId: string, agentId: string): ChainRef[] {
  // The newest return can appear both among the recent signals and as the lane's latest return, so
  // the same row may be listed twice here.
  const refs = [
    ...ops.recentSignals
      .filter((signal) => isLaneRecordFor(signal, taskId, agentId))
      .map((signal) => toChainRef(signal)),
    laneReturnRef(latestLaneReturn(ops, taskId, agentId)),
  ];
  // A null value marks a position that two different returns claim. It has to stay in the map, or
  // a third entry for that position would look like the first one.
  const byPosition = new Map<number, ChainRef | null>();
  for (const ref of refs) {
    if (!ref) continue;
    const known = byPosition.get(ref.position);
    // Once a position is null, the comparison with `known?.id` fails for every later ref, so the
    // conflict stays. Return A, then B, then A again at position 7 gives A, null, null. A followed
    // by an identical A stays A.
    const isSame = known === undefined || (known?.id === ref.id && known.hash === ref.hash);
    byPosition.set(ref.position, isSame ? ref : null);
  }
  // Callers rely on the ascending order: `returnInView` takes the last ref up to the selected
  // position, and `recordPremise` the first one after it.
  return [...byPosition.values()]
    .filter((ref) => ref !== null)
    .sort((a, b) => a.position - b.position);
}

/**
 * Judges the lane twice: by the whole record (`laneState`) and by a snapshot cut at the selected
 * position (`cutState`). The fact premise is decided by the cut, the current premise and the
 * verdict by the whole record. The premises build on each other, so they have to be derived in the
 * order record, fact, current.
 */
export function deriveWitness(question: WitnessQuestion): Witness {
  const { ops, taskId, agentId } = question;
  const laneState = safeVerifyState(ops, taskId, agentId);
  const head = validatedChainHead(ops);
  const dispatch = ops && pinnedDispatch(ops, taskId, agentId);
  // A dispatch beyond the validated head gives no range. One exactly at the head does, with a
  // single selectable position.
  const isInRange = ops && head && dispatch && dispatch.position <= head.position;
  if (!isInRange) return withoutRange({ taskId, agentId, head, dispatch, laneState });

  const selected = clampedPosition(question.selectedPosition, dispatch.position, head.position);
  const view = returnInView(ops, taskId, agentId, dispatch, selected);
  // The cut needs the return that is in view at the selected position, since the lane's newest one
  // may come later. That is why `returnInView` has to run first.
  const cut = snapshotAtPosition(ops, selected, view.subject);
  const cutState = safeVerifyState(cut, taskId, agentId);
  const verify = latestVerifyOnPin(cut, taskId, agentId);
  const facts: Facts = { ...view, dispatch, head, selected, laneState, cutState, verify: null };
  // The position is kept even if no exact ref can be made of the row. So `factPremise` can tell a
  // verification without a usable hash from no verification at all.
  if (verify) facts.verify = { position: verify.chainPosition, ref: toChainRef(verify) };

  const record = recordPremise(facts);
  const fact = factPremise(facts, record);
  const isAtHead = selected === head.position;
  // `isCovering` can't be dropped here: `factPremise` also binds a fact to a return that isn't
  // known to be the lane's newest, and such a pair must not count as current.
  const isJoined =
    isAtHead && view.isCovering && record.state === "bound" && fact.state === "bound";
  const derivedVerified = isJoined && laneState.kind === "passed";
  const current = currentPremise(facts, fact, { isAtHead, derivedVerified });
  const premises = { record, fact, current };
  return {
    taskId,
    agentId,
    selectedPosition: selected,
    head,
    dispatch,
    record: view.record,
    fact: facts.verify?.ref ?? null,
    range: witnessRange(ops, taskId, view.refs, dispatch, head, selected),
    premises,
    boundCount: Object.values(premises).filter(({ state }) => state === "bound").length,
    laneState,
    verdict: isAtHead ? witnessVerdict(laneState, isJoined) : withheldBefore(head),
    derivedVerified,
  };
}

/**
 * Two lookups must agree on the newest dispatch. If it has no usable pin, or they name different
 * ids, the result is null and the witness has no range.
 */
function pinnedDispatch(ops: OpsSnapshot, taskId: string, agentId: string): PinnedDispatch | null {
  const newest = latestDispatchFor(ops, taskId, agentId);
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!newest || !pin.ok || pin.dispatchId !== newest.id) return null;
  const { dispatchId: id, dispatchPosition: position, workspacePath, packetPath } = pin;
  return { id, position, workspacePath, packetPath };
}

/**
 * With a range from 12 to 40, 25.9 gives 25, 99 gives 40 and 3 gives 12. NaN, infinity and a
 * missing position all give 12, the start. The caller has made sure that `min` isn't above `max`.
 */
function clampedPosition(position: number | undefined, min: number, max: number): number {
  const whole = position !== undefined && Number.isFinite(position) ? Math.trunc(position) : min;
  return Math.min(max, Math.max(min, whole));
}

interface ReturnView {
  refs: readonly ChainRef[];
  /**
   * The newest return by the whole record, even if it lies after the selected position. Undefined
   * if none has followed the dispatch.
   */
  latest: LatestLaneReturn | undefined;
  /** Whether the lane's newest return is visible at the selected position. */
  isCovering: boolean;
  record: ChainRef | null;
  /** The return that decides the lane's state at the selected position. */
  subject: LatestLaneReturn | undefined;
}

/**
 * Finds what the lane had returned by the selected position. If its newest return is in view, that
 * one is the subject. Otherwise the subject is the latest earlier return that can be identified.
 * With returns at 14 and 20, selecting 17 gives the one at 14, and `isCovering` is false.
 */
function returnInView(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
  dispatch: PinnedDispatch,
  selected: number,
): ReturnView {
  const newest = latestLaneReturn(ops, taskId, agent);
  // A return at or before the newest dispatch answers an earlier start and says nothing about the
  // current work. The refs are filtered by the same rule.
  const latest = newest && newest.chainPosition > dispatch.position ? newest : undefined;
  const refs = witnessReturnRefs(ops, taskId, agent).filter(
    ({ position }) => position > dispatch.position,
  );
  if (latest && latest.chainPosition <= selected) {
    // Position and id must both match. If no ref does, the record is null but the subject remains,
    // which `recordPremise` reports as a known position without an exact hash.
    const record =
      refs.find(({ position, id }) => position === latest.chainPosition && id === latest.eventId) ??
      null;
    const subject = record ? { ...latest, chainHash: record.hash } : latest;
    return { refs, latest, isCovering: true, record, subject };
  }
  const record = refs.findLast(({ position }) => position <= selected) ?? null;
  // Only the ref is known of an earlier return, so the subject is built from it and its own
  // position also serves as `boundPosition`.
  const subject = record
    ? {
        taskId,
        agent,
        eventId: record.id,
        chainPosition: record.position,
        boundPosition: record.position,
        chainHash: record.hash,
      }
    : undefined;
  return { refs, latest, isCovering: false, record, subject };
}

function witnessRange(
  ops: OpsSnapshot,
  taskId: string,
  refs: readonly ChainRef[],
  dispatch: PinnedDispatch,
  head: Head,
  selected: number,
): WitnessRange {
  const verifies = taskVerifies(ops, taskId)
    .filter(hasChainPosition)
    .filter(({ workspace }) => sameWorkspacePath(workspace, dispatch.workspacePath))
    .map(({ chainPosition }) => chainPosition);
  // The set merges events that share a position. With the dispatch at 10, a return at 14,
  // verifications at 9 and 17 and the head at 20, the stops are 14, 17 and 20. The 9 is dropped
  // below, since it precedes the dispatch. If 14 is selected, the next stop is 17.
  const places = new Set([...refs.map(({ position }) => position), ...verifies, head.position]);
  const stops = [...places]
    .filter((place) => place >= dispatch.position && place <= head.position)
    .sort((a, b) => a - b);
  // Null once the head is selected, because no stop lies beyond it.
  const nextStop = stops.find((stop) => stop > selected) ?? null;
  return { min: dispatch.position, max: head.position, stops, nextStop };
}

// The conditions

interface Facts extends ReturnView {
  dispatch: PinnedDispatch;
  head: Head;
  selected: number;
  laneState: VerifyState;
  /**
   * The state by the cut snapshot. It equals what the rules for `laneState` give when applied only
   * up to the selected position.
   */
  cutState: VerifyState;
  /** The newest visible verification of the lane's copy. */
  verify: { position: number; ref: ChainRef | null } | null;
}

const RECORD = { key: "record", roman: "I", label: "Exact work fixed" } as const;
const FACT = { key: "fact", roman: "II", label: "Naming fact bound" } as const;
const CURRENT = { key: "current", roman: "III", label: "Current at chain head" } as const;

/**
 * Sets state, position and evidence together. A caller that needs another state has to set it
 * after spreading this.
 */
const bound = (ref: ChainRef) =>
  ({ state: "bound", position: ref.position, evidence: ref }) as const;

function recordPremise({
  subject,
  record,
  refs,
  latest,
  dispatch,
  selected,
}: Facts): WitnessPremise {
  if (subject && record) {
    return {
      ...RECORD,
      ...bound(record),
      stateLabel: `bound at ${chainPositionLabel(record.position)}`,
      title: `${record.id} is the exact lane return at this position.`,
      detail: `sha256:${record.hash} · dispatch ${dispatch.id} · ${dispatch.workspacePath}`,
    };
  }
  // Only the lane's newest return can get here, because an earlier one becomes the subject only
  // through its ref.
  if (subject) {
    return unavailablePremise({
      ...RECORD,
      title: "The return position is known, but its exact hash is not.",
      detail:
        "Older main-process snapshots cannot support an exact-row witness. No hash is inferred from the event id.",
    });
  }
  // Without a subject, the newest return is either unknown or still ahead, so `next` is after the
  // selected position or null.
  const next =
    refs.find(({ position }) => position > selected)?.position ?? latest?.chainPosition ?? null;
  return {
    ...RECORD,
    state: "waiting",
    position: next,
    evidence: null,
    stateLabel: `await ${next === null ? "exact return" : chainPositionLabel(next)}`,
    title: "No exact lane return has entered this prefix.",
    detail:
      next === null
        ? "No exact trusted lane-return row is available in this resolver range."
        : `Advance to ${chainPositionLabel(next)} to bind a validated lane-return id and hash.`,
  };
}

/**
 * The order of the tests matters: first that a verification is in view, then that the return is
 * fixed, then that the verification has an exact ref. Only then can the two be compared by id and
 * hash.
 */
function factPremise(facts: Facts, premise: WitnessPremise): WitnessPremise {
  const { verify, record, subject, latest, cutState, isCovering } = facts;
  if (!verify) {
    return {
      ...FACT,
      state: "waiting",
      position: null,
      evidence: null,
      stateLabel: "await verification fact",
      title: "The exact return in this prefix has no resolved fact in view.",
      detail:
        "A raw return, claimed verdict, or chain position without a passing resolver result is insufficient.",
    };
  }
  const { position, ref } = verify;
  if (premise.state !== "bound" || !record) {
    return {
      ...FACT,
      state: subject ? "unavailable" : "waiting",
      position,
      evidence: ref,
      stateLabel: subject
        ? "exact return unavailable"
        : `await ${chainPositionLabel(latest?.chainPosition ?? position)}`,
      title: "The verification row cannot bind without its exact subject.",
      detail: "Premise II requires the same selected return id and hash that Premise I fixes.",
    };
  }
  if (!ref) {
    return unavailablePremise({
      ...FACT,
      title: "The verification position is known, but its exact hash is not.",
      detail:
        "An exact naming fact requires the validated verification row hash. No hash is reconstructed in the renderer.",
    });
  }
  const place = chainPositionLabel(position);
  const names = `fact sha256:${ref.hash} · names ${record.id} / ${record.hash}`;
  // The verification must come after the return. With the return at 14, one at 17 can bind, but
  // one at 14 or earlier can't, whatever its result.
  if (cutState.kind === "passed" && position > record.position) {
    if (isCovering) {
      return {
        ...FACT,
        ...bound(ref),
        stateLabel: `bound at ${place}`,
        title: `${ref.id} resolves the exact return in this prefix.`,
        detail: `${names} by the lane resolver's validated position walk`,
      };
    }
    // The newest return isn't in view on this path, so if `latest` is set, it lies after the
    // selected position.
    const since = latest
      ? ` The lane's full-chain latest return at ${chainPositionLabel(latest.chainPosition)} post-dates it.`
      : "";
    return {
      ...FACT,
      ...bound(ref),
      stateLabel: `bound at ${place} · ${latest ? "superseded since" : "currency unproven"}`,
      title: `${ref.id} resolved the newest return the capped feed can name at this position.`,
      detail: `${names}. This prefix is rehearsed from the capped activity feed, which cannot prove that no later lane return precedes this position.${since}`,
    };
  }
  const isStale = cutState.kind === "stale";
  // `state` comes after the spread on purpose. It replaces "bound", while the position and
  // evidence of the verification are kept for display.
  return {
    ...FACT,
    ...bound(ref),
    state: "broken",
    stateLabel: `does not bind at ${place}`,
    title: isStale
      ? "The fact describes an older lane return."
      : "The verification fact does not resolve to a pass.",
    detail: isStale
      ? `${ref.id} precedes the selected exact return ${record.id}; the earlier fact remains history.`
      : `The existing resolver reports ${cutState.kind}; Premise II cannot bind.`,
  };
}

/**
 * Before the head, this premise waits whatever the lane's state is. At the head, it is bound only
 * by `derivedVerified`, so it can't contradict that flag.
 */
function currentPremise(
  { head, record, verify, laneState }: Facts,
  fact: WitnessPremise,
  { isAtHead, derivedVerified }: { isAtHead: boolean; derivedVerified: boolean },
): WitnessPremise {
  const place = chainPositionLabel(head.position);
  const premise = { ...CURRENT, position: head.position, evidence: head };
  if (!isAtHead) {
    return {
      ...premise,
      state: "waiting",
      stateLabel: `await head ${place}`,
      title: "Currentness has not been resolved.",
      detail:
        "Advance to the validated live head. Moving backward withholds the current judgment without changing committed gate state.",
    };
  }
  if (derivedVerified) {
    return {
      ...premise,
      state: "bound",
      stateLabel: `resolved at ${place}`,
      title: "The naming fact still covers the newest lane return.",
      detail: `${verify?.ref?.id} follows ${record?.id}; no later lane return exists through head ${place} / ${head.hash}.`,
    };
  }
  if (laneState.kind === "stale") {
    return {
      ...premise,
      state: "broken",
      stateLabel: "broken at current head",
      title: "A newer lane return breaks prior currentness.",
      detail:
        "The earlier verification record remains intact history, but it does not cover the exact current return.",
    };
  }
  // Failed checks that name the exact return break the fact premise, and so this one too. If no
  // verification is in view, the fact is still waiting, and this premise is merely unavailable.
  return {
    ...premise,
    state: fact.state === "broken" ? "broken" : "unavailable",
    stateLabel: "current judgment withheld",
    title: "The full-head derivation does not support a current pass.",
    detail: `The existing resolver reports ${laneState.kind}; the instrument cannot earn green.`,
  };
}

type Unranged = Pick<Witness, "taskId" | "agentId" | "head" | "dispatch" | "laneState">;

/**
 * Gives a complete witness, so that the same fields can be read with or without a range.
 * `laneState` is passed through as it is, but even a passed one yields no bound premise and no
 * verified result.
 */
function withoutRange(facts: Unranged): Witness {
  const unresolvable =
    "A validated live head and chain-pinned dispatch are required before the instrument can name work.";
  return {
    ...facts,
    selectedPosition: null,
    record: null,
    fact: null,
    range: null,
    premises: {
      record: unavailablePremise({
        ...RECORD,
        title: "The exact returned row cannot be resolved.",
        detail: unresolvable,
      }),
      fact: unavailablePremise({
        ...FACT,
        title: "A naming verification fact cannot be resolved.",
        detail: "The resolver range is unavailable.",
      }),
      current: unavailablePremise({
        ...CURRENT,
        title: "Currentness cannot be resolved.",
        detail:
          "The validated live chain head is unavailable. A capped activity bucket is never used as a substitute.",
      }),
    },
    boundCount: 0,
    verdict: {
      kind: "blocked",
      tone: "blocked",
      stamp: "EVIDENCE UNAVAILABLE",
      title: "The witness range cannot be resolved.",
      detail:
        "A validated live head and chain-pinned dispatch are required. The instrument will not infer either from capped activity data.",
    },
    derivedVerified: false,
  };
}

/**
 * Replaces the verdict at every position before the head. `laneState` already reflects the whole
 * record, so showing its result there would tell of events after the selected position.
 */
function withheldBefore(head: Head): WitnessVerdict {
  return {
    kind: "withheld",
    tone: "withheld",
    stamp: "WITHHELD",
    title: "Current judgment withheld.",
    detail: `Resolve through ${chainPositionLabel(head.position)} to render the authoritative current verdict.`,
  };
}
