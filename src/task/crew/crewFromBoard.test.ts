/*
 * Plays dispatches, returns and reassignments on a test board and checks which progress
 * crewStatusFromBoard derives from them. The follower keeps one project across several looks, so
 * what an earlier look stored can influence the next, as it does on the page. Many steps are
 * looked at twice, the second time with the lists of recent entries emptied, to show that progress
 * survives when entries drop out. The order of the recorded entries matters, because their
 * positions in the record decide what is newer.
 */
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { projectTaskIds, taskToSend } from "../../lanes/projectOfTask.js";
import { withCrewUpdates } from "../../project/crewStatus.js";
import { newProjectRecord } from "../../project/newProject.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { crewAfterMoves, crewStatusFromBoard } from "./crewFromBoard.js";

/**
 * The order of the agents matters: look reads codex first and codex-review second.
 */
const made = newProjectRecord(
  { ask: "Mend the check", workflow: "build", agents: ["codex", "codex-review"] },
  "1",
);
/**
 * This project has a task of its own, while the one above can be tied to tasks only by their notes
 * and titles.
 */
const ofTask: ProjectRecord = { ...made, taskId: TASK };

/**
 * The id also gives the seconds, so "3" is dated 11:00:03. Extra fields come last and can replace
 * any of these.
 */
const returned = (id: string, agent: string, state: string, more: object = {}) => ({
  id,
  type: "agent_signal" as const,
  taskId: TASK,
  agent,
  state,
  sourcePath: "/board/inbox/codex/1.md",
  agentAttribution: "dispatch_path",
  at: `2026-03-02T11:00:${id.padStart(2, "0")}.000Z`,
  ...more,
});
/**
 * Added to a return that the record doesn't accept: the entry says NEEDS_OPERATOR, and
 * originalState keeps what the agent reported.
 */
const withheld = {
  agentAttribution: "declared",
  originalState: "REVIEW_READY",
  assignmentStatus: "assignment_unbound",
  returningAgent: "codex",
  assignedAgent: "codex",
  assignmentRecordId: "d-1",
  mismatchReason: "Nobody can tell.",
};

/** A project that follows a board in the same way as its page. */
function follower(read: () => Promise<OpsSnapshot>) {
  let project = ofTask;
  return {
    /** Updates the project and returns the agents' lanes. A second update must change nothing. */
    async look(change: (ops: OpsSnapshot) => OpsSnapshot = (ops) => ops, runs = [runRecord("r")]) {
      const ops = change(await read());
      const next = withCrewUpdates(project, crewStatusFromBoard(project, ops, runs));
      // The result is fed back in with the same board data. If it changed again, an open page
      // would never settle.
      const again = withCrewUpdates(next, crewStatusFromBoard(next, ops, runs));
      expect(again.crewStatus).toEqual(next.crewStatus);
      project = next;
      const [codex, review] = next.crewStatus ?? [];
      return [codex?.status, codex?.returnState, review?.status];
    },
    // Stands for a launch, which writes to the project without the board.
    tell(lane: CrewLaneStatus) {
      project = withCrewUpdates(project, [lane]);
    },
  };
}

/** What the snapshot looks like after 300 more entries about other tasks. */
const longAfter = (ops: OpsSnapshot): OpsSnapshot => ({
  ...ops,
  recentDispatches: [],
  recentSignals: [],
  recentWakes: [],
});

test("takes each agent's progress from the newest entry since its last dispatch", async () => {
  const board = await makeActBoard("IN_PROGRESS");
  const { look } = follower(() => readOpsSnapshot(board.boardFolderPath));
  expect(await look()).toEqual(["ready-to-brief", undefined, "ready-to-brief"]);

  await board.dispatch("codex", { id: "d-1" });
  expect(await look()).toEqual(["sent", undefined, "ready-to-brief"]);
  const startedAt = "2026-03-02T10:00:00.000Z";
  const live = runRecord("r", { taskId: TASK, status: "running", startedAt });
  // A live run turns "sent" into "opened". It isn't passed to the next look, where the agent's own
  // IN_PROGRESS signal has the same effect.
  expect(await look(undefined, [live])).toEqual(["opened", undefined, "ready-to-brief"]);
  await board.record(returned("1", "codex", "IN_PROGRESS"));
  // This agent was never sent the task, and its return counts all the same, as there is no
  // dispatch that it could be older than.
  await board.record(returned("2", "codex-review", "DONE"));
  expect(await look()).toEqual(["opened", undefined, "returned"]);

  // It returns in its instruction file and in the packet. In the packet, nobody can tell who wrote
  // it.
  await board.record(returned("3", "codex", "REVIEW_READY"));
  await board.record(returned("4", "codex", "NEEDS_OPERATOR", withheld));
  // The withheld return is the newer one, but an accepted return of the same round goes first.
  expect(await look()).toEqual(["returned", "REVIEW_READY", "returned"]);
  // With the recent lists empty, the withheld return must not replace the accepted one.
  expect(await look(longAfter)).toEqual(["returned", "REVIEW_READY", "returned"]);

  // It runs again with the same instructions, and brings nothing back.
  const again = { ...live, startedAt: new Date().toISOString() };
  // The run starts now, later than the return was taken in, so the agent counts as working again.
  expect(await look(undefined, [again])).toEqual(["opened", undefined, "returned"]);
  expect(await look(longAfter, [again])).toEqual(["opened", undefined, "returned"]);
  // Once the run is over, the earlier return shows again. A lane of a running agent carries no
  // record position, so the stored "opened" can't pass for newer than the board.
  expect(await look()).toEqual(["returned", "REVIEW_READY", "returned"]);

  await board.dispatch("codex", { id: "d-2", at: "2026-03-02T12:00:00.000Z" });
  // The second dispatch has a higher position than the returns so far, which puts them in an
  // earlier round.
  expect(await look()).toEqual(["sent", undefined, "returned"]);
  // Dated 11:00:05, before the dispatch at 12:00, yet it belongs to the new round, because
  // positions are compared and not the agents' times.
  await board.record(returned("5", "codex", "NEEDS_OPERATOR", withheld));
  expect(await look()).toEqual(["returned", "NEEDS_OPERATOR", "returned"]);
  // A run whose files are copies can return only through the packet.
  const own = { ...withheld, dispatchId: "d-2" };
  // This entry names its dispatch, and so the state that the agent reported, REVIEW_READY, is
  // shown instead of NEEDS_OPERATOR.
  await board.record(returned("6", "codex", "NEEDS_OPERATOR", own));
  expect(await look()).toEqual(["returned", "REVIEW_READY", "returned"]);
  expect(await look(longAfter)).toEqual(["returned", "REVIEW_READY", "returned"]);
});

test("doesn't count the return of an old task for a new one", async () => {
  const board = await makeActBoard("IN_PROGRESS");
  const note = `Project ${made.id}: Mend the check`;
  const next = "TASK-0050";
  await board.dispatch("codex", { id: "d-1" });
  await board.dispatch("codex", { id: "d-2", taskId: next, note, at: "2026-03-02T10:30:00.000Z" });
  // Recorded after the second dispatch, so its position alone would let it through; it is left out
  // because it names the earlier task.
  await board.record(returned("1", "codex", "REVIEW_READY"));
  const { look } = follower(() => readOpsSnapshot(board.boardFolderPath));
  expect(await look()).toEqual(["sent", undefined, "ready-to-brief"]);
  await board.record(returned("2", "codex", "DONE", { taskId: next }));
  expect(await look()).toEqual(["returned", "DONE", "ready-to-brief"]);
  expect(await look(longAfter)).toEqual(["returned", "DONE", "ready-to-brief"]);
});

test("keeps what a launch reported until the board has something newer", async () => {
  const board = await makeActBoard("IN_PROGRESS");
  await board.dispatch("codex", { id: "d-1", at: "2026-03-02T10:00:00.000Z" });
  const { look, tell } = follower(() => readOpsSnapshot(board.boardFolderPath));
  const lastEventAt = "2026-03-02T10:00:01.000Z";
  // One second later than the dispatch, so the project's data is taken to describe that same
  // start.
  tell({ id: "codex", status: "sent", taskId: TASK, lastEventAt, note: "Held by your boundary." });
  // Names another task than the return below. Across tasks the times are compared, and 10:00:01 is
  // later than 09:00:00, so "not-configured" stays.
  tell({ id: "codex-review", status: "not-configured", taskId: "TASK-0050", lastEventAt });
  await board.record(returned("1", "codex-review", "DONE", { at: "2026-03-02T09:00:00.000Z" }));
  expect(await look()).toEqual(["sent", undefined, "not-configured"]);
  expect(await look(longAfter)).toEqual(["sent", undefined, "not-configured"]);
});

test("assigns a project its own tasks, and others only if the wording is unique", async () => {
  const board = await makeActBoard();
  const hand = (taskId: string, title: string, note?: string) =>
    board.dispatch("codex", { id: taskId, taskId, title, ...(note && { note }) });
  await hand("TASK-0001", "Mend the check on mobile");
  await hand("TASK-0002", "Mend the check", "Project p-2: Mend the check");
  await hand("TASK-0003", "Something else", "Project p-1: Mend the check");
  const ops = await readOpsSnapshot(board.boardFolderPath);
  // TASK-0001 belongs by its wording and TASK-0003 by the project id in its note, despite its
  // title. TASK-0002 has the exact wording, but its note names another project.
  expect([...projectTaskIds(made, ops)].sort()).toEqual(["TASK-0001", "TASK-0003"]);
  // A project with its own task no longer claims others by wording, so TASK-0001 is gone.
  expect([...projectTaskIds(ofTask, ops)].sort()).toEqual(["TASK-0003", TASK]);
});

test("gives the place of an agent to its successor", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1", agentId: "codex" });
  await board.record(returned("1", "codex", "REVIEW_READY"));
  const read = () => readOpsSnapshot(board.boardFolderPath);
  const { look } = follower(read);
  expect(await look()).toEqual(["returned", "REVIEW_READY", "ready-to-brief"]);
  const move = async (agentId: string, reassignToAgent: string) => {
    // Read again before each move, because the request has to name the assignment that is current
    // then.
    const [lane] = (await read()).laneAssignments;
    await board.act("operator_reassign", {
      ...{ operatorReason: "On leave.", agentId, reassignToAgent },
      ...{ laneCommandAssignmentId: lane?.assignmentId, laneCommandRequestId: `to-${agentId}` },
    });
  };
  await move("codex", "claude");
  const ops = await read();
  // Claude takes over the first place, where codex was, and isn't added at the end.
  expect(crewAfterMoves(ofTask, ops)).toEqual(["claude", "codex-review"]);
  // Codex is replaced by claude, who is in the crew already, and appears just once.
  expect(crewAfterMoves({ ...ofTask, agents: ["codex", "claude"] }, ops)).toEqual(["claude"]);
  // Kimi never had the task and keeps its place; claude holds the task and is added after it.
  expect(crewAfterMoves({ ...ofTask, agents: ["kimi"] }, ops)).toEqual(["kimi", "claude"]);

  // The agent gets the task back, and begins anew.
  await move("claude", "codex");
  // The return from before the moves is still on the board, but it says nothing about the new
  // assignment.
  expect(await look()).toEqual(["ready-to-brief", undefined, "ready-to-brief"]);
  expect(taskToSend(ofTask, "codex", await read())).toBe(TASK);
});
