import { writeFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit } from "../main/platform/testing/benchLimits.js";
import type { Machine } from "./machine.js";
import { openBoardWith } from "./workshop.js";

const PACKETS = 2000;
const LETTERS = 60;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/** A board with the New task sheet open, and one of its packets to write to. */
async function openSheet(packets: number) {
  const board = await openBoardWith(packets);
  machines.push(board.machine);
  await board.page.keyboard.press("Control+n");
  await board.page.getByLabel("Objective").focus();
  return board;
}

/** The median time from a key press to the picture with its letter. */
async function keyToLetterMs(page: Page): Promise<number> {
  await page.evaluate(() => {
    const times: number[] = [];
    Object.assign(window, { times });
    document.onkeydown = ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp)));
  });
  await page.keyboard.type("x".repeat(LETTERS), { delay: 30 });
  const times = await page.evaluate<number[]>("times.sort((a, b) => a - b)");
  return times[times.length >> 1] ?? Number.NaN;
}

benchLimit(
  `from a key press to the letter in the sheet, with ${PACKETS} packets against none`,
  2,
  async () => {
    const empty = await openSheet(0);
    const large = await openSheet(PACKETS);
    const emptyMs = await keyToLetterMs(empty.page);
    // The board is read again while the operator types.
    await writeFile(large.packet, `${large.text}Changed.\n`);
    return (await keyToLetterMs(large.page)) / emptyMs;
  },
);
