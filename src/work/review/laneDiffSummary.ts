import { withoutOwnAgentId } from "../../../common/agents/agents.js";
import type { LaneDiff } from "../../../common/verify/laneDiff.js";
import { countNoun } from "../../lib/shortTexts.js";

/** Matches git's summary lines, which exist for both committed and uncommitted changes. */
const STAT_RE = /\d+ files? changed(?:, (\d+) insertions?\(\+\))?(?:, (\d+) deletions?\(-\))?/g;

/** The size of an agent's change on one line, and what it was compared with. */
export function laneDiffSummary(diff: LaneDiff): { headline: string; detail: readonly string[] } {
  const { branch, into, base, files, stat, uncommitted, truncated } = diff;
  let insertions = 0;
  let deletions = 0;
  for (const [, inserted = 0, deleted = 0] of stat.matchAll(STAT_RE)) {
    insertions += Number(inserted);
    deletions += Number(deleted);
  }
  const lines = insertions || deletions ? ` · +${insertions} −${deletions}` : "";
  const detail = [
    branch && `branch ${withoutOwnAgentId(branch)}`,
    base ? `against ${into} at ${base.slice(0, 12)}` : "no base commit",
    uncommitted && "includes uncommitted edits",
    truncated && "patch truncated for display — the full patch is hashed",
  ].flatMap((part) => part || []);
  const headline =
    files.length === 0
      ? "No changes in the isolated copy."
      : `${countNoun(files.length, "file")} changed${lines}`;
  return { headline, detail };
}
