/*
 * Reads a request to focus a task or job from the router's location state and carries it out once
 * the board can answer. After each render an effect asks `focusRequestStep` what to do: wait,
 * refresh the board, hand over the card, keep a note or go to the board. Two refs remember the
 * request last handled and the one last refreshed for, so that later renders repeat neither.
 */
import { useEffect, useRef, useState } from "react";
import { useLocation } from "react-router";
import { membersOf, textOrAbsent } from "../../common/lib/json.js";
import { leftOutTasks } from "../board/boardStatus.js";
import { boardFocusLink, focusRequestStep, notOnBoardText } from "../board/focusRequests.js";
import { useBoard } from "../board/useBoard.js";
import { useGoTo } from "../lib/goTo.js";
import type { JobCard } from "./jobCards.js";

/**
 * Opens the task or card that a link to this page asked for. Returns a note if it doesn't exist.
 */
export function useFocusedCard(
  cards: readonly JobCard[],
  onFound: (card: JobCard) => void,
): string | null {
  const goTo = useGoTo();
  const request = requestIn(useLocation().state);
  const isSettled = useBoard(({ isLoading, isRefreshing }) => !isLoading && !isRefreshing);
  const packetsById = useBoard((board) => board.packetsById);
  const isCut = useBoard((board) => leftOutTasks(board.scanErrors) !== undefined);
  const refresh = useBoard((board) => board.refresh);
  const handled = useRef<string>(null);
  const rescannedFor = useRef<string>(null);
  const [missing, setMissing] = useState<{ key: string; note: string }>();

  // Has no dependency list, so it sees the current cards and board after every render. The refs
  // are what stops it from acting twice.
  useEffect(() => {
    if (!request) return;
    const { kind, id, nonce, key } = request;
    // Job ids must match exactly, while task ids match in any case.
    const card = cards.find((each) =>
      kind === "job" ? each.jobId === id : each.taskId?.toUpperCase() === id.toUpperCase(),
    );
    const step = focusRequestStep({
      kind,
      consumed: handled.current === key,
      cardFound: card !== undefined,
      boardSettled: isSettled,
      rescanned: rescannedFor.current === key,
      onBoard: packetsById.has(id.toUpperCase()),
    });
    if (step === "rescan") {
      // Set before the refresh, whose renders would otherwise ask for another one.
      rescannedFor.current = key;
      void refresh();
      return;
    }
    if (step === "none" || step === "wait") return;
    // Set before acting, since the actions below can cause a render and run this effect again.
    handled.current = key;
    if (step === "select" && card) onFound(card);
    if (step === "absent") setMissing({ key, note: notOnBoardText(id, isCut) });
    if (step === "fallback_board") {
      const { to, state } = boardFocusLink(id, nonce);
      goTo(to, { state, replace: true });
    }
  });
  // A note belongs to one request, so a link with another key hides it without clearing the state.
  return missing && missing.key === request?.key ? missing.note : null;
}

interface FocusRequest {
  kind: "task" | "job";
  id: string;
  nonce?: number;
  /** Each request is handled only once. */
  key: string;
}

function requestIn(state: unknown): FocusRequest | null {
  const { focusTaskId, focusJobId, focusNonce } = membersOf(state);
  const taskId = textOrAbsent(focusTaskId);
  // A task id wins if both ids are present.
  const id = taskId ?? textOrAbsent(focusJobId);
  if (id === undefined) return null;
  const kind = taskId === undefined ? "job" : "task";
  // The nonce lets the same target be asked for again: `task:TASK-1#1` and `task:TASK-1#2` are two
  // requests. Without one, an immediate repeat has the same key and counts as handled.
  return typeof focusNonce === "number"
    ? { kind, id, nonce: focusNonce, key: `${kind}:${id}#${focusNonce}` }
    : { kind, id, key: `${kind}:${id}` };
}
