/*
 * Checks that reading a task's drawer with the space bar and Enter never decides anything. The
 * test gets a return from a substitute agent, opens it in one of three places, and before each of
 * the four steps reads to the end by keyboard. Only the click that follows may take the step,
 * which the merges in the repository confirm.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openOnBoard, sharedMachine, waitFor } from "./machine.js";
import { dispatchToCodex, enterNotes, installSorter, openListWorkshop } from "./workshop.js";

/** Reads the drawer with the space bar to its end, as in a browser, and then presses Enter too. */
async function readOn(page: Page): Promise<void> {
  const text = page.locator(".drawer .body");
  await text.evaluate((body) => body.scrollTo(0, 0));
  // Space could also press a focused button, so each turn tests that the keys still belong to the
  // text.
  await waitFor("the end of the text", async () => {
    await page.keyboard.press("Space");
    // Scroll positions can be fractions, hence the two pixels of tolerance: with 1000 pixels of
    // text in 400, 598.5 counts as the end though it is 600.
    return text.evaluate((body) => body.scrollTop + body.clientHeight > body.scrollHeight - 2);
  });
  await page.keyboard.press("Enter");
}

/** Turns over once, and says how much of the text that skipped. */
async function skippedBySpace(page: Page): Promise<number> {
  const text = page.locator(".drawer .body");
  const place = () => text.evaluate((body) => body.scrollTop);
  // Measures how far below the drawer's top the first strip or verdict begins. With none, the
  // minimum is infinite and nothing counts as skipped.
  const inSight = await text.evaluate((body) => {
    const parts = [...body.querySelectorAll(".verify-strip, .lane-verdict")];
    const tops = parts.map((part) => part.getBoundingClientRect().top);
    return Math.min(...tops) - body.getBoundingClientRect().top;
  });
  await page.keyboard.press("Space");
  let before = 0;
  await waitFor("the end of the scrolling", async () => {
    const now = await place();
    // Scrolling is over when two readings in a row agree. Zero doesn't count, as it may not have
    // begun.
    const isAtRest = now > 0 && now === before;
    before = now;
    return isAtRest;
  });
  // If that part begins at 300, scrolling to 280 skips nothing and scrolling to 340 skips 40
  // pixels.
  return Math.max(0, before - inSight);
}

/**
 * In the order in which they become available: each button appears after the one before it was
 * clicked.
 */
const STEPS = ["Run checks", "Accept", "Land this lane…", "Merge now"] as const;

test.each([
  ["My work", "#/ledger"],
  ["the Board", "#/board"],
  ["the task's page", "notes"],
])("leaves each decision on %s to the mouse while the operator reads on", async (_, place) => {
  const machine = await sharedMachine();
  const { board, repository } = await openListWorkshop(machine);
  await installSorter(machine, "codex", { state: "REVIEW_READY", verdict: "Sorted." });
  const app = await machine.running();
  const { page } = app;
  const run = await dispatchToCodex(app, board, repository);
  await app.ask("startAgentRun", run);
  await expect
    .poll(async () => (await app.ask("readOpsSnapshot", board)).latestLaneReturns)
    .toHaveLength(1);
  const isOnPage = place === "notes";
  await openOnBoard(app, board, { address: isOnPage ? "#/ledger" : place });
  // A low window makes the text longer than the drawer, so that there is something to scroll.
  await page.setViewportSize({ width: 1100, height: 500 });
  if (isOnPage) await enterNotes(app);
  const opener = isOnPage ? "Review the return" : /Sort the list/;
  await page.getByRole("main").getByRole("button", { name: opener }).click();
  for (const step of STEPS) {
    const button = page.locator(".drawer .button.primary", { hasText: step });
    await button.waitFor();
    if (step === "Run checks" && !isOnPage) expect(await skippedBySpace(page)).toBe(0);
    await readOn(page);
    // Still empty before the last click, so no key press has merged anything.
    expect(repository.git("log", "--merges", "--oneline")).toBe("");
    await button.click();
  }
  await page.getByText(/^Landed cv\/codex/).waitFor();
  await readOn(page);
});
