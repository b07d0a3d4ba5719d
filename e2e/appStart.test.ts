/*
 * Starts the app under difficult conditions: twice at once, without a display, with an unusable
 * profile, after a crash, beside a leftover browser, and after its temporary files were deleted.
 * The tests turn on the browser's profile folder and the Singleton entries by which it notices
 * another instance. Starts that share a machine get their own configuration folder where they must
 * not meet. Tests that need another temporary folder or an unused profile open a separate machine.
 */
import { spawn } from "node:child_process";
import { mkdir, readdir, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import { endProcess } from "../tools/testFolders.js";
import {
  clickToClose,
  type Machine,
  openMachine,
  openOnBoard,
  type RunningApp,
  waitFor,
} from "./machine.js";
import { createTask, enterNotes, openTaskForm } from "./workshop.js";

let machine: Machine;
beforeAll(async () => {
  machine = await openMachine();
  // The browser would end at once, because it makes a socket there, whose path can't be so long.
  machine.environment.TMPDIR = join(machine.home, "t".repeat(100));
  await mkdir(machine.environment.TMPDIR);
});
afterAll(() => machine.close());

test("keeps one of two simultaneous starts running, and takes no pictures beside it", async () => {
  const settings = { XDG_CONFIG_HOME: join(machine.home, "simultaneous") };
  const starts = [machine.launch([], settings), machine.launch([], settings)];
  // Whichever start gives way has to end with 0, because it isn't a failure that the app is
  // already open.
  expect(await Promise.race(starts.map((start) => start.exited))).toBe(0);
  const running = await machine.processes();
  // The space after the number matters: without it, process 12 would also match the line of
  // process 123.
  const left = starts.filter(({ pid }) => running.some((line) => line.startsWith(`${pid} `)));
  expect(left).toHaveLength(1);
  // The same settings lead to the profile that is in use, so this start must refuse with an error
  // instead of giving way quietly.
  const pictures = machine.launch([], {
    ...settings,
    CV_CAPTURE_BOARD: machine.home,
    CV_CAPTURE_OUT: machine.home,
  });
  expect(await pictures.exited).toBe(1);
  expect(pictures.output()).toContain("Ostrand is already running. Quit it before");
  for (const { pid } of left) endProcess(pid);
});

test("says immediately if there is no usable display or profile folder", async () => {
  const blind = machine.launch([], {
    XDG_CONFIG_HOME: join(machine.home, "blind"),
    DISPLAY: ":7777",
  });
  expect(await blind.exited).toBe(1);
  expect(blind.output()).toContain("The display :7777 doesn't answer.");

  const settings = { XDG_CONFIG_HOME: join(machine.home, "unusable") };
  const folder = join(settings.XDG_CONFIG_HOME, "Ostrand");
  await mkdir(folder, { recursive: true });
  // A file now lies where the browser's folder has to be. Unlike missing permissions, this also
  // stops a start by root.
  await writeFile(join(folder, "Browser"), "");
  const unsettled = machine.launch([], settings);
  expect(await unsettled.exited).toBe(1);
  expect(unsettled.output()).toContain(`Ostrand keeps its settings in ${folder}, and can't write`);
});

test("starts at once after a crash, with the words from before, even of an earlier version", async () => {
  // After an earlier crash, the computer was renamed.
  const profile = join(machine.home, ".config", "Ostrand", "Browser");
  await mkdir(profile, { recursive: true });
  // Chromium's lock is a link that names the computer and the process, here "old-name" and 1234.
  // It doesn't simply take over a lock that names another computer.
  await symlink("old-name-1234", join(profile, "SingletonLock"));
  const first = await machine.start();
  const board = join(machine.home, "board");
  await mkdir(board);
  await createTask(first, board, "codex");
  await openOnBoard(first, board);
  await enterNotes(first);
  await say(first, "Upwards.");
  await first.page.reload();
  await say(first, "Downwards.");
  await openTaskForm(first.page);
  await first.page.keyboard.type("Not sent yet");
  // The app is killed next, so the typed words must have reached the files by then.
  await expect.poll(() => first.ask("loadPageValues")).toMatchObject({ unsaved: [] });
  // Its browser is still ending when the next one starts.
  process.kill(first.pid, "SIGKILL");
  await first.exited;

  const second = await machine.start();
  await expectNotes(second, "Upwards.", "Downwards.");
  await openTaskForm(second.page);
  expect(await second.page.getByLabel("Task title").inputValue()).toBe("Not sent yet");
  // Earlier versions kept the notes in the browser's storage, and not in files.
  await second.page.evaluate(async (projectsKey) => {
    // Turns the saved values back into the earlier form. Each project now has a key of its own,
    // made of the common key, one separating character and the project's name. Earlier, one object
    // under the common key held them all.
    const projects: Record<string, unknown> = {};
    for (const [key, text] of (await window.tavrin?.loadPageValues())?.values ?? []) {
      if (!key.startsWith(projectsKey)) localStorage.setItem(key, text);
      else projects[key.slice(projectsKey.length + 1)] = JSON.parse(text);
      // The value is also given up in the files, so that after the reload the words can come only
      // from the browser's storage.
      await window.tavrin?.savePageValue({ key, text: null });
    }
    localStorage.setItem(projectsKey, JSON.stringify(projects));
    localStorage.removeItem("corvane.valuesInFilesSince");
    location.hash = "#/";
  }, PROJECTS_KEY);
  await second.page.reload();
  await expectNotes(second, "Upwards.", "Downwards.");
  await expect.poll(() => second.ask("loadPageValues")).toMatchObject({ unsaved: [] });
});

test("opens its window although a start that was killed has left an empty one", async () => {
  const other = await openMachine();
  onTestFinished(other.close);
  const profile = join(other.home, ".config", "Ostrand", "Browser");
  // A plain browser on the app's own profile holds the lock. A start that handed itself over to
  // this browser would end without showing the app.
  const options = ["--no-first-run", "--test-type", "--no-sandbox", "--app=about:blank"];
  const left = spawn("chromium", [`--user-data-dir=${profile}`, ...options], {
    env: other.environment,
    stdio: "ignore",
  });
  // The lock is a link to a name and not to an existing file, so it has to be read as a link. A
  // check that follows it would find nothing.
  const isOpen = () => readlink(join(profile, "SingletonLock")).catch(() => undefined);
  await waitFor("the empty window", isOpen);
  await other.start();
  // A process that has ended has either an exit code or a signal. If both are null, the empty
  // browser is still running.
  expect(left.exitCode ?? left.signalCode).not.toBeNull();
});

test("opens dialogs also after the system has deleted what lay unused in its temporary folder", async () => {
  const other = await openMachine();
  onTestFinished(other.close);
  // The name is short because the browser makes a socket below this folder, and the path of a
  // socket is limited in length.
  const temp = join(other.home, "t");
  await mkdir(temp);
  other.environment.TMPDIR = temp;
  const app = await other.start();
  // It leaves the sockets of running programs.
  const left = await readdir(temp, { recursive: true });
  // If the entry isn't found, the path is the temporary folder itself. rm refuses a folder without
  // the recursive option, so the test can't go on without its precondition.
  await rm(join(temp, left.find((name) => name.endsWith("/SingletonCookie")) ?? ""));
  // The answer comes only when the dialog closes, so awaiting it here would block the test.
  const picked = app.ask("pickBoardFolder");
  await clickToClose(await app.otherPage("Connect Ostrand board folder"), "Cancel");
  expect(await picked).toBeNull();
});

async function say({ page }: RunningApp, text: string): Promise<void> {
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill(text);
  await message.press("Enter");
  await page.getByText(text, { exact: true }).waitFor();
}

/**
 * Goes to "My work" first, so that the notes are opened afresh and not just found on the screen.
 */
async function expectNotes(app: RunningApp, ...texts: string[]): Promise<void> {
  await app.page.getByRole("button", { name: "My work" }).click();
  await enterNotes(app);
  for (const text of texts) await app.page.getByText(text, { exact: true }).waitFor();
}
