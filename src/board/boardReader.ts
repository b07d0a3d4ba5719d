import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { refusalOf } from "../../common/lib/refusals.js";
import { keepList, keepUnchanged } from "../lib/keepUnchanged.js";
import { oneAtATime } from "../lib/oneAtATime.js";
import { knownHashes, parseBoardScan } from "./boardScan.js";
import type { BoardState } from "./boardState.js";
import { withoutDoubles } from "./doubledTasks.js";
import { withOpenedReturns } from "./openedReturns.js";
import type { PacketRecord } from "./packetRecord.js";
import { correctedPackets, packetsAsRecorded } from "./packetsAsRecorded.js";

/** Everything that reading a board returns. */
export type BoardReading = Pick<
  BoardState,
  | "packets"
  | "unparseable"
  | "doubled"
  | "scanErrors"
  | "opsSnapshot"
  | "opsError"
  | "lastScannedAt"
>;

/** Reads one board repeatedly. Only files that changed are transferred and parsed again. */
export interface BoardReader {
  /** Throws if the queue can't be read. A slow record arrives later, through `onReading`. */
  read(options?: { connect?: boolean }): Promise<void>;
  /** Reads only the record, starting after this call. Throws the reason if it can't be read. */
  readRecord(): Promise<OpsSnapshot>;
  newest(): BoardReading;
}

const NOTHING_READ: BoardReading = {
  packets: [],
  unparseable: [],
  doubled: [],
  scanErrors: [],
  opsSnapshot: null,
  opsError: null,
  lastScannedAt: null,
};

/**
 * The record can't be read while an agent's copy is being made, which can take minutes. After this
 * time, the queue is shown without it.
 */
const RECORD_WAIT_MS = 2000;
/** Git takes some tenths of a second to find accepted work in the operator's branch. */
const LOOK_AGAIN_MS = 500;

export function createBoardReader(
  bridge: Pick<TavrinBridge, "scanBoardFolder" | "readOpsSnapshot">,
  folderPath: string,
  onReading: (reading: BoardReading) => void,
): BoardReader {
  /**
   * `reading` is what the files say. `shown` has the States that count, which the record can
   * correct.
   */
  let reading = NOTHING_READ;
  let shown = NOTHING_READ;
  let scansBegun = 0;
  let newestScan = 0;
  /** The packets that were there when the newest record was requested. */
  let compared: readonly PacketRecord[] = [];
  let corrected: readonly PacketRecord[] = [];
  let isReadingRecord = false;
  let nextLook: ReturnType<typeof setTimeout> | undefined;

  function take(read: Partial<BoardReading>): void {
    reading = { ...reading, ...read };
    const { opsSnapshot } = reading;
    const { packets, doubled } = withoutDoubles(
      packetsAsRecorded(reading.packets, opsSnapshot, compared),
      opsSnapshot,
    );
    shown = {
      ...reading,
      packets: keepList(shown.packets, packets),
      doubled: keepUnchanged(shown.doubled, doubled),
    };
  }

  async function readQueue(connect = false): Promise<void> {
    scansBegun += 1;
    const scanNumber = scansBegun;
    // The answer omits the files that were known when it was requested, so it must be combined with
    // those.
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
      const known = new Set(corrected);
      corrected = correctedPackets(packets, opsSnapshot);
      // Reading the record also takes in new returns, which changes the States of their packets.
      // And an action running at the same time writes the record first and its packet afterwards.
      const isPacketBehind =
        opsSnapshot.signalIngest.signalsAppended > 0 ||
        corrected.some((packet) => !known.has(packet));
      if (isPacketBehind) await readQueue().catch(() => undefined);
      compared = packets;
    }
    take({ opsSnapshot, opsError });
    onReading(shown);
    const { signalsAppended = 0, complete } = opsSnapshot?.signalIngest ?? {};
    // When many agents return at once, each reading takes in only some of it.
    if (opsError === null && signalsAppended > 0 && complete === false) void startRecordRead();
    clearTimeout(nextLook);
    if (opsSnapshot?.looksForMerges) nextLook = setTimeout(startRecordRead, LOOK_AGAIN_MS);
  }

  function recordOf(snapshot: OpsSnapshot) {
    const known = keepUnchanged(reading.opsSnapshot, withOpenedReturns(snapshot));
    return { opsSnapshot: known, opsError: null };
  }

  /**
   * If the record is only busy, the last snapshot is still valid. After any other failure it isn't.
   */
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
