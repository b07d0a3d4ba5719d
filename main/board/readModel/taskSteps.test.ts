/*
 * Runs one chain that mixes told and untold entries through `taskStepsOf`, then checks the order
 * of the steps and the fields of three of them.
 */
import { expect, test } from "vitest";
import { reassignRecord, steerRecord } from "../lanes/commandRecords.js";
import { assignmentOf, chainOf, dispatchOf } from "../lanes/testing/chain.js";
import { taskStepsOf } from "./taskSteps.js";
import { accept, codex, returned, TASK } from "./testing/taskCases.js";

test("tells a task's steps, and each return once", () => {
  const toClaude = reassignRecord(assignmentOf(TASK, "codex", "codex"), {
    ...{ requestId: "request-1", priorState: "RETURNED", toAgent: "claude", reason: "On leave." },
  });
  const changes = {
    id: "c-1",
    type: "request_changes",
    taskId: TASK,
    agent: "codex",
    reason: "No",
  };
  const answer = steerRecord(assignmentOf(TASK, "codex", "codex"), {
    ...{ requestId: "request-2", priorState: "BLOCKED", note: "Downwards." },
  });
  // Four entries leave no step: the IN_PROGRESS progress note, the second of two equal returns,
  // the return of somebody who never had the task, and the start of TASK-0002. Codex's return
  // after the move is told again, because the move came in between.
  const records = chainOf(
    codex,
    returned("codex", "IN_PROGRESS"),
    { ...returned("codex", "BLOCKED"), verdict: "Which way?" },
    answer,
    returned("codex"),
    returned("codex"),
    returned("somebody"),
    changes,
    dispatchOf("TASK-0002", "kimi"),
    toClaude,
    returned("codex"),
    dispatchOf(TASK, "claude"),
    accept,
  );
  const steps = taskStepsOf(records, TASK);
  expect(steps.map(({ kind, agent }) => `${kind} ${agent}`)).toEqual([
    "dispatch codex",
    "return codex",
    "note undefined",
    "return codex",
    "changes codex",
    "move claude",
    "return codex",
    "dispatch claude",
    "accept codex",
  ]);
  // These are the blocked return, the operator's answer and the finished return. The answer has
  // `to` instead of `agent`, hence "note undefined" above.
  expect(steps.slice(1, 4)).toMatchObject([
    { isUnfinished: true, question: "Which way?" },
    { to: "codex", text: "Downwards." },
    { isUnfinished: false },
  ]);
});
