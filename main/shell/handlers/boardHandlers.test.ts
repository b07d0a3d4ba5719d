/*
 * Tests the board requests and the folder watch with real folders and a fake desktop, whose
 * dialogs, windows and messages the tests control. A fresh data folder, desktop and shell are made
 * before each test, and one window is opened, so boards known to one test don't reach the next.
 * Requests have answers that can be awaited; watch messages have none, so those tests look at what
 * was pushed to the window and wait for fixed pauses. The watch tests count pushes cumulatively,
 * so their expected numbers depend on the order of the steps.
 */
import { chmod, mkdir, readdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { membersOf } from "../../../common/lib/json.js";
import {
  createFakeDesktop,
  type FakeDesktop,
  openPlainWindow,
} from "../../platform/testing/fakeDesktop.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeBoard } from "../../record/testing/boards.js";
import { makeTestRepository } from "../../repository/testing/testRepository.js";
import { boardWatchListeners } from "../boardWatch.js";
import { createKnownBoards } from "../knownBoards.js";
import { createMerges } from "../runningMerges.js";
import { boardHandlers } from "./boardHandlers.js";
import { registerMessageChannels, registerRequestChannels } from "./requestHandlers.js";

let desktop: FakeDesktop;
/**
 * The handlers and the watch listeners get this same object, so a test can read
 * lastConnectedBoardFolder here after one of them has set it.
 */
let shell: Parameters<typeof boardHandlers>[0];

beforeEach(async () => {
  const dataFolder = await makeFolder("user-");
  // The documents folder is named but not created, which the tests of the first board rely on.
  desktop = createFakeDesktop({ folders: { documents: path.join(dataFolder, "docs") } });
  const knownBoards = createKnownBoards();
  const merges = createMerges();
  shell = { desktop, dataFolder, knownBoards, lastConnectedBoardFolder: null, merges };
  registerRequestChannels(desktop.channels, boardHandlers(shell));
  registerMessageChannels(desktop.channels, boardWatchListeners(shell));
  await openPlainWindow(desktop);
});

/**
 * One list of boards for each open window: [[]] is one window that knows none, and [[folder]] one
 * window that knows a single board.
 */
const knownBoards = () => desktop.windows.all().map((window) => shell.knownBoards.boardsOf(window));

test("only a folder that the operator chose becomes a board", async () => {
  const folder = await makeFolder();
  const scan = (...payloads: unknown[]) => desktop.request("board:scanFolder", payloads);
  await expect(scan("board")).rejects.toThrow("scanFolder: folderPath must be an absolute path");
  await expect(scan(folder)).rejects.toThrow("isn't a board");
  // The text "true" isn't consent; the flag has to be the boolean. The checks after this one show
  // that a refusal leaves no trace, neither in the folder nor in the window's boards.
  await expect(scan(folder, { connect: "true" })).rejects.toThrow("isn't a board");
  expect(await readdir(folder)).toEqual([]);
  expect(knownBoards()).toEqual([[]]);

  expect(await scan(folder, { connect: true })).toMatchObject({ packets: [], errors: [] });
  expect(knownBoards()).toEqual([[folder]]);
  expect(shell.lastConnectedBoardFolder).toBe(folder);
  // A chosen folder that doesn't exist is an error and isn't created, and the window's earlier
  // board stays known.
  await expect(scan(path.join(folder, "gone"), { connect: true })).rejects.toThrow("doesn't exist");
  expect(knownBoards()).toEqual([[folder]]);

  const identities = { boardFolderPath: folder, workspaces: [], roots: [] };
  expect(await desktop.request("board:repoIdentities", [identities])).toMatchObject({ ok: true });
  // Boards are known per window, so the same request that succeeded in the first window is refused
  // in the second.
  const other = { window: await openPlainWindow(desktop) };
  expect(await desktop.request("board:repoIdentities", [identities], other)).toEqual({
    ok: false,
    reason: "not a board this window opened",
  });
});

test("a repository becomes a board only after a question, and a board in one opens as before", async () => {
  const files = { "queue/worker.ts": "export {};\n" };
  const { top } = makeTestRepository(path.join(await makeFolder(), "shop"), files);
  const inside = path.join(top, "notes");
  await mkdir(inside);
  // Sets the paths that the folder dialog gives and the buttons that the questions get, in order,
  // and forgets earlier message boxes, so that each call sees just its own questions.
  const pick = (paths: string[], ...buttons: number[]) => {
    desktop.answers.paths = paths;
    desktop.answers.buttons = buttons;
    desktop.messageBoxes.length = 0;
    return desktop.request("board:pickFolder");
  };
  const other = await makeFolder();
  // Button 0 leads back to the folder dialog. The repository and a folder inside it each raise a
  // question, and the third folder is taken without one, so three paths make two message boxes.
  expect(await pick([top, inside, other], 0, 0)).toBe(other);
  expect(desktop.messageBoxes.map(({ detail }) => detail)).toEqual([
    expect.stringContaining("kept apart from code"),
    expect.stringContaining(`the repository ${top}`),
  ]);
  // Button 1 accepts the repository itself. With no button prepared, as in the next step, the
  // choice ends in null.
  expect(await pick([top], 1)).toBe(top);
  expect(await pick([top])).toBeNull();
  // Picking a folder gives back its path but doesn't make it a board; that still takes a scan with
  // connect.
  await expect(desktop.request("board:scanFolder", [top])).rejects.toThrow("isn't a board");
  // With this folder inside, the repository already counts as a board, so it is picked without a
  // question.
  await mkdir(path.join(top, ".tavrin"));
  expect(await pick([top])).toBe(top);
  expect(desktop.messageBoxes).toEqual([]);
});

test("the first board needs no question", async () => {
  // The fallback in the data folder. It is used first because the documents folder doesn't exist
  // yet, and once that folder is created the board goes there.
  const elsewhere = { ok: true, folder: path.join(shell.dataFolder, "board") };
  expect(await desktop.request("board:connectDefaultBoard")).toEqual(elsewhere);
  await mkdir(desktop.facts.folder("documents"));
  const folder = path.join(desktop.facts.folder("documents"), "Ostrand");
  expect(await desktop.request("board:connectDefaultBoard")).toEqual({ ok: true, folder });
  expect(await readdir(folder)).toEqual([]);
  // The same folder was accepted a moment ago. Now that it is a repository without a board in it,
  // the fallback is used again.
  makeTestRepository(folder, { "README.md": "hello\n" });
  expect(await desktop.request("board:connectDefaultBoard")).toEqual(elsewhere);
  desktop.facts.folders.documents = path.join(shell.dataFolder, "Dropbox");
  expect(await desktop.request("board:connectDefaultBoard")).toEqual(elsewhere);
});

test("a Mac's first board stays out of the documents, unless it lies there already", async () => {
  desktop.facts.platform = "darwin";
  const connect = () => desktop.request("board:connectDefaultBoard");
  expect(await connect()).toEqual({ ok: true, folder: path.join(shell.dataFolder, "board") });
  const folder = path.join(desktop.facts.folder("documents"), "Ostrand");
  // The queue folder makes this count as a board that is already there, and an existing board wins
  // over the rule that keeps a Mac's first board out of the documents.
  await mkdir(path.join(folder, "queue"), { recursive: true });
  expect(await connect()).toEqual({ ok: true, folder });
});

test("a reference that an agent wrote never starts a program", async () => {
  const folder = await makeFolder();
  const at = (name: string) => path.join(folder, name);
  await writeFile(at("run"), "#!/bin/sh\n");
  await chmod(at("run"), 0o755);
  await writeFile(at("a.desktop"), "[Desktop Entry]\n");
  // A harmless name that leads to a launcher: the reference has to be judged by the link's target,
  // which is why notes.md is refused as .desktop below.
  await symlink(at("a.desktop"), at("notes.md"));
  await writeFile(at("report.pdf"), "");
  // The executable bit alone doesn't refuse a document: this file is opened further down, as some
  // file systems mark everything executable.
  await chmod(at("report.pdf"), 0o755);
  // Neither name ends in a known document type: the first seems to have the extension ".2", the
  // second has none. For such names the executable bit decides.
  for (const name of ["install-1.2", ".hidden"]) await writeFile(at(name), "", { mode: 0o755 });
  await writeFile(at("a.out"), "\x7fELF", { mode: 0o755 });
  await symlink(at("run"), at("run.md"));
  const open = (reference: unknown) => desktop.request("board:openReference", [reference]);
  // Each pair is a name and the reason shown in the error. The first six files don't exist, so
  // they are refused by name alone, whatever the case. "tool.exe. " loses its trailing dot and
  // space first, as Windows would drop them, and is refused as .exe.
  const refused: [string, string][] = [
    ["tool.EXE", ".exe"],
    ["tool.exe. ", ".exe"],
    [".bat", ".bat"],
    ["Tool.AppImage", ".appimage"],
    ["report.terminal", ".terminal"],
    ["installer.run", ".run"],
    ["run", "executable file"],
    ["run.md", "executable file"],
    ["install-1.2", "executable file"],
    [".hidden", "executable file"],
    ["a.out", "executable file"],
    ["notes.md", ".desktop"],
  ];
  for (const [name, shown] of refused) {
    await expect(open(at(name))).rejects.toThrow(
      `openReference: refusing to launch an executable/script (${shown}).`,
    );
  }
  await expect(open(" ")).rejects.toThrow("openReference: reference must be a non-empty string");
  // A web address is opened as an address even if it ends in .exe, and so it doesn't appear among
  // the opened paths below.
  expect(await open("https://example.com/setup.exe")).toBe(true);
  expect(await open(at("report.pdf"))).toBe(true);
  expect(await open(folder)).toBe(true);
  expect(desktop.openedPaths).toEqual([at("report.pdf"), folder]);
});

test("a boundary for an agent's id stops a dispatch that is sent with its label", async () => {
  const boardFolderPath = await makeBoard();
  // The rule names the agent by its id, while the payload below carries a label in agent and the
  // id in agentId. Comparing the label alone would miss the rule and let the dispatch through.
  const rule = { id: "r", agent: "security-reviewer", kind: "*", projectId: "*", verb: "never" };
  await desktop.request("boundary:sync", [[{ ...rule, createdAt: "" }]]);
  const payload = { boardFolderPath, agent: "Security Reviewer", agentId: "security-reviewer" };
  await expect(desktop.request("board:dispatchPacket", [payload])).rejects.toThrow(
    "Held by your boundary (main process): Ostrand refused a local agent handoff",
  );
  await expect(desktop.request("board:dispatchPacket", [{ boardFolderPath }])).rejects.toThrow(
    "[ipc-validation] board:dispatchPacket: payload.agent",
  );
});

/**
 * What the first window has received so far, oldest first, or an empty list if no window is open.
 */
const pushes = () => desktop.opened[0]?.pushes.map(({ payload }) => payload) ?? [];
const watch = (folderPath: string, subscriptionId: string) =>
  desktop.send("board:watchFolder", [{ folderPath, subscriptionId }]);
/** Waits until the watch is active, since the request has no answer. */
const watching = (folder: string) =>
  expect
    .poll(() => shell.lastConnectedBoardFolder)
    .toBe(folder)
    .then(settled);
/**
 * The folder is recorded as connected shortly before its changes are heard, so a write right after
 * that could be missed.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 100));
/**
 * Long enough for a burst to be gathered and pushed. It is also how the tests show that nothing
 * more arrives, since a missing push can't be awaited.
 */
const quiet = () => new Promise((resolve) => setTimeout(resolve, 500));

test("a burst of changes makes one push, and a replaced file is still watched", async () => {
  const board = await makeBoard();
  const packet = path.join(board, "queue", "TASK-0001-a.md");
  watch(board, "board-watch-1");
  await watching(board);
  for (let write = 0; write < 10; write++) await writeFile(packet, `${write}`);
  await quiet();
  expect(pushes()).toMatchObject([{ folderPath: board, filename: "queue/TASK-0001-a.md" }]);

  // Many editors save this way. The rename puts another file in the packet's place, so a watch
  // tied to the old file would miss the write that follows. The burst, the replacement and that
  // write make three pushes.
  await writeFile(`${packet}.new`, "new");
  await rename(`${packet}.new`, packet);
  await quiet();
  await writeFile(packet, "after the rename");
  await quiet();
  expect(pushes()).toHaveLength(3);

  // This folder is made after the watch began, so its file is heard only if new subfolders are
  // watched too. It brings the count to four.
  await mkdir(path.join(board, "inbox", "codex"));
  await writeFile(path.join(board, "inbox", "codex", "a.md"), "");
  await quiet();
  expect(pushes().at(-1)).toMatchObject({ filename: "inbox/codex/a.md" });

  // Writes that the page isn't told of: the board's own record, a folder outside the watched ones,
  // and names that don't end in a lower-case .md. The count has to stay at four.
  const unheard = [".tavrin/events.md", "docs/a.md", "queue/a.MD", "queue/a.txt"];
  for (const name of unheard) await writeFile(path.join(board, name), "");
  await quiet();
  expect(pushes()).toHaveLength(4);
});

test("the watch follows the newest subscription and ends with the page", async () => {
  const [a, b] = [await makeBoard(), await makeBoard()];
  // Writes to one board and returns the number of pushes for this file name from both boards so
  // far. The random content makes each write a real change.
  const change = async (board: string) => {
    await writeFile(path.join(board, "handoffs", "a.md"), String(Math.random()));
    await quiet();
    return pushes().filter((push) => membersOf(push).filename === "handoffs/a.md").length;
  };
  watch(a, "1");
  await watching(a);
  // The page reads the board once more, because of what was written before the watch began.
  await quiet();
  expect(pushes()).toMatchObject([{ folderPath: a, filename: "queue" }]);
  // The second subscription takes over, so a change in the first board adds nothing and one in the
  // second makes the count 1.
  watch(b, "2");
  await watching(b);
  expect(await change(a)).toBe(0);
  expect(await change(b)).toBe(1);
  // Ending the newest subscription brings the earlier one back, so the first board is heard again
  // and the count becomes 2.
  desktop.send("board:unwatchFolder", [{ subscriptionId: "2" }]);
  await watching(a);
  expect(await change(a)).toBe(2);
  // A new page in the window ends its subscriptions, although none was cancelled, so the count
  // stays at 2.
  desktop.opened[0]?.load("app:new");
  expect(await change(a)).toBe(2);
});

test("a folder that is no board is not watched, and stays as it is", async () => {
  // A watch message has no answer, so the warning is the sign that it was refused. Two are
  // expected: one for the relative path and one for the folder that isn't connected.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const folder = await makeFolder();
  watch("queue", "1");
  watch(folder, "1");
  await expect.poll(() => warn.mock.calls.length).toBe(2);
  expect(await readdir(folder)).toEqual([]);
  expect(knownBoards()).toEqual([[]]);
  warn.mockRestore();
  // The same folder can be watched once the operator has connected it, which shows that the
  // earlier refusal was about consent and not about the folder.
  await desktop.request("board:scanFolder", [folder, { connect: true }]);
  watch(folder, "1");
  await settled();
  await writeFile(path.join(folder, "queue", "a.md"), "");
  await quiet();
  expect(pushes()).toHaveLength(1);
  await rm(folder, { recursive: true });
});
