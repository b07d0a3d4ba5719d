import type { SignalIngestReport } from "../../../common/packet/returns.js";

export interface IngestionResult {
  /** Every non-empty line of the record, those that this read appended last. */
  lines: string[];
  report: SignalIngestReport;
}

/** Reads the record, after it has taken in what agents have returned since the last read. */
export async function readEventLinesWithIngestion(
  _boardFolderPath: string,
  _eventPath: string,
): Promise<IngestionResult> {
  throw new Error("Not built yet.");
}
