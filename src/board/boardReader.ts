import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { refusalOf } from "../../common/lib/refusals.js";
import { keepList, keepUnchanged } from "../lib/keepUnchanged.js";
import { oneAtATime } from "../lib/oneAtATime.js";
import { knownHashes, parseBoardScan } from "./boardScan.js";
import type { BoardState } from "./boardState.js";
import type { PacketRecord } from "./packetRecord.js";
import { packetsAsRecorded, unprovenPackets } from "./packetsAsRecorded.js";

/** What reading a board finds out. */
export type BoardReading = Pick<
  BoardState,
  "packets" | "unparseable" | "scanErrors" | "opsSnapshot" | "opsError" | "lastScannedAt"
>;

/** Reads one board again and again. Only what changed is sent, parsed and made anew. */
export interface BoardReader {
  /** Fails when the queue can't be read. The record may come later, by `onReading`. */
  read(options?: { connect?: boolean }): Promise<void>;
  /** A read of the record alone that begins after the call. Throws why it can't be read. */
  readRecord(): Promise<OpsSnapshot>;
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
  /** As it was read, and with the States that count. */
  let reading = NOTHING_READ;
  let shown = NOTHING_READ;
  let scansBegun = 0;
  let newestScan = 0;
  /** The queue as it was when the newest record was asked for. */
  let compared: readonly PacketRecord[] = [];
  let unproven: readonly PacketRecord[] = [];
  let isReadingRecord = false;

  function take(read: Partial<BoardReading>): void {
    reading = { ...reading, ...read };
    const packets = packetsAsRecorded(reading.packets, reading.opsSnapshot, compared);
    shown = { ...reading, packets: keepList(shown.packets, packets) };
  }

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
    take({
      packets,
      unparseable: keepUnchanged(reading.unparseable, unparseable),
      scanErrors: keepUnchanged(reading.scanErrors, scan.errors),
      lastScannedAt: new Date(),
    });
  }

  async function readRecord(): Promise<void> {
    const { packets } = reading;
    const { opsSnapshot, opsError } = await bridge
      .readOpsSnapshot(folderPath)
      .then(recordOf, failedRecord);
    if (opsSnapshot && opsError === null) {
      const known = new Set(unproven);
      unproven = unprovenPackets(packets, opsSnapshot);
      // Reading the record takes in new returns, and that moves the States of their packets. An act
      // that went on meanwhile reaches its packet after the record.
      const isPacketBehind =
        opsSnapshot.signalIngest.signalsAppended > 0 ||
        unproven.some((packet) => !known.has(packet));
      if (isPacketBehind) await readQueue().catch(() => undefined);
      compared = packets;
    }
    take({ opsSnapshot, opsError });
    onReading(shown);
  }

  function recordOf(snapshot: OpsSnapshot) {
    return { opsSnapshot: keepUnchanged(reading.opsSnapshot, snapshot), opsError: null };
  }

  /** While somebody writes for long, the record as it was is still true; any other failure isn't. */
  function failedRecord(error: unknown) {
    const isBusy = refusalOf(error)?.code === "EVENT_LOCK_BUSY";
    return { opsSnapshot: isBusy ? reading.opsSnapshot : null, opsError: errorMessageOf(error) };
  }

  const startRecordRead = oneAtATime(async () => {
    isReadingRecord = true;
    await readRecord().finally(() => {
      isReadingRecord = false;
    });
  });

  return {
    newest: () => shown,
    async read({ connect = false } = {}) {
      const isFirst = reading.lastScannedAt === null;
      await readQueue(connect);
      const isHeldUp = isReadingRecord;
      const record = startRecordRead();
      if (isHeldUp) onReading(shown);
      else if (isFirst) await record;
      else if (!(await settlesWithin(record, RECORD_WAIT_MS))) onReading(shown);
    },
    async readRecord() {
      await startRecordRead();
      const { opsSnapshot, opsError } = reading;
      if (!opsSnapshot || opsError !== null) throw new Error(opsError ?? "The record is missing.");
      return opsSnapshot;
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
