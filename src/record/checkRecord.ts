/*
 * Asks the bridge to verify a board's event chain and has `judgeRecord` turn the answer into a
 * verdict. The raw check is returned beside the verdict because the texts need its counts as well.
 */
import type { EventChainCheck } from "../../common/board/boardRecord.js";
import { judgeRecord, type RecordVerdict } from "../../common/board/recordVerdict.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { diagnoseCrash } from "../board/diagnoseCrash.js";

export interface RecordCheck {
  check: EventChainCheck;
  outcome: RecordVerdict;
}

type Bridge = Pick<TavrinBridge, "verifyEventChain" | "boardCrashDiagnosis">;

/** Checks every entry of the board's record again, and interprets the result. */
export async function checkRecord(bridge: Bridge, boardFolderPath: string): Promise<RecordCheck> {
  const check = await bridge.verifyEventChain(boardFolderPath);
  // A diagnosis is needed only to explain records that don't verify, so a valid record costs a
  // single bridge call.
  const diagnosis = check.recordsValid ? undefined : await diagnoseCrash(bridge, boardFolderPath);
  return { check, outcome: judgeRecord(check, diagnosis) };
}
