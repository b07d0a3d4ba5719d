import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { benchLimit } from "../main/platform/testing/benchLimits.js";
import { type Machine, openMachine, openOnBoard } from "./machine.js";

const PACKETS = 2000;
const LETTERS = 60;
const machines: Machine[] = [];
afterAll(() => Promise.all(machines.map((machine) => machine.close())));

/** A board with the New task sheet open, and one of its packets to write to. */
async function openSheet(packets: number): Promise<{ page: Page; packet: string }> {
  const machine = await openMachine();
  machines.push(machine);
  const queue = join(machine.home, "board", "queue");
  await mkdir(queue, { recursive: true });
  const packet = (number: number) => join(queue, `TASK-${number}-mend.md`);
  for (let number = 1; number <= packets; number += 1) {
    await writeFile(packet(number), textOf(number));
  }
  const app = await machine.start();
  await openOnBoard(app, join(queue, ".."));
  const { page } = app;
  await page.keyboard.press("Control+n");
  await page.getByLabel("Objective").focus();
  return { page, packet: packet(1) };
}

function textOf(number: number): string {
  return `# TASK-${number} - Mend\n\nState: READY\n\n${"A sentence about the work.\n".repeat(160)}`;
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
    await writeFile(large.packet, `${textOf(1)}Changed.\n`);
    return (await keyToLetterMs(large.page)) / emptyMs;
  },
);
