/*
 * Checks that working notes survive whatever ends or replaces the page that holds them. One test
 * writes two messages and takes them through a reload, killed processes, and a return to
 * `localStorage` as the only store. Each stage needs the notes that the one before left behind.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import { endProcess, type Machine, openOnBoard, type RunningApp } from "./machine.js";
import { createTask, enterNotes, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;

beforeEach(async () => {
  ({ machine, board } = await openWorkshop(["true"]));
});
afterEach(() => machine.close());

/**
 * Waits until the message is shown, so that a reload or a crash right afterwards can't come before
 * the page has taken it.
 */
async function say({ page }: RunningApp, text: string): Promise<void> {
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill(text);
  await message.press("Enter");
  await page.getByText(text, { exact: true }).waitFor();
}

/** Restarts the app and opens the working notes from before. */
async function startOnNotes(): Promise<RunningApp> {
  const app = await machine.start();
  await app.page.getByRole("button", { name: "My work" }).click();
  await enterNotes(app);
  return app;
}

test("keeps working notes after a reload, a crash and an update from an earlier version", async () => {
  let app = await machine.start();
  await createTask(app, board, "codex");
  await openOnBoard(app, board);
  await enterNotes(app);
  await say(app, "Upwards.");
  await app.page.reload();
  await say(app, "Downwards.");
  // Each line begins with a process number, and `parseInt` stops at the first character that isn't
  // a digit: "4312 app" gives 4312.
  for (const line of await machine.processes()) endProcess(Number.parseInt(line, 10));
  await app.exited;

  app = await startOnNotes();
  await app.page.getByText("Upwards.", { exact: true }).waitFor();
  await app.page.getByText("Downwards.", { exact: true }).waitFor();
  // Simulates notes from a version that didn't store them in files.
  await app.page.evaluate(async (projectsKey) => {
    // Values under the projects key are gathered into one object, keyed by what follows the key
    // and one separator. With the key "abc", "abc:7" becomes the entry "7". Other values are
    // copied unchanged.
    const projects: Record<string, unknown> = {};
    for (const [key, text] of (await window.tavrin?.loadPageValues())?.values ?? []) {
      if (!key.startsWith(projectsKey)) localStorage.setItem(key, text);
      else projects[key.slice(projectsKey.length + 1)] = JSON.parse(text);
    }
    localStorage.setItem(projectsKey, JSON.stringify(projects));
    localStorage.removeItem("corvane.valuesInFilesSince");
  }, PROJECTS_KEY);
  await app.quit();
  // With the files gone, the next start can find the notes only in `localStorage`.
  await rm(join(machine.home, ".config", "Ostrand", "page"), { recursive: true });

  app = await startOnNotes();
  await app.page.getByText("Downwards.", { exact: true }).waitFor();
  expect((await app.ask("loadPageValues")).unsaved).toEqual([]);
  await app.quit();
});
