import { renameSync } from "node:fs";
import { appendFile, cp } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

const BRANCH = `cv/claude/${TASK}`;

type Work = Awaited<ReturnType<typeof returnedWork>>;

async function returnedWork() {
  const work = await makeReturnedWork();
  const { request } = work;
  const act = (action: string, changes: Partial<PacketEventRequest>) =>
    appendPacketEvent({ ...request, agentId: "claude", verdict: "Done.", action, ...changes });
  await act("submit_review", { state: "REVIEW_READY" });
  return {
    ...work,
    accept: (overrideReason?: string) =>
      act("accept", { state: "AUDITED", ...(overrideReason && { overrideReason }) }),
    facts: async () => (await readOpsSnapshot(request.boardFolderPath)).acceptedTasks[0],
  };
}

async function acceptedWork() {
  const work = await returnedWork();
  await verifyReturnedPacket(work.request);
  await work.accept();
  return work;
}

/** How accepted work stands, in one word. */
async function standingOf({ facts }: Work): Promise<string> {
  const { isMerged, missing, hasNewCommits } = (await facts()) ?? {};
  return isMerged ? "merged" : (missing ?? (hasNewCommits ? "changed" : "open"));
}

/** Git is asked in the background whether a squash contains the work. */
const expectStanding = (work: Work, standing: string) =>
  vi.waitFor(async () => expect(await standingOf(work)).toBe(standing), 10_000);

const squash = ({ shop }: Work) => {
  shop.git("merge", "--quiet", "--squash", BRANCH);
  shop.git("commit", "--quiet", "-m", "by hand");
};
const deleteBranch = ({ shop, copy }: Work) => {
  copy.git("checkout", "--quiet", "--detach");
  shop.git("branch", "--quiet", "-D", BRANCH);
};
const mergeByHand = ({ shop }: Work) =>
  shop.git("merge", "--quiet", "--no-ff", "-m", "by hand", BRANCH);

test.each<[does: string, standing: string, act: (work: Work) => unknown]>([
  ["does nothing", "open", () => {}],
  ["merges it by hand", "merged", mergeByHand],
  ["squashes it", "merged", squash],
  ["deletes its branch", "lost", deleteBranch],
  ["resets its branch", "lost", ({ copy }) => copy.git("reset", "--quiet", "--hard", "main")],
  [
    "merges it by hand and deletes its branch",
    "merged",
    (work) => {
      mergeByHand(work);
      deleteBranch(work);
    },
  ],
  [
    "squashes it, and removes its copy and branch",
    "merged",
    (work) => {
      squash(work);
      work.shop.git("worktree", "remove", work.copy.top);
      work.shop.git("branch", "--quiet", "-D", BRANCH);
    },
  ],
  [
    "can't reach its repository",
    "open",
    ({ shop, folder }) => renameSync(shop.top, path.join(folder, "elsewhere")),
  ],
  ["lets its agent commit again", "changed", ({ copy }) => copy.commit({ "more.txt": "more\n" })],
  [
    "merges it by hand, and lets its agent commit again",
    "changed",
    (work) => {
      mergeByHand(work);
      work.copy.commit({ "more.txt": "more\n" });
    },
  ],
])("if the operator %s, accepted work is %s", async (_, standing, act) => {
  const work = await acceptedWork();
  await act(work);
  await expectStanding(work, standing);
});

test("work that was accepted without being committed isn't merged", async () => {
  const work = await returnedWork();
  const { copy, accept } = work;
  copy.git("reset", "--quiet", "--mixed", "main");
  await accept("I trust it.");
  await expectStanding(work, "uncommitted");
  copy.commit({});
  await expectStanding(work, "changed");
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
    const [dispatch] = await records();
    const report = { verdict: "Audited.", report: name };
    const block = signalBlock({ taskId: TASK, agent: "claude", state: "REVIEW_READY", ...report });
    await appendFile(String(dispatch?.inboxPath), `\n${block}\n`);
    await readOpsSnapshot(request.boardFolderPath);
    await expect(accept()).rejects.toThrow("accept requires verified work");
    await accept("Only its report isn't committed, and it stays out of my branch.");
    await expectStanding(work, is);
  },
);

test("passed checks are outdated once the agent has committed again, as the accept says", async () => {
  const work = await returnedWork();
  const { copy, request, accept } = work;
  const isOutdated = async () =>
    (await readOpsSnapshot(request.boardFolderPath)).openLaneVerifies.at(0)?.hasNewCommits;
  await verifyReturnedPacket(request);
  expect(await isOutdated()).toBeUndefined();
  copy.commit({ "more.txt": "more\n" });
  expect(await isOutdated()).toBe(true);
  await expect(accept()).rejects.toThrow("re-run the checks");
  await accept("I have looked at it.");
  expect(await isOutdated()).toBe(true);
  await verifyReturnedPacket(request);
  expect([await isOutdated(), await standingOf(work)]).toEqual([undefined, "open"]);
});

test("an accepted task without any changes has nothing to merge", async () => {
  const work = await returnedWork();
  work.copy.git("reset", "--quiet", "--hard", "main");
  await work.accept("It needed no files.");
  await expectStanding(work, "merged");
});

test.each([
  ["no files", "merged", {}],
  ["uncommitted files", "uncommitted", { "new.txt": "new\n" }],
])(
  "an accept of an earlier version, which names no commit, of %s is %s",
  async (_, standing, files) => {
    const work = await returnedWork();
    const { copy, shop, request } = work;
    copy.git("reset", "--quiet", "--hard", "main");
    copy.write(files);
    await appendBoardEventLine(request.boardFolderPath, {
      ...{ id: "accept-override-1", type: "accept_override", taskId: TASK, agent: "claude" },
      ...{ reason: "It is fine.", gateReason: "not checked", at: new Date().toISOString() },
    });
    await expectStanding(work, standing);
    // The copy began at this commit.
    shop.git("commit", "--quiet", "--amend", "-m", "In other words");
    await expectStanding(work, standing);
    expect([await standingOf(work), await standingOf(work)]).toEqual([standing, standing]);
  },
);

test("accepted work isn't merged because a copy of its board goes on with it", async () => {
  const work = await acceptedWork();
  const { request, dispatch, folder } = work;
  const boardFolderPath = path.join(folder, "board");
  await cp(request.boardFolderPath, boardFolderPath, { recursive: true });
  const filePath = request.filePath.replace(request.boardFolderPath, boardFolderPath);
  const { sandbox } = await dispatch({ boardFolderPath, filePath });
  expect(sandbox?.workspace).toBe(request.workspacePath);
  expect(await standingOf(work)).toBe("open");
});

test("checks can't cover what a merge takes while the work is on another branch", async () => {
  const work = await returnedWork();
  const { copy, request, accept } = work;
  copy.git("checkout", "--quiet", "-b", "mine");
  copy.commit({ "aside.txt": "aside\n" });
  await verifyReturnedPacket(request);
  await accept("I move it myself.");
  expect(await standingOf(work)).toBe("open");
});
