import type { LaneDiff } from "../../../common/verify/laneDiff.js";
import { countNoun } from "../../lib/shortTexts.js";

const STAT_RE = /(\d+) files? changed(?:, (\d+) insertions?\(\+\))?(?:, (\d+) deletions?\(-\))?/;

/** The size of an agent's change in one line, and what it was measured against. */
export function laneDiffSummary(diff: LaneDiff): { headline: string; detail: readonly string[] } {
  const { branch, base, files, stat, uncommitted, truncated } = diff;
  const [, counted, insertions, deletions] = STAT_RE.exec(stat) ?? [];
  const count = Number(counted ?? files.length);
  const lines = insertions || deletions ? ` · +${insertions ?? 0} −${deletions ?? 0}` : "";
  const detail = [
    branch && `branch ${branch}`,
    base ? `against ${base.slice(0, 12)}` : "no base commit",
    uncommitted && "includes uncommitted edits",
    truncated && "patch truncated for display — the full patch is hashed",
  ].flatMap((part) => part || []);
  const headline =
    count === 0 && files.length === 0
      ? "No changes in the isolated copy."
      : `${countNoun(count, "file")} changed${lines}`;
  return { headline, detail };
}
