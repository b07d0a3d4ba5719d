/*
 * Presses the lane controls as an operator would, over real boards and git copies that
 * `makeReturnedWork` sets up. The stubbed `tavrin` global leads most calls straight to the
 * main-process functions, so a press writes real records, and a test can swap single calls for
 * ones that fail, hang or lose their answer. `Panel` reads the board after each act and feeds both
 * the controls and the shared dialog host. Tests then compare what the page says with the packet
 * and its records. Unmounting and pending reads must be settled before the next test begins.
 */
import { existsSync } from "node:fs";
import { appendFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
  cleanup,
  fireEvent,
  render,
  renderHook,
  screen,
  waitFor,
  within,
} from "@testing-library/react";
import { type ComponentProps, useCallback, useEffect, useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { laneControlId } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import type { StateRead } from "../../common/board/packet/states.js";
import type { PacketEventRequest } from "../../common/board/packetEvents.js";
import { RefusalError } from "../../common/lib/refusals.js";
import type { RunRecord } from "../../common/runs/runs.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { diffReturnedCopy } from "../../main/board/acceptance/returnedChanges.js";
import {
  makeReturnedWork,
  readWholeBoard,
  TASK,
} from "../../main/board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../../main/board/acceptance/verifyReturned.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { dispatchPacketToAgent } from "../../main/board/dispatch/dispatch.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { inspectRepository as inspectFolder } from "../../main/repository/repositoryInspect.js";
import { runningCheckIn } from "../../main/verify/verifyWorkspace.js";
import { boardClient } from "../board/useBoard.js";
import { startBridge } from "../dispatch/testing/startBridge.js";
import { mergeObstacle } from "../lanes/mergeObstacle.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { shownCommitOf, useLaneDiff } from "../lanes/useLaneDiff.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { laneAct } from "./acts/laneActs.js";
import { LaneDialogHost } from "./LaneDialogHost.js";
import { LaneOperatorControls } from "./LaneOperatorControls.js";
import { LaneStartControl } from "./LaneStartControl.js";

/**
 * Entries below the spread replace those of `startBridge`. Tests in turn spread this object and
 * override one call, which leaves the rest real.
 */
const bridge = {
  ...startBridge(),
  onRunEvent: () => () => {},
  // No runs come from here; a test that needs some passes them to `Panel`.
  listAgentRuns: async () => [],
  inspectRepository: ({ path }: { path: string }) => inspectFolder(path),
  appendPacketEvent,
  readOpsSnapshot,
  verifyWorkspace: verifyReturnedPacket,
  runningCheck: async (copy: string) => runningCheckIn(copy),
  dispatchPacket: dispatchPacketToAgent,
};

// A new copy for each test, so that nothing assigned to the global carries over.
beforeEach(() => vi.stubGlobal("tavrin", { ...bridge }));
afterEach(async () => {
  // Unmounting comes first, so that the panel's effect starts no further reads. `splice(0)` then
  // empties the list while handing over its promises, and the stub goes last because a read may
  // still be under way until then.
  cleanup();
  await Promise.all(reads.splice(0));
  vi.unstubAllGlobals();
});

/** A board must not go while it is read. */
const reads: Promise<unknown>[] = [];

type Work = Awaited<ReturnType<typeof makeReturnedWork>>;

/** The controls over a real board, which is read again after each act. */
function Panel({
  work,
  state = "REVIEW_READY",
  changes = 0,
  runs = [],
  ...rest
}: { work: Work; state?: StateRead; changes?: number; runs?: readonly RunRecord[] } & Partial<
  ComponentProps<typeof LaneOperatorControls>
>) {
  // The task's state is a prop and isn't read from the packet: after an act that changes it, a
  // test has to rerender with the new state itself.
  const { boardFolderPath, filePath } = work.request;
  const [ops, setOps] = useState<OpsSnapshot | null>(null);
  // Stays the same function for one folder. As a new one at each render it would set off the
  // effect again, and that would read the board without end.
  const refresh = useCallback(() => {
    const read = readWholeBoard(boardFolderPath).then((opsSnapshot) => {
      // The dialog host takes its snapshot from `boardClient`, the controls take theirs from
      // `ops`. Both are set from one read, so they agree.
      boardClient.setState({ folderPath: boardFolderPath, opsSnapshot });
      setOps(opsSnapshot);
    });
    // Kept for `afterEach`, which waits for it even when the test itself doesn't.
    reads.push(read);
    return read;
  }, [boardFolderPath]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the board is read
  useEffect(() => {
    // Gives the dialogs the same refresh that the controls get. It must be in place before a
    // dialog records something.
    boardClient.setState({ refresh });
    void refresh();
  }, [refresh, changes]);
  // `rest` is spread last, so a test can replace `standing` or `onRefresh` with its own.
  return (
    <>
      <LaneOperatorControls
        ops={ops}
        boardFolderPath={boardFolderPath}
        taskId={TASK}
        packetPath={filePath}
        standing={standingOnBoard({ ops, taskId: TASK, state, runs })}
        onRefresh={refresh}
        {...rest}
      />
      <LaneDialogHost />
    </>
  );
}

/**
 * Waits for the button to appear, and fails if several have that name. Tests with more than one
 * lane therefore look for their buttons in another way.
 */
const button = (name: string | RegExp) => screen.findByRole("button", { name });
const press = async (name: string) => fireEvent.click(await button(name));
/**
 * Doesn't wait: the field must already be on the page, which is why a press or an awaited text
 * comes before it.
 */
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

/** As much as the field takes: the record must keep all of it. */
const longest = (label: string) =>
  "x".repeat(screen.getByLabelText<HTMLTextAreaElement>(label).maxLength);

/**
 * Returned work whose review has also been submitted. `command` is the committed check: left out,
 * the default of `makeReturnedWork` applies, and an empty list gives a check that can't be run.
 */
async function returnedTask(command?: string[]): Promise<Work> {
  const work = await makeReturnedWork(command);
  await appendPacketEvent({
    ...work.request,
    action: "submit_review",
    state: "REVIEW_READY",
    verdict: "Done.",
  });
  return work;
}

test("checked work that isn't committed goes back to its agent, unless only the operator can commit it", async () => {
  const work = await returnedTask();
  // Written before the checks run, so that they see a copy with something uncommitted in it.
  await writeFile(join(work.request.workspacePath, "left.txt"), "Not committed.\n");
  await verifyReturnedPacket(work.request);
  const ops = await readOpsSnapshot(work.request.boardFolderPath);
  // Both calls use one snapshot and differ only in `commitRefused`, so that flag alone explains
  // the different first act.
  const nextStep = (commitRefused: boolean) => {
    const startedAt = new Date().toISOString();
    const run = runRecord("r-1", { taskId: TASK, agent: "claude", startedAt, commitRefused });
    return standingOnBoard({ ops, taskId: TASK, state: "REVIEW_READY", runs: [run] }).acts[0];
  };
  expect([nextStep(false), nextStep(true)]).toEqual(["requestChanges", "checks"]);
});

test("what an agent left beside its commits can be from the checks, until they have told", async () => {
  const work = await returnedTask();
  // A given `lastSeen` stands for an older diff that is still shown while a new one is read, hence
  // `reading: true`. Otherwise the diff is taken fresh.
  const obstacle = async (isCommitRefused = false, lastSeen?: LaneDiff) => {
    const ops = await readOpsSnapshot(work.request.boardFolderPath);
    const value = lastSeen ?? (await diffReturnedCopy(work.request));
    const [lane] = standingOnBoard({ ops, taskId: TASK, state: "REVIEW_READY", runs: [] }).lanes;
    const read = { value, reading: lastSeen !== undefined };
    return lane && mergeObstacle(ops, TASK, { ...lane, isCommitRefused }, read);
  };
  // A soft reset moves the branch back to main and keeps the agent's changes staged, so nothing of
  // the work is committed any more.
  work.copy.git("reset", "--quiet", "--soft", "main");
  expect(await obstacle()).toBe("uncommitted");
  // Now the work is committed and just one new file is left over. No checks have told yet whether
  // it was there before them, so it counts as no obstacle, except where the agent couldn't commit.
  work.copy.commit({});
  work.copy.write({ "left.txt": "Not committed.\n" });
  expect([await obstacle(), await obstacle(true)]).toEqual([undefined, "commitRefused"]);
  // The checks have now seen the file, and the same copy becomes `uncommitted`.
  await verifyReturnedPacket(work.request);
  expect(await obstacle()).toBe("uncommitted");

  // This diff still contains the leftover file. It counts while the checks agree with it, but once
  // the file is committed and checked again, the old diff must not bring the obstacle back.
  const lastSeen = await diffReturnedCopy(work.request);
  expect(await obstacle(false, lastSeen)).toBe("uncommitted");
  work.copy.commit({});
  await verifyReturnedPacket(work.request);
  expect(await obstacle(false, lastSeen)).toBe(undefined);
});

test("work that was committed on another branch goes back to its agent, until it is moved", async () => {
  const work = await returnedTask();
  // Read before the checkout below, since `HEAD` names the other branch after it.
  const lane = work.copy.git("rev-parse", "--abbrev-ref", "HEAD");
  // From here on the new commit lies on `mine` alone, and the lane's own branch stays behind.
  work.copy.git("checkout", "--quiet", "-b", "mine");
  work.copy.commit({ "more.txt": "more\n" });
  await verifyReturnedPacket(work.request);
  const nextStep = async () => {
    const ops = await readOpsSnapshot(work.request.boardFolderPath);
    return standingOnBoard({ ops, taskId: TASK, state: "REVIEW_READY", runs: [] }).acts[0];
  };
  expect(await nextStep()).toBe("requestChanges");
  // `-B` points the lane's branch at the present commit and switches to it. The commit is the one
  // that was checked, so the earlier checks still hold and the accept needs no override.
  work.copy.git("checkout", "--quiet", "-B", lane);
  expect(await nextStep()).toBe("accept");
  const accept = { ...work.request, agentId: "claude", action: "accept", verdict: "Good." };
  expect(await appendPacketEvent(accept)).toMatchObject({ overrideRecorded: false });
});

test("work that failed its checks is accepted only with a reason, and the receipt stays", async () => {
  // Prints a line before it fails, so that the test can look for the reason as well as for the
  // failure.
  const work = await returnedTask(["sh", "-c", "echo A row is missing; exit 1"]);
  const { unmount } = render(<Panel work={work} />);
  await press("Run checks");
  await screen.findByText("1 of 1 committed checks failed");
  // Why they failed is still there when the operator comes back to the task.
  unmount();
  // A second mount has no component state from the first, so the output found below must come from
  // the record or a store.
  const { rerender } = render(<Panel work={work} />);
  await screen.findByText("A row is missing");
  await press("Request changes");
  screen.getByDisplayValue(/^These checks failed: unit\./);

  await press("Accept");
  // A fired click doesn't move the focus, so the button is focused by hand. The check below then
  // shows that the focus goes on to the reason field when the button is gone.
  (await button("Accept anyway…")).focus();
  await press("Accept anyway…");
  // With the longest reason the field allows, a shorter limit further on would cut it or refuse
  // it. The blanks around it are expected to be trimmed in the record.
  const reason = longest("Why is this acceptable without verified checks?");
  expect(document.activeElement).toBe(
    screen.getByLabelText("Why is this acceptable without verified checks?"),
  );
  type("Why is this acceptable without verified checks?", ` ${reason} `);
  await press("Accept with recorded override");
  await screen.findByText(/^Accepted with a recorded override/);
  // The text that was filled in for a change request is about work that is now accepted, so it
  // must be gone too.
  expect(screen.queryByDisplayValue(/^These checks failed/)).toBeNull();
  rerender(<Panel work={work} state="AUDITED" />);
  screen.getByText(/^Accepted with a recorded override/);

  expect(await work.packet()).toContain("\nState: AUDITED\n");
  const records = await work.records();
  expect(records.find(({ type }) => type === "accept_override")).toMatchObject({ reason });
});

test("checks that the operator corrects after the start reach the work with a request for changes", async () => {
  // The branch's checks are compared with those in the copy, so this test needs real diffs.
  vi.stubGlobal("tavrin", { ...bridge, laneDiff: diffReturnedCopy });
  // An empty command makes the committed check invalid: the run is refused, and nothing is
  // executed.
  const work = await returnedTask([]);
  render(<Panel work={work} />);
  await press("Run checks");
  await screen.findByText(/^No checks were executed: checks\[0\]\.command must be/);
  const checks = [{ name: "unit", command: ["test", "-e", "done.txt"] }];
  // Committed to the operator's repository. The agent's copy keeps its invalid checks, so a second
  // run there can't help and the next step is a request for changes.
  work.shop.commit({ ".corvane/verify.json": JSON.stringify({ checks }) });
  // The copy still has the earlier ones.
  await press("Run checks");
  // The primary button marks the suggested next step. It changes only when the diff has been read,
  // hence the wait.
  const isNext = async () => expect((await button("Request changes")).className).toMatch("primary");
  await waitFor(isNext);
  await press("Request changes");
  screen.getByDisplayValue(/^My branch has other checks now\./);
});

test("work without checks that can't be merged goes back, and no run of checks is offered", async () => {
  vi.stubGlobal("tavrin", { ...bridge, laneDiff: diffReturnedCopy });
  // `null` starts the task with no committed checks at all, unlike the empty command above, which
  // is a check that can't run.
  const work = await makeReturnedWork(null);
  // Here the agent reports through a signal block in the packet file, without a recorded event.
  const done = signalBlock({
    taskId: TASK,
    agent: "claude",
    state: "REVIEW_READY",
    verdict: "Done.",
  });
  await appendFile(work.request.filePath, `\n${done}\n`);
  // The operator's branch now changes `done.txt` too, which makes the merge conflict.
  work.shop.commit({ "done.txt": "something else\n" });
  render(<Panel work={work} />);
  await waitFor(async () => expect((await button("Request changes")).className).toMatch("primary"));
  screen.getByText(/^No checks were executed: this task was started without committed checks/);
  expect(screen.queryByRole("button", { name: "Run checks" })).toBeNull();
  await press("Request changes");
  screen.getByDisplayValue(/^My branch changed the same lines meanwhile\./);
  await press("Cancel");
  // He settles it in a terminal.
  work.shop.git("reset", "--quiet", "--hard", "HEAD~1");
  // Nothing tells the page that git was used elsewhere. Coming back to the window is what makes it
  // look again, and the conflict is gone by then.
  fireEvent.focus(window);
  await waitFor(async () =>
    expect((await button("Request changes")).className).not.toMatch("primary"),
  );
});

test("an accept covers the commit that any part of the page has shown last", async () => {
  vi.stubGlobal("tavrin", { ...bridge, laneDiff: diffReturnedCopy });
  const work = await returnedTask();
  const { boardFolderPath, workspacePath } = work.request;
  render(<Panel work={work} />);
  // The panel must have shown the first commit before the next one is made, or there would be no
  // earlier commit to replace.
  await waitFor(() => expect(shownCommitOf(workspacePath)).toBeDefined());
  work.copy.commit({ "more.txt": "more\n" });
  const seen = await work.copy.head();
  const ops = await readOpsSnapshot(boardFolderPath);
  const lane = { ops, boardFolderPath, taskId: TASK, agentId: "claude" };
  // A second reader of the same diff stands in for another part of the page. It sees the second
  // commit, while the panel still shows the first.
  const code = renderHook(() => useLaneDiff(lane));
  await waitFor(() => expect(code.result.current.value?.commit).toBe(seen));
  // A third commit that no part of the page has shown. The accept must name the second: neither
  // the panel's older one nor the newest in the copy.
  work.copy.commit({ "unseen.txt": "more\n" });

  await press("Accept");
  await press("Accept anyway…");
  type("Why is this acceptable without verified checks?", "I have read it.");
  await press("Accept with recorded override");
  await screen.findByText(/^Accepted with a recorded override/);
  expect((await work.records()).at(-1)).toMatchObject({ workspaceHead: seen });

  // In a large repository, git takes long to find the changes of the next return.
  vi.stubGlobal("tavrin", { ...bridge, laneDiff: () => new Promise(() => {}) });
  // A new return makes the shown commit stale. As this diff never arrives, the commit must be
  // forgotten at once and not just replaced when the new diff is there.
  const block = signalBlock({ taskId: TASK, agent: "claude", state: "RETURNED", verdict: "More." });
  await appendFile(work.request.filePath, `\n${block}\n`);
  renderHook(useLaneDiff, {
    initialProps: { ...lane, ops: await readOpsSnapshot(boardFolderPath) },
  });
  await waitFor(() => expect(shownCommitOf(workspacePath)).toBeUndefined());
});

test("accepted work is checked again before anything else once its agent has worked on it", async () => {
  const work = await returnedTask();
  await verifyReturnedPacket(work.request);
  const act = { ...work.request, agentId: "claude", verdict: "Good." };
  await appendPacketEvent({ ...act, action: "accept", state: "AUDITED" });
  // Committed after both the checks and the accept, so both are about an older commit.
  work.copy.commit({ "more.txt": "more\n" });
  const { rerender } = render(<Panel work={work} state="AUDITED" layout="review" />);
  await screen.findByText("Checks are out of date");
  // The button must stand outside the `.more` part, as checking is what has to come next.
  expect((await button("Run checks")).closest(".more")).toBeNull();
  await press("Run checks");
  await screen.findByText(/^1 check passed/);

  // The accept was about the commit before.
  await press("Accept");
  await screen.findByText(/^Accepted\. The task is AUDITED/);
  // Without this file the check fails, so the new run ends differently from the one before and
  // can't be mistaken for it.
  work.copy.git("rm", "--quiet", "done.txt");
  work.copy.commit({});
  // Git changes don't reach the panel by themselves; a new `changes` number makes it read the
  // board again.
  rerender(<Panel work={work} state="AUDITED" layout="review" changes={1} />);
  await screen.findByText("Checks are out of date");
  await press("Run checks");
  await screen.findByText("1 of 1 committed checks failed");
  await button("Request changes");
});

test("a lane that an agent put under review is reviewed and accepted in the window", async () => {
  const work = await makeReturnedWork();
  // The policy has to be in the packet before the dispatch and the submit that follow, which open
  // the review round.
  await appendFile(work.request.filePath, "\nreview_policy: adversarial\nadversary: codex\n");
  await work.dispatch();
  const act = { ...work.request, verdict: "Done." };
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  render(<Panel work={work} layout="review" />);
  await screen.findByText("Run the checks first. Round 1 is about the commit that they saw.");
  await press("Run checks");
  await screen.findByText(/^1 check passed/);

  // An accept isn't possible yet: it leads to the review instead, and the focus lands on the
  // button that opens the round.
  await press("Accept");
  await press("Go to the review");
  expect(document.activeElement).toBe(await button("Open round"));
  await press("Open round");
  // The verdict is given in two steps, recorded and then confirmed. The accept goes through after
  // the second one.
  await press("Safe");
  type("Number of findings", "0");
  await press("Record verdict");
  await press("Confirm verdict");
  await screen.findByText(/^The review of commit \w{8} is passed and confirmed\.$/);
  await press("Accept");
  await screen.findByText(/^Accepted\. The task is AUDITED/);
  // A plain `accept`, where an override would have left `accept_override` instead.
  expect((await work.records()).at(-1)).toMatchObject({ type: "accept" });
});

test("a change request whose instructions failed writes them again, and nothing twice", async () => {
  const work = await returnedTask();
  // Fails once and then runs the real dispatch. The request for changes is recorded before it, so
  // the first attempt succeeds by half.
  const dispatchPacket = vi
    .fn(dispatchPacketToAgent)
    .mockRejectedValueOnce(new Error("Disk full."));
  vi.stubGlobal("tavrin", { ...bridge, dispatchPacket });
  render(<Panel work={work} />);
  await press("Request changes");
  const reason = longest("What must change before this work is acceptable?");
  type("What must change before this work is acceptable?", reason);
  // The first press opened the form and this one, on a button of the same name, sends it.
  await press("Request changes");
  await screen.findByText(/writing the new task instructions failed: Disk full\./);

  await press("Write the instructions again");
  await screen.findByText(/^Changes requested\./);
  const records = await work.records();
  const requested = records.filter(({ type }) => type === "request_changes");
  // Two attempts, one record: the retry writes the instructions alone, and still with the full
  // reason.
  expect(requested).toEqual([expect.objectContaining({ reason })]);
  expect(dispatchPacket).toHaveBeenLastCalledWith(
    expect.objectContaining({
      revision: expect.objectContaining({ reason }),
    }),
  );
});

test("a change request offers no other start until the board was read again", async () => {
  const work = await returnedTask();
  // Replaced as soon as `onRefresh` is called. Until `finishRead` runs, the read stays pending and
  // the test can look at the moment in between.
  let finishRead = () => {};
  const onRefresh = vi.fn(() => new Promise<void>((resolve) => (finishRead = resolve)));
  const startAgents = [{ agentId: "claude", label: "Claude Code" }];
  render(<Panel work={work} startAgents={startAgents} onRefresh={onRefresh} />);
  await press("Request changes");
  type("What must change before this work is acceptable?", "Sort it downwards.");
  await press("Request changes");
  await waitFor(() => expect(onRefresh).toHaveBeenCalled());
  // The panel still has the board from before the request, on which a start could be offered
  // wrongly.
  expect(screen.queryByRole("button", { name: /^Start this task/ })).toBeNull();
  finishRead();
  await screen.findByText(/^Changes requested\./);
});

test("work whose copy was removed is sent back in a new one, with the reason as it was typed", async () => {
  const work = await returnedTask();
  const { workspacePath } = work.request;
  // Removes the folder but leaves the branch, so the commits survive and a new copy can be made
  // from them.
  work.shop.git("worktree", "remove", "--force", workspacePath);
  render(<Panel work={work} />);
  await press("Request changes");
  type("What must change before this work is acceptable?", "Sort it downwards.");
  await press("Request changes");
  await screen.findByText(/worked is gone: .*Start the task again to make a new one\./);
  // The refused attempt must leave no trace, or the retry would record the request a second time.
  expect((await work.records()).some((record) => record.type === "request_changes")).toBe(false);

  await press("Start it again");
  await screen.findByText(/^Changes requested\. .* for a new isolated copy\./);
  // Its branch still has what the agent committed.
  expect(existsSync(join(workspacePath, "done.txt"))).toBe(true);
  const records = await work.records();
  // The second press doesn't ask for the reason again, so both records must carry the one that was
  // typed before the refusal.
  expect(records.slice(-2)).toMatchObject([
    { type: "request_changes", reason: "Sort it downwards." },
    { type: "dispatch", revisionReason: "Sort it downwards." },
  ]);
});

test("merged work can be sent back, for example once the operator has reverted the merge", async () => {
  const work = await returnedTask();
  const { request, shop } = work;
  await verifyReturnedPacket(request);
  await appendPacketEvent({
    ...{ ...request, agentId: "claude", verdict: "Good." },
    ...{ action: "accept", state: "AUDITED" },
  });
  // `--no-ff` forces a merge commit even where git could just move the branch. `revert -m 1` needs
  // one, as it undoes the merge relative to its first parent.
  shop.git("merge", "--quiet", "--no-ff", "--no-edit", `cv/claude/${TASK}`);
  shop.git("revert", "-m", "1", "--no-edit", "HEAD");
  // After the revert the branch still counts as merged for git, although its changes are gone.
  // Sending it back has to work all the same.
  render(<Panel work={work} state="AUDITED" layout="review" />);
  await press("Request changes");
  type("What must change before this work is acceptable?", "It breaks the build.");
  await press("Request changes");
  await screen.findByText(/^Changes requested\./);
  expect((await work.records()).at(-1)).toMatchObject({ revisionReason: "It breaks the build." });
});

test("a press on Run isn't lost when the board tells of the start in the same moment", async () => {
  const work = await makeReturnedWork();
  const { boardFolderPath, filePath } = work.request;
  const agent = { agentId: "claude", label: "Claude" };
  const handoff = { taskId: TASK, packetPath: filePath, mode: "execute", workspace: null };
  const run = { handoff: { ...handoff, handoffPath: "inbox/claude/1.md" }, canRun: true };
  const place = { boardFolderPath, taskId: TASK, lane: laneControlId(TASK, agent.agentId) };
  // Sets the act that a start would leave behind, without starting anything. The place must match
  // what the controls look up, down to the lane id.
  laneAct("start", place).set({ agent, kind: "sent", run: { ...run, repo: null } });
  const { rerender } = render(
    <Panel
      work={work}
      startAgents={[agent]}
      standing={standingOnBoard({ ops: null, taskId: TASK, state: "READY", runs: [] })}
    />,
  );
  // Kept as an element, not just as a name, for the comparison below.
  const pressed = await button(/^Run Claude now/);
  const resume = { ...run, agentId: agent.agentId, last: undefined, isUnfinished: false };
  rerender(<Panel work={work} state="READY" resumeRuns={[resume]} />);
  // `toBe` asks for the very same DOM node. If the board's news replaced the button, a press that
  // began on the old one would be lost.
  expect(await button(/^Run Claude now/)).toBe(pressed);
});

test("a task that is parked can be started anew, whatever came of its last start", async () => {
  const work = await makeReturnedWork();
  const { boardFolderPath, filePath: packetPath } = work.request;
  const agent = { agentId: "claude", label: "Claude" };
  const handoff = { taskId: TASK, packetPath, handoffPath: "/h.md", mode: "execute" };
  const run = { handoff: { ...handoff, workspace: "/copy" }, canRun: true, repo: null };
  const place = { boardFolderPath, taskId: TASK, lane: laneControlId(TASK, agent.agentId) };
  // The last start is still told of as sent, and the first render confirms that it offers a run.
  laneAct("start", place).set({ agent, kind: "sent", run });
  const { rerender } = render(<Panel work={work} state="IN_PROGRESS" />);
  await button(/^Run Claude now/);
  // Once the task is parked, that leftover must give way to a new start.
  rerender(<Panel work={work} state="DEFERRED" startAgents={[agent]} />);
  await button("Start this task → Claude");
});

test("an answered agent can run again where the return of its last run is still told of", async () => {
  const agent = { agentId: "claude", label: "Claude" };
  const handoff = { taskId: TASK, packetPath: "/1.md", handoffPath: "/h.md", mode: "execute" };
  const run = { handoff: { ...handoff, workspace: "/copy" }, canRun: true };
  const place = { boardFolderPath: "/b", taskId: TASK, lane: laneControlId(TASK, agent.agentId) };
  const outcome = { kind: "returned", headline: "Returned." } as const;
  // Leaves a finished run in the store, so that the control begins with its outcome.
  laneAct("start", place).set({
    ...{ agent, kind: "run-ended", run: { ...run, repo: null }, runId: "r-1", outcome },
  });
  // Builds the same control each time, with `resume` as the one thing that differs.
  const control = (resume?: ComponentProps<typeof LaneStartControl>["resume"]) => (
    <LaneStartControl
      {...{ boardFolderPath: "/b", packetPath: "/1.md", taskId: TASK, agent, resume }}
      onDispatched={() => {}}
    />
  );
  const { rerender } = render(control());
  screen.getByText("Returned.");
  // `isUnfinished` tells that the agent has more to do. The control must offer this run and no
  // longer stop at the old outcome.
  rerender(control({ ...run, agentId: agent.agentId, last: undefined, isUnfinished: true }));
  await button("Run again");
});

test("an accept ends what is told of every agent's last run, also while another one is running", async () => {
  const work = await returnedTask(["true"]);
  await work.dispatch({ agent: "Codex", agentId: "codex" });
  await work.dispatch({ agent: "Kimi", agentId: "kimi" });
  const startedAt = new Date().toISOString();
  // Codex is the agent that is still running. Claude and Kimi get ended runs below, so the accept
  // has to clear both while a third lane is busy.
  const other = runRecord("r-2", { taskId: TASK, agent: "codex", status: "running", startedAt });
  render(<Panel work={work} layout="review" reviewedAgent="claude" runs={[other]} />);
  // Several lanes have this button; the first one is taken, before further acts change the page.
  const [check] = await screen.findAllByRole("button", { name: "Run checks" });

  const { boardFolderPath, filePath: packetPath } = work.request;
  const agent = { agentId: "claude", label: "Claude" };
  const handoff = { taskId: TASK, packetPath, handoffPath: "/h.md", mode: "execute" };
  const run = { handoff: { ...handoff, workspace: "/copy" }, canRun: true, repo: null };
  const outcome = { kind: "returned", headline: "Review it on this card." } as const;
  const place = { boardFolderPath, taskId: TASK, lane: laneControlId(TASK, agent.agentId) };
  // Set after the first render, so the panel has to notice changes in the store by itself.
  laneAct("start", place).set({ agent, kind: "run-ended", run, runId: "r-1", outcome });
  laneAct("start", { ...place, lane: laneControlId(TASK, "kimi") }).set({
    ...{ agent: { agentId: "kimi", label: "Kimi" }, kind: "run-ended", run, runId: "r-3" },
    outcome: { kind: "failed", headline: "Its run failed." },
  });
  await screen.findByText("Review it on this card.");
  await screen.findByText("Its run failed.");
  screen.getByText(/^Kimi goes on from what lies in its copy, and still has all that you wrote/);

  // The test for `check` satisfies the type, as an array read may give undefined.
  if (check) fireEvent.click(check);
  // Accept turns primary once the checks have passed. Pressed earlier, it would lead to the
  // override instead.
  await waitFor(async () => expect((await button("Accept")).className).toContain("primary"));
  await press("Accept");
  await screen.findByText(/^Accepted\./);
  await waitFor(() => expect(screen.queryByText("Review it on this card.")).toBeNull());
  expect(screen.queryByText("Its run failed.")).toBeNull();
});

test("nothing runs on the old instructions while the new ones are written", async () => {
  const work = await returnedTask();
  // Holds the dispatch back until the test calls `write`, so the time of writing lasts as long as
  // the test needs.
  let write = () => {};
  const isAllowed = new Promise<void>((resolve) => {
    write = resolve;
  });
  const dispatchPacket = async (...request: Parameters<typeof dispatchPacketToAgent>) => {
    await isAllowed;
    return await dispatchPacketToAgent(...request);
  };
  vi.stubGlobal("tavrin", { ...bridge, dispatchPacket });
  const { rerender } = render(<Panel work={work} />);
  await press("Request changes");
  type("What must change before this work is acceptable?", "Sort it downwards.");
  await press("Request changes");
  // A run on the old instructions, as the board would offer it once the task is in progress again.
  const resumeRun = {
    agentId: "claude",
    handoff: {
      taskId: TASK,
      packetPath: "",
      handoffPath: "/old.md",
      workspace: "/copy",
      mode: "execute",
    },
    canRun: true,
    last: undefined,
    isUnfinished: false,
  };
  rerender(<Panel work={work} state="IN_PROGRESS" resumeRuns={[resumeRun]} />);
  await screen.findByText("Writing new instructions…");
  // The offered run must stay hidden here, or the agent could start on `/old.md`. After `write()`
  // the button comes back.
  expect(screen.queryByRole("button", { name: /^Run claude/i })).toBeNull();
  write();
  await screen.findByRole("button", { name: /^Run claude/i });
});

test("two agents on one task are held and released each by itself", async () => {
  const work = await returnedTask();
  await work.dispatch({ agent: "Codex", agentId: "codex" });
  render(<Panel work={work} />);
  // Waits until the lane is on the page, then picks its hold controls by `data-lane`. Both lanes
  // have buttons of the same names, so each search has to stay within one lane.
  const lane = async (agent: string, name: string) => {
    await screen.findByText(`run · ${name}::${TASK}`, { selector: "button" });
    const controls = screen.getAllByTestId("lane-hold");
    const found = controls.find(({ dataset }) => dataset.lane === `${agent}::${TASK}`);
    if (!found) throw new Error(agent);
    return within(found);
  };
  fireEvent.click((await lane("codex", "Codex")).getByRole("button", { name: "HOLD" }));
  type("Typed operator reason", "Wrong branch.");
  await press("Record HOLD");
  await screen.findByText("HELD · Wrong branch.");
  // The hold on codex must not spill over: claude's lane can still be held, and only codex's
  // offers a release.
  (await lane("claude", "Claude Code")).getByRole("button", { name: "HOLD" });
  (await lane("codex", "Codex")).getByRole("button", { name: "RELEASE" });
});

test("where several returned, checks and verdict are those of the return that is read", async () => {
  const work = await returnedTask();
  await work.dispatch({ agent: "Codex", agentId: "codex" });
  render(<Panel work={work} layout="review" reviewedAgent="codex" />);
  // Two lanes are on the page, but the verdict belongs to the return that is read, so there is a
  // single Accept.
  expect(await screen.findAllByRole("button", { name: "Accept" })).toHaveLength(1);
  const places = screen.getAllByText(/^run · /).map((place) => place.textContent);
  const [codex, claude] = [`run · Codex::${TASK}`, `run · Claude Code::${TASK}`];
  // Codex stands at both ends, with claude's lane between them. The order is compared as a whole,
  // so a part that moved to the other lane would show.
  expect(places).toEqual([codex, claude, codex]);
});

test("returned work can be checked while another agent is running", async () => {
  const work = await returnedTask();
  await work.dispatch({ agent: "Codex", agentId: "codex" });
  const startedAt = new Date().toISOString();
  const run = runRecord("r-1", { taskId: TASK, agent: "codex", status: "running", startedAt });
  // `verifyDisabled` is set as for a task with a running agent. It may stop the checks of codex's
  // lane, not those of the return under review.
  render(<Panel work={work} layout="review" reviewedAgent="claude" runs={[run]} verifyDisabled />);
  const checks = await screen.findAllByRole("button", { name: "Run checks" });
  // The first button belongs to claude's return and has no `aria-disabled`; the second one is off.
  expect(checks.map((each) => each.ariaDisabled)).toEqual([null, "true"]);
});

test("a note whose answer was lost is found on the record and never sent twice", async () => {
  const work = await returnedTask();
  // Records the note and then throws, so the caller sees a failure although the event is in the
  // chain.
  const lost = vi.fn(async (request: PacketEventRequest) => {
    await appendPacketEvent(request);
    throw new Error("The window lost the answer.");
  });
  vi.stubGlobal("tavrin", { ...bridge, appendPacketEvent: lost });
  render(<Panel work={work} />);
  await press("STEER");
  type("Required steering note", "Keep it small.");
  await press("Record STEER");
  await screen.findByText("1 STEER note queued · required at next dispatch");
  // The uncertain outcome is settled by finding the note on the record, with no second send.
  await waitFor(() => expect(screen.queryByText(/outcome uncertain/)).toBeNull());
  // Its agent has returned without it, and the operator is about to accept that.
  screen.getByText(/ may have missed this, and gets it with its next run:$/);
  screen.getByText("“Keep it small.”");
  expect(lost).toHaveBeenCalledOnce();
});

test.each([
  ["STEER", "Required steering note"],
  ["HOLD", "Typed operator reason"],
])(
  "%s is refused while the record is busy, and the same press does it later",
  async (verb, label) => {
    const work = await returnedTask();
    const busy = new RefusalError("EVENT_LOCK_BUSY", "event append lock is busy.");
    // Refuses the first append and passes later ones to the real function. Both verbs run through
    // the same steps, though they are recorded by different acts.
    const append = vi.fn(appendPacketEvent).mockRejectedValueOnce(busy);
    vi.stubGlobal("tavrin", { ...bridge, appendPacketEvent: append });
    render(<Panel work={work} />);
    await press(verb);
    type(label, "Keep it small.");
    await press(`Record ${verb}`);
    expect((await screen.findByRole("alert")).textContent).toBe(
      "event append lock is busy. Nothing was recorded.",
    );
    // The refusal leaves the dialog open with its text, so the same button is enough. Two calls in
    // all: the refused one and the one that succeeds.
    await press(`Record ${verb}`);
    await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
    expect(append).toHaveBeenCalledTimes(2);
  },
);

test("what was written for a lane goes along when another program moves the task", async () => {
  const work = await returnedTask();
  const { rerender } = render(<Panel work={work} />);
  await press("HOLD");
  type("Typed operator reason", "Wrong branch.");
  // Closing a dialog keeps what was typed, so two drafts now wait on claude's lane, one for each
  // verb.
  await press("Esc: Cancel hold");
  await press("STEER");
  type("Required steering note", "Keep it small.");

  // The reassign has to name the assignment it replaces, so the id is read from the board first.
  const [assignment] = (await readOpsSnapshot(work.request.boardFolderPath)).laneAssignments;
  await appendPacketEvent({
    ...work.request,
    agentId: "claude",
    action: "operator_reassign",
    verdict: "Moved.",
    operatorReason: "On leave.",
    reassignToAgent: "codex",
    laneCommandAssignmentId: assignment?.assignmentId ?? "",
    laneCommandRequestId: "request-1",
  });
  // The steer dialog is still open here. It must tell of the move and not go on as if the lane
  // were unchanged.
  rerender(<Panel work={work} changes={1} />);
  await screen.findByText(/^TASK-0042 was moved to Codex meanwhile\./);
  await press("Esc: Cancel steer");
  // Opened anew, the dialogs belong to codex's lane, and both drafts must have moved there with
  // the task.
  await press("STEER");
  screen.getByDisplayValue("Keep it small.");
  await press("Esc: Cancel steer");
  await press("HOLD");
  screen.getByDisplayValue("Wrong branch.");
  await press("Esc: Cancel hold");
});

test("what was typed is there again after the record couldn't be trusted for a moment", async () => {
  const work = await returnedTask();
  const { container, rerender } = render(<Panel work={work} />);
  await press("Request changes");
  type("What must change before this work is acceptable?", "Half a sen");

  // Rendering the controls in place of `Panel` unmounts the form and all its state. Without a
  // snapshot they show a single sentence.
  rerender(
    <LaneOperatorControls
      ops={null}
      boardFolderPath={work.request.boardFolderPath}
      taskId={TASK}
      packetPath={work.request.filePath}
      standing={standingOnBoard({ ops: null, taskId: TASK, state: "REVIEW_READY", runs: [] })}
      onRefresh={async () => {}}
    />,
  );
  expect(container.textContent).toBe(
    "Operator controls need a verified board snapshot — none is loaded yet.",
  );
  rerender(<Panel work={work} />);
  // The form was mounted anew, so the half sentence can only come from the kept draft.
  await waitFor(() => screen.getByDisplayValue("Half a sen"));
});
