/*
 * Renders MergeAccepted over boards and git repositories that makeReturnedWork sets up, with the
 * bridge stubbed by functions of the main process, so that a click reaches real git. The pages
 * take their board as a prop: after each appended event or git command, a test reads the board
 * again, derives the standing from it and renders anew. The phase of a merge is kept outside the
 * components, under board folder, task and lane. A test can therefore set it through laneAct, and
 * it outlives an unmounted page.
 */
import { renameSync } from "node:fs";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { StateRead } from "../../common/board/packet/states.js";
import { noteToldMerge } from "../../main/board/acceptance/handMerge.js";
import { promoteLaneBranch } from "../../main/board/acceptance/mergeLane.js";
import { diffReturnedCopy } from "../../main/board/acceptance/returnedChanges.js";
import {
  makeReturnedWork,
  readWholeBoard,
  TASK,
} from "../../main/board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../../main/board/acceptance/verifyReturned.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { judgeRepositories } from "../../main/repository/knownRepositories.js";
import { makeTestFolder } from "../../main/repository/testing/testRepository.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { laneAct } from "./acts/laneActs.js";
import { MergeAccepted } from "./MergeLane.js";

// Unmounts the page and takes the stubbed bridge away. Phases set through laneAct aren't reset
// here, so a test that needs a fresh one clears it itself.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The props that stay the same on every page. Together they also give the lane's branch,
 * cv/claude/ and the task's id.
 */
const lane = { taskId: TASK, agentId: "claude" };

// One piece of work goes through the whole course here, so each step builds on the board and the
// phase that the step before it left.
test("work counts as merged only if git or the record says so, not by the packet's State", async () => {
  // The wrapper still runs the real diff, but its calls can be counted further down.
  const laneDiff = vi.fn(diffReturnedCopy);
  vi.stubGlobal("tavrin", { laneDiff });
  const { request, shop, copy } = await makeReturnedWork();
  const verdict = { ...request, agentId: "claude", verdict: "Good." };
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...verdict, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent({ ...verdict, action: "accept", state: "AUDITED" });

  // Any agent can write the State that says "done".
  const props = async (state: StateRead = "DONE") => {
    // Read for each page, because the events appended between two renders reach the component in
    // no other way.
    const ops = await readWholeBoard(request.boardFolderPath);
    const standing = standingOnBoard({ ops, taskId: TASK, state, runs: [] });
    const { boardFolderPath } = request;
    return { ...lane, ops, boardFolderPath, standing, onPromoted: () => {} };
  };
  // Without an argument the State is undefined, so the default "DONE" of props applies.
  const page = async (state?: StateRead) => <MergeAccepted {...(await props(state))} />;
  // He has improved a text while he read it there.
  copy.write({ "README.md": "Good day\n" });
  const { rerender } = render(await page());
  // The State says "DONE", but git has the branch unmerged and no merge is recorded, so the button
  // must still be there.
  await screen.findByRole("button", { name: "Land this lane…" });
  await screen.findByText(/A merge leaves them out\. That is README\.md\. If you want it,/);
  // Takes the edit of README.md back, so that the steps below start from a copy without
  // uncommitted changes.
  copy.git("restore", ".");

  // After a conflict, the work is sent back.
  const merge = laneAct("merge", { ...request, taskId: TASK, lane: `claude::${TASK}` });
  rerender(await page("AUDITED"));
  // The phase changes outside of React's own events, so act has to flush the render before the
  // synchronous query that follows.
  act(() => merge.set({ kind: "draft", problem: "Both sides changed it.", isConflict: true }));
  screen.getByRole("button", { name: "Request changes" });
  // A problem marked isNotReady lies with the operator's side of the merge, so sending the work
  // back isn't offered for it.
  act(() => merge.set({ kind: "draft", problem: "Commit first.", isNotReady: true }));
  expect(screen.queryByRole("button", { name: "Request changes" })).toBeNull();
  act(() => merge.set(undefined));

  // A refusal from before the newest accept says nothing about the next merge.
  copy.commit({ "more.txt": "more\n" });
  // This commit has to come before the refusal is set. The problem is dropped when merging turns
  // into the next step again, which happens here with the second accept.
  rerender(await page("AUDITED"));
  act(() => merge.set({ kind: "draft", problem: "The lane advanced." }));
  screen.getByText("The lane advanced.");
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...verdict, action: "accept", state: "AUDITED" });
  rerender(await page("AUDITED"));
  expect(screen.queryByText("The lane advanced.")).toBeNull();

  // Parked work is taken up again first.
  rerender(await page("DEFERRED"));
  // With the State "DEFERRED" the same accepted work offers no button at all.
  expect(screen.queryByRole("button")).toBeNull();

  cleanup();
  // Diffs still running from the renders above are awaited before the count is reset, so that the
  // call counted below belongs to the two pages rendered next.
  await Promise.all(laneDiff.mock.results.map(({ value }) => value));
  laneDiff.mockClear();
  const twice = await page();
  render(
    <>
      {twice}
      {twice}
    </>,
  );
  expect(await screen.findAllByRole("button", { name: "Land this lane…" })).toHaveLength(2);
  // Two mounted pages ask for the same lane's diff and have to share one reading of it.
  expect(laneDiff).toHaveBeenCalledOnce();

  // He merges it in a terminal while the window still tells of a conflict.
  cleanup();
  // No page is mounted at this moment, so the phase can be set without act.
  merge.set({ kind: "draft", problem: "Both sides changed it.", isConflict: true });
  shop.git("merge", "--quiet", "--no-edit", `cv/claude/${TASK}`);
  render(await page());
  await screen.findByText(/^Nothing to merge/);
  // The draft with its conflict is still stored, but what git shows now outweighs it.
  expect(screen.queryByRole("button")).toBeNull();
});

// The branch changes twice under an open page, and the board isn't read again in between. The name
// in the question therefore has to come from a fresh diff each time.
test("only the branch that the question names receives the merge", async () => {
  vi.stubGlobal("tavrin", { laneDiff: diffReturnedCopy, promoteLane: promoteLaneBranch });
  const { request, shop, copy } = await makeReturnedWork();
  const { boardFolderPath } = request;
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...request, agentId: "claude", verdict: "Good.", action: "accept" });
  const ops = await readWholeBoard(boardFolderPath);
  const standing = standingOnBoard({ ops, taskId: TASK, state: "AUDITED", runs: [] });
  render(<MergeAccepted {...{ ...lane, ops, boardFolderPath, standing }} onPromoted={() => {}} />);
  const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  // Compares with startsWith, because in a pattern the dot of release/1.0 would match any
  // character.
  const question = (branch: string) =>
    screen.findByText((text) => text.startsWith(`Merge cv/claude/${TASK} into ${branch}?`));

  // He changes branch in a terminal while the page is open, and again while it asks.
  press("Land this lane…");
  // Has to wait: until the diff has told the branch, the question speaks of the repo's current
  // branch.
  await question("main");
  press("cancel");
  shop.git("switch", "--quiet", "--create", "release/1.0");
  press("Land this lane…");
  await question("release/1.0");
  // Switched while the question still names release/1.0. The request carries that name, so it is
  // refused instead of merging into main.
  shop.git("switch", "--quiet", "main");
  press("Merge now");
  await screen.findByText(
    "Nothing was merged: the repo is on main now, and not on release/1.0. Merge again if you mean main.",
  );
  // After the refusal the question is open again and has read the branch anew, so the next press
  // may merge into main.
  await question("main");
  press("Merge now");
  await screen.findByText(/^Landed cv\/claude\/.* → main/);
  // The newest commit on release/1.0 is no merge, so the refused attempt left nothing there.
  expect(shop.git("log", "-1", "--format=%s", "release/1.0")).toBe("A change");

  // What he had improved in the copy isn't forgotten when he comes back.
  cleanup();
  // The answer of the merge above is still stored and would be shown in place of the recorded
  // result.
  laneAct("merge", { ...request, taskId: TASK, lane: `claude::${TASK}` }).set(undefined);
  copy.write({ "README.md": "Good day\n" });
  // Landed needs the promotion record, which the board read before the merge doesn't hold.
  const after = await readWholeBoard(boardFolderPath);
  const merged = standingOnBoard({ ops: after, taskId: TASK, state: "AUDITED", runs: [] });
  const props = { ...lane, ops: after, boardFolderPath, standing: merged };
  render(<MergeAccepted {...props} onPromoted={() => {}} />);
  screen.getByText(/^Landed — the work of/);
  await screen.findByText(/A merge leaves them out\. That is README\.md\. If you want it,/);
});

test("the operator himself says that his branch has work which git can't find there", async () => {
  vi.stubGlobal("tavrin", { laneDiff: diffReturnedCopy, noteHandMerge: noteToldMerge });
  const { request, shop } = await makeReturnedWork();
  const { boardFolderPath } = request;
  await verifyReturnedPacket(request);
  const verdict = { ...request, agentId: "claude", verdict: "Good." };
  await appendPacketEvent({ ...verdict, action: "accept" });
  // Moves main on without touching done.txt, so a merge would still apply cleanly and change that
  // file.
  shop.commit({ "other.txt": "mine\n" });
  const onPromoted = vi.fn();
  const page = async () => {
    const ops = await readWholeBoard(boardFolderPath);
    const standing = standingOnBoard({ ops, taskId: TASK, state: "AUDITED", runs: [] });
    return <MergeAccepted {...{ ...lane, ops, boardFolderPath, standing, onPromoted }} />;
  };
  render(await page());
  const byHand = "Did you merge it by hand, or on a server?";
  await screen.findByText(`A merge would now change done.txt. ${byHand}`);
  cleanup();
  // Now main has its own version of the lines that the lane changed, as after a squash merge with
  // later edits. Git can't recognise the work in it.
  shop.commit({ "done.txt": "squashed, and then edited\n" });
  const { rerender } = render(await page());
  await screen.findByText(/^main has changed the same lines of done\.txt since\./);
  fireEvent.click(screen.getByRole("button", { name: "It's in my branch" }));
  screen.getByText(/Then the task is finished, and nothing is merged\./);
  // The first press just asks for confirmation. Nothing may be noted before the second.
  expect(onPromoted).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Yes, my branch has it" }));
  await vi.waitFor(() => expect(onPromoted).toHaveBeenCalled());
  // The note is on the board, so a page from a new reading finds nothing left to merge.
  rerender(await page());
  await screen.findByText(/^Nothing to merge/);
});

test("while a repository is away, its place stands where the merge would", async () => {
  vi.stubGlobal("tavrin", { laneDiff: diffReturnedCopy });
  const data = makeTestFolder();
  // Removes the folder even if an expectation below fails.
  onTestFinished(() => data.remove());
  await judgeRepositories(data.path);
  const { request, shop, copy } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...request, agentId: "claude", verdict: "Good.", action: "accept" });
  // Moved away after the verdict, because checking the work needs both. The board is read
  // afterwards, so that it finds them gone.
  for (const { top } of [shop, copy]) renameSync(top, `${top} away`);
  const ops = await readWholeBoard(request.boardFolderPath);
  const standing = standingOnBoard({ ops, taskId: TASK, state: "AUDITED", runs: [] });
  const { boardFolderPath } = request;
  render(<MergeAccepted {...{ ...lane, ops, boardFolderPath, standing }} onPromoted={() => {}} />);
  screen.getByText(
    `There is no repository at ${shop.top} now. If you have moved it for good, merge cv/claude/${TASK} there by hand.`,
  );
  // The whole list is compared, so neither a merge nor a request for changes may be offered here.
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual([
    "It's in my branch",
  ]);
});
