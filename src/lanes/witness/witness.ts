/**
 * Checks for any position in the record whether a lane's return, the verification that names it,
 * and the end of the record belong together. Stored results aren't used, and nothing is guessed.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { sameWorkspacePath } from "../../../common/verify/verifyPass.js";
import {
  hasChainPosition,
  isLaneRecordFor,
  latestDispatchFor,
  latestLaneReturn,
  taskVerifies,
} from "../laneRecords.js";
import {
  latestVerifyOnPin,
  recordedVerifyState,
  trustedDispatchPin,
  type VerifyState,
} from "../verifyState.js";
import {
  currentPremise,
  factPremise,
  type PinnedDispatch,
  type PremiseFacts,
  type ReturnView,
  recordPremise,
  unresolvedPremises,
  type WitnessPremises,
} from "./witnessPremises.js";
import {
  type ChainHead,
  type ChainRef,
  chainPositionLabel,
  laneReturnRef,
  safeVerifyState,
  snapshotAtPosition,
  toChainRef,
  validatedChainHead,
} from "./witnessRecords.js";
import { type WitnessVerdict, witnessVerdict } from "./witnessVerdict.js";

/**
 * Both limits are included: `min` is the position of the lane's dispatch and `max` that of the
 * head.
 */
interface WitnessRange {
  min: number;
  max: number;
  /** The positions at which one of the premises can change. */
  stops: readonly number[];
  /** The next such position after the selected one. */
  nextStop: number | null;
}

/**
 * What the dialog draws for one position. `record`, `fact` and `premises` follow the selected
 * position, while `head`, `dispatch`, `laneState` and the limits of `range` come from the whole
 * snapshot.
 */
export interface Witness {
  taskId: string;
  agentId: string;
  selectedPosition: number | null;
  head: ChainHead | null;
  dispatch: PinnedDispatch | null;
  /** The return visible at the selected position. */
  record: ChainRef | null;
  /** The verification visible at the selected position. */
  fact: ChainRef | null;
  range: WitnessRange | null;
  premises: WitnessPremises;
  /** How many of the premises hold. */
  boundCount: number;
  /** The state according to the whole record. */
  laneState: VerifyState;
  verdict: WitnessVerdict;
  /** True only when all premises hold, which they can only at the end of the record. */
  derivedVerified: boolean;
}

interface WitnessQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  selectedPosition?: number;
}

/**
 * The returns of the lane that can be identified exactly. If two different ones claim the same
 * position, neither is used.
 */
function witnessReturnRefs(ops: OpsSnapshot, taskId: string, agentId: string): ChainRef[] {
  // The newest return can arrive from both sources, so a repeated position is a conflict only if
  // its id or hash differs.
  const refs = [
    ...ops.recentSignals
      .filter((signal) => isLaneRecordFor(signal, taskId, agentId))
      .map((signal) => toChainRef(signal)),
    laneReturnRef(latestLaneReturn(ops, taskId, agentId)),
  ];
  const byPosition = new Map<number, ChainRef | null>();
  for (const ref of refs) {
    if (!ref) continue;
    // `undefined` means that the position is new, null that it is already disputed. A disputed
    // position can't recover: refs A, B and A again at 7 still leave null, because null equals no
    // ref.
    const known = byPosition.get(ref.position);
    const isSame = known === undefined || (known?.id === ref.id && known.hash === ref.hash);
    byPosition.set(ref.position, isSame ? ref : null);
  }
  // Callers need the ascending order: `findLast` then yields the newest return up to a position,
  // and `find` the next one after it.
  return [...byPosition.values()]
    .filter((ref) => ref !== null)
    .sort((a, b) => a.position - b.position);
}

/**
 * Works in stages that build on each other: the range, the return in view, the snapshot cut at the
 * selected position, the verification in that cut, and then the premises. If the head or the
 * pinned dispatch is absent, or the dispatch lies after the head, the result has no range and
 * nothing bound.
 */
export function deriveWitness(question: WitnessQuestion): Witness {
  const { ops, taskId, agentId } = question;
  // Doesn't depend on the selected position. It comes before the range check because a witness
  // without a range carries it too.
  const laneState = safeVerifyState(ops, taskId, agentId);
  const head = validatedChainHead(ops);
  const dispatch = ops && pinnedDispatch(ops, taskId, agentId);
  const isInRange = ops && head && dispatch && dispatch.position <= head.position;
  if (!isInRange) return withoutRange({ taskId, agentId, head, dispatch, laneState });

  const selected = clampedPosition(question.selectedPosition, dispatch.position, head.position);
  const view = returnInView(ops, taskId, agentId, dispatch, selected);
  // The cut needs the return in view as its subject, so `returnInView` has to run first.
  const cut = snapshotAtPosition(ops, selected, view.subject);
  // What the agent has committed since the checks is news about the end of the record alone.
  const cutState = safeVerifyState(cut, taskId, agentId, recordedVerifyState);
  const verify = latestVerifyOnPin(cut, taskId, agentId);
  const facts: PremiseFacts = {
    ...view,
    dispatch,
    head,
    selected,
    laneState,
    cutState,
    verify: null,
  };
  // The position is kept even if no exact reference can be made, which lets `factPremise` tell a
  // verification without a hash from no verification at all.
  if (verify) facts.verify = { position: verify.chainPosition, ref: toChainRef(verify) };

  const record = recordPremise(facts);
  const fact = factPremise(facts, record);
  const isAtHead = selected === head.position;
  // `isCovering` demands that the bound return is the lane's newest one, not merely one that the
  // recent signals can name.
  const isJoined =
    isAtHead && view.isCovering && record.state === "bound" && fact.state === "bound";
  // The premises and the state of the whole record must agree. After new commits, the return and
  // the fact can still be bound while `laneState` is stale, and then there is no pass.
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
 * The pin has to belong to the newest dispatch. If it names another one, the result is null and
 * the witness gets no range, rather than judging new work by an old workspace.
 */
function pinnedDispatch(ops: OpsSnapshot, taskId: string, agentId: string): PinnedDispatch | null {
  const newest = latestDispatchFor(ops, taskId, agentId);
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!newest || !pin.ok || pin.dispatchId !== newest.id) return null;
  const { dispatchId: id, dispatchPosition: position, workspacePath, packetPath } = pin;
  return { id, position, workspacePath, packetPath };
}

/**
 * With limits 10 and 30, 15.7 becomes 15 and 99 becomes 30, while undefined or NaN becomes 10.
 * This relies on `min` not exceeding `max`, which `deriveWitness` checks beforehand.
 */
function clampedPosition(position: number | undefined, min: number, max: number): number {
  const whole = position !== undefined && Number.isFinite(position) ? Math.trunc(position) : min;
  return Math.min(max, Math.max(min, whole));
}

/**
 * Finds the return that counts at the selected position. Returns at or before the dispatch are
 * left out, since they can't answer it.
 */
function returnInView(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
  dispatch: PinnedDispatch,
  selected: number,
): ReturnView {
  const newest = latestLaneReturn(ops, taskId, agent);
  const latest = newest && newest.chainPosition > dispatch.position ? newest : undefined;
  const refs = witnessReturnRefs(ops, taskId, agent).filter(
    ({ position }) => position > dispatch.position,
  );
  // With the dispatch at 10 and returns at 14 and 20, position 22 is covered by the return at 20.
  // Position 17 falls back to the one at 14 with `isCovering` false, and position 12 has neither
  // record nor subject.
  if (latest && latest.chainPosition <= selected) {
    // Position and id must both match, so another row can't lend its hash. Without a match the
    // return stays the subject but has no exact record.
    const record =
      refs.find(({ position, id }) => position === latest.chainPosition && id === latest.eventId) ??
      null;
    const subject = record ? { ...latest, chainHash: record.hash } : latest;
    return { refs, latest, isCovering: true, record, subject };
  }
  const record = refs.findLast(({ position }) => position <= selected) ?? null;
  const subject = record
    ? {
        taskId,
        agent,
        eventId: record.id,
        chainPosition: record.position,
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
  head: ChainHead,
  selected: number,
): WitnessRange {
  const verifies = taskVerifies(ops, taskId)
    .filter(hasChainPosition)
    .filter(({ workspace }) => sameWorkspacePath(workspace, dispatch.workspacePath))
    .map(({ chainPosition }) => chainPosition);
  // The set merges equal positions. With the dispatch at 10, a return at 14, and a verification at
  // 18 that is also the head, the stops are 14 and 18. From 14 the next stop is 18, and from 18
  // there is none.
  const places = new Set([...refs.map(({ position }) => position), ...verifies, head.position]);
  const stops = [...places]
    .filter((place) => place >= dispatch.position && place <= head.position)
    .sort((a, b) => a - b);
  const nextStop = stops.find((stop) => stop > selected) ?? null;
  return { min: dispatch.position, max: head.position, stops, nextStop };
}

type Unranged = Pick<Witness, "taskId" | "agentId" | "head" | "dispatch" | "laneState">;

/**
 * Whatever `laneState` says, the verdict is blocked here, because a pass can't be placed on a
 * chain without both ends of the range.
 */
function withoutRange(facts: Unranged): Witness {
  return {
    ...facts,
    selectedPosition: null,
    record: null,
    fact: null,
    range: null,
    premises: unresolvedPremises(),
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
 * Used at positions before the head, whatever the lane's state, so a failure isn't shown there
 * either.
 */
function withheldBefore(head: ChainHead): WitnessVerdict {
  return {
    kind: "withheld",
    tone: "withheld",
    stamp: "WITHHELD",
    title: "Current judgment withheld.",
    detail: `Resolve through ${chainPositionLabel(head.position)} to render the authoritative current verdict.`,
  };
}
