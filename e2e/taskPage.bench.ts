import { writeFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit, median } from "../main/platform/testing/benchLimits.js";
import type { Machine } from "./machine.js";
import { openBoardWith } from "./workshop.js";

const CHANGES = 9;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/**
 * How long the code of a window with a task's page works, in the median, after another program
 * changed a packet.
 */
async function workAfterChangeMs(tasks: number): Promise<number> {
  const { machine, page, packet, text } = await openBoardWith(tasks);
  machines.push(machine);
  await page.getByRole("button", { name: /^Mend/ }).first().click();
  await page.getByRole("button", { name: "Open the working notes →" }).click();
  await page.getByRole("region", { name: "Task thread" }).waitFor();
  const worked = await workedMs(page);
  await page.waitForTimeout(3000);
  const times: number[] = [];
  for (let change = 0; change < CHANGES; change += 1) {
    const before = await worked();
    await writeFile(packet, `${text}\nChange ${change}\n`);
    await page.waitForTimeout(2000);
    times.push((await worked()) - before);
  }
  return median(times);
}

async function workedMs(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable");
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "ScriptDuration")?.value ?? Number.NaN);
  };
}

benchLimit("a task's page after one change: 2,000 tasks against 20", 2, async () => {
  const few = await workAfterChangeMs(20);
  const many = await workAfterChangeMs(2000);
  return many / few;
});
