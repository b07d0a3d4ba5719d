/*
 * Takes one custom agent through the running app: its launch command is saved, approved by the
 * operator and then changed on disk, after which the app must refuse to start it. The installed
 * `vendor` program leaves a file behind when it runs, so the missing file at the end proves that
 * nothing was started.
 */
import { mkdtemp, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openOnBoard, sharedMachine } from "./machine.js";

test("shows a command of 2,000 characters completely, and starts an agent only with the approved one", async () => {
  const machine = await sharedMachine();
  await machine.installProgram("vendor", `echo "$@" > "${machine.home}/opened"`);
  const app = await machine.running();
  const board = await mkdtemp(join(machine.home, "board-"));
  await openOnBoard(app, board, { address: "#/settings" });
  const { page } = app;
  // Makes exactly 2,000 characters: 7 for "vendor ", 398 × 5 = 1,990 for the middle, and 3 for
  // "end".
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
  // Changes only the last character of the command, so a comparison of shortened commands would
  // miss it.
  await writeFile(agents, (await readFile(agents, "utf8")).replace(" end", " eng"));
  await page.getByRole("button", { name: "Refresh agents" }).click();
  await card.getByText("Custom command NOT approved").waitFor();
  await card.getByRole("button", { name: "Test open" }).click();
  await page.getByText(/^Vendor's custom launch command is not operator-approved/).waitFor();
  await expect(readFile(join(machine.home, "opened"))).rejects.toThrow("ENOENT");
});
