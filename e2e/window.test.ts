import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Machine, openMachine, waitFor } from "./machine.js";

let machine: Machine;
beforeEach(async () => {
  machine = await openMachine();
});
afterEach(() => machine.close());

test("one window answers its own page, hears a second start and leaves nothing behind", async () => {
  const app = await machine.start();
  expect(await app.ask("launchFacts")).toEqual({ windowRestored: false, osMajor: "linux" });
  await expect(app.ask("slackConnectors")).rejects.toThrow(
    "Error invoking remote method 'slack:connectors': Error: This isn't part of Ostrand yet. Nothing was changed.",
  );

  const command = app.page.evaluate(
    () => new Promise((resolve) => window.tavrin?.onMenuCommand((...heard) => resolve(heard))),
  );
  const second = machine.launch(["--new-task"]);
  expect(await second.exited).toBe(0);
  expect(await command).toEqual(["new-task", "jump_list"]);

  await app.quit();
  expect(await machine.processes()).toEqual([]);
});

test("no other page reaches the main process, and the application comes back", async () => {
  const foreign = join(machine.home, "report.html");
  await writeFile(foreign, "<title>Foreign</title>");
  const app = await machine.start();

  // Whatever other page comes up asks the main process at once.
  await app.page.addInitScript(() => {
    if (location.protocol === "file:") return;
    setTimeout(() => window.tavrin?.watchBoardFolder("/", () => {}));
  });

  await app.page.evaluate((path) => {
    location.href = `file://${path}`;
  }, foreign);
  await waitFor("the refusal", () => app.output().includes("nav: blocked navigation") || undefined);
  expect(await app.ask("launchFacts")).toBeTruthy();

  for (const address of ["about:blank", "blob:"]) {
    const refusals = () => app.output().split("ipc: dropped 'board:watchFolder'").length;
    const before = refusals();
    await app.page.evaluate((to) => {
      location.href = to === "blob:" ? URL.createObjectURL(new Blob(["<p>Hello"])) : to;
    }, address);
    await waitFor("the refusal", () => refusals() > before || undefined);
    await app.page.waitForURL(/dist\/index\.html/);
  }
});
