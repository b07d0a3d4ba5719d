import { membersOf } from "../../common/lib/json.js";

/** Leads the operator to one card, on whichever page it is. */

interface FocusState {
  focusTaskId: string;
  /** Changes with each request, so that the same task can be requested again. */
  focusNonce?: number;
}

/** A new request, even if the operator was led to the same task before. */
export function newFocus(taskId: string): FocusState {
  return { focusTaskId: taskId, focusNonce: Date.now() };
}

/** Reads the requested task from the state of the page's address. */
export function focusOf(state: unknown): FocusState | null {
  const { focusTaskId, focusNonce } = membersOf(state);
  if (typeof focusTaskId !== "string" || focusTaskId === "") return null;
  return { focusTaskId, ...(typeof focusNonce === "number" && { focusNonce }) };
}

export function boardFocusLink(
  taskId: string,
  nonce?: number,
): { to: "/board"; state: FocusState } {
  const state = { focusTaskId: taskId, ...(nonce !== undefined && { focusNonce: nonce }) };
  return { to: "/board", state };
}

/** `isCut` says that the list leaves out older tasks, so that nobody knows which ones are there. */
export function notOnBoardText(taskId: string, isCut: boolean): string {
  return isCut
    ? `${taskId} isn’t listed. It can be one of the older tasks that were left out.`
    : `${taskId} is not on this board.`;
}

export interface FocusRequestFacts {
  kind: "task" | "job" | null;
  /** This request has already been handled. */
  consumed: boolean;
  cardFound: boolean;
  /** The board is neither loading nor refreshing. */
  boardSettled: boolean;
  /** The board was read again for this request. */
  rescanned: boolean;
  /** The board has a packet for the task. */
  onBoard: boolean;
}

type FocusStep = "none" | "select" | "wait" | "rescan" | "fallback_board" | "absent";

export function focusRequestStep(facts: FocusRequestFacts): FocusStep {
  if (facts.kind === null || facts.consumed) return "none";
  if (facts.cardFound) return "select";
  if (!facts.boardSettled) return "wait";
  if (!facts.rescanned) return "rescan";
  if (facts.kind === "job") return "none";
  return facts.onBoard ? "fallback_board" : "absent";
}
