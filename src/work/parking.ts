/**
 * Parking tasks: the operator sets them aside. When many are parked at once, this continues after
 * he leaves the page.
 */
import { useEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { PARK_VERB } from "../../common/board/packet/states.js";
import { boardClient } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import type { JobCard } from "./jobCards.js";

interface Parking {
  /** The task being parked now. */
  busyTaskId: string | null;
  /** Why a task couldn't be parked, by its id. */
  problems: ReadonlyMap<string, string>;
  /** The progress of parking several cards, and then the result. */
  note: string | null;
  isBulkRunning: boolean;
}

const NOTHING: Parking = {
  busyTaskId: null,
  problems: new Map(),
  note: null,
  isBulkRunning: false,
};

const parking = createStore<Parking>()(() => NOTHING);
/** How many open pages show the progress. */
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

/** Parks exactly these cards, one after the other. */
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
  // Reading the board again adds these actions to the record. Only then is "chain-recorded" true.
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

/** Returns null on success, otherwise the reason for the failure. */
async function parkTask(card: JobCard, boardFolderPath: string | null): Promise<string | null> {
  const { taskId, packetPath: filePath } = card;
  const bridge = getTavrinBridge();
  if (!bridge || !boardFolderPath || !taskId || !filePath) return "There is no board to write to.";
  parking.setState({ busyTaskId: taskId });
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
  parking.setState(({ busyTaskId, problems }) => ({
    busyTaskId: busyTaskId === taskId ? null : busyTaskId,
    problems: new Map(
      [...problems].filter(([id]) => id !== taskId).concat(problem ? [[taskId, problem]] : []),
    ),
  }));
  return problem;
}

const STALE_AFTER_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Tasks outside of any project on which nothing has happened for a week and that nobody is working
 * on.
 */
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
