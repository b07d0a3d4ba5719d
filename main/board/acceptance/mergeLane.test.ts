/*
 * Runs merges of a lane's branch against real git repositories and a real board record, and
 * compares each outcome with what git and the record hold afterwards. Most tests start from
 * `verifiedWork`, where the agent's work has come back and passed its checks, then change the
 * copy, the operator's repository or the record and call `promoteLaneBranch`. Order matters: a
 * commit made in the copy after the checks needs `verifyReturnedPacket` again, or an override
 * reason. To act at an exact moment within a merge, tests use git hooks and filters that wait for
 * a file, or effects that run code when the event log is written.
 */
import { appendFileSync, chmodSync, writeFileSync } from "node:fs";
import {
  access,
  appendFile,
  cp,
  mkdir,
  readFile,
  rename,
  rm,
  utimes,
  writeFile,
} from "node:fs/promises";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { fileError } from "../../platform/testing/fileHook.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { openBoardFolder } from "../../record/boardPathSafety.js";
import { makeBoard } from "../../record/testing/boards.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import { startHolder } from "../../record/testing/secondWriter.js";
import {
  makeTestRepository,
  repositoryAt,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { recordedStanding } from "../readModel/recordedStanding.js";
import { promoteLaneBranch } from "./mergeLane.js";
import { diffReturnedCopy } from "./returnedChanges.js";
import { makeReturnedWork, readWholeBoard, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

/** Returned work that passed its checks, and a request to merge it. */
async function verifiedWork() {
  // The checks see the copy's head as it is at this point. A test that commits in `copy` later
  // therefore starts with checks that are out of date, and has to run them again if it wants a
  // green gate.
  const work = await makeReturnedWork();
  await verifyReturnedPacket(work.request);
  const request = {
    boardFolderPath: work.request.boardFolderPath,
    taskId: TASK,
    agentId: "claude",
    repoPath: work.shop.top,
  };
  /** Leaves out the packet's signal blocks, which are put on the record before a merge. */
  const records = async () => (await work.records()).filter(({ type }) => type !== "agent_signal");
  // After the setup this gives `dispatch` and `verify`, in that order. Tests rely on it: they take
  // records by position, skip these two with `slice(2)`, or expect exactly these two after a
  // refusal that may leave no trace.
  const types = async () => (await records()).map(({ type }) => type);
  // `request` here is the one for the merge and replaces the one from `makeReturnedWork`. That one
  // stays available as `target`, which the checks, the diff and the packet acts take.
  return { ...work, request, target: work.request, records, types };
}

test("the commit that was checked is merged, and the merge is on the record", async () => {
  const { shop, copy, request, records } = await verifiedWork();
  const laneHead = copy.git("rev-parse", "HEAD");
  // The gate is green, so this reason must be ignored: `overrideRecorded` is false below, and the
  // record ends with three entries, not four.
  const asked = { ...request, baseBranch: "main", overrideReason: "Not needed." };
  const result = await promoteLaneBranch(asked);
  expect(result).toEqual({
    merged: true,
    baseBranch: "main",
    laneBranch: `cv/claude/${TASK}`,
    laneHead,
    mergeCommit: shop.git("rev-parse", "HEAD"),
    overrideRecorded: false,
    gateGreen: true,
    chainRecorded: true,
  });
  // The second parent is the side that was merged in. If the merge had been squashed or
  // fast-forwarded, or had taken another commit than the checked one, this would fail.
  expect(shop.git("rev-parse", "HEAD^2")).toBe(laneHead);
  const lane = `cv/claude/${TASK}`;
  expect(shop.git("log", "-1", "--format=%B")).toBe(
    `Merge ${lane} into main\n\nOstrand promotion: ${TASK} (${lane} -> main)`,
  );
  // The promotion names the id of the check that it relied on, so that the record alone tells
  // which checks stood behind which merge commit.
  const [, verify, promotion] = await records();
  expect(promotion).toMatchObject({ verifyRecordId: verify?.id, mergeCommit: result.mergeCommit });

  // The lane's commit is now an ancestor of main. Asking again is answered with a note and not an
  // error, and it adds nothing to the three records.
  expect(await promoteLaneBranch(request)).toMatchObject({
    merged: false,
    mergeCommit: null,
    note: "nothing to merge — the lane commit is already contained in the base branch",
  });
  expect(await records()).toHaveLength(3);
});

test("a merge says if its checks didn't see all that the branch has now", async () => {
  const { shop, copy, request } = await verifiedWork();
  // This moves main, not the lane. The lane's head is still the one that was checked, so the gate
  // stays green and the operator gets a warning in place of a refusal.
  shop.commit({ "mine.txt": "mine\n" });
  expect(await promoteLaneBranch(request)).toMatchObject({
    gateGreen: true,
    warning:
      "main also has changes that these checks didn’t see. Run your tests there before you push.",
  });
  // Now the lane itself has a commit that the checks missed. The operator merges with his own
  // reason, and the warning about main isn't repeated to him.
  copy.commit({ "later.txt": "more\n" });
  const unchecked = await promoteLaneBranch({ ...request, overrideReason: "A typo." });
  expect([unchecked.merged, unchecked.warning]).toEqual([true, undefined]);
});

test("a commit that no check has seen needs a reason, which is recorded first", async () => {
  const { copy, shop, request, target, records } = await verifiedWork();
  const checked = copy.git("rev-parse", "HEAD").slice(0, 8);
  copy.commit({ "later.txt": "more\n" });
  const laneHead = copy.git("rev-parse", "HEAD");
  // A zero-width space and a word joiner between blanks: it has a length but shows nothing. It
  // must count as no reason, or an override could be recorded that nobody can read.
  const overrideReason = ` \u200b\u2060 `;
  // The text stops at “To ” because the rest depends on the act. Both the merge and the accept
  // below have to refuse with this same beginning.
  const reason = `requires verified work: the lane advanced after verification (verified ${checked}, now ${laneHead.slice(0, 8)}) — the checks never saw the newer commits; re-run the checks. To `;
  await expect(promoteLaneBranch({ ...request, overrideReason })).rejects.toThrow(reason);
  const accept = { ...target, agentId: "claude", action: "accept", verdict: "Good." };
  await expect(appendPacketEvent(accept)).rejects.toThrow(reason);
  const result = await promoteLaneBranch({ ...request, overrideReason: "A\u200b typo\nonly." });
  expect(result).toMatchObject({ merged: true, overrideRecorded: true, gateGreen: false });
  // The override stands before the promotion. With the dispatch and the checks that makes four
  // records, the number that must still hold after the second request below.
  expect((await records()).slice(2)).toMatchObject([
    { type: "promotion_override", reason: "A typo only.", laneHead },
    { type: "promotion", overrideRecorded: true, gateGreen: false },
  ]);

  // If there is nothing to merge, no override is recorded.
  const again = await promoteLaneBranch({ ...request, overrideReason: "Once more." });
  expect(again).toMatchObject({ merged: false, overrideRecorded: false });
  expect(again.note).toContain("already contained in the base branch; the lane advanced after");
  expect(await records()).toHaveLength(4);

  // Without the copy, the record alone decides.
  shop.git("worktree", "remove", copy.top);
  // The same accept was refused above, while the copy stood at a commit that the checks hadn't
  // seen. With the copy gone there is no such commit to compare, and it passes without an
  // override.
  expect(await appendPacketEvent(accept)).toMatchObject({ overrideRecorded: false });
});

test("work beside the one that was accepted needs a reason", async () => {
  const { request, records } = await verifiedWork();
  const accept = { id: "a-1", type: "accept", taskId: TASK, agent: "codex", at: "2026-03-02" };
  // The record is written directly, so no gate judges Codex's work, which doesn't exist here.
  // `type` is given again because TypeScript widened it to `string` in the variable above.
  await appendBoardEventLine(request.boardFolderPath, { ...accept, type: "accept" });
  await expect(promoteLaneBranch(request)).rejects.toThrow("you accepted the work of codex");
  const result = await promoteLaneBranch({ ...request, overrideReason: "It has the tests." });
  // Claude's checks did pass, and still `gateGreen` is false: `reasonAgainst` joins the objection
  // about the accepted lane with those of the gate, and here that one objection is enough.
  expect(result).toMatchObject({ merged: true, overrideRecorded: true, gateGreen: false });
  expect((await records()).slice(3)).toMatchObject([
    { type: "promotion_override", reason: "It has the tests." },
    { type: "promotion", agent: "claude" },
  ]);
});

test("work that was committed after the accept isn't merged under that word", async () => {
  const { shop, copy, request, target, records } = await verifiedWork();
  const act = { ...target, agentId: "claude", verdict: "Good." };
  const accept = () => appendPacketEvent({ ...act, action: "accept", state: "AUDITED" });
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await accept();
  copy.commit({ "tidy.txt": "tidied\n" });
  // With the new commit checked, the gate itself is green again. The refusal that follows can then
  // come only from the accept, which was given for the commit before.
  await verifyReturnedPacket(target);

  await expect(promoteLaneBranch(request)).rejects.toThrow(
    `claude has worked on ${TASK} since you accepted it`,
  );
  expect(recordedStanding(await records(), TASK, "AUDITED")).toMatchObject({
    stage: "returned",
    lanes: [{ isAcceptOutdated: true }],
  });
  // Accepting again moves the operator's word to the present head, so the next merge needs no
  // reason.
  await accept();
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
  expect(shop.git("show", "HEAD:tidy.txt")).toBe("tidied");

  // The merge didn't end the accept, which still stands for the commit with `tidy.txt`. One more
  // commit therefore counts as work since the accept, even though its checks pass.
  copy.commit({ "after.txt": "after the merge\n" });
  await verifyReturnedPacket(target);
  await expect(promoteLaneBranch(request)).rejects.toThrow("since you accepted it");
  // Goes back behind both `after.txt` and `tidy.txt`. The next commit is then a sibling of the
  // accepted one and not its descendant, which shows that rewritten history isn't covered by the
  // accept either.
  copy.git("reset", "--quiet", "--hard", "HEAD~2");
  copy.commit({ "after.txt": "in place of the merged commit\n" });
  await verifyReturnedPacket(target);
  await expect(promoteLaneBranch(request)).rejects.toThrow("since you accepted it");
});

test("passed checks of an earlier version are no accept that later work would outlast", async () => {
  const { copy, request, target, records } = await verifiedWork();
  const [, verify] = await records();
  if (!verify) throw new Error("the checks are on the record");
  // Leaves out the chain fields, which belong to the place of the first record, and
  // `acceptLeavesRecord`. The rest is appended below as a second `verify` record that lacks this
  // mark.
  const { acceptLeavesRecord, chainPrev, chainPosition, chainHash, ...old } = verify;
  await appendBoardEventLine(request.boardFolderPath, {
    ...old,
    type: "verify",
    id: "v-old",
    at: "2026-03-02",
  });
  // If the record without the mark were read as an accept, this commit would count as work done
  // since then and the merge would ask for a reason. It has to go through on its new checks.
  copy.commit({ "more.txt": "more\n" });
  await verifyReturnedPacket(target);
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
});

test("work that is accepted with a reason is covered as the operator saw it", async () => {
  const { copy, target, records } = await verifiedWork();
  const act = { ...target, agentId: "claude", verdict: "Good.", overrideReason: "Good enough." };
  const accept = () => appendPacketEvent({ ...act, action: "accept" });
  copy.commit({ "later.txt": "more\n" });
  await accept();
  // A loose file doesn't move the head. Both accepts therefore record the same `workspaceHead`,
  // and `workspaceClean` alone tells that the second was given over uncommitted changes.
  copy.write({ "loose.txt": "not committed\n" });
  await accept();
  const workspaceHead = copy.git("rev-parse", "HEAD");
  expect((await records()).slice(-2)).toMatchObject([
    { type: "accept_override", workspaceHead, workspaceClean: true },
    { type: "accept_override", workspaceHead, workspaceClean: false },
  ]);
});

test("work that was committed while the operator looked isn't accepted with it", async () => {
  const work = await makeReturnedWork();
  const { boardFolderPath } = work.request;
  const { copy, shop } = work;
  // This is the commit whose diff the operator has before him. It is passed on as `shownCommit`
  // below, after the copy has moved on.
  const { commit } = await diffReturnedCopy(work.request);
  copy.commit({ "unseen.txt": "more\n" });
  const act = { ...work.request, agentId: "claude", verdict: "Good.", overrideReason: "Fine." };
  await appendPacketEvent({ ...act, action: "accept", shownCommit: commit });
  const { acceptedTasks } = await readWholeBoard(boardFolderPath);
  // The accept is tied to the commit that was shown and not to the copy's head at the time of the
  // act. The task therefore shows new commits at once, and the merge is refused.
  expect(acceptedTasks).toMatchObject([{ commit, fate: { kind: "newCommits" } }]);
  const request = { boardFolderPath, taskId: TASK, agentId: "claude", repoPath: shop.top };
  await expect(promoteLaneBranch(request)).rejects.toThrow(
    `claude has worked on ${TASK} since you accepted it`,
  );
});

test("a return after the check prevents the merge", async () => {
  const { shop, request, records } = await verifiedWork();
  const [dispatch] = await records();
  // The agent reports by a block in its inbox file, and nothing has put this one on the record
  // yet. The merge must read it first, or it would go ahead on checks that are older than the
  // agent's last word.
  const block = signalBlock({ taskId: TASK, agent: "claude", state: "BLOCKED", verdict: "Wait." });
  await appendFile(String(dispatch?.inboxPath), `\n${block}\n`);
  await expect(promoteLaneBranch(request)).rejects.toThrow("the agent returned again after");
  expect(shop.git("log", "-1", "--format=%s")).not.toContain("promotion");
});

test("work that conflicts is refused with its files, sent back, merged by the agent, and lands", async () => {
  const { shop, copy, dispatch, target, request, types } = await verifiedWork();
  const act = { ...target, agentId: "claude", verdict: "Seen." };
  const accept = { ...act, action: "accept", state: "AUDITED" };
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent(accept);
  // With this setting git refuses any merge that isn't a fast-forward. The refusal below must
  // still name the conflict, so the setting may not get in the way of finding it.
  shop.git("config", "merge.ff", "only");
  // The agent's branch adds `done.txt` as well, with other text. Both sides add the same file, so
  // git can't settle it alone.
  shop.commit({ "done.txt": "something else\n" });
  // An untracked file that has no part in the conflict. It shows in `git status`, so the
  // comparison with `before` also proves that the attempt left it in place.
  shop.write({ "notes.txt": "mine\n" });
  const before = [shop.git("rev-parse", "HEAD"), shop.git("status")];
  // The operator's reason gets him past missing checks, but not past a conflict. No override is
  // recorded for it either, as the list of types below shows.
  await expect(promoteLaneBranch({ ...request, overrideReason: "Now." })).rejects.toMatchObject({
    message: "done.txt: main changed the same lines; send it back to have them merged",
    code: "MERGE_CONFLICT",
    files: ["done.txt"],
  });
  expect([shop.git("rev-parse", "HEAD"), shop.git("status")]).toEqual(before);
  expect(await types()).toEqual(["dispatch", "verify", "accept"]);

  const changeRequestReason = "Merge main.";
  await appendPacketEvent({
    ...act,
    action: "request_changes",
    state: "IN_PROGRESS",
    changeRequestReason,
  });
  const revision = { reason: changeRequestReason, requestedAt: new Date().toISOString() };
  const { inboxPath } = await dispatch({ mode: "continue", revision });
  const brief = await readFile(inboxPath, "utf8");
  expect(brief).toContain("`main` and this branch changed the same lines of done.txt");
  // Takes the command from the brief as the agent would read it. It has to stop at the conflict,
  // which is why the next line expects an error, and leave `done.txt` unmerged for the agent to
  // settle.
  const [, merge = ""] = /`git (merge .*?)`/.exec(brief) ?? [];
  expect(() => copy.git(...merge.split(" "))).toThrow();
  expect(copy.git("diff", "--name-only", "--diff-filter=U")).toBe("done.txt");
  // Writing the file and committing ends the open merge, so the lane now contains main's commit.
  // That is what lets the last merge go through without a conflict.
  copy.commit({ "done.txt": "both\n" });
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await verifyReturnedPacket(target);
  await appendPacketEvent(accept);
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
  expect(shop.git("show", "HEAD:done.txt")).toBe("both");
});

test("the merge does what was shown, whatever the repository's settings say", async () => {
  const { shop, copy, request } = await verifiedWork();
  // Git takes this file as a sign that another git process is at work on the index. The refusal
  // names its full path, because a crashed process can leave it behind and then only deleting it
  // helps.
  const lock = path.join(shop.top, ".git/index.lock");
  await writeFile(lock, "");
  await expect(promoteLaneBranch(request)).rejects.toThrow(`If none is running, delete ${lock}`);
  await rm(lock);
  // Each option would spoil the merge: `--no-commit` leaves it open, `--squash` drops the second
  // parent, and the strategy `ours` keeps none of the agent's changes. `pull.twohead` below sets
  // that strategy as a default.
  shop.git("config", "branch.main.mergeOptions", "--no-commit --squash --ff --strategy=ours");
  shop.git("config", "pull.twohead", "ours");
  const parents = [shop.git("rev-parse", "HEAD"), copy.git("rev-parse", "HEAD")];
  // A graft line gives a commit other parents than it has. This one makes the lane's head a parent
  // of main's, so a git that honours it would say that there is nothing to merge.
  await writeFile(path.join(shop.top, ".git/info/grafts"), parents.join(" "));
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, chainRecorded: true });
  expect(shop.git("show", "HEAD:done.txt")).toBe("done");
});

test("a commit of the operator's that comes between the plan and the merge stops it", async () => {
  const { shop, copy, request } = await verifiedWork();
  // Makes the merge need an override. That record is written after the plan and before git merges,
  // which gives the hook below its moment to act.
  copy.commit({ "later.txt": "more\n" });
  // The effect runs when the event log is written. The operator's commit thus lands after main's
  // head was read for the plan, and the merge must notice that the head is another one now.
  const effects = hookedEffects(({ name, file }) => {
    if (name === "handle.write" && file.endsWith("events.jsonl"))
      shop.commit({ "a.txt": "mine\n" });
  });
  await expect(
    promoteLaneBranch({ ...request, overrideReason: "A typo." }, { effects }),
  ).rejects.toThrow("Nothing was merged: main has moved in the meantime.");
  expect(await promoteLaneBranch({ ...request, overrideReason: "A typo." })).toMatchObject({
    merged: true,
  });
});

test("a merge that a hook refuses, or that git leaves half done, is taken back", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  shop.commit({ "old.txt": "old\n" });
  copy.git("merge", "--quiet", "main");
  // The lane now deletes a file, changes one, adds one in a new folder and adds one that goes
  // through a filter. Taking the merge back has to undo whichever of these git had already done.
  copy.git("rm", "--quiet", "old.txt");
  copy.commit({
    ".gitattributes": "*.z filter=far\n",
    "README.md": "new\n",
    "a/new": "",
    "b.z": "",
  });
  await verifyReturnedPacket(target);
  // A filter for large files fails like this when there is no connection.
  shop.git("config", "filter.far.smudge", "false");
  // Without `required`, git passes the content on unchanged when a filter fails. With it the
  // failure is an error, and the merge breaks off while it writes files.
  shop.git("config", "filter.far.required", "true");
  await expect(promoteLaneBranch(request)).rejects.toThrow("(working tree restored clean): error:");
  expect(shop.git("status", "--porcelain")).toBe("");
  // `cat` makes the filter do nothing, so that the next failure comes from the hook alone.
  for (const name of ["smudge", "clean"]) shop.git("config", `filter.far.${name}`, "cat");
  // Git runs this hook when the merge has worked but isn't committed yet. A refusal here leaves
  // all files written and the merge open, which is another state to take back than the broken
  // filter left.
  const hook = path.join(shop.top, ".git/hooks/pre-merge-commit");
  await writeFile(hook, "#!/bin/sh\necho Not on a Friday. >&2\nexit 1\n", { mode: 0o755 });
  await expect(promoteLaneBranch(request)).rejects.toThrow(
    "promotion merge failed and was aborted (working tree restored clean): Not on a Friday.",
  );
  expect(shop.git("status", "--porcelain")).toBe("");
  await rm(hook);
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true });
});

test("what the operator edits while a merge is still writing files stays when it is taken back", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  shop.commit({ "a.txt": "1\n", "b.txt": "1\n", "c.txt": "1\n", "d.far": "1\n", "e.far": "1\n" });
  copy.git("merge", "--quiet", "main");
  copy.git("rm", "--quiet", "c.txt");
  // Each file stands for one case: changed, deleted, new, and two that go through the filter. The
  // pairs matter: the operator will touch one file of a pair, and its partner shows that what git
  // wrote is still cleared away.
  copy.commit({
    "a.txt": "1\n2\n",
    "b.txt": "1\n2\n",
    "a-new": "x\n",
    "b-new": "x\n",
    "d.far": "2\n",
    "e.far": "2\n",
    "z-new": "x\n",
  });
  await verifyReturnedPacket(target);
  // The two signal files lie beside the repository, not in it, so that they don't turn up in `git
  // status`.
  const [begun, go] = ["begun", "go"].map((name) => path.join(shop.top, "..", name));
  // Git reads a file again that is as new as its index.
  await utimes(path.join(shop.top, "e.far"), 1e9, 1e9);
  shop.git("update-index", "--refresh");
  await writeFile(path.join(shop.top, ".git/info/attributes"), "*.far filter=far\n");
  shop.git("config", "filter.far.required", "true");
  // The filter reports that git has reached it, waits until the test says `go`, and then fails.
  // Between the two, git stands still with part of the files written, and the test can edit them.
  const wait = `touch '${begun}'; until [ -e '${go}' ]; do sleep 0.1; done; false`;
  shop.git("config", "filter.far.smudge", wait);
  // Without a connection, it doesn't tell what has changed either.
  shop.git("config", "filter.far.clean", `test ! -e '${begun}' && cat`);
  const merge = promoteLaneBranch(request);
  // The merge fails while the test is still busy elsewhere. Without a handler by then, Node would
  // report an unhandled rejection; the `expect` further down still sees the error.
  merge.catch(() => {});
  await vi.waitFor(() => access(begun ?? ""), { timeout: 20_000 });
  // The operator writes over a file that the merge changed, over one that it deletes and over one
  // that it adds. He also makes a folder where it wants to put the file `z-new`.
  const own = {
    "a.txt": "1\n2\nmine\n",
    "c.txt": "mine\n",
    "a-new": "mine\n",
    "z-new/own": "mine\n",
  };
  // Git can be stopped in the middle of a file, and has to read the last one again.
  shop.write({ ...own, "b.txt": "1\n2", "e.far": "1\n" });
  await writeFile(go ?? "", "");
  await expect(merge).rejects.toThrow("merge failed and was aborted — WARNING");
  // The `clean` filter fails as long as this file exists. `git status` needs the filter to compare
  // the `.far` files, so the file has to go first.
  await rm(begun ?? "");
  // `b.txt` and `b-new` aren't listed: `1\n2` is just the beginning of the merge's own text, so it
  // counted as half written by git and was put back. The first entry lacks its leading blank
  // because the output is trimmed.
  expect(shop.git("status", "--porcelain").split("\n")).toEqual([
    "M a.txt",
    " M c.txt",
    " D d.far",
    "?? a-new",
    "?? z-new/",
  ]);
  for (const [name, text] of Object.entries(own)) {
    expect(await readFile(path.join(shop.top, name), "utf8")).toBe(text);
  }
});

/** Lets a program of the repository wait until `goOn` is called, or the test has ended. */
function heldProgram(folder: string, name: string) {
  // A program tells by the first file that it has started, and the second lets it go on. The loop
  // also ends when the first file vanishes, so a program doesn't run on once the test's folder is
  // deleted.
  const [begun, go] = [path.join(folder, `${name}-begun`), path.join(folder, `${name}-go`)];
  const file = path.join(folder, name);
  const script = `#!/bin/sh\ntouch "${begun}"\nwhile [ -e "${begun}" ] && [ ! -e "${go}" ]; do sleep 0.1; done\n`;
  // The same script serves as hook and as filter. As a filter it is called with `smudge` and must
  // hand the content through with `cat`; with another first argument the test succeeds and it ends
  // with status 0.
  writeFileSync(file, `${script}[ "$1" != smudge ] || cat\n`, { mode: 0o755 });
  const hasBegun = () => vi.waitFor(() => access(begun));
  return { file, hasBegun, goOn: () => writeFile(go, "") };
}

test("the operator works on while a hook runs, and his commit holds only his files", async () => {
  const { shop, request, types } = await verifiedWork();
  const hooks = path.join(shop.top, ".git/hooks");
  const hook = heldProgram(hooks, "commit-msg");
  const merge = promoteLaneBranch(request);
  merge.catch(() => {});
  await hook.hasBegun();
  const event = { id: "a-1", type: "agent_wake" as const, at: new Date().toISOString() };
  // An unrelated event can be written while the hook holds up the merge. If the merge kept the
  // record locked during that time, this line would have to wait for it.
  await appendBoardEventLine(request.boardFolderPath, event);
  // The operator's own commit would run the same hook and wait as well. Under another name git
  // doesn't find it, while the copy that is already running goes on.
  await rename(hook.file, `${hook.file}.held`);
  shop.commit({ "a.txt": "mine\n" });
  // The merge is under way, but its files must not be in the operator's index yet, or his commit
  // would carry `done.txt` along.
  expect(shop.git("show", "--format=", "--name-only")).toBe("a.txt");
  await hook.goOn();
  await expect(merge).rejects.toThrow("Nothing was merged: main has moved in the meantime.");
  expect([shop.git("status", "--porcelain"), await types()]).toEqual([
    "",
    ["dispatch", "verify", "agent_wake"],
  ]);

  const again = heldProgram(hooks, "prepare-commit-msg");
  const other = promoteLaneBranch(request);
  other.catch(() => {});
  await again.hasBegun();
  // The new branch starts at the same commit, so HEAD's commit hasn't changed. Comparing commits
  // wouldn't notice the switch; the merge must also look at which branch is checked out.
  shop.git("switch", "--quiet", "--create", "next");
  await again.goOn();
  await expect(other).rejects.toThrow("Nothing was merged: main isn't checked out any more.");
});

test("what is decided while a hook runs holds for the merge", async () => {
  const { shop, copy, request, records, types } = await verifiedWork();
  const hook = heldProgram(path.join(shop.top, ".git/hooks"), "commit-msg");
  const [dispatch] = await records();
  const merge = promoteLaneBranch(request);
  merge.catch(() => {});
  await hook.hasBegun();
  const lane = laneTarget(TASK, "claude", String(dispatch?.packetPath));
  // The lane was free when the merge began. The hold comes while the hook runs, so the merge has
  // to look at the lane again after it, before main gets the new commit.
  await appendBoardEventLine(request.boardFolderPath, holdRecord(lane, "Wait"));
  await hook.goOn();
  await expect(merge).rejects.toThrow(`lane claude::${TASK} is HELD`);
  // The copy is a work tree of the same repository and shares its branches, so `main` can be read
  // from here.
  expect(copy.git("log", "main", "--format=%s")).not.toContain("Merge");
  expect(await types()).toEqual(["dispatch", "verify", "operator_lane_control"]);
});

test("two merges into one repository go one after the other", async () => {
  const { shop, request, dispatch } = await verifiedWork();
  const { sandbox } = await dispatch({ agent: "Codex" });
  repositoryAt(sandbox?.workspace ?? "").commit({ "other.txt": "other\n" });
  // Both start from the same head of main. If they ran at once, the second would find that main
  // has moved and give up. Codex's work was never checked, so it needs a reason.
  const both = await Promise.all([
    promoteLaneBranch(request),
    promoteLaneBranch({ ...request, agentId: "codex", overrideReason: "I read it." }),
  ]);
  expect(both).toMatchObject([{ merged: true }, { merged: true }]);
  expect(shop.git("ls-files")).toContain("done.txt\nother.txt");
});

test("once git writes files, nobody stops it, and no hook after that is waited for", async () => {
  const { shop, request, types, folder } = await verifiedWork();
  const filter = heldProgram(folder, "filter");
  await writeFile(path.join(shop.top, ".git/info/attributes"), "done.txt filter=slow\n");
  shop.git("config", "filter.slow.smudge", `"${filter.file}" smudge`);
  const hook = heldProgram(path.join(shop.top, ".git/hooks"), "post-merge");
  const left = new AbortController();
  const merge = promoteLaneBranch(request, { left: left.signal });
  await filter.hasBegun();
  // Whoever asked for the merge is gone while git is in the middle of writing `done.txt`. Stopping
  // git now would leave half of the files behind, so the merge is carried through and put on the
  // record.
  left.abort();
  await filter.goOn();
  // The `post-merge` hook is still held at this point, since `goOn` comes later. The result
  // arrives all the same, because the merge commit already exists when git runs that hook.
  expect(await merge).toMatchObject({ merged: true, chainRecorded: true });
  expect([await types(), shop.git("status", "--porcelain")]).toEqual([
    ["dispatch", "verify", "promotion"],
    "",
  ]);
  await hook.hasBegun();
  await hook.goOn();
});

test("what the operator changes just before the merge stays, and prevents it only in its files", async () => {
  const { shop, copy, request } = await verifiedWork();
  // The lane changes `README.md`, adds `later.txt` and leaves `old.txt` alone. The unchecked
  // commit also makes an override necessary, and the edit is made as that override is written.
  copy.commit({ "README.md": "new\n", "later.txt": "more\n" });
  shop.commit({ "old.txt": "old\n" });
  const mergeAfterEdit = (name: string) => {
    const effects = hookedEffects(({ name: act, file }) => {
      if (act !== "handle.write" || !file.endsWith("events.jsonl")) return;
      shop.write({ [name]: "mine\n" });
      // This edit alone is staged. It shows that the merge commit doesn't take up what the
      // operator has in his index.
      if (name === "old.txt") shop.git("add", name);
    });
    return promoteLaneBranch({ ...request, overrideReason: "A typo." }, { effects });
  };
  for (const name of ["README.md", "later.txt"]) {
    await expect(mergeAfterEdit(name)).rejects.toMatchObject({
      code: "REPOSITORY_NOT_READY",
      message: `Nothing was merged: ${name} isn't committed, and the merge would overwrite it — move it away or commit it first`,
    });
    expect(await readFile(path.join(shop.top, name), "utf8")).toBe("mine\n");
    // Clears away the edit so that the next round starts clean. `later.txt` is untracked, and a
    // plain stash would leave it there.
    shop.git("stash", "--quiet", "--include-untracked");
  }
  expect(await mergeAfterEdit("old.txt")).toMatchObject({ merged: true });
  // The `M` in the first column means staged: the edit came through the merge in the same state in
  // which the operator left it.
  expect(shop.git("status", "--porcelain")).toBe("M  old.txt");
});

test("a merge that the operator begins at the same moment goes on", async () => {
  const { shop, copy, request } = await verifiedWork();
  // Both branches get a commit of their own, so the operator's merge below is a true one and
  // leaves a `MERGE_HEAD` behind.
  shop.git("branch", "--quiet", "own");
  shop.commit({ "a.txt": "one\n" });
  shop.git("checkout", "--quiet", "own");
  shop.commit({ "b.txt": "two\n" });
  shop.git("checkout", "--quiet", "main");
  copy.commit({ "later.txt": "more\n" });
  const effects = hookedEffects(({ name, file }) => {
    if (name !== "handle.write" || !file.endsWith("events.jsonl")) return;
    shop.git("merge", "--quiet", "--no-ff", "--no-commit", "own");
  });
  const merge = promoteLaneBranch({ ...request, overrideReason: "A typo." }, { effects });
  await expect(merge).rejects.toThrow("merge failed");
  // The clean-up after a failed merge may undo its own work only. An abort without looking would
  // end the operator's merge, and his staged `b.txt` would be lost.
  expect(shop.git("rev-parse", "MERGE_HEAD")).toBe(shop.git("rev-parse", "own"));
  expect(shop.git("status", "--porcelain")).toBe("A  b.txt");
});

test("a merge that would overwrite the operator's own file doesn't begin", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  copy.commit({ "README.md": "theirs\n" });
  await verifyReturnedPacket(target);
  // Git now reports no changes in these two files, so its status can't be relied on to find the
  // operator's edits there.
  shop.git("update-index", "--assume-unchanged", "README.md", ".corvane/verify.json");
  shop.write({ ".corvane/verify.json": "mine\n", "done.txt": "mine\n" });
  // The agent can't help with that.
  const refused = (message: string) =>
    expect(promoteLaneBranch(request)).rejects.toMatchObject({
      ...{ code: "REPOSITORY_NOT_READY", message: expect.stringContaining(message) },
    });
  // `done.txt` comes first here. The edit in `.corvane/verify.json` is not complained about in
  // either refusal, since the lane doesn't change that file.
  await refused("done.txt isn't committed, and the merge would overwrite it");
  await rm(path.join(shop.top, "done.txt"));
  shop.write({ "README.md": "mine\n" });
  await refused("README.md has changes that git was told to overlook");
  for (const name of [".corvane/verify.json", "README.md"]) {
    expect(await readFile(path.join(shop.top, name), "utf8")).toBe("mine\n");
  }
});

test("files that git ignores in the operator's folder are protected too", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  // Three ways to collide: a file against a file, a folder where the lane has a file (`cache`),
  // and a file where the lane needs a folder (`data`). Git overwrites ignored files in a merge
  // without asking.
  const mine = { ".env": "KEY=mine\n", "cache/big": "mine\n", data: "mine\n" };
  appendFileSync(path.join(shop.top, ".git/info/exclude"), ".env\ncache\ndata\n");
  copy.write({ ".env": "KEY=theirs\n", cache: "theirs\n", "data/new": "theirs\n" });
  // The exclude file belongs to the repository and counts in its copies too, so git adds these
  // names only by force.
  copy.git("add", "--force", ".");
  copy.commit({});
  await verifyReturnedPacket(target);
  // Each obstacle is tried alone and removed again. The message names the top entry that is in the
  // way, for example `cache` for `cache/big`.
  for (const [name, text] of Object.entries(mine)) {
    shop.write({ [name]: text });
    await expect(promoteLaneBranch(request)).rejects.toThrow(
      `Nothing was merged: ${name.split("/")[0]} isn't committed, and the merge would overwrite it`,
    );
    expect(await readFile(path.join(shop.top, name), "utf8")).toBe(text);
    await rm(path.join(shop.top, name));
  }
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true });
});

test.each(["clone", "worktree"])(
  "an edit in an ignored %s within the repository is never overwritten",
  async (kind) => {
    const { shop, copy, target, request } = await verifiedWork();
    appendFileSync(path.join(shop.top, ".git/info/exclude"), "vendor\n");
    const vendor = path.join(shop.top, "vendor");
    // A clone has a `.git` folder and a history of its own, while a work tree shares the
    // repository's. Main is already checked out, so the work tree has to be detached.
    if (kind === "clone") makeTestRepository(vendor, { x: "x\n" });
    else shop.git("worktree", "add", "--quiet", "--detach", "vendor");
    await writeFile(path.join(vendor, "x"), "mine\n");
    // In the lane `vendor/x` is an ordinary file. In the operator's folder the same path lies
    // within another work tree, so a look at the outer repository alone wouldn't show his edit.
    copy.write({ "vendor/x": "theirs\n" });
    copy.git("add", "--force", "vendor/x");
    copy.commit({});
    await verifyReturnedPacket(target);
    await expect(promoteLaneBranch(request)).rejects.toThrow("vendor/x isn't committed, and the");
    expect(await readFile(path.join(vendor, "x"), "utf8")).toBe("mine\n");
  },
);

test.each(["lib", "lib/inner"])(
  "the operator's edits in the submodule %s stay when the merge puts a file at lib",
  async (place) => {
    const { shop, copy, target, request, folder } = await verifiedWork();
    const library = makeTestRepository(path.join(folder, "library"), { "lib.c": "1\n" });
    // Git doesn't fetch submodules from a local path by default. The permission is given for the
    // single command and not written to the settings.
    const allowed = ["-c", "protocol.file.allow=always"];
    shop.git(...allowed, "submodule", "--quiet", "add", library.top, place);
    shop.commit({});
    copy.git("merge", "--quiet", "--message", "Merge", "main");
    copy.git("rm", "--quiet", "-r", "lib");
    // Removing the submodule from the index can leave its folder on the disk, and then no file
    // could be written at `lib`.
    await rm(path.join(copy.top, "lib"), { recursive: true, force: true });
    copy.commit({ lib: "a file\n" });
    await verifyReturnedPacket(target);
    const edited = path.join(shop.top, place, "lib.c");
    await writeFile(edited, "mine\n");
    await expect(promoteLaneBranch(request)).rejects.toThrow(
      `Nothing was merged: the merge would delete the folder ${place} with all that lies in it — move it away and make an empty one in its place first`,
    );
    expect(await readFile(edited, "utf8")).toBe("mine\n");
    // Does what the message advises. An empty folder is how git shows a submodule that isn't
    // filled, so the merge can replace it without losing anything.
    await rename(path.join(shop.top, place), path.join(folder, "moved"));
    await mkdir(path.join(shop.top, place));
    expect(await promoteLaneBranch(request)).toMatchObject({ merged: true });
  },
);

test("line ends of Windows aren't taken for the operator's edits", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  shop.commit({ "a.txt": "one\ntwo\n", "b.txt": "one\ntwo\n", "windows.bat": "one\r\ntwo\r\n" });
  copy.git("merge", "--quiet", "--message", "Merge", "main");
  copy.commit({ "a.txt": "one\ntwo\nthree\n" });
  await verifyReturnedPacket(target);
  // Gives back the message and files of a refusal, and otherwise the result or error itself, so
  // that a failed comparison shows what really came.
  const message = async () => {
    const refusal = await promoteLaneBranch(request).catch((error: unknown) => error);
    return refusal instanceof RefusalError ? [refusal.message, refusal.files] : [refusal];
  };
  const uncommitted = expect.stringContaining("uncommitted changes to tracked files");
  // This is a true edit, in a file that was committed with Windows line ends. It must be reported
  // whatever is said about the line ends of the others.
  shop.write({ "windows.bat": "one\r\n2\r\n" });
  expect(await message()).toEqual([uncommitted, ["windows.bat"]]);

  // Git for Windows writes them, and git in WSL reads them all again.
  const names = ["a.txt", "b.txt"].map((name) => path.join(shop.top, name));
  for (const name of names) await rm(name);
  // Writes both files with Windows line ends through a setting for this one command. The
  // repository has no such setting, so git then sees every line as changed.
  shop.git("-c", "core.autocrlf=true", "checkout", "--quiet", "--", "a.txt", "b.txt");
  // The odd times no longer match what the index has noted, which forces git to read the files
  // again.
  for (const name of names) await utimes(name, 1, 1);
  expect(await message()).toEqual([
    "git finds the line ends of Windows in the repo and takes them for changes of yours — run “git config core.autocrlf input” there first",
    undefined,
  ]);
  shop.git("config", "core.autocrlf", "input");
  // With `input`, git ignores the line ends in `a.txt` and `b.txt`, and the edit in `windows.bat`
  // is all that is left. Before, the advice about the setting came first and named no files.
  expect(await message()).toEqual([uncommitted, ["windows.bat"]]);
  shop.git("checkout", "--quiet", "windows.bat");
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true });
  expect(shop.git("status", "--porcelain")).toBe("");
});

test("commits that the operator hasn't pulled yet aren't settled by the agent unseen", async () => {
  const { shop, copy, target, request, folder, records } = await verifiedWork();
  const server = path.join(folder, "server");
  shop.git("clone", "--quiet", "--bare", ".", server);
  shop.git("remote", "add", "origin", server);
  shop.git("fetch", "--quiet", "origin");
  shop.git("branch", "--quiet", "--set-upstream-to=origin/main");
  const colleague = repositoryAt(path.join(folder, "colleague"));
  shop.git("clone", "--quiet", server, colleague.top);
  colleague.commit({ "README.md": "mended\n" });
  colleague.git("push", "--quiet");
  copy.git("fetch", "--quiet", "origin");
  // The strategy `ours` takes the colleague's commit into the lane's history but not its change.
  // Git will regard `mended` as merged, although the lane still has the old `README.md`.
  copy.git("merge", "--quiet", "--no-edit", "--strategy=ours", "origin/main");
  await verifyReturnedPacket(target);
  await expect(promoteLaneBranch(request)).rejects.toThrow(
    "requires verified work: the work also contains 1 commit of origin/main. Look at it and pull first. To",
  );
  // Main now has the colleague's commit, which the lane's history contains too. Against that
  // common commit the lane has taken `mended` out, so the merge would undo it. The gate refuses
  // for this second reason.
  shop.git("pull", "--quiet");
  await expect(promoteLaneBranch(request)).rejects.toThrow("would now also change README.md");
  const { files, patch } = await diffReturnedCopy(target);
  expect(files).toContainEqual({ path: "README.md", status: "M" });
  // The patch shows the line as removed, so the operator can see before the merge that the
  // colleague's change would be lost.
  expect(patch).toContain("\n-mended\n");

  // Takes back the pull, so that the first objection holds again and it is that one which the
  // override has to record.
  shop.git("reset", "--quiet", "--hard", "HEAD~1");
  const forced = await promoteLaneBranch({ ...request, overrideReason: "The fix is wrong." });
  expect(forced).toMatchObject({ merged: true, overrideRecorded: true, gateGreen: false });
  // The entry before the last is the override. It keeps what stood against the merge beside the
  // operator's reason for it.
  expect((await records()).at(-2)).toMatchObject({
    gateReason: expect.stringContaining("1 commit of origin/main"),
  });
});

test("a project with a submodule goes from start to merge as the warnings say", async () => {
  const { shop, dispatch, target, request, folder } = await verifiedWork();
  // Git takes submodules from this disk only when told to.
  const allowed = ["-c", "protocol.file.allow=always"];
  const library = makeTestRepository(path.join(folder, "library"), { "lib.c": "1\n" });
  shop.git(...allowed, "submodule", "--quiet", "add", library.top, "lib");
  shop.commit({});
  // The first copy was made before the submodule existed. A new agent gets a copy of the present
  // main, whose `lib` is still empty.
  const started = await dispatch({ agent: "Codex" });
  const copy = repositoryAt(started.sandbox?.workspace ?? "");
  // The command is taken out of the warning and run as it stands, so the test fails if the advice
  // wouldn't work.
  const [, command = ""] =
    /lacks the files of lib\. Run “git -C ".+?" (.+)”/.exec(started.warning ?? "") ?? [];
  expect(await readFile(started.inboxPath, "utf8")).toContain(`Run \`git ${command}\` in the`);
  copy.git(...allowed, ...command.split(" "));
  expect(await readFile(path.join(copy.top, "lib/lib.c"), "utf8")).toBe("1\n");

  library.commit({ "lib.c": "2\n" });
  copy.git("-C", "lib", "fetch", "--quiet", "origin");
  copy.git("-C", "lib", "checkout", "--quiet", "origin/main");
  // This commit lies in the copy's own `lib` and nowhere else. If main pointed to it, nobody could
  // fetch it, hence the refusal that asks for a push first.
  repositoryAt(path.join(copy.top, "lib")).commit({ "more.c": "1\n" });
  copy.commit({ "done.txt": "done\n" });
  const check = () => verifyReturnedPacket({ ...target, workspacePath: copy.top });
  const merge = () => promoteLaneBranch({ ...request, agentId: "codex" });
  await check();
  const refusal = await merge().then(String, String);
  const [, push = ""] =
    /lib is at a commit that only this copy has — “git (.+)” in lib/.exec(refusal) ?? [];
  copy.git("-C", "lib", ...push.split(" "));
  await check();
  // His edits there are no matter of the merge, whatever git would do by itself.
  shop.git("config", "submodule.recurse", "true");
  shop.write({ "lib/lib.c": "mine\n" });
  const landed = await merge();
  expect(landed).toMatchObject({ merged: true, gateGreen: true });
  expect(await readFile(path.join(shop.top, "lib/lib.c"), "utf8")).toBe("mine\n");
  shop.git("-C", "lib", "checkout", "--quiet", "lib.c");
  // The merge moved only the commit that is noted for `lib`, so its files are still the old ones.
  // The warning carries the command that brings them up to date.
  const [, update = ""] =
    /^Saved, but lib in .* Run “git (.+)” there/.exec(landed.warning ?? "") ?? [];
  shop.git(...allowed, ...update.split(" "));
  expect(await readFile(path.join(shop.top, "lib/lib.c"), "utf8")).toBe("2\n");
  expect(shop.git("status", "--porcelain")).toBe("");
});

test("a merge that lists new packages tells once how to get them, in each place", async () => {
  const { shop, copy, target, request, dispatch } = await verifiedWork();
  const merge = async () => {
    await verifyReturnedPacket(target);
    return await promoteLaneBranch(request);
  };
  const listing = (...names: string[]) =>
    JSON.stringify({ dependencies: Object.fromEntries(names.map((name) => [name, "1"])) });
  // The packages of `away` lie elsewhere.
  shop.commit({ "away/package.json": listing("a"), ".gitignore": "node_modules\n" });
  // The operator has installed `a` in `web`, so there the new listing lacks just `b`.
  shop.write({ "web/node_modules/a/index.js": "" });
  copy.git("merge", "--quiet", "--message", "Merge", "main");
  copy.commit({
    "api/package.json": listing("a"),
    "away/package.json": listing("a", "b"),
    "tests/samples/package.json": listing("a"),
    "web/package.json": listing("a", "b"),
  });
  // Advice is expected for two of the four places. `away` already listed `a` with nothing
  // installed beside it, so its packages are taken to lie elsewhere, and the samples under `tests`
  // aren't mentioned either.
  const [api, web] = ["api", "web"].map((place) => `cd "${shop.top}/${place}" && npm install`);
  const warning = `Saved, but your folder lacks new packages. Run “${api}” and “${web}”.`;
  const remedy = `${api}\n${web}`;
  expect(await merge()).toMatchObject({ merged: true, chainRecorded: true, warning, remedy });

  await dispatch();
  copy.commit({ "web/package.json": listing("a", "b", "c") });
  const next = await merge();
  // `web` still lacks `b`, and now `c` too, as nothing was installed in between. The advice was
  // given after the first merge and isn't repeated.
  expect([next.merged, next.warning]).toEqual([true, undefined]);
});

test("a merge that has landed isn't called failed for what the project lists as packages", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  shop.write({ "node_modules/a/index.js": "" });
  // The `name` is an object whose `toString` isn't a function, so turning it into text throws.
  // That happens after the merge, when an error must not hide that it landed.
  copy.commit({
    "package.json": '{"workspaces":["web"],"dependencies":{"a":"1"}}',
    "web/package.json": '{"name":{"toString":1}}',
  });
  await verifyReturnedPacket(target);
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, chainRecorded: true });
});

test("a branch that an agent moved is put back before anything else is advised", async () => {
  const { shop, copy, request } = await verifiedWork();
  shop.commit({ "a.txt": "mine\n" });
  const before = shop.git("rev-parse", "HEAD");
  copy.commit({ "secrets/k": "x\n" });
  // Moves main from within the copy. The operator's folder keeps its files and index, so to git
  // they look like a heap of uncommitted changes; advice to commit those would undo the agent's
  // commits under his name.
  copy.git("update-ref", "refs/heads/main", "HEAD");
  const { message } = await promoteLaneBranch(request).then(Object, (error: Error) => error);
  const [, command = ""] =
    /^main holds commits of this task that .* “git (.+)”/.exec(message) ?? [];
  shop.git(...command.split(" "));
  expect([shop.git("rev-parse", "HEAD"), shop.git("status", "--porcelain")]).toEqual([before, ""]);
  // With main back in place, an edit is just an edit again, and the usual advice to commit or
  // stash applies.
  shop.write({ "a.txt": "edited\n" });
  await expect(promoteLaneBranch(request)).rejects.toThrow("commit or stash them first");
});

test("work goes on after the repository was renamed and git has found its copies again", async () => {
  const { shop, copy, target, request, folder, dispatch } = await verifiedWork();
  const renamed = repositoryAt(path.join(folder, "store"));
  await rename(shop.top, renamed.top);
  // The copy points to its repository by an absolute path, which the renaming broke. Until git has
  // repaired it, the copy can't be read.
  await expect(diffReturnedCopy(target)).rejects.toThrow("run “git worktree repair” in its new");
  renamed.git("worktree", "repair");
  expect(await diffReturnedCopy(target)).toMatchObject({
    into: "main",
    files: [{ path: "done.txt" }],
  });
  // `request` still has the old `repoPath`, which no longer exists. `presentRepository` then finds
  // the repository by way of the lane's copy.
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
  expect(renamed.git("show", "HEAD:done.txt")).toBe("done");

  const revision = { reason: "More.", requestedAt: "2026-03-02" };
  await dispatch({ mode: "continue", revision, sandboxRepoPath: renamed.top });
  copy.commit({ "more.txt": "more\n" });
  await verifyReturnedPacket(target);
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
  expect(renamed.git("show", "HEAD:more.txt")).toBe("more");
});

test("what git has in progress is named", async () => {
  const { shop, request } = await verifiedWork();
  const refused = (message: string) => expect(promoteLaneBranch(request)).rejects.toThrow(message);
  // Main and `other` change the same file in different ways, so the rebase and the cherry-pick
  // below both stop at a conflict and stay open.
  shop.git("branch", "other");
  shop.commit({ "README.md": "mine\n" });
  shop.git("checkout", "--quiet", "other");
  shop.commit({ "README.md": "other\n" });
  shop.git("checkout", "--quiet", "main");
  expect(() => shop.git("rebase", "--quiet", "other")).toThrow();
  await refused("a rebase is in progress in this repo — finish the rebase or abort it first");
  shop.git("rebase", "--abort");
  expect(() => shop.git("cherry-pick", "other")).toThrow();
  // Takes the conflict out of the files and the index, but the cherry-pick is still open. The
  // refusal must recognise it without any unmerged files to go by.
  shop.git("checkout", "--quiet", "HEAD", "--", ".");
  // Git keeps the message for the operator's next commit here. A merge that was begun and aborted
  // would destroy it, so the refusal has to come before git is asked to merge.
  const message = await readFile(path.join(shop.top, ".git/MERGE_MSG"), "utf8");
  await refused("finish the cherry-pick or abort it first");
  expect(await readFile(path.join(shop.top, ".git/MERGE_MSG"), "utf8")).toBe(message);
  shop.git("cherry-pick", "--abort");
});

test.runIf(process.platform === "linux")(
  "file names that aren't UTF-8 are no change of the agent's",
  async () => {
    const { shop, copy, target, request } = await verifiedWork();
    // The path is built from bytes, because Node would write a string as UTF-8. In latin1 the
    // `\xe9` becomes a single byte, which isn't valid UTF-8 on its own.
    const fileIn = ({ top }: TestRepository, name: string) =>
      Buffer.concat([Buffer.from(`${top}/`), Buffer.from(name, "latin1")]);
    const file = (name: string) => fileIn(shop, name);
    await writeFile(file("\xe9t\xe9.txt"), "1\n");
    await writeFile(file("\xe0.txt"), "1\n");
    shop.commit({});
    copy.git("merge", "--quiet", "--no-edit", "main");
    expect((await verifyReturnedPacket(target)).checkInputs.caveats).toEqual([]);
    const own = fileIn(copy, "\xe0.txt");
    await writeFile(own, "edited\n");
    expect((await verifyReturnedPacket(target)).checkInputs.caveats).toEqual([
      expect.stringContaining("differs from its commit in \ufffd.txt"),
    ]);
    copy.git("checkout", "--quiet", ".");
    await verifyReturnedPacket(target);
    // Here the operator's index is compared with what both sides have in common.
    await writeFile(file("\xe0.txt"), "2\n");
    shop.git("add", ".");
    expect((await diffReturnedCopy(target)).differing).toEqual(["\ufffd.txt"]);
    shop.git("reset", "--quiet", "--hard");
    expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });

    await writeFile(path.join(shop.top, ".git/info/exclude"), "*.env\n");
    await writeFile(file("\xe9.env"), "mine\n");
    await writeFile(fileIn(copy, "\xe9.env"), "theirs\n");
    copy.git("add", "--force", ".");
    copy.commit({});
    await verifyReturnedPacket(target);
    await expect(promoteLaneBranch(request)).rejects.toThrow("\ufffd.env isn't committed, and the");
    expect(await readFile(file("\xe9.env"), "utf8")).toBe("mine\n");
  },
);

test("new checks are needed only when the merge would change other files than they saw", async () => {
  const { shop, copy, target, request } = await verifiedWork();
  shop.commit({ "README.md": "mended\n" });
  copy.git("merge", "--quiet", "--no-edit", "main");
  await verifyReturnedPacket(target);
  // This branch starts before the commit that mended `README.md`, while the lane contains it. A
  // merge here would bring that file along too, which the checks for main didn't count.
  shop.git("checkout", "--quiet", "-b", "release-1", "HEAD~1");
  await expect(promoteLaneBranch(request)).rejects.toThrow(
    "the checks were about a merge into main, and one into release-1 would also change README.md — re-run the checks",
  );
  shop.git("checkout", "--quiet", "main");
  // Main moves on, but in a file that the lane doesn't touch. The merge would change the same
  // files as when the checks ran, so they still hold.
  shop.commit({ "other.txt": "more\n" });
  expect(await promoteLaneBranch(request)).toMatchObject({ merged: true, gateGreen: true });
});

test("a merge that landed is never reported as aborted", async () => {
  const loud = await verifiedWork();
  const hook = path.join(loud.shop.top, ".git/hooks/post-merge");
  // The hook runs after the merge commit was made. It floods the output and then lingers, and
  // neither may turn a merge that has landed into a reported failure.
  loud.shop.write({ ".git/hooks/post-merge": "#!/bin/sh\nhead -c 9000000 /dev/zero\nsleep 1\n" });
  chmodSync(hook, 0o755);
  expect(await promoteLaneBranch(loud.request)).toMatchObject({
    merged: true,
    chainRecorded: true,
  });
  expect(() => loud.shop.git("rev-parse", "-q", "--verify", "MERGE_HEAD")).toThrow();

  const { request, types, folder: dataFolder } = await verifiedWork();
  // Every write to the event log fails. This merge needs no override, so the loss concerns the
  // promotion, when git has already made the commit.
  const fullDisk = hookedEffects(({ name, file }) => {
    if (name === "handle.write" && file.endsWith("events.jsonl")) throw fileError("ENOSPC");
  });
  const result = await promoteLaneBranch(request, { effects: fullDisk, dataFolder });
  expect(result).toMatchObject({ merged: true, chainRecorded: false });
  // The merge isn't taken back for the sake of the record. The result says that it landed, with
  // the first ten characters of the commit, and that the log doesn't know of it.
  expect(result.note).toBe(
    `the merge LANDED (${result.mergeCommit?.slice(0, 10)}) but the chain append failed — the event log is missing this promotion: ENOSPC: made for a test`,
  );
  expect(await types()).toEqual(["dispatch", "verify"]);
});

test("what another board did under the name of a deleted copy is neither judged nor merged", async () => {
  const { shop, copy, target, request, dispatch, types } = await verifiedWork();
  const branch = `cv/claude/${TASK}`;
  // With the copy and its branch gone, both names are free. The other board has a task of the same
  // number and so gets the same folder and branch.
  shop.git("worktree", "remove", copy.top);
  shop.git("branch", "--quiet", "-D", branch);
  // Git notes whole seconds.
  await setTimeout(1000);
  const other = await makeBoard();
  const filePath = path.join(other, "queue", `${TASK}-mend.md`);
  await writeFile(filePath, `# ${TASK} - Mend\nState: READY\n`);
  await dispatch({ boardFolderPath: other, filePath });
  // `copy` still stands for the same path, but that folder now belongs to the other board.
  copy.commit({ "done.txt": "of the other board\n" });

  const refusal = `the isolated copy ${copy.top} belongs to the board ${other} now`;
  const overrideReason = "Now.";
  await expect(promoteLaneBranch({ ...request, overrideReason })).rejects.toThrow(refusal);
  await expect(verifyReturnedPacket(target)).rejects.toThrow(refusal);
  await expect(diffReturnedCopy(target)).rejects.toThrow(refusal);
  // Removing the copy leaves its branch in place. The folder can no longer tell whose work it is,
  // so the second refusal has to come from the branch itself, which is younger than this task's
  // start.
  shop.git("worktree", "remove", copy.top);
  const merge = promoteLaneBranch({ ...request, overrideReason });
  await expect(merge).rejects.toThrow(`${branch} was made anew after this task was started`);
  expect(await types()).toEqual(["dispatch", "verify"]);
  // A new start doesn't take over the branch of the other board. It gets the next free name, here
  // with `.2` at the end.
  expect(await dispatch()).toMatchObject({ sandbox: { branch: `${branch}.2` } });
});

test("a board that was restored beside the damaged one shows its accepted work, and merges it", async () => {
  const { shop, eventPath, request, target } = await verifiedWork();
  const act = { ...target, agentId: "claude", verdict: "Good." };
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent({ ...act, action: "accept", state: "AUDITED" });
  const boardFolderPath = path.join(path.dirname(shop.top), "restored");
  await cp(request.boardFolderPath, boardFolderPath, { recursive: true });
  // Changes one name within a recorded line, so the chain of the old board no longer matches its
  // content. The restored folder was copied before and is intact.
  await writeFile(eventPath, (await readFile(eventPath, "utf8")).replace("claude", "cloude"));
  // Some minutes later, the damaged board still has the lock of the program that did this.
  const holder = await startHolder(request.boardFolderPath);
  onTestFinished(() => void holder.kill());
  vi.setSystemTime(Date.now() + 300_000);
  onTestFinished(() => void vi.useRealTimers());

  // The system time has just been set, and `Date` no longer runs with the test.
  // `performance.now()` still measures how long the reading really takes.
  const begun = performance.now();
  const [accepted] = (await readOpsSnapshot(boardFolderPath)).acceptedTasks;
  expect([accepted?.taskId, accepted?.fate.kind]).toEqual([TASK, "waits"]);
  expect(performance.now() - begun, "waits for no lock").toBeLessThan(6500);
  expect(await promoteLaneBranch({ ...request, boardFolderPath })).toMatchObject({ merged: true });
  expect(shop.git("show", "HEAD:done.txt")).toBe("done");
});

test("a repository that isn't ready, or a lane that isn't free, is refused before any record", async () => {
  const { shop, copy, request, records, types } = await verifiedWork();
  // Sends a reason every time, to show that an override doesn't get past any of these refusals.
  const refused = (message: string, changes: object = {}) =>
    expect(promoteLaneBranch({ ...request, overrideReason: "Now.", ...changes })).rejects.toThrow(
      message,
    );
  await refused("must be absolute paths", { repoPath: "shop" });
  await refused("the board folder and the repo must be separate", { repoPath: "/" });
  const boardInside = path.join(shop.top, "board");
  await mkdir(boardInside);
  await openBoardFolder(boardInside, { connect: true });
  // The chosen folder `.corvane` and the board lie side by side and don't overlap. The refusal
  // comes from the second `assertSeparate` in `judgeLane`, which compares the top folder of the
  // repository.
  await refused("the board folder and the repo must be separate", {
    boardFolderPath: boardInside,
    repoPath: path.join(shop.top, ".corvane"),
  });
  await refused("git rev-parse --is-inside-work-tree failed", { repoPath: path.dirname(shop.top) });
  await refused("dispatch pin for agent 'codex' on TASK-0042", { agentId: "codex" });
  await refused(`the repo is ON the lane branch (cv/claude/${TASK})`, { repoPath: copy.top });

  shop.git("checkout", "--quiet", "--detach");
  await refused("the repo is on a detached HEAD");
  shop.git("switch", "--quiet", "--orphan", "new");
  await refused("new has no commit yet — check out the branch that is to get the work");
  shop.git("checkout", "--quiet", "main");
  shop.write({ "README.md": "changed\n" });
  await refused("the repo has uncommitted changes to tracked files");
  // `README.md` is still changed, yet the wrong branch is named first. Cleaning up would be wasted
  // work if the operator is on a branch that he didn't mean.
  await refused(
    "Nothing was merged: the repo is on main now, and not on trunk. Merge again if you mean main.",
    { baseBranch: "trunk" },
  );
  await expect(promoteLaneBranch(request)).rejects.toMatchObject({ files: ["README.md"] });
  shop.git("stash");
  shop.commit({ "README.md": "newer\n" });
  // The stashed edit and the new commit change the same line, so `pop` stops with conflict marks
  // in the file. No merge is open then, and the advice is to commit, not to abort.
  expect(() => shop.git("stash", "pop")).toThrow();
  await expect(promoteLaneBranch(request)).rejects.toMatchObject({
    message:
      "the repo has unresolved conflicts in README.md — take out the lines with “<<<<<<<”, “=======” and “>>>>>>>”, then commit",
    files: ["README.md"],
    detail: `git -C "${shop.top}" commit --all -m "chore: add my changes"`,
  });
  shop.git("reset", "--quiet", "--hard");
  shop.git("merge", "--quiet", "--no-ff", "--no-commit", `cv/claude/${TASK}`);
  await refused("a merge is already in progress in this repo");
  shop.git("merge", "--abort");

  const [dispatch] = await records();
  const lane = laneTarget(TASK, "claude", String(dispatch?.packetPath));
  await appendBoardEventLine(request.boardFolderPath, holdRecord(lane, "Wait"));
  await refused(
    `promotion refused: lane claude::${TASK} is HELD at FULL_HUMAN at chain #4 — Wait. RELEASE with a typed reason before promotion.`,
  );
  // The last entry is the hold that the test wrote itself. None of the reasons sent along above
  // has left an override on the record.
  expect(await types()).toEqual(["dispatch", "verify", "operator_lane_control"]);
});
