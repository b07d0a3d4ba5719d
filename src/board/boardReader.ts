import { LOCK_BUSY_PREFIX } from "../../common/boardTexts.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/errorMessage.js";
import type { OpsSnapshot } from "../../common/opsSnapshot.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { knownHashes, parseBoardScan } from "./boardScan.js";
import type { BoardState } from "./boardState.js";

/** What reading a board finds out. */
export type BoardReading = Pick<
  BoardState,
  "packets" | "unparseable" | "scanErrors" | "opsSnapshot" | "opsError" | "lastScannedAt"
>;

/** Reads one board again and again. Only what changed is sent, parsed and made anew. */
export interface BoardReader {
  /** Fails when the queue can't be read. The record may come later, by `onReading`. */
  read(options?: { connect?: boolean }): Promise<void>;
  newest(): BoardReading;
}

const NOTHING_READ: BoardReading = {
  packets: [],
  unparseable: [],
  scanErrors: [],
  opsSnapshot: null,
  opsError: null,
  lastScannedAt: null,
};

/** A read of the record waits while an agent's copy is made, which can take minutes. */
const RECORD_WAIT_MS = 2000;

export function createBoardReader(
  bridge: Pick<TavrinBridge, "scanBoardFolder" | "readOpsSnapshot">,
  folderPath: string,
  onReading: (reading: BoardReading) => void,
): BoardReader {
  let reading = NOTHING_READ;
  let scansBegun = 0;
  let newestScan = 0;
  let recordRead: Promise<void> | undefined;
  let recordReadAgain = false;

  async function readQueue(connect = false): Promise<void> {
    scansBegun += 1;
    const scanNumber = scansBegun;
    // An answer leaves out what was known when it was asked for.
    const { packets: held } = reading;
    const known = knownHashes(held);
    const scan = await bridge.scanBoardFolder(folderPath, { connect, known });
    if (scanNumber < newestScan) return;
    newestScan = scanNumber;
    const { packets, unparseable } = parseBoardScan(scan, held);
    reading = {
      ...reading,
      packets,
      unparseable: keepUnchanged(reading.unparseable, unparseable),
      scanErrors: keepUnchanged(reading.scanErrors, scan.errors),
      lastScannedAt: new Date(),
    };
  }

  async function readRecord(): Promise<void> {
    const { opsSnapshot, opsError } = await bridge
      .readOpsSnapshot(folderPath)
      .then(recordOf, (error: unknown) => failedRecord(errorMessageOf(error)));
    // Reading the record takes in new returns, and that moves the States of their packets.
    const hasNewReturns = (opsSnapshot?.signalIngest.signalsAppended ?? 0) > 0;
    if (opsError === null && hasNewReturns) await readQueue().catch(() => undefined);
    reading = { ...reading, opsSnapshot, opsError };
    onReading(reading);
  }

  function recordOf(snapshot: OpsSnapshot) {
    return { opsSnapshot: keepUnchanged(reading.opsSnapshot, snapshot), opsError: null };
  }

  /** While somebody writes for long, the record as it was is still true; any other failure isn't. */
  function failedRecord(opsError: string) {
    const isBusy = opsError.includes(LOCK_BUSY_PREFIX);
    return { opsSnapshot: isBusy ? reading.opsSnapshot : null, opsError };
  }

  function startRecordRead(): Promise<void> {
    recordReadAgain = false;
    recordRead = readRecord().finally(() => {
      recordRead = undefined;
      if (recordReadAgain) void startRecordRead();
    });
    return recordRead;
  }

  return {
    newest: () => reading,
    async read({ connect = false } = {}) {
      const isFirst = reading.lastScannedAt === null;
      await readQueue(connect);
      if (recordRead) {
        recordReadAgain = true;
        onReading(reading);
        return;
      }
      const record = startRecordRead();
      if (isFirst) await record;
      else if (!(await settlesWithin(record, RECORD_WAIT_MS))) onReading(reading);
    },
  };
}

function settlesWithin(promise: Promise<void>, ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), ms);
    void promise.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}
