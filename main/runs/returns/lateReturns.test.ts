/*
 * Runs the late paths of an agent's return against real board folders: a retry after a full disk,
 * the pick-up from a run's folder once nobody watches the agent, and the clean-up of such folders.
 * Most tests stage a packet copy, let a callback act on it as the agent would, and then read the
 * board's own packet to see which verdicts arrived. The clean-up tests first make the run look
 * abandoned, since its marker names this test's process as the owner.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import type { RunRecord, RunReturnLane } from "../../../common/runs/runs.js";
import { reassignRecord } from "../../board/lanes/commandRecords.js";
import { assignmentOf } from "../../board/lanes/testing/chain.js";
import { runProgramSync } from "../../platform/processes.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { stagedPaths, stageTaskFiles } from "../command/stagedTaskFiles.js";
import { createRunTempDir, sweepRunTempDirs } from "../leftovers/runTempLifecycle.js";
import { createRunRecord } from "../runRecords.js";
import { makeRunBoard } from "../testing/runBoard.js";
import { takeLeftReturn, takeReturn, takeReturnLater } from "./lateReturns.js";
import { signalBlocks } from "./signalBlocks.js";

/**
 * Only `code` matters here: it is what becomes the problem text "the disk is full".
 */
const FULL = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });

test("a return that the disk refuses is written later, unless the agent got the task again", async () => {
  const { dispatch } = await makeRunBoard();
  const refusedRun = async (id: string) => {
    const run = createRunRecord(await dispatch("codex", "TASK-0007", id), `${id}-TASK-0007-codex`);
    const write = vi.fn(async (): Promise<RunReturnLane> => "log-fallback");
    // The first refusal meets `takeReturn`, the second the first retry. So the run for d1 needs
    // two rounds of the loop, and its third write succeeds.
    write.mockRejectedValueOnce(FULL).mockRejectedValueOnce(FULL);
    await takeReturn(run, write);
    expect(run).toMatchObject({ returnLane: null, returnProblem: "the disk is full" });
    return { run, write };
  };
  const { run, write } = await refusedRun("d1");
  await takeReturnLater(run, write, 1);
  expect(run).toMatchObject({ returnLane: "log-fallback", returnProblem: undefined });

  const earlier = await refusedRun("d2");
  // A newer dispatch to the same agent outdates d2. The loop then clears the problem without
  // writing, so `write` keeps its single call and the lane stays null.
  await dispatch("codex", "TASK-0007", "d3");
  await takeReturnLater(earlier.run, earlier.write, 1);
  expect(earlier.run).toMatchObject({ returnLane: null, returnProblem: undefined });
  expect(earlier.write).toHaveBeenCalledOnce();
});

const returned = (verdict: string, state = "RETURNED") =>
  `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=TASK-0007\nagent=kimi\nstate=${state}\nverdict=${verdict}\n\`\`\`\n`;

/** A run whose agent had its own copy of the packet, which already holds an earlier return. */
async function leftRun() {
  const { board, dispatch } = await makeRunBoard();
  const input = await dispatch("kimi");
  const { packetPath, handoffPath } = input;
  // This is added before the copy is staged, so the copy holds it too. It must not be taken for a
  // new return, which is why every expected list starts with one "Earlier".
  appendFileSync(packetPath, returned("Earlier"));
  const run: RunRecord = {
    ...createRunRecord(input, "d1-TASK-0007-kimi"),
    status: "unknown-after-quit",
  };
  // The folder has to be set on the run first, because the task files are staged inside it.
  run.tempDir = await createRunTempDir(run);
  const stageDir = (await stageTaskFiles(run.tempDir, handoffPath, packetPath)) ?? "";
  const copy = stagedPaths(stageDir, handoffPath, packetPath)?.packet ?? "";
  // Reads the board's packet and not the copy, so a verdict shows up only once it was really
  // written there.
  const verdicts = () =>
    signalBlocks(readFileSync(packetPath, "utf8")).map((block) => /verdict=(.*)/.exec(block)?.[1]);
  return { run, copy, board, packetPath, verdicts, dispatch };
}

type LeftRun = Awaited<ReturnType<typeof leftRun>>;

// Each row has what happens before the pick-up, the verdicts expected after "Earlier", and the
// task's state, which is IN_PROGRESS unless the row names another.
test.each<[string, (left: LeftRun) => unknown, string[], state?: string]>([
  [
    "returned in its copy",
    ({ copy }) => appendFileSync(copy, returned("Done")),
    ["Done"],
    "RETURNED",
  ],
  [
    "returned there, and with the connected tools",
    ({ copy, packetPath }) => {
      appendFileSync(copy, returned("Done"));
      appendFileSync(packetPath, returned("Done with tools"));
    },
    ["Done with tools"],
    "RETURNED",
  ],
  [
    "got the task again since",
    ({ copy, dispatch }) => {
      appendFileSync(copy, returned("Done"));
      return dispatch("kimi", "TASK-0007", "d2");
    },
    [],
  ],
  [
    "has lost the task to another one since",
    async ({ copy, board, packetPath, dispatch }) => {
      appendFileSync(copy, returned("Done"));
      // The task moves from kimi to codex before d2. Kimi's own dispatch has no successor, so
      // "Done" is still written, but the state stays IN_PROGRESS because the task is now another
      // agent's.
      const lane = { ...assignmentOf("TASK-0007", "kimi", "d1-TASK-0007-kimi"), packetPath };
      const move = { requestId: "request-1", priorState: "IN_PROGRESS", toAgent: "codex" };
      await appendBoardEventLine(board, reassignRecord(lane, { ...move, reason: "On leave." }));
      await dispatch("codex", "TASK-0007", "d2");
    },
    ["Done"],
  ],
  ["returned nothing", () => {}, []],
  [
    "may have been cut short after a note on its progress",
    ({ copy }) => appendFileSync(copy, returned("Half of it", "IN_PROGRESS")),
    [],
  ],
  [
    "left a link to another file",
    ({ copy }) => {
      // The link leads to a complete return, so nothing but the link itself can be the reason that
      // no verdict arrives.
      renameSync(copy, `${copy}.other`);
      appendFileSync(`${copy}.other`, returned("Done"));
      symlinkSync(`${copy}.other`, copy);
    },
    [],
  ],
  [
    "left a pipe that nobody writes to",
    ({ copy }) => {
      rmSync(copy);
      // Opening such a pipe for a plain read waits until somebody writes, so a pick-up that did
      // this would hang here.
      runProgramSync("mkfifo", [copy], { timeLimitMs: 10_000 });
    },
    [],
  ],
])("an agent that nobody watched and that %s", async (_, act, expected, state = "IN_PROGRESS") => {
  const left = await leftRun();
  await act(left);
  // Two pick-ups at once and a third afterwards must add the return just once. Each of the first
  // two gets its own record, because taking a return changes the run it is given.
  const takes = [takeLeftReturn({ ...left.run }), takeLeftReturn({ ...left.run })];
  expect(await Promise.all(takes)).toEqual([true, true]);
  expect(await takeLeftReturn(left.run)).toBe(true);
  expect(left.verdicts()).toEqual(["Earlier", ...expected]);
  expect(currentStateFromMarkdown(readFileSync(left.packetPath, "utf8"))).toBe(state);
});

/** As after a crash of the application that started it. */
function disown({ tempDir }: RunRecord): void {
  const marker = path.join(tempDir ?? "", ".cv-run.json");
  const recorded = JSON.parse(readFileSync(marker, "utf8"));
  // This id lies far above those that Linux and macOS give out, so no living process can pass for
  // the owner.
  writeFileSync(marker, JSON.stringify({ ...recorded, ownerPid: 99999999 }));
}

test("a clean-up leaves a return in the run's folder while its board isn't connected", async () => {
  const { run, copy, board, verdicts } = await leftRun();
  appendFileSync(copy, returned("Done"));
  disown(run);
  // While the board is away, nobody can tell whether the run is the newest. The changed copy then
  // keeps the folder in place, and the second sweep, with the board back, writes the return and
  // removes it.
  renameSync(board, `${board}.away`);
  const reason = expect.stringContaining("its agent's return can't be written into the task yet");
  expect(await sweepRunTempDirs()).toMatchObject({ removed: [], skipped: [{ reason }] });
  renameSync(`${board}.away`, board);
  expect(await sweepRunTempDirs()).toMatchObject({ removed: [{ runId: run.runId }], skipped: [] });
  expect(existsSync(copy)).toBe(false);
  expect(verdicts()).toEqual(["Earlier", "Done"]);
});

// The boolean tells whether the folder may go. With the board deleted, only a folder in which the
// agent changed nothing is removed; one added character, file or subfolder keeps it.
test.each<[string, (folder: string) => void, boolean]>([
  ["nothing", () => {}, true],
  ["words in its instructions", (to) => appendFileSync(path.join(to, "d1-execute.md"), "?"), false],
  ["a report", (to) => writeFileSync(path.join(to, "report.md"), "Done"), false],
  ["a folder", (to) => mkdirSync(path.join(to, "reports")), false],
])(
  "a clean-up after the board was deleted, where the agent left %s",
  async (_, leave, isRemoved) => {
    const { run, copy, board } = await leftRun();
    // Acts on the folder around the copy, where the staged instructions lie too.
    leave(path.dirname(copy));
    disown(run);
    rmSync(board, { recursive: true });
    await sweepRunTempDirs();
    expect(existsSync(copy)).toBe(!isRemoved);
  },
);
