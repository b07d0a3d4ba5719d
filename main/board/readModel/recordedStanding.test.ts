/*
 * Builds short chains of record entries and checks which stage, State and acts follow from them.
 * Where the record alone decides, a chain goes straight into `recordedStanding`. Where a test has
 * to add what the chain doesn't hold, such as a fate or the opened returns, it takes the result of
 * `standingRecordOf`, changes a copy and passes that through `factsByTask` to `taskStanding`. The
 * last test asks `owingLanesOf`, which also needs the States of the packets.
 */
import { expect, test } from "vitest";
import type { AcceptedFate } from "../../../common/board/opsSnapshot.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import {
  actsFor,
  factsByTask,
  type Stage,
  type TaskStanding,
  taskStanding,
} from "../../../common/board/standing.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { chainOf, dispatchOf, packetOf } from "../lanes/testing/chain.js";
import { owingLanesOf, recordedStanding, standingRecordOf } from "./recordedStanding.js";
import {
  accept,
  acceptOfNothing,
  codex,
  returned,
  seen,
  TASK,
  TASK_CASES,
  toClaude,
} from "./testing/taskCases.js";

/**
 * Joins the stages in the order of the lanes, as in "returned merged". A task without lanes shows
 * its own stage instead.
 */
const stagesOf = ({ lanes, stage }: TaskStanding) =>
  lanes.length > 0 ? lanes.map((lane) => lane.stage).join(" ") : stage;

test.each(TASK_CASES)("a task that was $what", ({ state, records, observed, is }) => {
  const facts = factsByTask(standingRecordOf(chainOf(...records)))(TASK);
  const task = taskStanding(state, facts, observed);
  expect([task.state, stagesOf(task), task.acts.join(" ")]).toEqual(is);
});

test.each<[AcceptedFate["kind"], Stage]>([
  ["waits", "accepted"],
  ["newCommits", "accepted"],
  ["uncommitted", "accepted"],
  ["offBranch", "accepted"],
  ["repositoryAway", "accepted"],
  ["merged", "merged"],
  ["lookedFor", "merged"],
  ["nothingLeft", "merged"],
])("accepted work with the fate “%s” is %s", (kind, stage) => {
  const record = standingRecordOf(chainOf(codex, returned("codex"), accept));
  // The fate is put on each accepted task after the record was derived, so one chain serves all
  // rows and only the fate can move the stage from accepted to merged.
  const acceptedTasks = record.acceptedTasks.map((task) => ({ ...task, fate: { kind } }));
  const facts = factsByTask({ ...record, acceptedTasks })(TASK);
  expect(taskStanding("AUDITED", facts).stage).toBe(stage);
});

test("an agent from which the task was taken can't start it", () => {
  // The task went from codex to claude after codex returned it. Kimi never had it and may start as
  // well, so only the agent that lost the task is left out.
  const task = recordedStanding(chainOf(codex, returned("codex"), toClaude), TASK, "RETURNED");
  const canStart = (agent: string) => actsFor(task, agent).includes("start");
  expect(["codex", "claude", "kimi"].filter(canStart)).toEqual(["claude", "kimi"]);
});

test("a late return no longer decides how the task stands once it was opened", () => {
  const merge = { id: "merge", type: "promotion", taskId: TASK, agent: "codex" };
  const chain = chainOf(codex, dispatchOf(TASK, "claude"), accept, merge, returned("claude"));
  // Claude's return is the last entry of the chain, and `openedReturns` refers to a return by its
  // chain hash.
  const hash = chain.at(-1)?.chainHash ?? "";
  const standingWith = (openedReturns: string[]) =>
    taskStanding("AUDITED", factsByTask({ ...standingRecordOf(chain), openedReturns })(TASK));
  expect(stagesOf(standingWith([]))).toBe("returned merged");
  const opened = standingWith([hash]);
  expect([opened.stage, opened.state, opened.acts]).toEqual(["merged", "AUDITED", []]);
  // Opening the return leaves the task without acts of its own, but claude's lane can still be
  // accepted.
  expect(actsFor(opened, "claude")).toContain("accept");

  const sendBack = { id: "more", type: "request_changes", taskId: TASK, agent: "claude" };
  const facts = { ...standingRecordOf(chainOf(...chain, sendBack)), openedReturns: [hash] };
  // A request for changes after the merge puts the task back to given, although the same return
  // still counts as opened.
  const sentBack = taskStanding("IN_PROGRESS", factsByTask(facts)(TASK));
  expect([sentBack.stage, sentBack.state]).toEqual(["given", "IN_PROGRESS"]);
});

test("work that came back after its review was accepted waits until it is judged", () => {
  const chain = chainOf(codex, dispatchOf(TASK, "claude"), seen("codex", 0), acceptOfNothing);
  const later = chainOf(...chain, seen("claude", 2));
  // The newest return is marked as opened here too. Unlike the late return after a merge, it still
  // decides the stage.
  const openedReturns = [later.at(-1)?.chainHash ?? ""];
  const facts = factsByTask({ ...standingRecordOf(later), openedReturns })(TASK);
  expect(taskStanding("AUDITED", facts).stage).toBe("returned");
});

test("parked and blocked work goes on where it stood", () => {
  // The written State is DEFERRED in each call, so the resumed one can only come from the entries.
  // Each call below adds one step: no entry gives READY, a start IN_PROGRESS, a return
  // RETURNED_UNREVIEWED and an accept AUDITED.
  const resumed = (...records: object[]) =>
    recordedStanding(chainOf(...records), TASK, "DEFERRED").resumedState;
  expect(resumed()).toBe("READY");
  expect(resumed(codex)).toBe("IN_PROGRESS");
  expect(resumed(codex, returned("codex"))).toBe("RETURNED_UNREVIEWED");
  expect(resumed(codex, returned("codex"), accept)).toBe("AUDITED");
});

test("an agent that is held before it has the task is released first", () => {
  // Only codex was given the task, so claude's lane has a hold but no instructions. Claude gets
  // release alone, while kimi, without a hold, gets start.
  const hold = holdRecord(laneTarget(TASK, "claude", packetOf(TASK)), "Wait.");
  const task = recordedStanding(chainOf(codex, hold), TASK, "IN_PROGRESS");
  expect([actsFor(task, "claude"), actsFor(task, "kimi")]).toEqual([["release"], ["start"]]);
});

test.each<[string, [string, StateRead][], string[]]>([
  ["has returned or not", [], ["claude"]],
  ["was closed", [["TASK-0002", "CLOSED"]], []],
  ["was parked", [["TASK-0002", "DEFERRED"]], []],
  ["has a return that only its State shows", [["TASK-0002", "REVIEW_READY"]], []],
])("an agent owes a return by whether its task %s", (_, states, owing) => {
  // Codex has returned its task, so only claude's open TASK-0002 can be owed. With an empty map,
  // `owingLanesOf` takes the State as IN_PROGRESS and names claude; each State in the other rows
  // clears it.
  const records = chainOf(codex, returned("codex"), dispatchOf("TASK-0002", "claude"));
  expect(owingLanesOf(records, new Map(states)).map(({ agent }) => agent)).toEqual(owing);
});
