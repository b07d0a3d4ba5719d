import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp } from "./machine.js";
import { createTask, enterNotes, openListWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  ({ machine, board, repository } = await openListWorkshop());
});
afterEach(() => machine.close());

/** The working notes of a new task for Codex. */
async function openNotes(): Promise<RunningApp> {
  const app = await machine.start();
  app.page.setDefaultTimeout(60_000);
  await createTask(app, board, "codex");
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  await enterNotes(app);
  return app;
}

test("a task has one page, which keeps what was said and what wasn't sent yet", async () => {
  const app = await openNotes();
  const { page } = app;
  const thread = page.getByRole("region", { name: "Task thread" });
  const address = page.url();
  await thread.getByText("Sort the list as docs/report.md says.").waitFor();
  await thread.getByText("Repo attached").waitFor();

  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill("Downwards, please.");
  await message.press("Enter");
  await thread.getByText("Downwards, please.").waitFor();
  await message.fill("And keep the");

  await page.keyboard.press("Control+1");
  await enterNotes(app);
  expect(page.url()).toBe(address);
  await page.reload();
  await thread.getByText("Downwards, please.").waitFor();
  expect(await message.inputValue()).toBe("And keep the");

  const log = await app.ask("missionLoadMostRecent", board);
  expect(log?.transmissions.map(({ text }) => text)).toEqual([
    "Sort the list as docs/report.md says.",
    "Downwards, please.",
  ]);
  await app.quit();
});
