/*
 * Damages, removes and restores a board's record on disk while the app shows it, and checks what
 * the page says and which repairs it offers. Each test gets a new board on a shared machine, so
 * apps go on running while boards change. `openRecord` leads to the page, and `verify` presses the
 * button and returns the verdict of that very check. The long test goes through one kind of damage
 * after another and repairs or restores the record each time, so its steps can't be reordered
 * freely.
 */
import { appendFile, cp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { openBoardFolder } from "../main/record/boardPathSafety.js";
import { copyBoard } from "../main/record/testing/boards.js";
import { writeLongLog } from "../main/record/testing/longLog.js";
import { runWriter } from "../main/record/testing/secondWriter.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;

// The machine is shared and the board is not, so damage done in one test can't reach another.
beforeEach(async () => {
  machine = await sharedMachine();
  ({ board } = await openWorkshop(["true"], {}, machine));
});

async function openRecord(): Promise<RunningApp> {
  const app = await machine.running();
  await openOnBoard(app, board, { address: "#/chain" });
  return app;
}

/**
 * Clicks the button, and returns what the page says about the record when the check has finished.
 */
async function verify(page: Page): Promise<string> {
  const status = page.locator(".figures [aria-live]");
  // The page may be checking by itself when it opens. The click has to wait until that is over.
  await status.getByText("Checking").waitFor({ state: "detached" });
  const button = page.locator(".page-header").getByRole("button", { name: "Verify chain" });
  return await status.evaluate(
    (element, pressed) => {
      // A short check could begin and end between two requests from the test, so the page itself is
      // observed.
      const verdict = new Promise<string>((resolve) => {
        // The page may have started a check of its own a moment ago.
        let isChecking = element.textContent.includes("Checking");
        // Only the change from "Checking" to another text counts as a verdict. The text that stood
        // there before the click is therefore never returned as the new result.
        new MutationObserver(() => {
          const text = element.textContent;
          if (isChecking && !text.includes("Checking")) resolve(text);
          isChecking = text.includes("Checking");
        }).observe(element, { subtree: true, childList: true, characterData: true });
      });
      // The click comes after the observer is in place, so even a very short check is seen.
      if (pressed instanceof HTMLElement) pressed.click();
      return verdict;
    },
    await button.elementHandle(),
  );
}

test("checks the record without false alarms while others write, and distinguishes kinds of damage", async () => {
  await openBoardFolder(board, { connect: true });
  await writeLongLog(board, 5000);
  const { page } = await openRecord();

  // The flag falls when the writer ends, whether it succeeded or not, so the loop can't go on
  // forever.
  let isWriting = true;
  const writer = runWriter("append", board, { count: 40 }).finally(() => {
    isWriting = false;
  });
  let checks = 0;
  for (; isWriting; checks += 1) expect(await verify(page)).toContain("the entries still line up");
  expect((await writer).signal).toBeNull();
  // If the writer were done after a check or two, the loop would hardly have tested reading during
  // writes.
  expect(checks).toBeGreaterThan(2);
  // The 5,000 entries of the long log and the 40 of the writer make 5,040.
  expect(await verify(page)).toMatch(/^entries checked5,040Checked 5,040 entries/);

  const log = join(board, ".tavrin", "events.jsonl");
  const whole = await readFile(log, "utf8");
  const lines = whole.split("\n");
  await writeFile(log, lines.with(2, lines[2]?.replace("parser", "Parser") ?? "").join("\n"));
  // The page notices the change without being asked to check.
  await page.getByText("Line 3 of this board's record doesn't match").waitFor();
  await page.getByText("chain breaks at line 3 — review").waitFor();
  // A program killed while writing a line also leaves its lock behind.
  const repair = page.getByRole("button", { name: "Repair" });
  await writeFile(log, whole);
  // The writer is killed at its fifth entry and leaves its lock behind. The next line puts back
  // the whole log with half an entry at its end, so the damage doesn't depend on where the kill
  // struck.
  expect((await runWriter("append", board, { dieAt: 5 })).signal).toBe("SIGKILL");
  await writeFile(log, `${whole}{"id":"half`);
  expect(await verify(page)).toContain("was cut off, as by a crash");
  // The lock goes first, as the repair has to write to the record too.
  await page.getByRole("button", { name: "Clear stale lock" }).click();
  await repair.click();
  // The last digit is left open, because the count may grow a little beyond 5,040 through the
  // repair.
  await page.getByText(/Checked 5,04\d entries/).waitFor();

  // The log itself stays whole here; only the note of its end is gone, so the page must name a
  // different kind of damage.
  await rm(join(board, ".tavrin", "events.head.json"));
  expect(await verify(page)).toContain("the record of where the chain ends does not match");
  await repair.click();
  await page.getByText(/Checked 5,04\d entries/).waitFor();

  // The copy is taken while the record is whole, since the steps below restore from it twice.
  const copy = `${board}-copy`;
  await copyBoard(board, copy);
  // With the log gone there is nothing to rebuild from, so the page advises a backup instead of a
  // repair.
  await rm(log);
  expect(await verify(page)).toContain("restore the record from a backup");
  await cp(copy, board, { recursive: true });
  expect(await verify(page)).toContain("the entries still line up");
  // The files beside `.tavrin` go too, so nothing in these places still tells that there were
  // entries. The page must say so without a click.
  for (const name of [".tavrin", ".corvane-events.head.json", ".corvane-events.era.json"]) {
    // The app may be writing there at the same time, so deleting is tried several times.
    await rm(join(board, name), { recursive: true, force: true, maxRetries: 5 });
  }
  await page.getByText("Entries that were on this board's record are missing.").waitFor();
  // An alarm ends with its cause, or the operator would learn to ignore it.
  const isWhole = page.getByText("the entries still line up");
  await cp(copy, board, { recursive: true });
  await isWhole.waitFor();
  // Moving the whole folder away makes the log unreadable, which must sound different from missing
  // entries, and the alarm must end when the folder is back.
  await rename(board, `${board}-away`);
  await page.getByText("its log couldn't be read").waitFor();
  await rename(`${board}-away`, board);
  await isWhole.waitFor();
});

test("lists tasks and the latest project together, with filters and links between the entries", async () => {
  const app = await machine.running();
  await createTask(app, board, "claude");
  const missionId = await app.ask("missionGenerateId");
  const mission = { missionId, at: "2026-03-01T08:00:00.000Z" } as const;
  const init = {
    ...mission,
    type: "mission_init" as const,
    name: "Retry webhooks",
    tenantId: "quellan-local",
    projectId: "p-1",
    chainHead: "none",
  };
  // The messages are a day apart, so that a date filter can separate them. The tags in the second
  // must appear as plain text.
  for (const [transmissionId, text, dispatchedAt] of [
    ["t-1", "Back off.", "2026-03-01T09:00:00.000Z"],
    ["t-2", "Stop on <b>410</b>.", "2026-03-02T09:00:00.000Z"],
  ] as const) {
    const event = {
      type: "broadcast" as const,
      missionId,
      transmissionId,
      text,
      targets: ["claude"],
      bundle: { hash: "b", recordCount: 0, scope: "none", isPlaceholder: true },
      dispatchedAt,
      from: "operator" as const,
    };
    await app.ask("missionAppendEvent", { boardFolderPath: board, init, event });
  }
  // A line that isn't JSON must not keep the readable messages from being listed.
  await appendFile(join(board, "missions", `${missionId}.jsonl`), "not a line of a log\n");

  const { page } = await openRecord();
  const rows = page.locator(".record-row .text");
  const first = "Broadcast · Back off.";
  const second = "Broadcast · Stop on <b>410</b>.";
  const task = "Task file · Sort the list";
  // The newest entry comes first, so the message of 2 March stands above that of 1 March. Polling
  // allows for the time the page needs to load.
  await expect.poll(() => rows.allTextContents()).toEqual([task, second, first]);

  const filters = page.getByRole("complementary", { name: "Filters" });
  const entry = page.getByRole("complementary", { name: "Record" });
  await filters.getByRole("button", { name: "Signal" }).click();
  expect(await rows.allTextContents()).toEqual([second, first]);
  // A half-typed date doesn't filter yet, so both messages stay. The hint comes only when the
  // field is left.
  await filters.getByRole("textbox", { name: "To date" }).fill("2026-03");
  expect(await rows.count()).toBe(2);
  await page.keyboard.press("Tab");
  await filters.getByText("Enter the date as YYYY-MM-DD.").waitFor();
  // The end date includes its whole day: the message of 09:00 on 1 March stays, the one of 2 March
  // goes.
  await filters.getByRole("textbox", { name: "To date" }).fill("2026-03-01");
  expect(await rows.allTextContents()).toEqual([first]);

  // The arrow keys lead to the row. The links move along the messages, even if a filter hides them.
  await rows.click();
  // The open entry is the oldest message, so it has no previous row. Its next one is hidden by the
  // date filter and still has to be reached.
  await entry.getByText("genesis · no previous row").waitFor();
  await entry.getByRole("button", { name: "→ next" }).click();
  await entry.getByRole("heading", { name: second }).waitFor();
  await entry.getByText("chain head · no next row").waitFor();
  const hash = await entry.locator(".facts .measured").first().textContent();
  await entry.getByRole("button", { name: "Locate in chain" }).click();
  const located = page.getByText(`Entry ${hash} is in this list.`);
  await located.waitFor();
  // A new check replaces the note about the located entry, so the two never stand there together.
  await page.getByRole("button", { name: "Verify chain" }).click();
  await located.waitFor({ state: "detached" });

  await filters.getByRole("button", { name: "Clear all" }).click();
  await filters.getByRole("button", { name: "Board tasks" }).click();
  expect(await rows.allTextContents()).toEqual([task]);
  await filters.getByRole("button", { name: "Clear all" }).click();
  // The space in front and the capital letters imitate a pasted hash; the search must ignore both.
  await filters.getByRole("textbox", { name: "Hash search" }).fill(` ${hash?.toUpperCase()}`);
  expect(await rows.allTextContents()).toEqual([second]);
});

test("keeps saying that the record was removed, also after the next start", async () => {
  const app = await machine.running();
  // Each call creates a task and dispatches it, and so leaves an entry that the record should
  // contain.
  const start = async () => {
    const task = await createTask(app, board, "claude");
    await app.ask("dispatchPacket", { ...task, agent: "claude" });
  };
  await start();
  const backup = `${board}-backup`;
  const parts = [".tavrin/events.jsonl", ".tavrin/events.head.json"];
  parts.push(".corvane-events.head.json", ".corvane-events.era.json");
  // The copies are made before anything is removed. Copying and `rm` without `force` both fail on
  // an absent file, so they also prove that the app wrote all of these parts.
  for (const part of parts) await cp(join(board, part), join(backup, part));
  const remove = () => Promise.all(parts.map((part) => rm(join(board, part))));
  await remove();
  const { page } = await openRecord();
  const advice = page.getByText("if a backup has them, close Ostrand and put its .tavrin/events*");
  await advice.waitFor();
  // Putting the parts back must end the alarm without a click.
  for (const part of parts) await cp(join(backup, part), join(board, part));
  await page.getByText("the entries still line up").waitFor();

  await remove();
  // This start comes after the second removal, so new entries are written where the old ones are
  // gone. That must not hide the loss: the ledger and the record page both still have to report
  // it.
  await start();
  await openOnBoard(app, board, { address: "#/ledger" });
  await app.page.getByText("started tasks aren't on this record").waitFor();
  await openRecord();
  await advice.waitFor();
});
