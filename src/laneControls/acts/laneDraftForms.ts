import type { DraftForm } from "../../lib/drafts.js";

const words = (name: string): DraftForm<string> => ({ name, empty: "" });

/** A text that may begin with a proposal of Ostrand's. */
export interface Reason {
  text: string;
  proposal: string;
}

const reason = (name: string): DraftForm<Reason> => ({ name, empty: { text: "", proposal: "" } });

/** Drafts of the notes and reasons that the operator types for actions on a lane. */
export const laneDrafts = {
  hold: words("hold"),
  release: words("release"),
  repair: words("repair"),
  steer: words("steer"),
  answer: words("answer"),
  reassign: words("reassign"),
  changes: reason("request-changes"),
  acceptOverride: reason("accept-override"),
  mergeOverride: reason("merge-override"),
  standDown: words("stand-down"),
};

export const draftPlace = ({ boardFolderPath, lane }: { boardFolderPath: string; lane: string }) =>
  JSON.stringify([boardFolderPath, lane]);
