/** Reconstructs what was known about a lane at an earlier position in the record. */
import type { LatestLaneReturn, OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { hasChainPosition } from "../laneRecords.js";
import { resolveLaneVerifyState, type VerifyState } from "../verifyState.js";

/** An entry of the record, identified exactly. */
export interface ChainRef {
  id: string;
  position: number;
  hash: string;
}

export function toChainRef(
  record: { id: string; chainPosition?: number; chainHash?: string } | null | undefined,
): ChainRef | null {
  const { id = "", chainHash = "" } = record ?? {};
  if (!record || !hasChainPosition(record) || !id.trim() || !chainHash.trim()) return null;
  return { id, position: record.chainPosition, hash: chainHash };
}

export function laneReturnRef(laneReturn: LatestLaneReturn | null | undefined): ChainRef | null {
  return laneReturn ? toChainRef({ ...laneReturn, id: laneReturn.eventId }) : null;
}

export type ChainHead = Pick<ChainRef, "position" | "hash">;

/**
 * The end of the record. Null if any entry claims a later position, because then it proves nothing.
 */
export function validatedChainHead(ops: OpsSnapshot | null): ChainHead | null {
  const { chainHeadPosition = 0, chainHeadHash = "" } = ops ?? {};
  if (!ops || chainHeadPosition < 1 || !chainHeadHash.trim()) return null;
  const isAhead = placedLists(ops).some((list) =>
    list.some((entry) => hasChainPosition(entry) && entry.chainPosition > chainHeadPosition),
  );
  return isAhead ? null : { position: chainHeadPosition, hash: chainHeadHash };
}

function placedLists(ops: OpsSnapshot): readonly (readonly { chainPosition?: number }[])[] {
  return [
    ops.recentDispatches,
    ops.openLaneDispatches,
    ops.recentSignals,
    ops.recentVerifies,
    ops.openLaneVerifies,
    ops.latestLaneReturns,
  ];
}

/**
 * The snapshot without entries after this position. Of the returns, it keeps only the given one.
 */
export function snapshotAtPosition(
  ops: OpsSnapshot,
  position: number,
  exactReturn?: LatestLaneReturn,
): OpsSnapshot {
  const upToHere = <Entry extends { chainPosition?: number }>(entries: readonly Entry[]) =>
    entries.filter((entry) => hasChainPosition(entry) && entry.chainPosition <= position);
  return {
    ...ops,
    recentDispatches: upToHere(ops.recentDispatches),
    openLaneDispatches: upToHere(ops.openLaneDispatches),
    recentSignals: upToHere(ops.recentSignals),
    recentVerifies: upToHere(ops.recentVerifies),
    openLaneVerifies: upToHere(ops.openLaneVerifies),
    latestLaneReturns: exactReturn ? [exactReturn] : [],
  };
}

/** If the snapshot can't be evaluated, the result is never "passed". */
export function safeVerifyState(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
  resolve = resolveLaneVerifyState,
): VerifyState {
  try {
    return resolve(ops, taskId, agent);
  } catch {
    return { kind: "untrusted", details: ["witness could not resolve the lane snapshot"] };
  }
}

export function chainPositionLabel(position: number): string {
  return `ch-${String(position).padStart(4, "0")}`;
}

export function positionLabel(position: number | null | undefined): string {
  const isPlace = hasChainPosition({ chainPosition: position ?? 0 });
  return isPlace && position ? chainPositionLabel(position) : "unavailable";
}

/** Numbers the rows of a list: "01", "02". */
export function twoDigitIndex(index: number): string {
  return String(index + 1).padStart(2, "0");
}
