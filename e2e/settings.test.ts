/*
 * Drives the Settings page of a running application and compares what it shows with the files on
 * disk and the answers of the main process. Each test gets its own machine with an empty board
 * folder, which is closed afterwards, so approvals and sign-ins don't reach the next test. The
 * board has to exist before openSettings opens the application on it.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { confirmSignIn, useService } from "./hostedService.js";
import { openKeyring } from "./keyring.js";
import { type Machine, openMachine, openOnBoard, type RunningApp } from "./machine.js";

let machine: Machine;
let board: string;
beforeEach(async () => {
  machine = await openMachine();
  board = join(machine.home, "board");
  await mkdir(board);
});
afterEach(() => machine.close());

async function openSettings(): Promise<RunningApp> {
  const app = await machine.start();
  await openOnBoard(app, board, { address: "#/settings" });
  return app;
}

test("shows a command of 2,000 characters completely, and starts an agent only with the approved one", async () => {
  // Writes its arguments to a file when it runs, so the lack of that file at the end shows that
  // the command wasn't started.
  await machine.installProgram("vendor", `echo "$@" > "${machine.home}/opened"`);
  const app = await openSettings();
  const { page } = app;
  // 7 characters for "vendor ", 398 × 5 = 1,990 for the repeated word and 3 for "end" make exactly
  // 2,000.
  const command = `vendor ${"long ".repeat(398)}end`;
  await app.ask("saveAgentProfile", {
    boardFolderPath: board,
    agent: { name: "Vendor", launchCommand: command },
  });
  await page.getByRole("button", { name: "Refresh agents" }).click();
  const card = page.getByRole("article", { name: "Vendor" });
  await card.getByText(command).waitFor();
  await card.getByText("handoff only").waitFor();
  await card.getByRole("button", { name: "Approve this command" }).click();
  await card.getByText("auto-open ready").waitFor();

  const agents = join(board, ".tavrin", "agents.json");
  // Only the last letter changes and the length stays the same, so a comparison of a shortened
  // command would miss it.
  await writeFile(agents, (await readFile(agents, "utf8")).replace(" end", " eng"));
  await page.getByRole("button", { name: "Refresh agents" }).click();
  await card.getByText("Custom command NOT approved").waitFor();
  await card.getByRole("button", { name: "Test open" }).click();
  await page.getByText(/^Vendor's custom launch command is not operator-approved/).waitFor();
  await expect(readFile(join(machine.home, "opened"))).rejects.toThrow("ENOENT");
  await app.quit();
});

test("shows the main process's state of the account, even after leaving Settings", async () => {
  const service = await useService(machine);
  await openKeyring(machine);
  const app = await openSettings();
  const account = app.page.getByRole("region", { name: "Account" });
  await account.getByText("Not signed in").waitFor();
  await account.getByRole("button", { name: "Continue in browser" }).click();
  await account.getByText("Finish in your browser").waitFor();
  await confirmSignIn(machine, service);
  await account.getByText("Signed in as ada@example.com.").waitFor();

  await app.page.keyboard.press("Control+1");
  // The region must be gone first. Otherwise the next wait could look at the old one, which didn't
  // have to ask for the state again.
  await account.waitFor({ state: "detached" });
  await app.page.keyboard.press("Control+,");
  await account.getByText("✓ Signed in").waitFor();
  await account.getByRole("button", { name: "Sign out" }).click();
  await account.getByText("Not signed in").waitFor();
  expect(await app.ask("authStatus")).toMatchObject({ signedIn: false });
  await app.quit();
});
