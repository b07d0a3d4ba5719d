import { mkdir, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Machine, openMachine, type RunningApp } from "./machine.js";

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

test("one press leads from the first window to an open board", async () => {
  const bin = join(machine.home, "bin");
  await mkdir(bin);
  await writeFile(join(bin, "codex"), "#!/bin/sh\nexit 0\n", { mode: 0o755 });
  machine.environment.PATH = `${bin}:${machine.environment.PATH}`;

  const app = await machine.start();
  await app.page.getByText("— found · needs login").waitFor();
  await app.page.getByText(board).waitFor();
  await press(app, "Not now");
  await app.page.getByRole("heading", { name: "My work" }).waitFor();
  await app.ask("createTask", {
    ...{ folderPath: board, title: "First", objective: "Begin" },
    ...{ owner: "codex", reviewer: "operator", governor: "operator" },
  });
  await app.quit();

  // A drive that isn't plugged in: the board is out of reach, and nothing takes its place.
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

  // Disconnected means disconnected, also after a restart.
  await again.page.keyboard.press("Control+,");
  await press(again, "Disconnect folder");
  await again.page.getByRole("heading", { name: /keeps a record/ }).waitFor();
  await again.quit();
  const last = await machine.start();
  await last.page.getByText("— found · needs login").waitFor();
  await last.page.waitForTimeout(1_000);
  expect(await last.page.getByText("Record kept at").count()).toBe(0);
  await press(last, /^Connect/);
  await last.page.getByText(board).waitFor();
  await last.quit();
});

test("where no folder can be made, the way leads to the choice of one, with the reason", async () => {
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
