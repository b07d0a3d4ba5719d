import type { CrashDiagnosis, EventChainCheck } from "../../common/board/boardRecord.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { type ChainCheckOutcome, chainCheckOutcome } from "./chainCheck.js";

export interface RecordCheck {
  check: EventChainCheck;
  outcome: ChainCheckOutcome;
}

type Bridge = Pick<TavrinBridge, "verifyEventChain" | "boardCrashDiagnosis">;

/** Has every entry of the board's record checked anew, and judges the answer. */
export async function checkRecord(bridge: Bridge, boardFolderPath: string): Promise<RecordCheck> {
  const check = await bridge.verifyEventChain(boardFolderPath);
  const diagnosis = check.recordsValid ? undefined : await diagnoseCrash(bridge, boardFolderPath);
  return { check, outcome: chainCheckOutcome(check, diagnosis) };
}

const WRITER_PAUSE_MS = 200;
const DIAGNOSES = 10;

/** While somebody writes to the board there is no diagnosis, and he is done in a moment. */
async function diagnoseCrash(bridge: Bridge, boardFolderPath: string): Promise<CrashDiagnosis> {
  for (let tries = 1; ; tries += 1) {
    const diagnosis = await bridge.boardCrashDiagnosis(boardFolderPath);
    if (diagnosis.reason !== "writer" || tries === DIAGNOSES) return diagnosis;
    await new Promise((resolve) => setTimeout(resolve, WRITER_PAUSE_MS));
  }
}
