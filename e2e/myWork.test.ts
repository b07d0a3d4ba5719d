import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, waitFor } from "./machine.js";
import { openWorkshop, prepareRuns } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  ({ machine, board, repository } = await openWorkshop(["grep", "-q", "sorted", "list.txt"], {
    "list.txt": "unsorted\n",
  }));
  await prepareRuns(machine);
});
afterEach(() => machine.close());

/** Works in its copy, commits, and says what it did. */
const AGENT = `TASK=$(basename "$PWD" | grep -o 'TASK-.*')
sleep 1
echo "sorted $(date +%N)" > list.txt; git add -A; git commit -qm Sort
printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=REVIEW_READY\\nverdict=The list is in order.\\nfiles_changed=list.txt\\n\`\`\`\\n' "$TASK"`;

async function startOnBoard(): Promise<RunningApp> {
  const app = await machine.start();
  await app.page.evaluate(
    (repo) => localStorage.setItem("corvane.sandboxRepoPath", repo),
    repository.top,
  );
  await openOnBoard(app, board);
  return app;
}

/** Waits until the button has the focus by itself, and presses it by keyboard. */
async function pressNext(page: Page, name: string | RegExp): Promise<void> {
  const button = page.getByRole("button", { name });
  await waitFor(`the focus on ${name}`, async () => {
    const isNext = await button
      .evaluateAll((found) => found.includes(document.activeElement as HTMLElement))
      .catch(() => false);
    return isNext || undefined;
  });
  await page.keyboard.press("Enter");
}

test("a task goes from its writing to the merge in one drawer, by eight presses", async () => {
  await machine.installProgram("codex", AGENT);
  const app = await startOnBoard();
  const { page } = app;

  await page.keyboard.press("Control+n");
  await page.keyboard.type("Sort the list");
  await page.keyboard.press("Tab");
  await page.keyboard.type("Put the list in order.");
  await page.getByRole("button", { name: "Create task" }).focus();
  await pressNext(page, "Create task");
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  await drawer.waitFor();
  await pressNext(page, /^Start this task/);
  await drawer.getByText(/^Started — /).waitFor();
  await pressNext(page, /^Run codex now/i);
  await drawer.getByText("“The list is in order.”").waitFor({ timeout: 60_000 });
  await drawer.getByRole("button", { name: "Verify workspace" }).click();
  await pressNext(page, "Run checks");
  await drawer.getByText("1 check passed against the dispatch pin.").waitFor();
  await drawer.getByText("“The list is in order.”").waitFor();
  await drawer.getByRole("button", { name: "Accept", exact: true }).focus();
  await pressNext(page, "Accept");
  await pressNext(page, "Land this lane…");
  await pressNext(page, "Merge now");
  await drawer.getByText(/^Landed cv\/codex/).waitFor();
  expect(repository.git("show", "HEAD:list.txt")).toMatch(/^sorted/);
  await app.quit();

  const next = await machine.start();
  await next.page
    .getByRole("button", { name: /^Sort the list/ })
    .last()
    .click();
  await next.page.getByText(/^Landed — /).waitFor();
  await next.quit();
});
