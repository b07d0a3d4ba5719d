/** Tasks that the operator sets aside. A bulk of them goes on when the page is left. */
import { useEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { PARK_VERB } from "../../common/board/packet/states.js";
import { boardClient } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import type { JobCard } from "./jobCards.js";

export interface Parking {
  /** One at a time is shown as busy. */
  busyJobId: string | null;
  /** Why a card couldn't be parked, by its id. */
  problems: ReadonlyMap<string, string>;
  /** How far a bulk is, and then what came of it. */
  note: string | null;
  isBulkRunning: boolean;
}

const NOTHING: Parking = {
  busyJobId: null,
  problems: new Map(),
  note: null,
  isBulkRunning: false,
};

const parking = createStore<Parking>()(() => NOTHING);
/** How many pages show what happens here. */
let watchers = 0;

export function useParking(): Parking {
  useEffect(() => {
    watchers += 1;
    return () => {
      watchers -= 1;
      if (!parking.getState().isBulkRunning) parking.setState(NOTHING);
    };
  }, []);
  return useStore(parking);
}

export async function parkCard(card: JobCard): Promise<void> {
  const { folderPath, refresh } = boardClient.getState();
  if ((await parkTask(card, folderPath)) === null) await refresh();
}

/** Parks exactly these, one after the other. */
export async function parkCards(cards: readonly JobCard[]): Promise<void> {
  const { folderPath, refresh } = boardClient.getState();
  if (parking.getState().isBulkRunning) return;
  let parked = 0;
  let firstFailure: string | null = null;
  for (const [index, card] of cards.entries()) {
    const note = `Parking ${index + 1} of ${cards.length}…`;
    parking.setState({ isBulkRunning: true, note });
    const failure = await parkTask(card, folderPath);
    if (failure === null) parked += 1;
    firstFailure ??= failure;
  }
  // The next read of the board takes the acts onto the record: only then do they stand there.
  await refresh().catch(() => {});
  const note =
    firstFailure === null
      ? `Parked ${parked} of ${cards.length} stale items (chain-recorded).`
      : `Parked ${parked} of ${cards.length}. First failure: ${firstFailure}`;
  parking.setState({ isBulkRunning: false, note });
  if (watchers > 0) return;
  parking.setState(NOTHING);
  notify.info(note);
}

/** Null: it is parked. Otherwise why not. */
async function parkTask(card: JobCard, boardFolderPath: string | null): Promise<string | null> {
  const { jobId, taskId, packetPath: filePath } = card;
  const bridge = getTavrinBridge();
  if (!bridge || !boardFolderPath || !taskId || !filePath) return "There is no board to write to.";
  parking.setState({ busyJobId: jobId });
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      boardFolderPath,
      filePath,
      taskId,
      action: PARK_VERB,
      state: "DEFERRED",
      verdict:
        "Parked from My work — the operator marked this as needing no further action. Chain-recorded; dispatching the lane again un-parks it.",
    }),
  );
  const problem = outcome.kind === "done" ? null : `Park failed for ${taskId}: ${outcome.message}`;
  parking.setState(({ busyJobId, problems }) => ({
    busyJobId: busyJobId === jobId ? null : busyJobId,
    problems: new Map(
      [...problems].filter(([id]) => id !== jobId).concat(problem ? [[jobId, problem]] : []),
    ),
  }));
  return problem;
}

const STALE_AFTER_MS = 7 * 24 * 60 * 60 * 1000;

/** Loose tasks on which nothing has happened for a week, and that nobody works on. */
export function staleCards(cards: readonly JobCard[], now: number): JobCard[] {
  return cards.filter(
    ({ state, taskId, packetPath, projectId, lastEventAt }) =>
      (state === "needs-you" || state === "queued") &&
      taskId &&
      packetPath &&
      !projectId &&
      (lastEventAt === null || now - Date.parse(lastEventAt) > STALE_AFTER_MS),
  );
}
