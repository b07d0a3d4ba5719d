import { readDraft, writeDraft } from "../../lib/drafts.js";
import { type LanePlace, laneAct } from "./laneActs.js";
import { draftPlace, laneDrafts } from "./laneDrafts.js";

export const COMMIT_REQUEST =
  "Some of your changes aren't committed. Commit everything that belongs to this task, and return it again.";

/** For work that its agent committed on a branch of its own. */
export const moveRequest = (branch: string) =>
  `Your work isn't on the branch ${branch}. Move it there, and return it again.`;

/** Opens the form for requested changes, with these words added to what the operator wrote. */
export function askForChanges(place: LanePlace, words = ""): void {
  const { changes } = laneDrafts;
  const written = readDraft(changes, draftPlace(place));
  if (!written.includes(words)) {
    writeDraft(changes, draftPlace(place), [written, words].filter(Boolean).join("\n\n"));
  }
  laneAct("changes", place).set({ kind: "draft" });
}
