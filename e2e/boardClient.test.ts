/*
 * Checks that the page keeps up with a board that other programs change, lock or move away, and
 * that it stays on the board chosen last. The tests write task files directly or let a second
 * process hold the record, and then wait for the page to show the effect. The setup prepares the
 * machine, the board and a repository but doesn't start the app, because some tests need a lock, a
 * hook or stored page values in place first. The holder process keeps its lock until it is killed
 * or its input is closed.
 */
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { startHolder } from "../main/record/testing/secondWriter.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import {
  clickToClose,
  type Machine,
  openOnBoard,
  type RunningApp,
  sharedMachine,
} from "./machine.js";
import { createTask, holdHook, openTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  await machine.installProgram("codex", "echo codex 1.0");
  ({ board, repository } = await openWorkshop(["true"], {}, machine));
});

/** Writes a task directly to disk, as any other program could. */
function writeTask(folder: string, taskId: string, title: string, owner = "claude") {
  const text = `# ${taskId} - ${title}\n\nState: READY\nOwner: ${owner}\n`;
  // Returns the promise of the write, so that callers can start several at once.
  return writeFile(join(folder, "queue", `${taskId}-task.md`), text);
}

/** Opens the Board page with one task on it. */
async function startOnBoard(stored: Record<string, string> = {}): Promise<RunningApp> {
  const app = await machine.running();
  await createTask(app, board, "claude");
  await openOnBoard(app, board, { address: "#/board", stored });
  // Once this row is there, the board has been read, and whatever a test changes next is a change
  // to a board already shown.
  await task(app.page, "Sort the list").waitFor();
  return app;
}

/** A task's row on the Board page. */
function task(page: Page, title: string) {
  return page.getByRole("main").getByRole("listitem").filter({ hasText: title });
}

test("shows what other programs write, and recovers when a missing folder returns", async () => {
  const { page } = await startOnBoard();
  const numbers = ["2", "3", "4", "5", "6"];
  // All five files are written at the same time, so that the changes come as a burst. None of them
  // may be lost.
  await Promise.all(numbers.map((n) => writeTask(board, `TASK-000${n}`, `From outside ${n}`)));
  for (const n of numbers) await task(page, `From outside ${n}`).waitFor();

  await rename(board, `${board} aside`);
  // Written while the board isn't at its usual path. It has to appear after the folder returns,
  // without another change to prompt it.
  await writeTask(`${board} aside`, "TASK-0007", "Written meanwhile");
  const unread = page.getByText("Couldn't read your tasks.");
  await unread.waitFor();
  // The title is matched as a part, so "From outside 2" to "From outside 6" give 5. The tasks read
  // last stay visible beside the error.
  expect(await task(page, "From outside").count()).toBe(5);
  await rename(`${board} aside`, board);
  // The page looks for the missing board every eight seconds.
  await unread.waitFor({ state: "detached" });
  await task(page, "Written meanwhile").waitFor();
  // The folder is being watched again.
  await writeTask(board, "TASK-0008", "Written afterwards");
  await task(page, "Written afterwards").waitFor();
});

test("keeps showing the tasks while the record is busy, and can remove the lock of an ended program", async () => {
  const { page } = await startOnBoard();
  // The runs come in after the tasks.
  await task(page, "Sort the list").getByText("no process observed").waitFor();
  // The row's text includes what is known about its runs. Taken before the status above had
  // arrived, it would differ later for a reason that has nothing to do with the lock.
  const before = await task(page, "Sort the list").textContent();
  const holder = await startHolder(board);
  await writeTask(board, "TASK-0002", "Written meanwhile");
  await task(page, "Written meanwhile").waitFor();
  // Tasks and record fail separately: the new task is listed although the record can't be read.
  await page.getByText("Couldn't read the board's event log.").waitFor();
  expect(await task(page, "Sort the list").textContent()).toBe(before);

  // This signal can't be caught, so the process has no chance to give up its lock.
  holder.kill("SIGKILL");
  const banner = page.getByRole("alert").filter({ hasText: "Board writes are blocked" });
  await banner.getByText(`no longer running (pid ${holder.pid}`).waitFor();
  await page.getByRole("button", { name: "Clear stale lock" }).click();
  await banner.waitFor({ state: "detached" });
  await page.getByText("Couldn't read the board's event log.").waitFor({ state: "detached" });
  const record = await readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  expect(record).toContain(`${holder.pid}`);
});

test("a board that a crash left locked says so beside a task's actions, and on its own page", async () => {
  const app = await machine.running();
  await createTask(app, board, "claude");
  const holder = await startHolder(board);
  holder.kill("SIGKILL");
  // Waits until the process has really ended. Otherwise the page could still find it running and
  // would have no reason to offer the removal of its lock.
  await once(holder, "close");
  await openOnBoard(app, board);
  const { page } = app;
  await openTask(page);
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  await drawer.getByRole("button", { name: "Clear stale lock" }).waitFor();
  await drawer.getByRole("button", { name: "Open the working notes →" }).click();
  await drawer.waitFor({ state: "detached" });
  // Searched for in the whole page only after the drawer has gone, so that the drawer's own button
  // of the same name can't be meant.
  const clear = page.getByRole("button", { name: "Clear stale lock" });
  await clear.click();
  await clear.waitFor({ state: "detached" });
});

test("lists a new task while the repository of another one is being checked out", async () => {
  // Git runs this hook at the end of a checkout, so holding it keeps the checkout unfinished for
  // as long as the test needs. It must be set up before the task is started.
  const checkout = await holdHook(repository, "post-checkout");
  const { page } = await startOnBoard({ "corvane.sandboxRepoPath": repository.top });
  await task(page, "Sort the list").getByRole("button").click();
  await page.getByRole("button", { name: "Start it on My work" }).click();
  await page.getByRole("button", { name: /^Start this task/ }).click();
  // Only from here on is the checkout known to be under way.
  await checkout.begun();
  await page.keyboard.press("Control+n");
  const sheet = page.getByRole("dialog", { name: "New task" });
  await sheet.getByLabel("Task title").fill("Count them");
  await sheet.getByLabel("Objective").fill("Count the entries.");
  await sheet.getByRole("button", { name: "Create task" }).click();
  await sheet.waitFor({ state: "detached" });
  // The new task has to be listed before the hook is let go. If the list waited for the checkout,
  // this line would time out.
  await page.getByTestId("simpler-left-nav").getByText("Count them").waitFor();
  await checkout.goOn();
});

test("keeps the chosen board when late answers for the previous one arrive", async () => {
  const app = await startOnBoard();
  const { page } = app;
  // The folder in which the picker opens.
  const other = await mkdtemp(join(machine.home, "other-"));
  // Makes the folder a board. Writing a file doesn't create folders, so the queue folder must
  // exist before the next line.
  await app.ask("scanBoardFolder", other, { connect: true });
  await writeTask(other, "TASK-0001", "Of the other board");

  await page.evaluate(() => {
    location.hash = "#/setup";
  });
  // The lock and the new task keep the app occupied with the first board while another one is
  // being chosen.
  const holder = await startHolder(board);
  await writeTask(board, "TASK-0002", "Too late");
  await page.getByRole("button", { name: "Change folder" }).click();
  const type = async (dialog: Page, folder: string) => {
    const choice = dialog.locator("#choice");
    // A slash means that the picker has filled in its starting folder. Typing earlier could be
    // overwritten by it.
    await choice.filter({ hasText: "/" }).waitFor();
    await dialog.getByLabel("Folder", { exact: true }).fill(folder);
    await dialog.keyboard.press("Enter");
    // The picker takes a moment to follow the typed path. Connecting before that would choose the
    // previous folder.
    await expect.poll(() => choice.textContent()).toBe(folder);
  };
  const { top } = repository;
  const first = await app.otherPage("Connect Ostrand board folder");
  await type(first, top);
  await clickToClose(first, "Connect");
  await clickToClose(await app.otherPage("A board in a repository"), "Choose another folder");
  // Turning down the board in a repository must leave no board folder behind. The names are sorted
  // because their order on disk isn't fixed.
  expect((await readdir(top)).sort()).toEqual([".corvane", ".git"]);
  const picker = await app.otherPage("Connect Ostrand board folder");
  // The folder that was typed is chosen, and not the one that was open before.
  await type(picker, other);
  // Goes to the parent folder and picks the board from the list there, so choosing by option is
  // tested as well as typing.
  await type(picker, machine.home);
  await picker.getByRole("option", { name: basename(other) }).click();
  await clickToClose(picker, "Connect");
  await page.getByTestId("simpler-left-nav").getByText("Of the other board").waitFor();
  // Begins only once the new board is shown. The old task might return for just a moment, which a
  // later look would miss, so any return is kept in the page's title.
  await page.evaluate(() => {
    new MutationObserver(() => {
      if (document.body.textContent?.includes("Sort the list")) document.title = "went back";
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  // Closing its input ends the holder, and answers about the first board that were held up can now
  // arrive.
  holder.stdin.end();
  await writeTask(other, "TASK-0002", "Written afterwards");
  await page.getByTestId("simpler-left-nav").getByText("Written afterwards").waitFor();
  expect(await page.title()).not.toBe("went back");
});
