/*
 * Walks through the app's pages on a board that holds one returned task, and collects what
 * axe-core finds wrong on each. The test first brings the task to its return, then loads axe into
 * the page, and then alternates between moving on and calling faultsOn. The faults are gathered
 * over the whole walk and compared once, so a failure shows them all. A last part checks the focus
 * mark when the system forces its own colours.
 */
import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { RAIL_DESTINATIONS } from "../common/shell/navigation.js";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { openOnBoard, sharedMachine } from "./machine.js";
import { createTask, dispatchTo, openListWorkshop, openTask, openTaskForm } from "./workshop.js";

/** The themes differ only in their colours. */
const RULES = { light: {}, dark: { runOnly: ["color-contrast"] } };

/** What axe-core objects to on the screen as it stands, in both themes. */
async function faultsOn(page: Page): Promise<string[]> {
  const faults: string[] = [];
  for (const colorScheme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme });
    // Light runs axe's default rules and dark only the one for contrast.
    const options = { ...RULES[colorScheme], resultTypes: ["violations"] };
    // The call is sent as text because axe exists in the page and not in the test.
    const { violations } = await page.evaluate<axe.AxeResults>(
      `axe.run(${JSON.stringify(options)})`,
    );
    for (const { id, nodes } of violations) {
      faults.push(...nodes.map(({ target }) => `${page.url()}, ${colorScheme}: ${id}, ${target}`));
    }
  }
  return faults;
}

test("shows every page so that it can be read and heard, and what is chosen in a contrast theme", async () => {
  const machine = await sharedMachine();
  const { board, repository } = await openListWorkshop(machine);
  await machine.installProgram("codex", "exit 0");
  const app = await machine.running();
  const { page } = app;
  const task = await createTask(app, board, "codex");
  const { workspace } = await dispatchTo("codex", app, task, repository);
  repositoryAt(workspace ?? "").commit({ "list.txt": "sorted\n" });
  await app.ask("ingestManualAgentReturn", {
    ...{ boardFolderPath: board, projectId: "shop", taskId: task.taskId, agentId: "codex" },
    ...{ agent: "Codex", body: "Sorted.", state: "REVIEW_READY", verdict: "Sorted." },
  });
  await openOnBoard(app, board);
  // The walk only changes the hash, which keeps the document and axe in it. A reload would drop
  // both.
  await page.evaluate(axe.source);

  const faults: string[] = [];
  for (const path of [...RAIL_DESTINATIONS.map((place) => place.path), "/board"].reverse()) {
    await page.evaluate((hash) => {
      location.hash = hash;
    }, `#${path}`);
    // The id follows from the path: "/board" waits for "board-surface". Without the wait, the
    // previous page could be checked again.
    await page.getByTestId(`${path.slice(1)}-surface`).waitFor();
    faults.push(...(await faultsOn(page)));
  }
  await openTask(page);
  await page.getByText("Show the changes").waitFor();
  faults.push(...(await faultsOn(page)));
  await page.getByRole("button", { name: "Open the working notes →" }).click();
  await page.getByRole("button", { name: "Review the return" }).click();
  faults.push(...(await faultsOn(page)));
  expect(faults).toEqual([]);

  // Forced colours replace the page's backgrounds, so a choice marked by its background alone
  // would no longer be visible.
  await page.emulateMedia({ forcedColors: "active" });
  await openTaskForm(page);
  await page.getByRole("combobox", { name: "Which agent?" }).press("Enter");
  const highlighted = page.getByRole("option", { name: "Codex" }).and(page.locator(":focus"));
  expect(await highlighted.evaluate((entry) => getComputedStyle(entry).outlineStyle)).toBe("solid");
  // The machine is shared, so the emulation is taken back for what runs after this.
  await page.emulateMedia({ forcedColors: null, colorScheme: null });
});
