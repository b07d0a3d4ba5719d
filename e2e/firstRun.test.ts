import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { makeTestRepository } from "../main/repository/testing/testRepository.js";
import {
  type Machine,
  openMachine,
  pickRepository,
  prepareRuns,
  type RunningApp,
} from "./machine.js";
import { printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
/** Each test begins on a machine on which Ostrand has never run. */
beforeEach(async () => {
  machine = await openMachine();
  onTestFinished(machine.close);
  board = join(machine.home, ".config", "Ostrand", "board");
  await machine.installProgram("codex", printReturn);
  prepareRuns(machine);
});

const press = (app: RunningApp, name: string | RegExp) =>
  app.page.getByRole("button", { name }).click();
const address = (app: RunningApp) => new URL(app.page.url()).hash;

/** Opens the page as after a start. */
async function openAgain({ page }: RunningApp): Promise<void> {
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => {
    location.hash = "";
    location.reload();
  });
  await loaded;
}

test("leads with the main button from the first window to a working agent, and keeps the board", async () => {
  const repository = makeTestRepository(join(machine.home, "shop"), { "README.md": "hello\n" });
  const first = await machine.running();
  await first.page.getByText("— found · sign-in or API key found").waitFor();
  await first.page.getByText(board).waitFor();
  await first.page.setViewportSize({ width: 900, height: 700 });
  await press(first, "Connect 1 agent");
  // In a small window, the way on is in sight too, and the Enter key takes it.
  const next = first.page.getByRole("button", { name: /^Continue/ });
  await next.and(first.page.locator(":focus")).waitFor();
  const { y = 700 } = (await next.boundingBox()) ?? {};
  expect(y).toBeLessThan(670);
  await first.page.keyboard.press("Enter");
  await press(first, /^Choose later/);
  await first.page.getByRole("main").getByRole("button", { name: "New task" }).click();
  await press(first, "Create task");
  await press(first, "Start this task → Codex");
  await pickRepository(first, repository.top);
  // The repository has no checks, and the copy that is made next would lack them too.
  await first.page.getByRole("button", { name: "Set up checks" }).waitFor();
  await press(first, "Start this task → Codex");
  await press(first, /^Run Codex now/);
  await first.page.getByText("“Sorted”").waitFor();
  await first.quit();

  // As if the drive weren't connected: the board can't be reached, and no other one replaces it.
  await rename(board, `${board}-away`);
  const app = await machine.start(["--new-task"]);
  const { page } = app;
  const reason = page.getByRole("alert");
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();
  await reason.getByText(board).waitFor();
  await reason.getByText(/opens by itself/).waitFor();
  expect(address(app)).toBe("#/welcome");
  expect(await page.getByRole("dialog").count()).toBe(0);
  await press(app, /^Connect/);
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();
  await press(app, "Not now");
  await page.getByRole("heading", { name: "Where should the record be kept?" }).waitFor();
  await reason.getByText(/doesn’t exist|doesn't exist/).waitFor();

  // The board appears by itself when its drive is back.
  await rename(`${board}-away`, board);
  await page.getByText("TASK-0001").first().waitFor();
  // Now the form opens that the start asked for.
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");

  // After disconnecting, the board isn't opened by itself again.
  await page.keyboard.press("Control+,");
  await press(app, "Disconnect folder");
  await page.getByRole("heading", { name: /keeps a record/ }).waitFor();
  await openAgain(app);
  await page.getByText("— found · sign-in or API key found").waitFor();
  await page.waitForTimeout(1_000);
  expect(await page.getByText("Record kept at").count()).toBe(0);
  const agents = join(board, ".tavrin", "agents.json");
  const changed = (await readFile(agents, "utf8")).replace('"launchHint": "', '"launchHint": "My ');
  await writeFile(agents, changed);
  // The message disappears after a few seconds.
  const message = page.getByText("Repaired 1 agent bridge default.");
  await Promise.all([message.waitFor(), press(app, /^Connect/)]);
  await page.getByText(board).waitFor();
});

test("asks for a folder, with the reason, if none can be created", async () => {
  await mkdir(join(board, ".."), { recursive: true });
  await writeFile(board, "");
  const app = await machine.running();
  await app.page
    .getByRole("alert")
    .getByText(/a file of that name is there/)
    .waitFor();
  await press(app, "Not now");
  await app.page.getByRole("heading", { name: "Where should the record be kept?" }).waitFor();
  await app.page.getByText(/a file of that name is there\. Nothing was changed\./).waitFor();
  expect(address(app)).toBe("#/setup");
});

test("names the line for which Claude Code ignores its settings, and connects once it is gone", async () => {
  await machine.installProgram("claude", "exit 0");
  const folder = join(machine.home, "claude");
  machine.environment.CLAUDE_CONFIG_DIR = folder;
  const settings = join(folder, "settings.json");
  await mkdir(folder);
  await writeFile(settings, '{\n  // Mine\n  "model": "opus"\n}\n');
  const app = await machine.running();
  await app.page.getByText("~/claude/settings.json").waitFor();
  await press(app, /^Connect/);
  await app.page.getByText(`${settings}: not valid JSON in line 2`).first().waitFor();
  await app.page.getByText("Mend the file, then press Connect my agents.").waitFor();
  await app.page.getByText(/ignores its whole settings file/).waitFor();
  await writeFile(settings, '{\n  "model": "opus"\n}\n');
  await press(app, "Connect my agents");
  await app.page.getByText("Guard installed in Claude Code.").waitFor();
});
