/*
 * Covers the rule that a supervised run may start only when it matches the lane's current
 * dispatch. Each test starts from a board with one dispatch to codex and a claim that fits it. It
 * then changes the claim, the disk or the record, and expects the refusal that belongs to that
 * change.
 */
import { mkdir, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { makeBoard } from "../../record/testing/boards.js";
import { reassignRecord } from "../lanes/commandRecords.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { assignmentOf, dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { assertRunDispatchMatches, type RunDispatchClaim } from "./runDispatchMatch.js";

const TASK = "TASK-0007";

/** A board with one dispatch to Codex, and the run that it allows. */
async function dispatchedBoard() {
  const boardFolderPath = await makeBoard();
  const at = (...names: string[]) => path.join(boardFolderPath, ...names);
  const packetPath = at("queue", `${TASK}-a.md`);
  const inboxPath = at("inbox", "codex-execute.md");
  const workspace = at("copy");
  // The check resolves paths on disk, so these files must exist. FOR-CODEX-NOW.md is made as well,
  // so that the case which claims it fails for being the wrong file and not for being missing.
  for (const file of [packetPath, inboxPath, at("handoffs", "FOR-CODEX-NOW.md")]) {
    await writeFile(file, "");
  }
  await mkdir(workspace);
  const dispatch = dispatchOf(TASK, "codex", {
    id: "dispatch-1",
    packetPath,
    inboxPath,
    pin: pinOf(workspace),
  });
  await appendBoardEventLine(boardFolderPath, dispatch);
  const run: RunDispatchClaim = {
    boardFolderPath,
    taskId: TASK,
    agent: "codex",
    workspace,
    packetPath,
    handoffPath: inboxPath,
    mode: "execute",
  };
  return { run, at };
}

test("a run for the lane's current dispatch may start, also through a link", async () => {
  const { run, at } = await dispatchedBoard();
  await assertRunDispatchMatches(run);
  // Claimed and recorded paths are both resolved before they are compared, so a link to the
  // recorded copy counts as that copy.
  await symlink(at("copy"), at("linked"));
  await assertRunDispatchMatches({ ...run, workspace: at("linked") });
});

test("every other run is refused with its reason", async () => {
  const { run, at } = await dispatchedBoard();
  // Null and relative paths give "must match", without a look at the disk. An absolute path to
  // some other existing place gives "does not match".
  const cases: [Partial<RunDispatchClaim>, string][] = [
    [{ agent: "claude" }, "Prepare a current isolated handoff"],
    [{ agent: "Codex" }, "agentId must be the stable lowercase configured id; got Codex."],
    [{ taskId: "TASK-0008" }, "Prepare a current isolated handoff"],
    [{ workspace: null }, "Run workspace must match the current dispatch."],
    [{ workspace: at("queue") }, "Run workspace does not match the current dispatch."],
    [{ packetPath: "queue/a.md" }, "Run packet must match the current dispatch."],
    [
      { handoffPath: at("handoffs", "FOR-CODEX-NOW.md") },
      "Run handoff does not match the current dispatch.",
    ],
    [{ mode: "review" }, "Run mode does not match the current dispatch."],
  ];
  for (const [changes, message] of cases) {
    await expect(assertRunDispatchMatches({ ...run, ...changes })).rejects.toThrow(message);
  }
  // The claim still equals the record as text, but a deleted copy can't be resolved, and that file
  // error is passed on unchanged.
  await rm(at("copy"), { recursive: true });
  await expect(assertRunDispatchMatches(run)).rejects.toThrow("ENOENT");
});

test("records after the dispatch are taken into account", async () => {
  const { run } = await dispatchedBoard();
  const { boardFolderPath, packetPath } = run;
  // The hold is checked last, so this message also shows that the run passed the other checks.
  await appendBoardEventLine(
    boardFolderPath,
    holdRecord(laneTarget(TASK, "codex", packetPath), "Wait."),
  );
  await expect(assertRunDispatchMatches(run)).rejects.toThrow(
    "supervised run refused: lane codex::TASK-0007 is HELD",
  );

  const assignment = { ...assignmentOf(TASK, "codex", "dispatch-1"), packetPath };
  const command = {
    requestId: "request-1",
    priorState: "READY",
    toAgent: "claude",
    reason: "On leave.",
  };
  await appendBoardEventLine(boardFolderPath, reassignRecord(assignment, command));
  // Codex has lost the lane, and the dispatch on record was not made for claude, so neither has
  // one to run under.
  for (const agent of ["codex", "claude"]) {
    await expect(assertRunDispatchMatches({ ...run, agent })).rejects.toThrow(
      "Prepare a current isolated handoff for this exact agent before running.",
    );
  }
});
