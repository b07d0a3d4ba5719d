/*
 * Starts the application with createShell and startUp on a fake desktop and a temporary data
 * folder, then checks what the operator would notice when windows open, crash or close and when
 * the application quits. The runs come from a substitute supervisor that reads the variables below
 * at each call, so a test lets a run begin or end by assigning to live. Tests set up files,
 * platform and runs first and then call start, because startUp already acts on them. Quitting and
 * opening go on after the triggering call returns, which is why many checks wait.
 */
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { REQUESTS } from "../../common/bridge.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import type { MessageBox } from "../platform/desktop.js";
import { wasHeld } from "../platform/events.js";
import { pause } from "../platform/heldFiles.js";
import { createFakeDesktop, type FakeDesktop } from "../platform/testing/fakeDesktop.js";
import { lockPathOf, withEventLogLock, withoutWriting } from "../record/appendLock.js";
import { eventPathOf } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { createRunRecord, type RunEventSink } from "../runs/runRecords.js";
import { releaseRecords } from "./finishBeforeQuit.js";
import type { Launch } from "./launch.js";
import type { LiveRun } from "./quitSequence.js";
import { createShell, type Shell } from "./shell.js";
import { startUp } from "./startUp.js";

const PAGE = "file:///opt/ostrand/dist/index.html";
const RUN: LiveRun = {
  runId: "r1",
  boardFolderPath: "/board",
  agent: "codex",
  taskId: "TASK-0007",
  status: "running",
};

let folder: string;
let desktop: FakeDesktop;
/**
 * What the supervisor lists as live at this moment. Stopping replaces it with stubborn.
 */
let live: LiveRun[];
/** The runs that a stop doesn't end. */
let stubborn: LiveRun[];
/**
 * Counts the calls of recordLiveRunsAtQuit: 1 after a quit that went through, 0 after one that was
 * cancelled.
 */
let accounted: number;
/**
 * The receiver that startUp hands to begin, so it can be called only after start.
 */
let reportRun: RunEventSink;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "start-up-"));
  // The page cache shares the data folder, so that caches and settings lie side by side, as the
  // test of clearing needs.
  desktop = createFakeDesktop({ folders: { data: folder }, pageCacheFolder: folder });
  live = [];
  stubborn = [];
  accounted = 0;
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function start(): Promise<Shell> {
  const launch: Launch = {
    isDev: false,
    capture: null,
    apiBase: "https://api.example.com",
    devAuthToken: null,
    outsideBase: null,
    updates: { mayCheck: false, feedUrl: "https://updates.example.com", key: null },
    trust: { isDev: false, appIndexPath: "/opt/ostrand/dist/index.html" },
    pageAddress: PAGE,
    pageBridge: "",
    iconPath: "",
  };
  const shell = createShell(desktop, launch, {
    begin(_dataFolder, onRunEvent) {
      reportRun = onRunEvent;
    },
    // A function that reads the variable each time. A list handed over once would miss later
    // assignments.
    listLiveRuns: () => live,
    async stopLiveRuns() {
      // The ids have to be collected before live is replaced. Afterwards the list holds only what
      // the stop left over.
      const stopped = live.map((run) => run.runId);
      live = stubborn;
      return { stopped, unconfirmed: [], failed: [] };
    },
    async recordLiveRunsAtQuit() {
      accounted += 1;
      return { exitObserved: [], cancelledQueued: [], unknownAfterQuit: [] };
    },
    flushRunHistory: async () => {},
    listRuns: () => [],
    stopRun: async () => false,
  });
  await startUp(shell);
  return shell;
}

/**
 * desktop.opened also keeps windows that have closed, so the open one is taken from the desktop's
 * list and then looked up there, as the fake window with its recorded pushes and state.
 */
function mainWindow() {
  const window = desktop.windows.all()[0];
  const opened = desktop.opened.find((each) => each === window);
  if (!opened) throw new Error("No window is open.");
  return opened;
}

test("the page can ask every channel from its first moment", async () => {
  await start();
  expect(mainWindow().address()).toBe(PAGE);
  // Compared with the table of requests, so a channel that was declared but never given a handler
  // fails here.
  expect(desktop.handledChannels()).toHaveLength(Object.keys(REQUESTS).length);
  // The title contains a line break, and the two characters of it become a single space.
  await expect(desktop.request("window:setTitle", [{ title: "TASK-1\r\nnow" }])).resolves.toEqual({
    ok: true,
  });
  expect(mainWindow().state.title).toBe("TASK-1 now");
  // The values are compared exactly: "Dark" with a capital is refused before a theme is set.
  await expect(desktop.request("ui:setTheme", [{ theme: "Dark" }])).rejects.toThrow(
    "[ipc-validation] ui:setTheme: payload.theme: expected one of",
  );
});

test("the window opens where it was left, and a theme saved meanwhile keeps the place", async () => {
  const bounds = { x: 30, y: 40, width: 1000, height: 800 };
  const file = join(folder, "window-state.json");
  await writeFile(file, JSON.stringify({ bounds, maximized: true, theme: "dark" }));
  const shell = await start();
  expect(mainWindow().options).toMatchObject({
    place: { x: 30, y: 40 },
    width: 1000,
    background: "#0b0e13",
  });
  expect(mainWindow().isMaximized()).toBe(true);
  await desktop.request("ui:setTheme", [{ theme: "light" }]);
  // The file is read directly below, so the pending write has to be finished first.
  await shell.windowState.saved();
  expect(JSON.parse(await readFile(file, "utf8"))).toMatchObject({ bounds, theme: "light" });
});

test("a window that only a small display maximised is remembered once the operator restores it", async () => {
  // Nothing is stored yet, so it is this small work area that makes the window open maximised.
  desktop.facts.workAreas = () => [{ x: 0, y: 0, width: 1366, height: 768 }];
  const { windowState } = await start();
  const window = mainWindow();
  expect(window.isMaximized()).toBe(true);
  // Closing is what stores the state. The event is only emitted here, so the window stays usable
  // for the second half.
  window.emit("closing", { hold() {} });
  // The operator chose neither this size nor the maximising, so neither is remembered for a larger
  // display.
  expect(await windowState.load()).toMatchObject({ bounds: null, maximized: false });
  // From this event on the window's state counts as the operator's choice, and the next closing
  // stores it. Only the event is sent and the fake window stays maximised, hence the true below.
  window.emit("restored", undefined);
  window.emit("closing", { hold() {} });
  expect(await windowState.load()).toMatchObject({ bounds: window.state.bounds, maximized: true });
});

test("only what the browser can make anew is cleared, before the window opens", async () => {
  const kept = ["Local Storage", "Preferences"];
  for (const name of ["Cache", "GPUCache", "DawnGraphiteCache", ...kept]) {
    // The folder inside makes sure that a cache with content is removed, too.
    await mkdir(join(folder, name, "deep"), { recursive: true });
  }
  await start();
  // Only folders are compared, so files that the start itself writes don't matter.
  const left = await readdir(folder, { withFileTypes: true });
  const folders = left.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  expect(folders.sort()).toEqual(kept);
});

test("the jump list's command of a cold start reaches the first window, once", async () => {
  // On macOS the application survives the closing of its last window, so a second window can be
  // opened in the same process.
  desktop.facts.platform = "darwin";
  desktop.facts.arguments = ["--new-task"];
  await start();
  const command = { command: "new-task", source: "jump_list" };
  expect(mainWindow().pushes).toEqual([{ channel: "menu:command", payload: command }]);
  mainWindow().close();
  desktop.emit("activated", undefined);
  await vi.waitFor(() => expect(desktop.opened).toHaveLength(2));
  // The first window has used up the command. Otherwise each reopened window would begin a new
  // task again.
  expect(mainWindow().pushes).toEqual([]);
});

test("a second start raises the one window and hands over its command", async () => {
  await start();
  // Minimised, so that the test can see the second start bring the window back.
  mainWindow().state.minimized = true;
  desktop.emit("secondStart", { arguments: ["--new-task"], hold() {} });
  await vi.waitFor(() => expect(mainWindow().pushes).toHaveLength(1));
  expect(mainWindow().isMinimized()).toBe(false);
  expect(desktop.opened).toHaveLength(1);
  expect(mainWindow().pushes).toEqual([
    { channel: "menu:command", payload: { command: "new-task", source: "jump_list" } },
  ]);
});

test("a browser that dies opens the window again; the second time the application says so and quits", async () => {
  expectMessages("ended twice within a minute.");
  await start();
  const gone = { type: "browser", reason: "crashed", exitCode: 139 };
  desktop.emit("processGone", gone);
  // The first loss opens a replacement. The second follows at once, well within the minute, and
  // must not lead to an endless series of windows.
  await vi.waitFor(() => expect(desktop.opened).toHaveLength(2));
  desktop.emit("processGone", gone);
  await vi.waitFor(() => expect(desktop.quits).toBe(1));
  const crashes = await readFile(join(folder, "corvane-main-crash.jsonl"), "utf8");
  // Both losses are in the log, also the one after which the application quit.
  expect(crashes.match(/"child-process-gone","detail":{"type":"browser"/g)).toHaveLength(2);
});

test("if the browser crashes twice during a run, cancelling the quit opens a window again", async () => {
  expectMessages("ended twice");
  live = [RUN];
  await start();
  for (const lost of [1, 2]) {
    // The window is lost together with its browser. Marked as destroyed, it can't be taken for one
    // that is still open.
    mainWindow().state.destroyed = true;
    desktop.emit("processGone", { type: "browser", reason: "crashed", exitCode: 139 });
    // Two windows after the first loss, three after the second: the third appears because the quit
    // was cancelled.
    await vi.waitFor(() => expect(desktop.opened).toHaveLength(lost + 1));
  }
  // One question in all. The fake desktop's answer cancels, so the application goes on.
  expect([desktop.messageBoxes.length, desktop.quits]).toEqual([1, 0]);
});

test("a change of a run reaches the page, and the taskbar shows whether any is live", async () => {
  await start();
  const record = createRunRecord({
    boardFolderPath: folder,
    taskId: "TASK-0007",
    agent: "codex",
    mode: "execute",
    packetPath: "",
    handoffPath: "",
    workspace: null,
  });
  // The same record is reported twice and only live differs. The taskbar must therefore go by the
  // list of live runs and not by the event.
  live = [RUN];
  reportRun(record);
  expect(mainWindow().pushes).toEqual([{ channel: "run:event", payload: record }]);
  expect(mainWindow().state.progress).toBe("indeterminate");
  live = [];
  reportRun(record);
  expect(mainWindow().state.progress).toBe("none");
});

describe("closing the last window", () => {
  test("without a live run quits, accounts for the runs and asks nothing", async () => {
    await start();
    // close answers whether the window really closed. It is false where a handler held it, as in
    // the next test.
    expect(mainWindow().close()).toBe(true);
    await vi.waitFor(() => expect(desktop.quits).toBe(1));
    expect([accounted, desktop.messageBoxes.length]).toEqual([1, 0]);
  });

  test("with a live run asks; Cancel keeps window and run", async () => {
    live = [RUN];
    await start();
    expect(mainWindow().close()).toBe(false);
    await vi.waitFor(() => expect(desktop.messageBoxes).toHaveLength(1));
    expect(desktop.messageBoxes[0]).toMatchObject({
      title: "Agent runs still running",
      message: "1 agent run is still running.",
    });
    // The run is still live and nothing was accounted for, because both happen only once quitting
    // goes on.
    expect([live.length, accounted, desktop.quits]).toEqual([1, 0, 0]);
  });

  test("on macOS leaves the application running; turning to it opens a window again", async () => {
    desktop.facts.platform = "darwin";
    live = [RUN];
    await start();
    expect(mainWindow().close()).toBe(true);
    expect(desktop.quits).toBe(0);
    desktop.emit("activated", undefined);
    await vi.waitFor(() => expect(desktop.windows.all()).toHaveLength(1));
  });
});

test("the process waits for a change of a record, whose lock would otherwise stay behind", async () => {
  const eventPath = eventPathOf(await makeBoard());
  await start();
  // Resolves as soon as the lock is held, so the release below surely begins during the change.
  // The lock is then kept for another 200 milliseconds.
  await new Promise<void>((isLocked) => {
    void withEventLogLock(eventPath, () => {
      isLocked();
      return pause(200);
    });
  });
  await releaseRecords();
  // The lock is a file, so it would outlive the process. It has to be gone when the release is
  // done.
  expect(existsSync(lockPathOf(eventPath))).toBe(false);
});

describe("quitting during a merge", () => {
  /** Closes the window during a merge, and waits until the operator reads that quitting waits. */
  async function quitDuringMerge() {
    const eventPath = eventPathOf(await makeBoard());
    const shell = await start();
    let finish = () => {};
    // The merge lasts until finish is called. The promise runs its function immediately, so finish
    // is already the real one when the merge begins.
    const hook = new Promise<void>((resolve) => {
      finish = resolve;
    });
    // This merge ignores the signal it receives, like a hook that can't be interrupted. It holds
    // the lock of the event log throughout, but isn't writing while the hook runs.
    void shell.merges.run(() =>
      withEventLogLock(eventPath, (lease) => withoutWriting(lease, () => hook)),
    );
    let answer = (_button: number) => {};
    const told = vi.fn(
      ({ over }: MessageBox) =>
        new Promise<number>((resolve) => {
          answer = resolve;
          // The box can also end without the operator: when its over promise resolves, it answers
          // with button 1. A button pressed earlier wins, since a promise resolves only once.
          void over?.then(() => resolve(1));
        }),
    );
    desktop.dialogs.showMessage = told;
    expect(mainWindow().close()).toBe(false);
    await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(1));
    expect(told.mock.calls[0]?.[0].message).toBe("Ostrand quits when the merge is done.");
    // The wrapper looks up answer when it is called, so it presses a button in the latest box and
    // not in the first.
    return { eventPath, shell, told, finish, answer: (button: number) => answer(button) };
  }

  // Emits a second start and tells whether a handler asked it to hold on. The tests use this to
  // see from outside whether quitting is under way.
  const newStartWaits = () =>
    wasHeld((ask) => desktop.emit("secondStart", { ...ask, arguments: [] }));

  test("waits for it, and lets a new start wait too", async () => {
    const { shell, finish } = await quitDuringMerge();
    expect([newStartWaits(), desktop.quits]).toEqual([true, 0]);
    finish();
    await vi.waitFor(() => expect(desktop.quits).toBe(1));
    // Still true after the quit, because the process is about to end and can't serve the new start
    // itself.
    expect(newStartWaits()).toBe(true);
    // Quitting has closed the merges, so a late one is refused before its function is called.
    await expect(shell.merges.run(async () => {})).rejects.toThrow("nothing was merged");
  });

  test("doesn't wait when the operator quits again, and leaves the board free", async () => {
    const { eventPath, shell } = await quitDuringMerge();
    desktop.life.quit();
    await vi.waitFor(() => expect(desktop.quits).toBe(1));
    // finish was never called, so the merge is still under way, yet the runs were accounted for
    // and the application quit.
    expect([shell.merges.areUnderWay(), accounted]).toEqual([true, 1]);
    expect(existsSync(lockPathOf(eventPath))).toBe(true);
    // Set before the release begins, so that its time limit runs on the fake clock. The 30 seconds
    // then pass immediately, and the lock has to be removed although the merge never ended.
    vi.useFakeTimers();
    const released = releaseRecords().finally(() => vi.useRealTimers());
    await vi.advanceTimersByTimeAsync(30_000);
    await released;
    expect(existsSync(lockPathOf(eventPath))).toBe(false);
  });

  test("can be cancelled, and asks about runs that began meanwhile", async () => {
    const { told, answer, finish } = await quitDuringMerge();
    // Button 1 cancels quitting. The merge itself goes on, which is why the next quit has to tell
    // of it again.
    answer(1);
    await vi.waitFor(() => expect(newStartWaits()).toBe(false));
    desktop.life.quit();
    await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(2));
    // The run begins while quitting waits for the merge. Live runs therefore have to be looked up
    // after the merge, not only when quitting began.
    live = [RUN];
    finish();
    await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(3));
    expect(told.mock.calls[2]?.[0].message).toBe("1 agent run is still running.");
    // It brings the question to the front.
    expect(newStartWaits()).toBe(false);
    // The new question is still unanswered, so nothing has quit and no run was accounted for.
    expect([desktop.quits, accounted]).toEqual([0, 0]);
  });
});

test("two quick quits share one question, and its answer quits once", async () => {
  live = [RUN];
  await start();
  let answer = (_button: number) => {};
  // Each box stays open until answer is called, so the second quit arrives while the first
  // question is still pending.
  desktop.dialogs.showMessage = vi.fn(
    () =>
      new Promise<number>((resolve) => {
        answer = resolve;
      }),
  );
  desktop.life.quit();
  desktop.life.quit();
  await vi.waitFor(() => expect(desktop.dialogs.showMessage).toHaveBeenCalled());
  // Button 0 stops the runs and quits, as the empty list of live runs shows below.
  answer(0);
  await vi.waitFor(() => expect(desktop.quits).toBe(1));
  expect(desktop.dialogs.showMessage).toHaveBeenCalledTimes(1);
  expect([live.length, accounted]).toEqual([0, 1]);
});

test("what couldn't be stopped is asked about again, and quitting can still be cancelled", async () => {
  live = [RUN];
  // After the stop this run remains, together with a process that it left behind. The next
  // question has to name both.
  stubborn = [{ ...RUN, status: "stopping", leftProcesses: [{ pid: 4711, name: "node" }] }];
  await start();
  // First button 0, which stops the runs, then button 2, which cancels the second question. A
  // further question would get 1.
  const answers = [0, 2];
  desktop.dialogs.showMessage = vi.fn(async () => answers.shift() ?? 1);
  desktop.life.quit();
  // Both answers are used up once the second question was shown.
  await vi.waitFor(() => expect(answers).toEqual([]));
  expect(desktop.dialogs.showMessage).toHaveBeenLastCalledWith(
    expect.objectContaining({
      message: "Not everything could be stopped. 1 agent run is still running.",
      detail: expect.stringContaining("codex on TASK-0007 (stopping): node (pid 4711)"),
    }),
  );
  expect([desktop.quits, accounted]).toEqual([0, 0]);
});

test("a question that can't be shown doesn't trap the operator", async () => {
  expectMessages("quit prompt could not be shown");
  live = [RUN];
  await start();
  desktop.dialogs.showMessage = () => Promise.reject(new Error("no screen"));
  desktop.life.quit();
  await vi.waitFor(() => expect(desktop.quits).toBe(1));
  // Nobody could agree to stopping the run, so it is still live when the application quits.
  expect(live).toHaveLength(1);
});

describe("drift notices", () => {
  const notify = (payload: unknown) => desktop.request("desktop:notifyDrift", [payload]);

  test("a click brings the window forward and names the task", async () => {
    await start();
    await expect(
      notify({
        title: `Drift\n${"x".repeat(200)}`,
        body: " \n ",
        taskId: "TASK-7",
        kind: "conflict",
      }),
    ).resolves.toEqual({ ok: true });
    // The title sent has 206 characters, "Drift", a line break and 200 more, and is cut to 120.
    expect(desktop.notices[0]?.title).toHaveLength(120);
    desktop.notices[0]?.onClick();
    await vi.waitFor(() => expect(mainWindow().pushes).toHaveLength(1));
    expect(mainWindow().pushes[0]).toEqual({
      channel: "notification:open",
      payload: { taskId: "TASK-7" },
    });
    // The title is new, but task and kind are those of the notice just shown, and that is enough
    // to hold it back.
    await expect(notify({ title: "Again", taskId: "TASK-7", kind: "conflict" })).resolves.toEqual({
      ok: false,
      reason: "throttled",
    });
  });

  test("nothing the page sends is an error", async () => {
    await start();
    await expect(notify(null)).resolves.toEqual({ ok: false });
    // A title that consists only of a line break counts as missing, so there is nothing to show.
    // The page gets an answer and not an error.
    await expect(notify({ title: "\n", body: 7 })).resolves.toEqual({ ok: false });
    // Changed only after the start, so the desktop's support has to be asked at each request.
    desktop.system.noticesSupported = () => false;
    await expect(notify({ title: "Drift" })).resolves.toEqual({ ok: false, reason: "unsupported" });
  });
});
