import { writeFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit, leastOfTurns } from "../tools/benchLimits.js";
import type { Machine } from "./machine.js";
import { openBoardWith } from "./workshop.js";

const PACKETS = 2000;
const LETTERS = 60;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/**
 * Opens a board with the form for a new task. Also returns one of its packets, so that it can be
 * changed.
 */
async function openSheet(packets: number) {
  const board = await openBoardWith(packets);
  machines.push(board.machine);
  await board.page.keyboard.press("Control+n");
  await board.page.getByLabel("Objective").focus();
  return board;
}

/** The median time from pressing a key until its letter is rendered. */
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
    let changes = 0;
    const [emptyMs = 1, largeMs = 0] = await leastOfTurns(
      () => keyToLetterMs(empty.page),
      async () => {
        // Makes the app read the board again while the operator is typing.
        changes += 1;
        await writeFile(large.packet, `${large.text}Change ${changes}.\n`);
        return await keyToLetterMs(large.page);
      },
    );
    return largeMs / emptyMs;
  },
);
