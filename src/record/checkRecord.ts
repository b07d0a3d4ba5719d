import type { EventChainCheck } from "../../common/board/boardRecord.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { diagnoseCrash } from "../board/diagnoseCrash.js";
import { type ChainCheckOutcome, chainCheckOutcome } from "./chainCheck.js";

export interface RecordCheck {
  check: EventChainCheck;
  outcome: ChainCheckOutcome;
}

type Bridge = Pick<TavrinBridge, "verifyEventChain" | "boardCrashDiagnosis">;

/** Checks every entry of the board's record again, and interprets the result. */
export async function checkRecord(bridge: Bridge, boardFolderPath: string): Promise<RecordCheck> {
  const check = await bridge.verifyEventChain(boardFolderPath);
  const diagnosis = check.recordsValid ? undefined : await diagnoseCrash(bridge, boardFolderPath);
  return { check, outcome: chainCheckOutcome(check, diagnosis) };
}
