/*
 * Tests the page against a real board folder: packets are written as files, acts go through the
 * main process's own functions, and the page reads both through a stubbed `tavrin` bridge. Most
 * steps change the files, refresh boardClient inside `act`, and then look at what is shown.
 * `board` and `operations` are set anew before each test. A test that makes its own folder with
 * makeActBoard must assign it to `board` before it calls openPage, which scans that folder. Runs
 * are put straight into runStore, as no agent is started.
 */
import { rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { laneControlId } from "../../common/board/lanes.js";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../main/board/lanes/testing/chain.js";
import { scanQueueFolder } from "../../main/board/queueScan.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { boardClient } from "../board/useBoard.js";
import { laneAct } from "../laneControls/acts/laneActs.js";
import { laneDiffOf } from "../lanes/testing/laneDiffOf.js";
import { projectsStore } from "../project/projectsStore.js";
import { runOutcome } from "../runs/runOutcome.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { runStore } from "../runs/useRuns.js";
import { MyWorkPage } from "./MyWorkPage.js";

let board: string;
/**
 * The bridge looks names up in this object at each access, so a test can replace an operation
 * after the bridge was stubbed.
 */
let operations: Record<string, unknown>;

/** Uses a real board. All other requests of the page have no answer. */
beforeEach(async () => {
  board = await makeBoard(1);
  operations = {
    appendPacketEvent,
    // The scan takes the file pattern as an option, while the page passes only the folder, so the
    // pattern is bound here.
    scanBoardFolder: (folder: string) => scanQueueFolder(folder, { taskFileRe: TASK_FILE_RE }),
    readOpsSnapshot,
    loadWendrelLinks: async () => null,
    missionList: async () => [],
    loadContinuityCanon: async () => null,
  };
  // Names such as `onSomething` or `watchSomething` are subscriptions and must return a function
  // that ends them. Other names reject with the name itself as the message, which one test below
  // waits for as "checkAgentRun.".
  const noAnswer = (name: string) =>
    /^(?:on|watch)[A-Z]/.test(name) ? () => () => {} : () => Promise.reject(new Error(name));
  const bridge = new Proxy(operations, {
    get: (known, name: string) => known[name] ?? noAnswer(name),
  });
  vi.stubGlobal("tavrin", bridge);
});
afterEach(() => {
  // Unmounts while the bridge still exists, so effects that clean up can still call it.
  cleanup();
  boardClient.getState().disconnect();
  vi.unstubAllGlobals();
});

/**
 * Long enough ago for tasks without later events to count as stale.
 */
const OLD = "2024-03-02T10:00:00Z";

/**
 * Reads `board` when called, so it follows a test that switches to another folder.
 */
const packetPath = (taskId: string) => path.join(board, "queue", `${taskId}-title.md`);

/**
 * Writes one packet for each state, numbered from TASK-0001, so `["READY", "RETURNED"]` makes
 * TASK-0002 the returned one. An empty list adds nothing and opens the board as it is.
 * `focusTaskId` arrives in the navigation state, as from a link.
 */
async function openPage(states: readonly string[], focusTaskId?: string): Promise<void> {
  for (const [index, state] of states.entries()) {
    const taskId = `TASK-000${index + 1}`;
    await writeFile(
      packetPath(taskId),
      `# ${taskId} - Title ${index + 1}\n\nState: ${state}\nOwner: codex\nCreated: ${OLD}\n`,
    );
  }
  // Scans before rendering, so the page has the tasks from its first render on.
  await boardClient.getState().scan(board);
  render(
    <MemoryRouter initialEntries={[{ pathname: "/ledger", state: { focusTaskId } }]}>
      <MyWorkPage />
    </MemoryRouter>,
  );
}

/** Its packet tells of the return before the record does. */
async function returnWork(
  work: ActBoard,
  agent: string,
  verdict = "Sorted.",
  dispatchId = `d-${agent}`,
): Promise<void> {
  // The dispatch id has to be that of a dispatch made before; the default fits tests that name
  // theirs `d-` and the agent. Later rounds pass their own.
  const said = { taskId: TASK, agent, dispatchId, verdict };
  // Without the `g` flag only the first line that begins with "State:" is replaced, which is the
  // packet's header.
  const text = (await work.packet()).replace(/^State: .*/m, "State: REVIEW_READY");
  const block = signalBlock({ ...said, state: "REVIEW_READY" });
  await writeFile(work.filePath, `${text}\n${block}\n`);
}

type ActBoard = Awaited<ReturnType<typeof makeActBoard>>;

/**
 * getByRole throws if the region is missing, so a call of this is an assertion too.
 */
const group = (name: string) => screen.getByRole("region", { name });
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

test("parks exactly the counted tasks, and names those that it couldn't", async () => {
  // All three are old, so the count is 3, although the READY one is listed under Backlog and not
  // under Needs you.
  await openPage(["RETURNED", "RETURNED", "READY"]);
  fireEvent.keyDown(screen.getByRole("button", { name: "More actions for Needs you" }), {
    key: "Enter",
  });
  fireEvent.click(await screen.findByText("Park stale (3)"));

  // Another program meanwhile parks one of the tasks and adds a new one.
  const park = { boardFolderPath: board, action: "operator_parked", state: "DEFERRED" };
  await appendPacketEvent({
    ...park,
    taskId: "TASK-0002",
    filePath: packetPath("TASK-0002"),
    verdict: "Later.",
  });
  // This task comes after the count was taken, so the confirmation must leave it alone.
  await writeFile(packetPath("TASK-0009"), "# TASK-0009 - New\n\nState: READY\n");
  await act(() => boardClient.getState().refresh());

  // The button still says 3. TASK-0002 is parked already, so its turn fails, the other two
  // succeed, and the failure is named.
  press("Park 3 stale — confirm");
  await screen.findByText(/^Parked 2 of 3\. First failure: Park failed for TASK-0002: /);
  // Three are parked in the end: two by the page and one by the other program. Only the new
  // TASK-0009 is left in the backlog.
  await waitFor(() => within(group("Parked")).getByText("3"));
  expect(within(group("Backlog")).getAllByRole("listitem")).toHaveLength(1);
});

test("asks the operator to act if a packet says accepted but nobody accepted it", async () => {
  await openPage(["RETURNED"]);
  // Written into the file by hand and not through appendPacketEvent, so the record knows of no
  // accept.
  const block = "TAVRIN_SIGNAL:\ntask=TASK-0001\nstate=AUDITED\naction=accept\nverdict=Accepted.";
  await writeFile(
    packetPath("TASK-0001"),
    `# TASK-0001 - Title 1\n\nState: AUDITED\nOwner: codex\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${block}\n\`\`\`\n`,
  );
  await act(() => boardClient.getState().refresh());
  within(group("Needs you")).getByText("Title 1");
  expect(screen.queryByRole("region", { name: "Accepted" })).toBeNull();
});

test("counts nothing as accepted without the record, and offers no parking of several tasks", async () => {
  await openPage(["RETURNED", "RETURNED"]);
  await appendPacketEvent({
    boardFolderPath: board,
    filePath: packetPath("TASK-0001"),
    taskId: "TASK-0001",
    action: "accept",
    state: "AUDITED",
    verdict: "Good.",
    evidenceCount: 1,
    overrideReason: "Tried by hand.",
  });
  await act(() => boardClient.getState().refresh());
  // The reason for an override puts the task in this group, apart from plainly accepted ones.
  within(group("Accepted · override")).getByText("Title 1");
  // Makes the record unreadable while the packet still says AUDITED. The packet alone must not
  // count, so both tasks move to Needs you, and the menu that parks several tasks goes away.
  await writeFile(path.join(board, ".tavrin", "events.jsonl"), "not a record\n");
  await act(() => boardClient.getState().refresh());
  expect(within(group("Needs you")).getAllByRole("listitem")).toHaveLength(2);
  expect(screen.queryByRole("button", { name: "More actions for Needs you" })).toBeNull();

  press(/^Title 2/);
  const review = within(await screen.findByRole("region", { name: "Return review" }));
  expect(review.getAllByText(/^The record can’t be relied on now/)).toHaveLength(2);
  // An unreadable record doesn't prove that there is no run or no change, so the review must not
  // say so.
  expect(review.queryByText(/nothing to diff|No run to check/)).toBeNull();
});

test("shortens long groups, hides parked tasks, and moves through all rows with the arrow keys", async () => {
  await openPage([...Array<string>(6).fill("READY"), "DEFERRED", "RETURNED"]);
  // A function, because the buttons change as groups open.
  const rows = () => screen.getAllByRole("button", { name: /^Title/ });
  // Five of the six READY tasks and the returned one. The sixth is behind "Show all 6", and the
  // parked one is hidden.
  expect(rows()).toHaveLength(6);
  press("Show all 6");
  press("show");
  // Six in the backlog, one returned and one parked.
  expect(rows()).toHaveLength(8);
  const [first, second] = rows();
  first?.focus();
  // Going up from the first row wraps to the last, which lies in another group. Going down from
  // there wraps back, and the next step reaches the second row.
  fireEvent.keyDown(first as HTMLElement, { key: "ArrowUp" });
  expect(document.activeElement).toBe(rows().at(-1));
  fireEvent.keyDown(document.activeElement as HTMLElement, { key: "ArrowDown" });
  fireEvent.keyDown(first as HTMLElement, { key: "ArrowDown" });
  expect(document.activeElement).toBe(second);
});

test("leads each click on a task into its drawer, and ignores the second half of a double click", async () => {
  await openPage(["READY", "READY"]);
  for (const title of ["Title 1", "Title 2"]) {
    const row = screen.getByRole("button", { name: new RegExp(`^${title}`) });
    // `detail` is the click count that a browser reports, so 2 is the second half of a double
    // click.
    for (const detail of [1, 2]) {
      fireEvent.pointerDown(row);
      // A browser focuses a button on mousedown unless the default is prevented. fireEvent
      // doesn't, but returns false if it was prevented, so the test does the focusing itself.
      if (fireEvent.mouseDown(row, { detail })) row.focus();
      fireEvent.click(row, { detail });
    }
    const drawer = await screen.findByRole("dialog", { name: `Story for ${title}` });
    // The focus must end up inside the drawer and not stay on the row that was clicked. For the
    // second title, the first drawer is still open.
    await waitFor(() => expect(drawer.contains(document.activeElement)).toBe(true));
  }
});

test("opens the task that a link asked for, or says that it doesn't exist", async () => {
  await openPage(["READY"], "TASK-0001");
  await screen.findByRole("dialog", { name: "Story for Title 1" });
  // Unmounts the first page, as its texts would otherwise be found together with those of the
  // second. The board keeps TASK-0001 but has no TASK-0077.
  cleanup();
  await openPage([], "TASK-0077");
  await screen.findByText("TASK-0077 is not on this board.");
});

test("says when the file of an open task disappears, and shows the task again when it returns", async () => {
  await openPage(["READY"], "TASK-0001");
  const story = await screen.findByRole("dialog", { name: "Story for Title 1" });
  const away = `${packetPath("TASK-0001")}.away`;
  // Under the new ending the file isn't taken for a packet, which looks to the page as if it had
  // been deleted.
  await rename(packetPath("TASK-0001"), away);
  await act(() => boardClient.getState().refresh());
  within(screen.getByRole("dialog", { name: "Title 1" })).getByText(/isn’t on the board any more/);
  // The old story must have left the document, not just been covered by the message.
  expect(story.isConnected).toBe(false);
  await rename(away, packetPath("TASK-0001"));
  await act(() => boardClient.getState().refresh());
  await screen.findByRole("dialog", { name: "Story for Title 1" });
});

test("stays with the open task when it gets a project, and when another one of that begins to move", async () => {
  await openPage(["READY", "RETURNED"]);
  press(/^Title 2/);
  // Looks the drawer up at each call, because it may have been rendered anew.
  const drawer = () => within(screen.getByTestId("task-drawer"));
  drawer().getByText("TASK-0002");
  const { create, updateCrewStatus } = projectsStore.getState();
  const task = { taskId: "TASK-0001", boardFolderPath: board };
  act(() => {
    // Creates a project for TASK-0001 and then ties TASK-0002 to it through its crew, so both
    // tasks now belong together. The drawer was opened for TASK-0002 and must not jump to its
    // sibling.
    const { id } = create({ ask: "Sort", workflow: "build", agents: ["codex"], ...task });
    updateCrewStatus(id, [{ id: "codex", status: "returned", taskId: "TASK-0002" }]);
  });
  drawer().getByText("TASK-0002");
  // Now the sibling has the livelier state, which is the other occasion on which the drawer could
  // switch.
  await writeFile(packetPath("TASK-0001"), "# TASK-0001 - Title 1\n\nState: IN_PROGRESS\n");
  await act(() => boardClient.getState().refresh());
  drawer().getByText("TASK-0002");
});

test("shows the return of an agent that asks something before that of another one", async () => {
  const { boardFolderPath, dispatch, filePath, packet } = await makeActBoard("IN_PROGRESS");
  // One agent returns finished work and the other, after it, a question. The question has to come
  // first in the drawer, since that agent can't go on without an answer.
  const returns = [
    ["codex", "REVIEW_READY", "Sorted."],
    ["claude", "BLOCKED", "Which way?"],
  ] as const;
  for (const [agent, state, verdict] of returns) {
    const dispatchId = `d-${agent}`;
    await dispatch(agent, { id: dispatchId });
    const said = signalBlock({ taskId: TASK, agent, dispatchId, state, verdict });
    const text = (await packet()).replace(/^State: .*/m, `State: ${state}`);
    await writeFile(filePath, `${text}\n${said}\n`);
  }
  board = boardFolderPath;
  await openPage([], TASK);
  await screen.findByText("“Which way?”");
  await screen.findByLabelText(/^Your answer to Claude/);
  const stands = () => screen.getByText(/^Claude( Code)? returned this unfinished/);
  stands();
  // With the first agent running again, the task belongs to Working, yet the row must still say
  // that somebody is asking, and the drawer must keep the question.
  const run = runRecord("r-1", { taskId: TASK, agent: "codex", status: "running" });
  act(() => runStore.setState({ observed: true, boardRuns: [run] }));
  await waitFor(() => expect(group("Working").textContent).toContain("asks you"));
  stands();
});

test.each([
  ["without a press on Answer", ["Run again"]],
  ["right after that press", ["Answer", "Run again"]],
])("sends what was written to an agent once before it runs again, %s", async (_, presses) => {
  const { boardFolderPath, dispatch, records, act: actOn } = await makeActBoard("IN_PROGRESS");
  await dispatch("claude", { id: "d-1", pin: pinOf("/work/claude-copy") });
  // These ids tie the note to the first dispatch, so it belongs to the same lane as the answer
  // that follows.
  const said = { laneCommandAssignmentId: "d-1", laneCommandRequestId: "request-1" };
  // A note from before its question isn't the answer.
  await actOn("operator_steer", { agentId: "claude", steeringNote: "Keep the names.", ...said });
  board = boardFolderPath;
  await openPage([], TASK);
  const endedAt = new Date().toISOString();
  // The run has ended, which is when the page offers to run the agent again.
  const run = runRecord("r-1", { agent: "claude", dispatchId: "d-1", endedAt });
  act(() => runStore.setState({ observed: true, boardRuns: [run] }));
  const answer = { target: { value: "Upwards." } };
  fireEvent.change(await screen.findByLabelText(/^Your answer to Claude/), answer);
  // Nothing is awaited between the presses, so "Run again" comes while the answer may still be on
  // its way. It must neither drop the text nor send it twice.
  for (const name of presses) press(name);
  await screen.findByText("“Upwards.”");
  // For arrays, toMatchObject also compares the length, so a second "Upwards." would fail here.
  expect(await records()).toMatchObject([
    { id: "d-1" },
    { note: "Keep the names." },
    { note: "Upwards." },
  ]);
  // The run is tried too, and here nobody answers its first question.
  await screen.findByText("checkAgentRun.");
});

test("stays with the return that is being judged when another agent returns too", async () => {
  const work = await makeActBoard("IN_PROGRESS");
  for (const agent of ["claude", "codex"]) await work.dispatch(agent, { id: `d-${agent}` });
  await returnWork(work, "claude", "Sorted upwards.");
  board = work.boardFolderPath;
  await openPage([], TASK);
  await screen.findByText("“Sorted upwards.”");
  await returnWork(work, "codex", "Sorted downwards.");
  await act(() => boardClient.getState().refresh());
  // This button shows that the second return has reached the page, so the next line doesn't pass
  // merely because nothing was refreshed.
  await screen.findByRole("button", { name: "Codex" });
  screen.getByText("“Sorted upwards.”");
});

test("names the agent whose return is incomplete, until another one has returned", async () => {
  const work = await makeActBoard("IN_PROGRESS");
  for (const agent of ["codex", "claude"]) await work.dispatch(agent, { id: `d-${agent}` });
  const said = { taskId: TASK, agent: "codex", dispatchId: "d-codex", state: "REVIEW_READY" };
  // The verdict is still the placeholder, so this return doesn't count. The packet's State line is
  // left as it was.
  const tried = signalBlock({ ...said, verdict: "<short result>" });
  await writeFile(work.filePath, `${await work.packet()}\n${tried}\n`);
  board = work.boardFolderPath;
  await openPage([], TASK);
  await screen.findByText("Codex tried to return this, but its return doesn’t count.");
  await returnWork(work, "claude");
  await act(() => boardClient.getState().refresh());
  // A complete return by the other agent takes the place of the remark on the failed one.
  await screen.findByText(/^An agent says this is done/);
});

/** The operator has accepted the work of Claude Code, and Codex is still at the same task. */
async function acceptOneOfTwo(): Promise<ActBoard> {
  const work = await makeActBoard("IN_PROGRESS");
  await work.dispatch("claude", { id: "d-claude" });
  await work.dispatch("codex", { id: "d-codex", pin: pinOf("/work/codex-copy") });
  await returnWork(work, "claude", "Sorted upwards.");
  // The result is dropped. The read stands between the return and the accept so that the return
  // has been taken in before it is judged.
  await readOpsSnapshot(work.boardFolderPath);
  await work.act("accept", { agentId: "claude", state: "AUDITED", overrideReason: "Tried." });
  board = work.boardFolderPath;
  return work;
}

test("asks for a look at what another agent returns after an accept, and then keeps it in the drawer", async () => {
  const work = await acceptOneOfTwo();
  await openPage([]);
  // "Mend" is the title of the task on the board that makeActBoard creates.
  within(group("Accepted · override")).getByText("Mend");

  await returnWork(work, "codex", "Sorted downwards.");
  await act(() => boardClient.getState().refresh());
  // The later return brings the accepted task back to Needs you. Opening it counts as the look
  // that was asked for, so it goes back to its group while the drawer shows the new return.
  fireEvent.click(within(group("Needs you")).getByRole("button", { name: /^Mend/ }));
  await waitFor(() => within(group("Accepted · override")).getByText("Mend"));
  const drawer = within(screen.getByTestId("task-drawer"));
  drawer.getByText("“Sorted downwards.”");

  // He sends it back, and waits for the next round.
  const more = { agentId: "codex", state: "IN_PROGRESS", changeRequestReason: "By size." } as const;
  await work.act("request_changes", more);
  // A new round has a new dispatch, and the return below must carry its id to count as the answer
  // to it.
  await work.dispatch("codex", { id: "d-more", pin: pinOf("/work/codex-copy") });
  await act(() => boardClient.getState().refresh());
  const run = runRecord("r-1", { taskId: TASK, agent: "codex", dispatchId: "d-more" });
  // The run is first shown as running and then as exited, with the return written in between, as
  // in a real round.
  act(() => runStore.setState({ observed: true, boardRuns: [{ ...run, status: "running" }] }));
  await returnWork(work, "codex", "Sorted by size.", "d-more");
  act(() => runStore.setState({ boardRuns: [{ ...run, status: "exited" }] }));
  await act(() => boardClient.getState().refresh());
  await screen.findByRole("button", { name: "Accept" });
  drawer.getByText("“Sorted by size.”");
  // The drawer was open throughout, so the second return doesn't ask for another look.
  await waitFor(() => within(group("Accepted · override")).getByText("Mend"));
  press("Close story");
  // Opened afresh, the task shows its accepted work again, and the later return is offered beside
  // it through "Review it".
  fireEvent.click(screen.getByRole("button", { name: /^Mend/ }));
  await screen.findByText("Returned later");
  screen.getByText(/^branch cv\/codex/);
  press("Review it");
  await screen.findByRole("button", { name: "Accept" });
});

test("stays with accepted work when another agent returns, which waits until it is looked at", async () => {
  const work = await acceptOneOfTwo();
  await openPage([], TASK);
  await screen.findByText("“Sorted upwards.”");
  const place = { boardFolderPath: board, taskId: TASK, lane: laneControlId(TASK, "claude") };
  const receipt = { kind: "accepted", withOverride: true, verifyKind: "no_exam" } as const;
  // The accept was written to the board directly, so the receipt that the page would hold after
  // its own accept is put in place here. `place` has to name the same folder, task and lane as the
  // page does.
  act(() => laneAct("accept", place).set(receipt));
  await returnWork(work, "codex", "Sorted downwards.");
  await act(() => boardClient.getState().refresh());
  await screen.findByText("Returned later");
  screen.getByText(/^Accepted with a recorded override — /);
  screen.getByText("“Sorted upwards.”");
  screen.getByText(/^Accepted with an override — /);
  // Another refresh with the drawer open isn't a look at the later return. The task stays under
  // Needs you until "Review it" is pressed.
  await act(() => boardClient.getState().refresh());
  within(group("Needs you")).getByText("Mend");
  press("Review it");
  await waitFor(() => within(group("Accepted · override")).getByText("Mend"));
  screen.getByRole("button", { name: "Accept" });
});

test("leads to the agent that was sent back, not to another one that couldn't finish", async () => {
  const { boardFolderPath, dispatch, filePath, packet, act: actOn } = await makeActBoard("READY");
  const copyOf = (agent: string) => ({ pin: pinOf(`/work/${agent}-copy`) });
  const returns = [
    ["codex", "BLOCKED"],
    ["claude", "REVIEW_READY"],
  ] as const;
  for (const [agent, state] of returns) {
    await dispatch(agent, { id: `d-${agent}`, ...copyOf(agent) });
    const words = { taskId: TASK, agent, dispatchId: `d-${agent}`, state, verdict: "Done." };
    // The header says REVIEW_READY both times, while each signal keeps its own state. That the
    // first agent was blocked can be told only from its signal.
    const text = (await packet()).replace(/^State: .*/m, "State: REVIEW_READY");
    await writeFile(filePath, `${text}\n${signalBlock(words)}\n`);
    await readOpsSnapshot(boardFolderPath);
  }
  const more = { agentId: "claude", state: "IN_PROGRESS", changeRequestReason: "More." } as const;
  await actOn("request_changes", more);
  // The agent that was sent back has a new dispatch but no run yet, so the next step is to start
  // it.
  await dispatch("claude", { id: "d-3", ...copyOf("claude") });
  board = boardFolderPath;
  await openPage([], TASK);
  // Observed but empty: the page knows that nothing is running and can offer to start an agent.
  act(() => runStore.setState({ observed: true, boardRuns: [] }));
  await screen.findByText(/^You sent this back/);
  // The buttons come in document order, so the first is the one the operator is led to.
  const [first] = screen.getAllByRole("button", { name: /^Run (again|Claude)/ });
  expect(first?.textContent).toMatch(/^Run Claude/);
});

test("keeps the changes open that the operator looks at while their return is being recorded", async () => {
  const work = await makeActBoard("IN_PROGRESS");
  await work.dispatch("codex", { id: "d-codex", pin: pinOf("/work/codex-copy") });
  await returnWork(work, "codex");
  let isRecorded = false;
  // Passes on the real snapshot without its returns until the flag is set. That holds the page in
  // the moment when the packet already tells of the return and the record doesn't.
  operations.readOpsSnapshot = async (folder: string) => {
    const ops = await readOpsSnapshot(folder);
    return isRecorded ? ops : { ...ops, latestLaneReturns: [] };
  };
  operations.laneDiff = async () => laneDiffOf({ patch: "+sorted" });
  board = work.boardFolderPath;
  await openPage([], TASK);
  fireEvent.click(await screen.findByText("Show the changes"));
  await screen.findByText("+sorted");
  isRecorded = true;
  await act(() => boardClient.getState().refresh());
  // There is no second click on "Show the changes", so the patch is visible only if the open
  // section survived the update.
  await screen.findByText("+sorted");
});

test("keeps a task's buttons in their places when another agent gets it, and when one returns", async () => {
  const work = await makeActBoard("IN_PROGRESS");
  await work.dispatch("claude", { id: "d-claude", pin: pinOf("/work/claude-copy") });
  board = work.boardFolderPath;
  await openPage([], TASK);
  // Keeps the element itself. If the lane were mounted anew, an equal button would be there, but
  // this one would have left the document.
  const steer = await screen.findByRole("button", { name: "STEER" });
  await work.dispatch("codex", { id: "d-codex", pin: pinOf("/work/codex-copy") });
  await act(() => boardClient.getState().refresh());
  expect(screen.getAllByRole("button", { name: "STEER" })).toHaveLength(2);
  await returnWork(work, "claude");
  await act(() => boardClient.getState().refresh());
  await screen.findByText("“Sorted.”");
  // The same element is still there after another agent was added and this one returned, so the
  // buttons didn't move under the pointer.
  expect(steer.isConnected).toBe(true);
  screen.getByRole("button", { name: "Accept" });
  expect(screen.queryByText(/^More — Hold/)).toBeNull();
});

test("keeps the field in which the operator answers an agent when another one returns", async () => {
  const work = await makeActBoard("IN_PROGRESS");
  for (const agent of ["claude", "codex"]) {
    await work.dispatch(agent, { id: `d-${agent}`, pin: pinOf(`/work/${agent}-copy`) });
  }
  board = work.boardFolderPath;
  await openPage([], TASK);
  const endedAt = new Date().toISOString();
  const run = runRecord("r-1", { agent: "claude", dispatchId: "d-claude", endedAt });
  act(() => runStore.setState({ observed: true, boardRuns: [run] }));
  const workspace = "/work/claude-copy";
  const handoff = {
    taskId: TASK,
    packetPath: work.filePath,
    handoffPath: "",
    mode: "execute",
    workspace,
  } as const;
  const place = { boardFolderPath: board, taskId: TASK, lane: laneControlId(TASK, "claude") };
  // Sets the state that a start from this page leaves behind once its run has ended, because no
  // run is really started here.
  act(() =>
    laneAct("start", place).set({
      kind: "run-ended",
      agent: { agentId: "claude", label: "Claude" },
      run: { handoff, canRun: true, repo: null },
      runId: run.runId,
      outcome: runOutcome(run, "Claude"),
    }),
  );
  const field = await screen.findByLabelText(/^Your answer to Claude/);
  field.focus();
  await returnWork(work, "codex");
  await act(() => boardClient.getState().refresh());
  await screen.findByText("“Sorted.”");
  // If the field were replaced by an equal one, the focus and the text typed so far would be lost.
  expect(field.isConnected).toBe(true);
});
