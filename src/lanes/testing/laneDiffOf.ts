import type { LaneDiff } from "../../../common/verify/laneDiff.js";

/** What git finds in a copy in which an agent has changed one file and committed it. */
export function laneDiffOf(changes: Partial<LaneDiff> = {}): LaneDiff {
  return {
    schemaVersion: "corvane-lane-diff.v1",
    workspace: "/copy",
    branch: "cv/codex/TASK-1",
    commit: "fedcba9876543210",
    into: "main",
    base: "0123456789abcdef",
    onto: "0123456789abcdef",
    stat: " a.ts | 1 +\n 1 file changed, 1 insertion(+)",
    files: [{ path: "a.ts", status: "M" }],
    bringsNothing: false,
    conflicts: [],
    differing: [],
    movedFrom: null,
    undone: [],
    foreign: { upstream: null, branches: [] },
    patch: "",
    truncated: false,
    patchSha256: "",
    uncommitted: false,
    uncommittedFiles: [],
    unpushed: [],
    toLeaveOut: [],
    ...changes,
  };
}
