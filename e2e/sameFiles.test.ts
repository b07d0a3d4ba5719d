import { readFile, writeFile } from "node:fs/promises";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { playHosted } from "../main/hosted/testing/hostedService.js";
import {
  makeTestRepository,
  type TestRepository,
} from "../main/repository/testing/testRepository.js";
import { signIn, useService } from "./hostedService.js";
import { openKeyring } from "./keyring.js";
import { openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { createTask, isOnTop, openWorkshop } from "./workshop.js";

/**
 * Gives each agent a task in a copy of its repository, and lets all of them return changes to the
 * same file.
 */
async function agentsReturn(
  app: RunningApp,
  board: string,
  lanes: readonly (readonly [agent: string, repository: TestRepository])[],
): Promise<void> {
  const tasks = [];
  for (const [agent, { top }] of lanes) {
    const task = await createTask(app, board, agent);
    const { sandbox } = await app.ask("dispatchPacket", { ...task, agent, sandboxRepoPath: top });
    tasks.push({ ...task, agent, workspace: sandbox?.workspace });
  }
  await openOnBoard(app, board, { address: "#/ledger" });
  for (const { filePath, taskId, agent, workspace } of tasks) {
    const text = (await readFile(filePath, "utf8"))
      .replace(/^State: .*$/m, "State: REVIEW_READY")
      .replace("## Acceptance", "## Scope\n\n- Don't do: add a new dependency\n\n## Acceptance");
    const said = [
      `task=${taskId}`,
      `agent=${agent}`,
      "state=REVIEW_READY",
      "verdict=I had to add a new dependency.",
      "files_changed=src/app.ts",
      `workspace=${workspace}`,
      `at=${new Date().toISOString()}`,
    ];
    const block = `\n## TAVRIN_SIGNAL\n\n\`\`\`text\nTAVRIN_SIGNAL:\n${said.join("\n")}\n\`\`\`\n`;
    await writeFile(filePath, text + block);
  }
}

/** Opens the line about tasks that changed the same files. */
async function openBanner({ page }: RunningApp): Promise<Locator> {
  const banner = page.getByRole("region", { name: "Agent runs that named the same files" });
  await banner.getByText("Same files, separate runs").click();
  return banner;
}

test("reports two returns that changed the same file, and marks what was ruled out", async () => {
  const machine = await sharedMachine();
  const { board, repository } = await openWorkshop(["true"], {}, machine);
  const app = await machine.running();
  const { page } = app;
  // The third agent works on another repository, where only the name of the file is the same.
  const other = makeTestRepository(`${board}-store`);
  await agentsReturn(app, board, [
    ["codex", repository],
    ["claude", repository],
    ["codex", other],
  ]);
  await page.locator("#job-TASK-0003").getByText("just now").waitFor();
  const banner = await openBanner(app);
  // Until the repositories are told apart, the third agent counts too. A busy computer may fail to do
  // so in time, and tries again a minute later.
  const pairs = banner.getByText("both changed src/app.ts");
  await waitFor("one pair", async () => (await pairs.count()) === 1 || undefined, 180_000);
  expect(await banner.getByText("couldn’t confirm").count()).toBe(0);

  await banner.getByRole("button", { name: "Open TASK-0001" }).click();
  const review = page.getByRole("region", { name: "Return review" });
  await review.getByText("the return names 1 Don’t do line").waitFor();
  await review.getByRole("button", { name: "Open TASK-0002" }).click();
  const back = review.getByRole("button", { name: "Open TASK-0001" });
  await review.getByText("No changes in the isolated copy.").waitFor();
  // The Tab key brings a control of the review above the verdict, not behind it.
  await page.setViewportSize({ width: 1400, height: 700 });
  await page.getByTestId("task-drawer").locator("header summary").focus();
  while (!(await back.and(page.locator(":focus")).count())) await page.keyboard.press("Tab");
  await expect.poll(() => back.evaluate(isOnTop)).toBe(true);

  // Without a hosted service, nothing offers to ask it or says what that would cost.
  expect(await page.getByRole("button", { name: "Check this result" }).count()).toBe(0);
  const texts = [await page.locator("body").innerText()];
  for (const [place, name] of [
    ["drift", "Run referee check"],
    ["settings", "Continue in browser"],
  ] as const) {
    await page.evaluate((hash) => {
      location.hash = hash;
    }, `#/${place}`);
    expect(await page.getByRole("button", { name }).isDisabled()).toBe(true);
    texts.push(await page.locator("body").innerText());
  }
  // The section with the start brake is called so in every build.
  const said = texts.map((text) => text.replaceAll("Usage & billing", ""));
  expect(said.filter((text) => /charge|balance|credits|billing/i.test(text))).toEqual([]);
});

test("lets a referee check each pair once, after the operator has allowed it", async () => {
  const { machine, board, repository } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  const service = await useService(machine);
  const { paid } = playHosted(service);
  await openKeyring(machine);
  const app = await machine.start();
  await signIn(machine, app, service);
  await agentsReturn(app, board, [
    ["codex", repository],
    ["claude", repository],
  ]);
  const question = app.page.getByRole("region", { name: "May Ostrand check automatically?" });
  await question.waitFor();
  expect(paid).toEqual([]);
  await question.getByRole("button", { name: "Allow automatic checks" }).click();
  await (await openBanner(app)).getByText("Checked automatically.").waitFor();
  await app.quit();

  const next = await machine.start();
  await (await openBanner(next)).getByText("Checked automatically.").waitFor();
  expect(paid).toEqual(["/v1/corvane/drift-compare"]);
  await next.quit();
});
