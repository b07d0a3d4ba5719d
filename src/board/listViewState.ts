import { type UserMessage, userMessage } from "../lib/userMessage.js";

/** What a list of the board shows. */
type ListViewState = "list" | "loading" | "error" | "empty";

interface BoardListFacts {
  itemCount: number;
  isLoading: boolean;
  boardFailed: boolean;
  statusFailed: boolean;
  hasFolder: boolean;
}

export function listViewState(facts: BoardListFacts): ListViewState {
  if (facts.itemCount > 0) return "list";
  if (facts.isLoading) return "loading";
  if (facts.boardFailed || facts.statusFailed) return "error";
  return facts.hasFolder ? "empty" : "loading";
}

export const recordUnreadableEmpty = {
  title: "The record could not be read.",
  action: "Retry",
} as const;

/** The board has no task files, but its record couldn't be read, so it may not be empty. */
export function statusUnreadableMessage(details: string): UserMessage {
  return userMessage({
    headline: "Couldn't read the task status for this board",
    changed:
      "No task files were found here, but the record couldn't be read, so Ostrand can't say whether anything is recorded yet. Nothing was changed",
    details,
  });
}
