/*
 * Measures whether opening a task gets slower as the board grows: it compares a board of 2,000
 * tasks with one of 20 and fails if the ratio exceeds the limit of 2. Both pages stay open and are
 * measured in turns; their machines are closed at the end.
 */
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit, leastOfTurns } from "../tools/benchLimits.js";
import type { Machine } from "./machine.js";
import { openBoardWith } from "./workshop.js";

const OPENINGS = 15;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/** The median time from clicking a task's card until its actions are rendered. */
async function openingMs(page: Page): Promise<number> {
  const times: number[] = [];
  for (let opening = 0; opening < OPENINGS; opening += 1) {
    times.push(
      await page.evaluate(async () => {
        const begun = performance.now();
        document.querySelector<HTMLElement>(".lane")?.click();
        // The timer set within the animation frame runs after that frame, so the time includes
        // rendering and not just the click handler.
        await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
        if (!document.querySelector(".lane-inspector")) throw new Error("Nothing was opened.");
        return performance.now() - begun;
      }),
    );
    await page.keyboard.press("Escape");
    await page.locator(".lane-inspector").waitFor({ state: "detached" });
  }
  // With 15 openings the index is 15 >> 1 = 7, the eighth of the sorted times.
  return times.sort((a, b) => a - b)[OPENINGS >> 1] ?? Number.NaN;
}

async function openBoardPage(tasks: number): Promise<Page> {
  const { machine, page } = await openBoardWith(tasks);
  machines.push(machine);
  await page.evaluate(() => {
    location.hash = "#/board";
  });
  await page.locator(".lane").first().waitFor();
  return page;
}

benchLimit("opening a task on a board of 2,000 against one of 20", 2, async () => {
  const small = await openBoardPage(20);
  const large = await openBoardPage(2000);
  const [smallMs = 1, largeMs = 0] = await leastOfTurns(
    () => openingMs(small),
    () => openingMs(large),
  );
  return largeMs / smallMs;
});
