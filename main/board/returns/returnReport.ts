import type { ReturnReportResult } from "../../../common/packet/returns.js";

/** The beginning of the report that a return names. Never rejects. */
export async function readReturnReportBody(_request: unknown): Promise<ReturnReportResult> {
  throw new Error("Not built yet.");
}
