import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { makeTestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openMachine, pickRepository, type RunningApp } from "./machine.js";
import { prepareRuns, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
beforeEach(async () => {
  machine = await openMachine();
  board = join(machine.home, ".config", "Ostrand", "board");
});
afterEach(() => machine.close());

const press = (app: RunningApp, name: string | RegExp) =>
  app.page.getByRole("button", { name }).click();
const address = (app: RunningApp) => new URL(app.page.url()).hash;

test("leads with the main button from the first window to a working agent, and keeps the board", async () => {
  await machine.installProgram("codex", printReturn);
  await prepareRuns(machine);
  const repository = makeTestRepository(join(machine.home, "shop"), { "README.md": "hello\n" });

  const app = await machine.start();
  await app.page.getByText("— found · sign-in or API key found").waitFor();
  await app.page.getByText(board).waitFor();
  await press(app, "Connect 1 agent");
  await press(app, /^Continue/);
  await press(app, /^Choose later/);
  await app.page.getByRole("main").getByRole("button", { name: "New task" }).click();
  await press(app, "Create task");
  await press(app, "Start this task → Codex");
  await pickRepository(app, repository.top);
  await press(app, /^Run Codex now/);
  await app.page.getByText("“Sorted”").waitFor();
  await app.quit();

  // As if the drive weren't connected: the board can't be reached, and no other one replaces it.
  await rename(board, `${board}-away`);
  const without = await machine.start();
  const reason = without.page.getByRole("alert");
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();
  await press(without, /^Connect/);
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();
  await press(without, "Not now");
  await without.page.getByRole("heading", { name: "Where should the record be kept?" }).waitFor();
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();
  await without.quit();

  await rename(`${board}-away`, board);
  const again = await machine.start();
  await again.page.getByText("TASK-0001").first().waitFor();

  // After disconnecting, the board isn't opened again, even after a restart.
  await again.page.keyboard.press("Control+,");
  await press(again, "Disconnect folder");
  await again.page.getByRole("heading", { name: /keeps a record/ }).waitFor();
  await again.quit();
  const last = await machine.start();
  await last.page.getByText("— found · sign-in or API key found").waitFor();
  await last.page.waitForTimeout(1_000);
  expect(await last.page.getByText("Record kept at").count()).toBe(0);
  const agents = join(board, ".tavrin", "agents.json");
  const changed = (await readFile(agents, "utf8")).replace('"launchHint": "', '"launchHint": "My ');
  await writeFile(agents, changed);
  await press(last, /^Connect/);
  await last.page.getByText("Repaired 1 agent bridge default.").waitFor();
  await last.page.getByText(board).waitFor();
  await last.quit();
});

test("asks for a folder, with the reason, if none can be created", async () => {
  await mkdir(join(board, ".."), { recursive: true });
  await writeFile(board, "");
  const app = await machine.start();
  await app.page
    .getByRole("alert")
    .getByText(/a file of that name is there/)
    .waitFor();
  await press(app, "Not now");
  await app.page.getByRole("heading", { name: "Where should the record be kept?" }).waitFor();
  await app.page.getByText(/a file of that name is there\. Nothing was changed\./).waitFor();
  expect(address(app)).toBe("#/setup");
  await app.quit();
});
