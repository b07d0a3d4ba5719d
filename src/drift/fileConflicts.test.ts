/*
 * Checks which pairs of returns count as a file conflict, how a conflict is keyed, worded and
 * sorted, and which ones the later filters leave out. Packets are written as Markdown and read by
 * the real parser, so a change to the packet format can break these tests too. Pairs come from
 * detectFileConflicts, and its result then goes on to the sentence, the time window or one of the
 * two filters. Defaults are chosen so that two plain returns collide, and each case changes only
 * what it is about.
 */
import { describe, expect, it } from "vitest";
import type { AcceptedTask } from "../../common/board/opsSnapshot.js";
import { parsePacket } from "../board/packetParser.js";
import type { PacketRecord, SignalRecord } from "../board/packetRecord.js";
import { observed } from "../board/testing/packets.js";
import {
  conflictSentence,
  detectFileConflicts,
  recentConflicts,
  withoutSuccessors,
  withoutUnchosen,
} from "./fileConflicts.js";

interface Return {
  files?: string;
  workspace?: string;
  /** The copy that the lane's dispatch names. */
  copy?: string;
  at?: string;
  state?: string;
  agent?: string;
}

/**
 * With no facts, a return changes src/app.ts in /w/a, so two of them conflict as "same". Only the
 * packet's own state varies; the signal always says RETURNED, so a merged or parked packet still
 * carries a return.
 */
function returned(number: number, facts: Return = {}): PacketRecord {
  const { files = "src/app.ts", state = "RETURNED", agent = "codex" } = facts;
  const { workspace = "/w/a", at = "2026-05-01T10:00:00Z" } = facts;
  const lines = [
    `# TASK-${number} — Work`,
    `State: ${state}`,
    "",
    "## TAVRIN_SIGNAL",
    "```text",
    `agent=${agent}`,
    "state=RETURNED",
    `files_changed=${files}`,
    `workspace=${workspace}`,
    `at=${at}`,
    "```",
  ];
  const packet = parsePacket(lines.join("\n"), `TASK-${number}-work.md`, `/q/${number}.md`);
  if (!packet) throw new Error("no packet");
  // The observed copy wins over the workspace that the return names, even when that one is empty.
  return facts.copy === undefined ? packet : observed(packet, { workspace: facts.copy });
}

const nothing = { acceptedTasks: [], formerAssignees: [], agents: [] };
/**
 * Work with the fate "waits" and no foundAt gives no merge time, so withoutSuccessors doesn't
 * count it as merged.
 */
const taken = (agent: string): AcceptedTask => ({
  ...{ taskId: "TASK-2", agent, chainPosition: 3, fate: { kind: "waits" } },
});
const givenAway = {
  ...{ taskId: "TASK-2", formerLaneId: "codex::TASK-2", formerAgent: "codex" },
  ...{ assignedLaneId: "claude::TASK-2", assignedAgent: "claude" },
  ...{ reassignRecordId: "r-1", reason: "On leave.", chainPosition: 4 },
};

describe("two returns conflict", () => {
  const later = "2026-05-02T10:00:00Z";
  // The last column is the expected workspace, and undefined means no conflict. Eight days and one
  // second exceeds the seven-day window, but "soon" gives NaN, which never exceeds it, so that
  // pair stays.
  it.each<[string, Return, Return, string | undefined]>([
    ["on one file, however it is written", { files: "SRC\\App.ts" }, {}, "same"],
    [
      "in one copy, however it is written",
      { workspace: "C:\\W\\a" },
      { workspace: "c:/w/a/" },
      "same",
    ],
    ["in two copies of one repository", { workspace: "/w/a" }, { workspace: "/w/b" }, "same"],
    ["in a repository that isn't known", {}, { workspace: "/w/unknown" }, "unknown"],
    ["not in two repositories", {}, { workspace: "/w/other" }, undefined],
    ["not in two that only the record names", {}, { workspace: "", copy: "/w/other" }, undefined],
    ["not on other files", {}, { files: "src/app.tsx" }, undefined],
    ["not after eight days", {}, { at: "2026-05-09T10:00:01Z" }, undefined],
    ["without a time", {}, { at: "soon" }, "same"],
    ["when one of them was merged", { state: "MERGED" }, { at: later }, "same"],
    ["not when both were", { state: "MERGED" }, { state: "DONE" }, undefined],
    ["not when one is parked", {}, { state: "DEFERRED" }, undefined],
  ])("%s", (_what, a, b, workspace) => {
    // /w/unknown is left out on purpose: a missing identity must give "unknown", not rule the
    // conflict out.
    const identities = new Map([
      ["/w/a", "shop"],
      ["/w/b", "shop"],
      ["/w/other", "blog"],
    ]);
    const found = detectFileConflicts([returned(1, a), returned(2, b)], identities);
    expect(found.map((conflict) => conflict.workspace)).toEqual(workspace ? [workspace] : []);
  });
});

it("puts the earlier return first", () => {
  // Task numbers and times run in opposite directions, so sorting by id would fail here. Only a.ts
  // and b.ts are shared; c.ts must not appear.
  const packets = [
    returned(1, { at: "2026-05-02T10:00:00Z", files: "b.ts, A.ts", agent: "claude" }),
    returned(2, { workspace: "/w/b", files: "a.ts, B.ts, c.ts" }),
  ];
  // Without identities the two workspaces can't be matched, which adds the sentence about the
  // repository to the evidence.
  const [conflict] = detectFileConflicts(packets);
  expect(conflict?.key).toBe(
    "conflict:TASK-2|TASK-1:a.ts,b.ts:2026-05-01T10:00:00Z|2026-05-02T10:00:00Z",
  );
  expect(conflict && conflictSentence(conflict)).toEqual({
    headline: "codex (TASK-2) and claude (TASK-1) both changed a.ts and 1 more file",
    evidence:
      "From the returns: codex said so in its return; claude said so in its return. Ostrand couldn’t confirm both worked in the same repository, so they may overlap.",
    nextStep: "Open both tasks and check that the later change didn't undo the earlier one.",
  });
});

it("lists the newest first, and ignores times in the future", () => {
  const at = (day: number) => ({ at: `2026-05-${String(day).padStart(2, "0")}T10:00:00Z` });
  // Seen from May 20, May 1 is 19 days back and drops out of the 14-day window. May 28 stays in
  // it, but is more than a day ahead, so it counts as having no time and comes last.
  const packets = [
    ...[returned(1, { ...at(1), files: "old" }), returned(2, { ...at(1), files: "old" })],
    ...[returned(3, { ...at(18), files: "a" }), returned(4, { ...at(18), files: "a" })],
    ...[returned(5, { ...at(19), files: "b" }), returned(6, { ...at(19), files: "b" })],
    ...[returned(7, { ...at(28), files: "c" }), returned(8, { ...at(28), files: "c" })],
  ];
  const now = Date.parse("2026-05-20T10:00:00Z");
  const found = recentConflicts(detectFileConflicts(packets), now);
  expect(found.map(({ paths }) => paths[0])).toEqual(["b", "a", "c"]);
});

const [BEFORE, MERGED, AFTER] = ["T09:00:00Z", "T11:00:00Z", "T12:00:00Z"].map(
  (time) => `2026-05-01${time}`,
) as [string, string, string];
const merge = { taskId: "TASK-1", agent: "codex", chainPosition: 3, at: MERGED };
const mine = { ...taken("codex"), taskId: "TASK-1" };
const had = { ...mine, bringsNothing: true } as const;
const taskTimes = { "TASK-1": { last: AFTER, accepted: MERGED } };

it("names no pair where one task was started after the other's work was merged", () => {
  const conflicts = detectFileConflicts([returned(1), returned(2, { workspace: "/w/b" })]);
  const left = (created: string, started?: string) => {
    const signals = started ? [{ action: "dispatch", at: started } as SignalRecord] : [];
    // TASK-1 has no packet here, so its start is NaN and only TASK-2 can count as the successor.
    const packets = new Map([["TASK-2", { created, signals }]]);
    const merges = { promotions: [merge], acceptedTasks: [], taskTimes };
    return withoutSuccessors(conflicts, packets, merges).length;
  };
  // An empty creation date gives NaN, and a pair with an unknown start is kept.
  expect([left(AFTER), left(BEFORE), left("")]).toEqual([0, 1, 1]);
  // The dispatch time takes precedence over the creation time: created at 09:00 but dispatched at
  // 12:00 is after the merge at 11:00.
  expect([left(BEFORE, AFTER), left(BEFORE, BEFORE)]).toEqual([0, 1]);
});

it.each<[string, (typeof merge)[], AcceptedTask, number]>([
  ["merged by hand", [], { ...mine, foundAt: MERGED }, 0],
  ["merged by hand before its accept", [], { ...had, fate: { kind: "merged" } }, 0],
  ["merged by hand, and its copy is gone", [], { ...mine, fate: { kind: "nothingLeft" } }, 0],
  ["merged by hand, and again since", [{ ...merge, at: AFTER }], { ...mine, foundAt: MERGED }, 1],
  ["only accepted", [], mine, 1],
  ["only reviewed", [], { ...had, choosesNothing: true, fate: { kind: "merged" } }, 1],
  ["accepted, and never committed", [], { ...had, fate: { kind: "uncommitted" } }, 1],
  ["accepted on another computer", [], { ...had, commit: "a", fate: { kind: "nothingLeft" } }, 1],
])("a task began after the other's work was %s", (_, promotions, accepted, left) => {
  const conflicts = detectFileConflicts([returned(1), returned(2)]);
  // 11:30 lies between MERGED and AFTER. With a second merge at 12:00 the later time counts, so
  // the task started too early to include it and the pair stays.
  const packets = new Map([["TASK-2", { created: "2026-05-01T11:30:00Z", signals: [] }]]);
  const merges = { promotions, acceptedTasks: [accepted], taskTimes };
  expect(withoutSuccessors(conflicts, packets, merges)).toHaveLength(left);
});

const review = { ...taken("claude"), choosesNothing: true } as const;

// Both returns are codex's, and the record only concerns TASK-2. One unchosen side is enough to
// drop the pair, while TASK-1, without an accept, counts as chosen.
it.each<[string, Parameters<typeof withoutUnchosen>[1], number]>([
  ["its agent's work", { ...nothing, acceptedTasks: [taken("codex")] }, 1],
  ["another agent's work", { ...nothing, acceptedTasks: [taken("claude")] }, 0],
  ["another agent's review", { ...nothing, acceptedTasks: [review] }, 1],
  ["no agent's work, but gave it away", { ...nothing, formerAssignees: [givenAway] }, 0],
])("the operator took %s", (_, record, left) => {
  const conflicts = detectFileConflicts([returned(1), returned(2)]);
  expect(withoutUnchosen(conflicts, record)).toHaveLength(left);
});
