import { membersOf } from "../../common/lib/json.js";

/** How the operator is led to one card, on the page where it is. */

interface FocusState {
  focusTaskId: string;
  /** The same task can be asked for again. */
  focusNonce?: number;
}

/** What a page was opened for, out of its address's state. */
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

export function notOnBoardText(taskId: string): string {
  return `${taskId} is not on this board.`;
}

export interface FocusRequestFacts {
  kind: "task" | "job" | null;
  /** It was acted on already. */
  consumed: boolean;
  cardFound: boolean;
  /** The board is neither loading nor refreshing. */
  boardSettled: boolean;
  /** The board was read again for this request. */
  rescanned: boolean;
  /** A packet of that task is there. */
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
