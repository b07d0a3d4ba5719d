/*
 * Measures how much script time a window spends after a packet file changes on a board of 2,000
 * tasks, once on a task's page and once in Settings, and yields the ratio of the two. Both figures
 * come from the same window and board, so the speed of the computer largely cancels out.
 */
import { writeFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit, median } from "../tools/benchLimits.js";
import type { Machine } from "./machine.js";
import { openBoardWith } from "./workshop.js";

type BoardOfTasks = Awaited<ReturnType<typeof openBoardWith>>;

const CHANGES = 9;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/**
 * The median time that the window's code is busy after another program changed a packet. Most of it
 * is spent on reading the board, which every page needs.
 */
async function workAfterChangeMs({ page, packet, text }: BoardOfTasks): Promise<number> {
  const worked = await workedMs(page);
  // Lets the work of opening the page die down, so that it isn't counted with the first change.
  await page.waitForTimeout(3000);
  const times: number[] = [];
  for (let change = 0; change < CHANGES; change += 1) {
    const before = await worked();
    // Each write starts from the original text, so the packet doesn't grow from one sample to the
    // next.
    await writeFile(packet, `${text}\nChange ${change}\n`);
    await page.waitForTimeout(2000);
    times.push((await worked()) - before);
  }
  return median(times);
}

/**
 * Returns a reader of a running total in milliseconds. The browser reports seconds, so 0.25
 * becomes 250. Callers subtract two readings. If the metric is missing, the result is NaN and not
 * a believable zero.
 */
async function workedMs(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable");
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "ScriptDuration")?.value ?? Number.NaN);
  };
}

benchLimit("one change among 2,000 tasks: a task's page against Settings", 2, async () => {
  const board = await openBoardWith(2000);
  machines.push(board.machine);
  const { page } = board;
  await page.getByRole("button", { name: /^Mend/ }).first().click();
  await page.getByRole("button", { name: "Open the working notes →" }).click();
  await page.getByRole("region", { name: "Task thread" }).waitFor();
  const taskMs = await workAfterChangeMs(board);
  await page.evaluate(() => {
    location.hash = "#/settings";
  });
  // At 30 ms on the task's page and 20 ms in Settings, this gives 1.5.
  return taskMs / (await workAfterChangeMs(board));
});
