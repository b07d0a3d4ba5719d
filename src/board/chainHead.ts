import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { type RecordVerdict, recordVerdictOf } from "../../common/board/recordVerdict.js";

/** What the board's snapshot says about the record as a whole. */

type HeadFacts = Pick<OpsSnapshot, "laneControlIntegrity" | "chainHeadPosition" | "chainHeadHash">;

/** The number of verified entries. 0 if the record can't be verified. */
export function chainHeadPositionOf(ops: HeadFacts | null): number {
  return ops?.chainHeadPosition ?? 0;
}

/** Whether the record can prove what was accepted. */
export function laneControlVerified(ops: HeadFacts | null): boolean {
  return ops?.laneControlIntegrity === "verified" && chainHeadPositionOf(ops) > 0;
}

/** Without valid records of holds and assignments, the record doesn't count as confirmed. */
export function shownVerdictOf(ops: OpsSnapshot): RecordVerdict["kind"] | "unreadable" {
  const { kind } = recordVerdictOf(ops);
  return kind === "valid" && ops.laneControlIntegrity !== "verified" ? "unanchored" : kind;
}

/** Whether a command can be found in the record by comparing its last entry before and after. */
export function hasVerifiedChainHead(ops: HeadFacts | null): boolean {
  return laneControlVerified(ops) && Boolean(ops?.chainHeadHash?.trim());
}

export interface RecordHead {
  position: number;
  hash: string | undefined;
}

/** Undefined while the record can't be verified. */
export function recordHeadOf(ops: OpsSnapshot | null): RecordHead | undefined {
  return ops?.eventChain.status === "verified"
    ? { position: chainHeadPositionOf(ops), hash: ops.chainHeadHash }
    : undefined;
}

/** A record only ever grows, so a shorter one or another end means that it was replaced. */
export function isOtherRecord(before: RecordHead, now: RecordHead): boolean {
  return (
    now.position < before.position || (now.position === before.position && now.hash !== before.hash)
  );
}
