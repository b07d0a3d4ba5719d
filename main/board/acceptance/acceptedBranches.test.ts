/*
 * Puts work that an agent has returned through what an operator or the agent may do to it in git,
 * and compares the fate that the board then reports. A test gets a repository `shop` and the
 * agent's `copy` from one helper, with the work already handed in for review. It then checks and
 * accepts the work, moves branches, folders or logs, and reads the fate through standingOf. The
 * order of these steps is what many tests are about, since the fate depends on where the branches
 * stood at the check and the accept.
 */
import { renameSync } from "node:fs";
import { appendFile, cp } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import * as history from "../../merging/laneHistory.js";
import * as processes from "../../platform/processes.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { makeReturnedWork, readWholeBoard, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

/**
 * The copy has this branch checked out at first, so git refuses to delete it until the copy is
 * detached or removed.
 */
const BRANCH = `cv/claude/${TASK}`;

type Work = Awaited<ReturnType<typeof returnedWork>>;

/**
 * Stops after the review request, so that a test can put its own steps before the check and the
 * accept. A `check` is passed on to makeReturnedWork as a command with its arguments.
 */
async function returnedWork(check?: string[]) {
  const work = await makeReturnedWork(check);
  const { request } = work;
  // The changes are spread last, so they win over the request and over the defaults given here.
  const act = (action: string, changes: Partial<PacketEventRequest>) =>
    appendPacketEvent({ ...request, agentId: "claude", verdict: "Done.", action, ...changes });
  await act("submit_review", { state: "REVIEW_READY" });
  return {
    ...work,
    // Without a reason, or with an empty one, the request has no overrideReason key at all. Work
    // that isn't verified is then refused, as a test below expects.
    accept: (overrideReason?: string) =>
      act("accept", { state: "AUDITED", ...(overrideReason && { overrideReason }) }),
  };
}

/**
 * The check has to come before the accept, which is made without a reason here.
 */
async function acceptedWork() {
  const work = await returnedWork();
  await verifyReturnedPacket(work.request);
  await work.accept();
  return work;
}

/** What became of accepted work. */
async function standingOf({ request }: Pick<Work, "request">): Promise<string> {
  // An accept that newer work has ended isn't among acceptedTasks, so the list is empty and the
  // answer is "ended".
  const [task] = (await readWholeBoard(request.boardFolderPath)).acceptedTasks;
  return task?.fate.kind ?? "ended";
}

/**
 * A squash gives the new commit no parent on the agent's branch, so the merge can't be found by
 * ancestry. Git only stages the changes here, hence the second command.
 */
const squash = ({ shop }: Work) => {
  shop.git("merge", "--quiet", "--squash", BRANCH);
  shop.git("commit", "--quiet", "-m", "by hand");
};
/**
 * Detaching keeps the copy's folder and its commit, and only the branch name goes away.
 */
const deleteBranch = ({ shop, copy }: Work) => {
  copy.git("checkout", "--quiet", "--detach");
  shop.git("branch", "--quiet", "-D", BRANCH);
};
/**
 * Merges into whatever branch the shop has checked out. With --no-ff there is a merge commit even
 * where git could just move the branch forward.
 */
const mergeByHand = ({ shop }: Work) =>
  shop.git("merge", "--quiet", "--no-ff", "-m", "by hand", BRANCH);
/**
 * The copy goes first, because its checkout would keep the branch from being deleted.
 */
const removeAll = ({ shop, copy }: Work) => {
  shop.git("worktree", "remove", "--force", copy.top);
  shop.git("branch", "--quiet", "-D", BRANCH);
};
/** As git does by itself after some weeks. */
const dropOldCommits = ({ shop }: Work) => {
  // Log entries keep old commits reachable, so they must expire before gc can prune anything.
  shop.git("reflog", "expire", "--expire=now", "--all");
  shop.git("gc", "--quiet", "--prune=now");
};

// Each row acts on work that was checked first and accepted without a reason. The second column is
// the kind of fate that the board must report afterwards.
test.each<[does: string, standing: string, act: (work: Work) => unknown]>([
  ["does nothing", "waits", () => {}],
  ["merges it by hand", "merged", mergeByHand],
  ["squashes it", "merged", squash],
  ["deletes its branch", "offBranch", deleteBranch],
  ["resets its branch", "offBranch", ({ copy }) => copy.git("reset", "--quiet", "--hard", "main")],
  [
    "squashes it, and removes its copy and branch",
    "merged",
    (work) => {
      // The squash needs the branch, so it comes before the removal.
      squash(work);
      removeAll(work);
    },
  ],
  [
    "has neither its commit nor its branch any more",
    "nothingLeft",
    (work) => {
      // The branch and the copy's HEAD both hold on to the commit, so pruning takes it only after
      // they are gone.
      removeAll(work);
      dropOldCommits(work);
    },
  ],
  [
    "has no repository",
    "nothingLeft",
    ({ shop, copy, folder }) => {
      // Both folders move, so neither of the paths that the board has recorded leads to git any
      // more.
      renameSync(shop.top, path.join(folder, "elsewhere"));
      renameSync(copy.top, path.join(folder, "copy"));
    },
  ],
  [
    "can't use its repository",
    "waits",
    ({ shop }) => renameSync(`${shop.top}/.git/HEAD`, `${shop.top}/HEAD`),
  ],
  [
    "lets its agent commit again",
    "newCommits",
    ({ copy }) => copy.commit({ "more.txt": "more\n" }),
  ],
  [
    "lets its agent commit again, and squashes both",
    "merged",
    (work) => {
      work.copy.commit({ "done.txt": "done twice\n" });
      squash(work);
    },
  ],
  [
    "only tries it out on another branch",
    "waits",
    (work) => {
      // The merge lands on trial, while main stays where it was at the accept.
      work.shop.git("checkout", "--quiet", "-b", "trial");
      mergeByHand(work);
    },
  ],
  [
    "has renamed his branch, and merges it by hand",
    "merged",
    (work) => {
      // After this, no branch has the name that was checked out at the accept, yet the merge must
      // still be found.
      work.shop.git("branch", "-m", "trunk");
      mergeByHand(work);
    },
  ],
  [
    "has his branch moved there by its agent",
    "waits",
    ({ copy }) => copy.git("update-ref", "refs/heads/main", "HEAD"),
  ],
  [
    "has his branch moved there by an agent that deletes its log",
    "waits",
    ({ copy }) => {
      // This puts the work's commit on main without any merge by the operator. That main contains
      // the commit therefore isn't enough to call the work merged.
      copy.git("update-ref", "refs/heads/main", "HEAD");
      copy.git("reflog", "expire", "--expire=now", "--all");
    },
  ],
  [
    "merges it by hand, goes on, and has no log",
    "merged",
    (work) => {
      // The merge commit itself has to be enough here, as the log is emptied and a further change
      // is staged without a commit.
      mergeByHand(work);
      work.shop.write({ "README.md": "more\n" });
      work.shop.git("add", "README.md");
      work.shop.git("reflog", "expire", "--expire=now", "--all");
    },
  ],
])("if the operator %s, accepted work is %s", async (_, standing, act) => {
  const work = await acceptedWork();
  // Some rows return nothing and some return what git gave, and await takes either.
  await act(work);
  expect(await standingOf(work)).toBe(standing);
});

test("work that is accepted while the operator tries it out waits for the branch where it began", async () => {
  const work = await returnedWork();
  const { shop, accept, request } = work;
  // The trial merge precedes the check and the accept, so the checked out branch already holds the
  // work by then. Going back to main alone changes nothing, and only the second merge, made on
  // main, counts.
  shop.git("checkout", "--quiet", "-b", "trial");
  mergeByHand(work);
  await verifyReturnedPacket(request);
  await accept("It works.");
  expect(await standingOf(work)).toBe("waits");
  shop.git("checkout", "--quiet", "main");
  expect(await standingOf(work)).toBe("waits");
  mergeByHand(work);
  expect(await standingOf(work)).toBe("merged");
});

test("work that was checked while the operator tried it out waits for its merge", async () => {
  const work = await returnedWork();
  work.shop.git("checkout", "--quiet", "-b", "trial");
  mergeByHand(work);
  // This file is never committed, and the reason given with the accept refers to it.
  work.copy.write({ "scratch.txt": "a try\n" });
  await verifyReturnedPacket(work.request);
  // The check ran while trial held the work, but the accept is made on main, which doesn't have it
  // yet.
  work.shop.git("checkout", "--quiet", "main");
  await work.accept("The scratch file can stay out.");
  expect(await standingOf(work)).toBe("waits");
});

test("work that was accepted while no branch was checked out isn't merged by a trial", async () => {
  // Only `request` is needed to read the fate, so `shop` can be taken out here and put back for
  // the merge.
  const { shop, ...work } = await returnedWork();
  // With a detached HEAD, the accept can't name a branch of the operator's, and the trial that is
  // made later mustn't be taken for it.
  shop.git("checkout", "--quiet", "--detach");
  await verifyReturnedPacket(work.request);
  await work.accept();
  shop.git("checkout", "--quiet", "-b", "trial");
  mergeByHand({ shop, ...work });
  expect(await standingOf(work)).toBe("waits");
});

test("work whose copy was made anew beside the renamed repository waits for its merge", async () => {
  const work = await returnedWork();
  const { shop, copy, folder, request, dispatch, accept } = work;
  shop.git("worktree", "remove", "--force", copy.top);
  const sandboxRepoPath = path.join(folder, "renamed");
  renameSync(shop.top, sandboxRepoPath);
  const { sandbox } = await dispatch({ sandboxRepoPath });
  // The new dispatch makes another copy, so the request must point there before the check runs.
  request.workspacePath = sandbox?.workspace ?? "";
  await verifyReturnedPacket(request);
  await accept();
  expect(await standingOf(work)).toBe("waits");
});

test("a new file beside what earlier checks wrote is its agent's, and isn't merged without a commit", async () => {
  const work = await returnedWork(["sh", "-c", "mkdir -p dist; date > dist/a.js"]);
  const { copy, request, accept, dispatch } = work;
  // Takes the agent's commit off the branch, so that only files without a commit can count as
  // work.
  copy.git("reset", "--quiet", "--hard", "main");
  await verifyReturnedPacket(request);
  // By now the check has written dist/a.js, so this dispatch finds output of a check in the copy.
  // The file dist/new.js comes later, and must not pass for such output.
  await dispatch();
  copy.write({ "dist/new.js": "new\n" });
  await accept("I trust it.");
  expect(await standingOf(work)).toBe("uncommitted");
});

test("what was found merged stays so, and git isn't asked again", async () => {
  const work = await returnedWork();
  const { copy, shop, accept, request } = work;
  copy.write({ "scratch.txt": "a try\n" });
  await verifyReturnedPacket(request);
  await accept("The scratch file can stay out.");
  squash(work);
  // The spy still runs the real function and only counts its calls.
  const asked = vi.spyOn(processes, "runProgram");
  expect(await standingOf(work)).toBe("merged");
  expect(asked).toHaveBeenCalled();
  removeAll(work);
  dropOldCommits(work);
  // Moves the operator's branch, which would be a cause to ask git again if the merge weren't
  // noted already.
  shop.commit({ "next.txt": "next\n" });
  // Forgets the calls so far but keeps the spy, so the last line counts only the second read.
  asked.mockClear();
  expect(await standingOf(work)).toBe("merged");
  expect(asked).not.toHaveBeenCalled();
});

test("accepted work waits for its merge where git fails to compare it", async () => {
  const work = await acceptedWork();
  const asked = vi.spyOn(history, "isNothingToMerge").mockRejectedValue(new Error("no"));
  onTestFinished(() => asked.mockRestore());
  // While no branch has moved since the check, the work is known to wait and nothing is compared.
  // This commit makes the comparison necessary, and the last line proves that it was tried.
  work.shop.commit({ "next.txt": "next\n" });
  expect(await standingOf(work)).toBe("waits");
  expect(asked).toHaveBeenCalled();
});

test("newer work than was accepted needs a verdict, unless the operator merges it by hand", async () => {
  const work = await acceptedWork();
  const { copy, request } = work;
  copy.commit({ "more.txt": "more\n" });
  await verifyReturnedPacket(request);
  // The check of the newer commit ends the accept, so the task leaves the accepted ones. The merge
  // by hand brings it back as merged.
  expect(await standingOf(work)).toBe("ended");
  mergeByHand(work);
  expect(await standingOf(work)).toBe("merged");
  removeAll(work);
  expect(await standingOf(work)).toBe("merged");
});

test("work that was accepted without being committed isn't merged", async () => {
  const work = await returnedWork();
  const { copy, accept } = work;
  // A mixed reset moves the branch back to main but leaves the agent's files in the folder, now
  // without a commit.
  copy.git("reset", "--quiet", "--mixed", "main");
  await accept("I trust it.");
  expect(await standingOf(work)).toBe("uncommitted");
  // Now the branch has a commit that the accept didn't cover.
  copy.commit({});
  expect(await standingOf(work)).toBe("newCommits");
});

test.each([
  ["docs/audit.md", "merged"],
  // The agent has changed this one, which is work.
  ["README.md", "uncommitted"],
])(
  "if an agent calls %s its report and commits nothing, its accepted work is %s",
  async (name, is) => {
    const work = await returnedWork();
    const { copy, request, records, accept } = work;
    copy.git("reset", "--quiet", "--hard", "main");
    copy.write({ [name]: "All is well.\n" });
    // The first record is the dispatch, which knows the inbox that the agent reports to.
    const [dispatch] = await records();
    const report = { verdict: "Audited.", report: name };
    const block = signalBlock({ taskId: TASK, agent: "claude", state: "REVIEW_READY", ...report });
    await appendFile(String(dispatch?.inboxPath), `\n${block}\n`);
    // The snapshot itself isn't used. Reading the board takes in the signal from the inbox before
    // the accept.
    await readOpsSnapshot(request.boardFolderPath);
    await expect(accept()).rejects.toThrow("accept requires verified work");
    await accept("Only its report isn't committed, and it stays out of my branch.");
    expect(await standingOf(work)).toBe(is);
  },
);

test("passed checks are outdated once the agent has committed again, as the accept says", async () => {
  const work = await returnedWork();
  const { copy, request, accept } = work;
  // The flag is absent rather than false while the checks are up to date, so the tests compare
  // with undefined.
  const isOutdated = async () =>
    (await readOpsSnapshot(request.boardFolderPath)).openLaneVerifies.at(0)?.hasNewCommits;
  await verifyReturnedPacket(request);
  expect(await isOutdated()).toBeUndefined();
  copy.commit({ "more.txt": "more\n" });
  expect(await isOutdated()).toBe(true);
  await expect(accept()).rejects.toThrow("re-run the checks");
  await accept("I have looked at it.");
  // An accept with a reason doesn't renew the checks. Only the next run of them clears the flag.
  expect(await isOutdated()).toBe(true);
  await verifyReturnedPacket(request);
  expect([await isOutdated(), await standingOf(work)]).toEqual([undefined, "waits"]);
});

test("passed checks are outdated by a commit also where only the copy leads to git's folder", async () => {
  const { folder, shop, copy, request } = await returnedWork();
  // Moves git's folder out of the shop and leaves a file there that points to it. The copy's link
  // must then be repaired, and after the rename it is the only known way to the history.
  shop.git("init", "--quiet", "--separate-git-dir", path.join(folder, "history"));
  shop.git("worktree", "repair", copy.top);
  await verifyReturnedPacket(request);
  renameSync(shop.top, path.join(folder, "renamed"));
  copy.commit({ "more.txt": "more\n" });
  const { openLaneVerifies } = await readOpsSnapshot(request.boardFolderPath);
  expect(openLaneVerifies).toMatchObject([{ hasNewCommits: true }]);
});

test("an accepted task without any changes has nothing to merge", async () => {
  const work = await returnedWork();
  work.copy.git("reset", "--quiet", "--hard", "main");
  // Nothing was checked, so the accept needs a reason. With no commit and no changed file, the
  // work counts as merged at once.
  await work.accept("It needed no files.");
  expect(await standingOf(work)).toBe("merged");
});

test("an accept of an earlier version, which names no commit, is over once nothing is to merge", async () => {
  const work = await returnedWork();
  const { copy, shop, request } = work;
  copy.git("reset", "--quiet", "--hard", "main");
  // Often its report.
  copy.write({ "new.txt": "new\n" });
  // Written straight to the record, since an accept made through `act` wouldn't have this older
  // shape without a commit.
  await appendBoardEventLine(request.boardFolderPath, {
    ...{ id: "accept-override-1", type: "accept_override", taskId: TASK, agent: "claude" },
    ...{ reason: "It is fine.", gateReason: "not checked", at: new Date().toISOString() },
  });
  expect(await standingOf(work)).toBe("nothingLeft");
  // The copy began at this commit.
  shop.git("commit", "--quiet", "--amend", "-m", "In other words");
  expect(await standingOf(work)).toBe("nothingLeft");
  // Now the branch has a commit that main lacks, so there is something to merge again.
  copy.commit({});
  expect(await standingOf(work)).toBe("waits");
});

test("accepted work isn't merged because a copy of its board goes on with it", async () => {
  const work = await acceptedWork();
  const { request, dispatch, folder } = work;
  const boardFolderPath = path.join(folder, "board");
  await cp(request.boardFolderPath, boardFolderPath, { recursive: true });
  // The packet's path must lie in the copied board too, or the dispatch would mix the two boards.
  const filePath = request.filePath.replace(request.boardFolderPath, boardFolderPath);
  const { sandbox } = await dispatch({ boardFolderPath, filePath });
  // Both boards now use the same copy, and the first must still see its own work as waiting.
  expect(sandbox?.workspace).toBe(request.workspacePath);
  expect(await standingOf(work)).toBe("waits");
});

test("checks can't cover what a merge takes while the work is on another branch", async () => {
  const work = await returnedWork();
  const { copy, request, accept } = work;
  // The checks run on what the copy has checked out, which is `mine` from here on, while a merge
  // would take the lane's own branch.
  copy.git("checkout", "--quiet", "-b", "mine");
  copy.commit({ "aside.txt": "aside\n" });
  await verifyReturnedPacket(request);
  await accept("I move it myself.");
  expect(await standingOf(work)).toBe("offBranch");
});
