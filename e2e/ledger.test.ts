import { appendFile, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openWorkshop(["true"], {}, machine));
});

async function openBoardPage(app: RunningApp, stored?: Record<string, string>): Promise<void> {
  await openOnBoard(app, board, { stored });
  await app.page.evaluate(() => {
    location.hash = "#/board";
  });
}

/** The group and the chip that the page shows for each task. */
async function tasksOnPage({ page }: RunningApp): Promise<Record<string, string>> {
  const tasks = await page.locator(".task-group li").evaluateAll((items) =>
    items.map((item) => {
      const group = item.closest("section")?.querySelector("h2")?.textContent ?? "";
      const text = (part: string) => item.querySelector(part)?.textContent ?? "";
      return [text(".measured"), `${group.split(" · ")[0]}: ${text(".chip")}`] as const;
    }),
  );
  return Object.fromEntries(tasks);
}

async function waitForTasks(app: RunningApp, expected: Record<string, string>): Promise<void> {
  await expect.poll(() => tasksOnPage(app)).toEqual(expected);
}

const returnBlock = (taskId: string) =>
  `\n## TAVRIN_SIGNAL\n\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${taskId}\nstate=RETURNED\nverdict=Sorted.\n\`\`\`\n`;

test("shows every kind of return for review, without a false conflict with the record", async () => {
  const app = await machine.running();
  const tasks = [await createTask(app, board, "claude"), await createTask(app, board, "codex")];
  await openBoardPage(app);
  await waitForTasks(app, {
    "TASK-0001": "Your move: No return yet",
    "TASK-0002": "Your move: No return yet",
  });
  await app.page.evaluate(() => {
    new MutationObserver(() => {
      if (document.body.textContent.includes("Records disagree")) document.title = "disagreed";
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });

  const inboxPaths: string[] = [];
  for (const { filePath, taskId } of tasks) {
    const agent = taskId === "TASK-0001" ? "claude" : "codex";
    const request = { boardFolderPath: board, filePath, taskId, agent };
    const { inboxPath } = await app.ask("dispatchPacket", {
      ...request,
      sandboxRepoPath: repository.top,
    });
    inboxPaths.push(inboxPath);
  }
  await waitForTasks(app, {
    "TASK-0001": "Your move: No return yet",
    "TASK-0002": "Your move: No return yet",
  });

  await appendFile(inboxPaths[0] ?? "", returnBlock("TASK-0001"));
  await app.ask("ingestManualAgentReturn", {
    boardFolderPath: board,
    projectId: "p-1",
    taskId: "TASK-0002",
    agentId: "codex",
    agent: "Codex",
    body: "The list is sorted.",
  });
  await waitForTasks(app, {
    "TASK-0001": "Gate's move: Returned",
    "TASK-0002": "Gate's move: Returned",
  });
  expect(await app.page.title()).not.toBe("disagreed");

  // Changes one character of the record, so that nothing based on it counts any more.
  const record = join(board, ".tavrin", "events.jsonl");
  const text = await readFile(record, "utf8");
  await writeFile(record, text.replace("TASK-0001", "TASK-0009"));
  await writeFile(
    join(board, "queue", "TASK-0003-more.md"),
    "# TASK-0003 - More\n\nState: READY\n",
  );
  await app.page.getByText("Entry doesn't match").waitFor();
  await waitFor("all tasks to wait for the operator", async () => {
    const tasks = Object.values(await tasksOnPage(app));
    return (tasks.length === 3 && tasks.every((task) => task.startsWith("Your move"))) || undefined;
  });
});

test("leads from a new task to the form that starts it, and shows it again after a restart", async () => {
  let app = await machine.running();
  const { page } = app;
  await createTask(app, board, "claude");
  await openBoardPage(app, { "corvane.sandboxRepoPath": repository.top });
  await page.locator(".lane").click();
  await page.getByRole("button", { name: "Start it on My work" }).click();
  await page.getByRole("button", { name: /^Start this task/ }).click();
  await page.getByText(/^Where this stands/).waitFor();
  await page.evaluate(() => {
    location.hash = "#/board";
  });
  await page.getByText("Next · Operator: start the agent that has this task").waitFor();
  await waitForTasks(app, { "TASK-0001": "Your move: No return yet" });
  await app.quit();

  app = await machine.running();
  await app.page.evaluate(() => {
    location.hash = "#/board";
  });
  await waitForTasks(app, { "TASK-0001": "Your move: No return yet" });
});
