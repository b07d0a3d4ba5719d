import type { ManualReturnResult } from "../../../common/packet/returns.js";

/** Keeps, records and applies a return that the operator pasted. */
export async function ingestManualAgentReturn(_request: unknown): Promise<ManualReturnResult> {
  throw new Error("Not built yet.");
}
