import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";

/** What the read model says of the validated record as a whole. */

type HeadFacts = Pick<OpsSnapshot, "laneControlIntegrity" | "chainHeadPosition" | "chainHeadHash">;

/** How many records are validated; 0 when none can be. */
export function chainHeadPositionOf(ops: HeadFacts | null): number {
  return ops?.chainHeadPosition ?? 0;
}

/** The record can show what was accepted. */
export function laneControlVerified(ops: HeadFacts | null): boolean {
  return ops?.laneControlIntegrity === "verified" && chainHeadPositionOf(ops) > 0;
}

/** A command can be told from an earlier one by the head before and after it. */
export function hasVerifiedChainHead(ops: HeadFacts | null): boolean {
  return laneControlVerified(ops) && Boolean(ops?.chainHeadHash?.trim());
}
