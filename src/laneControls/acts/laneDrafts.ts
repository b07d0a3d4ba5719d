import type { DraftForm } from "../../lib/drafts.js";

const words = (name: string): DraftForm<string> => ({ name, empty: "" });

/** Drafts of the notes and reasons that the operator types for actions on a lane. */
export const laneDrafts = {
  hold: words("hold"),
  release: words("release"),
  repair: words("repair"),
  steer: words("steer"),
  answer: words("answer"),
  reassign: words("reassign"),
  changes: words("request-changes"),
  acceptOverride: words("accept-override"),
  mergeOverride: words("merge-override"),
  standDown: words("stand-down"),
};

export const draftPlace = ({ boardFolderPath, lane }: { boardFolderPath: string; lane: string }) =>
  JSON.stringify([boardFolderPath, lane]);
