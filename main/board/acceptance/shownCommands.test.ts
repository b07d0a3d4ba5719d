/*
 * Runs the git commands that the application offers for returned work which can't be merged as it
 * lies, and proves that the work merges afterwards. Each test makes returned work, disturbs its
 * branches or commits, reads the offered commands from the diff or from the accepted task's fate,
 * and runs them as they stand. Work is verified before it is accepted, and accepted before it is
 * merged. The last step expects a merge with a green gate, so the commands must leave the verified
 * commit usable.
 */
import { execFileSync } from "node:child_process";
import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { promoteLaneBranch } from "./mergeLane.js";
import { diffReturnedCopy } from "./returnedChanges.js";
import { makeReturnedWork, readWholeBoard, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

/** Commands that the window shows for work that can't be merged as it lies. */

type Work = Awaited<ReturnType<typeof makeReturnedWork>>;
const BRANCH = `cv/claude/${TASK}`;

/**
 * The commands are strings for a shell, so they go through `sh` and not through an argument list.
 * A command that exits with an error throws and fails the test, and the later ones aren't run.
 */
const runIn = (folder: string, commands: readonly string[]) => {
  for (const command of commands)
    execFileSync("sh", ["-c", `git -C "${folder}" ${command}`], { stdio: "pipe" });
};
/**
 * The reason is spread in only when there is one, so a plain accept has no `overrideReason` key at
 * all.
 */
const accept = ({ request }: Work, overrideReason?: string) =>
  appendPacketEvent({
    ...{ ...request, agentId: "claude", verdict: "Good.", action: "accept" },
    ...(overrideReason && { overrideReason }),
  });
const merge = ({ request, shop }: Work) =>
  promoteLaneBranch({ ...request, agentId: "claude", repoPath: shop.top });
/**
 * Leaves the work's commit on a feature branch and points the lane's branch back at main, so the
 * lane's branch holds none of the work. The checkout must come first, because git refuses to force
 * a branch that is checked out in a worktree.
 */
const onOwnBranch = async () => {
  const work = await makeReturnedWork();
  work.copy.git("checkout", "--quiet", "-b", `feature/${TASK}`);
  work.copy.git("branch", "--force", BRANCH, "main");
  return work;
};

test("work on its agent's own branch is moved before the accept, and merged on its checks", async () => {
  const work = await onOwnBranch();
  const { toMoveHere, workspace } = await diffReturnedCopy(work.request);
  expect(toMoveHere).toBe(BRANCH);
  runIn(workspace, [`checkout -B ${toMoveHere}`]);
  // Once the copy is on the lane's branch there is nothing left to move, so the offer must be gone
  // before the checks run.
  expect((await diffReturnedCopy(work.request)).toMoveHere).toBeUndefined();
  await verifyReturnedPacket(work.request);
  await accept(work);
  expect(await merge(work)).toMatchObject({ merged: true, gateGreen: true });
});

test.each<[string, (work: Work) => void]>([
  ["", () => {}],
  [", while its copy is on the lane's branch", ({ copy }) => copy.git("checkout", "-q", BRANCH)],
  [
    ", without its copy and the lane's branch",
    ({ shop, copy }) => {
      // Removing the worktree leaves its feature branch in place, and the work's commit stays
      // reachable through that.
      shop.git("worktree", "remove", copy.top);
      shop.git("branch", "-D", BRANCH);
    },
  ],
  [
    ", while its copy was only deleted",
    ({ shop, copy }) => {
      // The copy leaves the feature branch first, since git won't delete a branch that a worktree
      // has checked out. Deleting the folder by hand leaves git's entry for the worktree behind,
      // and afterwards neither of the two branches holds the work's commit.
      copy.git("checkout", "-q", BRANCH);
      execFileSync("rm", ["-r", copy.top]);
      shop.git("branch", "-D", `feature/${TASK}`);
    },
  ],
])(
  "work that was accepted on another branch is put on the lane's, and merged%s",
  async (_, act) => {
    const work = await onOwnBranch();
    await verifyReturnedPacket(work.request);
    await accept(work, "I move it.");
    act(work);
    const fate = async () =>
      (await readWholeBoard(work.request.boardFolderPath)).acceptedTasks[0]?.fate;
    const before = await fate();
    // `expect.fail` never returns, so `before` is narrowed to the kind that has a `way` for the
    // next line.
    if (before?.kind !== "offBranch") expect.fail(`It is ${before?.kind}.`);
    runIn(before.way?.folder ?? "", before.way?.commands ?? []);
    expect(await fate()).toEqual({ kind: "waits" });
    expect(await merge(work)).toMatchObject({ merged: true, gateGreen: true });
    expect(work.shop.git("show", "HEAD:done.txt")).toBe("done");
  },
);

// The operator rewrites the commit on main from which the copy began. The agent instead goes back
// to main softly, which keeps its changes staged, and amends, so the start and the work become one
// new commit.
test.each<["operator" | "agent", (work: Work) => void]>([
  ["operator", ({ shop }) => shop.git("commit", "-q", "--amend", "-m", "In other words")],
  [
    "agent",
    ({ copy }) => {
      copy.git("reset", "-q", "--soft", "main");
      copy.git("commit", "-q", "--amend", "-m", "All in one");
    },
  ],
])(
  "after the %s replaced the first commit, the work is reconnected and merged",
  async (by, act) => {
    const work = await makeReturnedWork();
    act(work);
    const diff = await diffReturnedCopy(work.request);
    expect(diff).toMatchObject({ replacedStart: { by }, conflicts: [] });
    // Only the agent's file may show, although the two histories no longer share the first commit.
    expect(diff.files).toEqual([{ path: "done.txt", status: "A" }]);
    // If the work is sent back, its agent is told the same.
    const { inboxPath } = await work.dispatch();
    const instructions = await readFile(inboxPath, "utf8");
    for (const command of diff.replacedStart?.commands ?? [])
      expect(instructions).toContain(command);
    // Reconnecting must change neither the files nor the absence of conflicts, which the next
    // comparison checks against the diff taken before.
    runIn(diff.workspace, diff.replacedStart?.commands ?? []);
    expect(await diffReturnedCopy(work.request)).toMatchObject({
      files: diff.files,
      conflicts: [],
    });
    await verifyReturnedPacket(work.request);
    await accept(work);
    expect(await merge(work)).toMatchObject({ merged: true, gateGreen: true });
  },
);
