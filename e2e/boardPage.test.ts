/*
 * Takes a task that an agent has returned through checking, accepting, holding and releasing on
 * the Board page. The setup creates the task, dispatches it to Claude, commits a file in the
 * agent's copy and, with the app already open, appends the agent's signal to the inbox; only then
 * does it switch to the Board page. The order matters, since the copy and the inbox are known only
 * from the dispatch. The tests then act partly in the page, often by keyboard, and partly through
 * direct requests or files.
 */
import { appendFile, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { repositoryAt, type TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;
let app: RunningApp;
let page: Page;
let filePath: string;

const TASK = "TASK-0001";

/**
 * A board with one task, which Claude has returned from its copy. It is opened on the Board page.
 */
beforeEach(async () => {
  machine = await sharedMachine();
  // The board's check passes only if done.txt exists. The work committed below contains just
  // list.txt, so the check fails, as the first test needs.
  ({ board, repository } = await openWorkshop(["test", "-e", "done.txt"], {}, machine));
  app = await machine.running();
  page = app.page;
  const target = await createTask(app, board, "claude");
  filePath = target.filePath;
  const { sandbox, inboxPath } = await app.ask("dispatchPacket", {
    ...target,
    agent: "claude",
    sandboxRepoPath: repository.top,
  });
  repositoryAt(sandbox?.workspace ?? "").commit({ "list.txt": "sorted\n" });
  await openOnBoard(app, board);
  await appendFile(inboxPath, returned("The list is sorted."));
  await page.evaluate(() => {
    location.hash = "#/board";
  });
});

const returned = (verdict: string) =>
  `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${TASK}\nagent=claude\nstate=REVIEW_READY\nverdict=${verdict}\n\`\`\`\n`;
/**
 * These helpers look up the page when they are called, because each test gets its own.
 */
const card = () => page.getByRole("main").getByRole("button", { name: new RegExp(TASK) });
/**
 * The name must match exactly: "Accept" is also the beginning of "Accept anyway…" and "Accept with
 * recorded override".
 */
const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
const group = (label: string) =>
  page
    .getByRole("main")
    .locator("section")
    .filter({ has: page.getByText(label) });

test("checks returned work on the Board page, and accepts it in spite of the result", async () => {
  await group("Gate's move ·").getByText(TASK).waitFor();
  await card().press("Enter");
  await press("Run checks");
  await page.getByText("1 of 1 committed checks failed").waitFor();
  await press("Accept");
  await press("Accept anyway…");
  await page.getByLabel("Why is this acceptable without").fill("Tried by hand.");
  await press("Accept with recorded override");
  await page.getByText("Accepted with a recorded override").waitFor();
  expect(await readFile(filePath, "utf8")).toContain("\nState: AUDITED\n");
  await page.keyboard.press("Escape");
  await card().getByText("To merge").waitFor();
  // Closing the drawer must give the focus back to the card. A false result is turned into
  // undefined, so that only a true one ends the wait.
  await waitFor("the focus on the card", () =>
    card().evaluate((element) => element === document.activeElement || undefined),
  );
});

// With a double click, the second click arrives when the first may already have changed the
// drawer. It must not close the drawer or bring the first task back.
test.each([1, 2])(
  "opens another task with a click, or a double one, while one is open (%d)",
  async (clickCount) => {
    await createTask(app, board, "codex", { title: "Second" });
    await card().click();
    const drawer = page.getByRole("dialog");
    await drawer.getByText(TASK).first().waitFor();
    await page
      .getByRole("main")
      .getByRole("button", { name: /TASK-0002/ })
      .click({ clickCount, position: { x: 20, y: 10 } });
    await drawer.getByText("TASK-0002").first().waitFor();
  },
);

test("holds and releases two agents on one task, one of them from another program", async () => {
  const dispatch = {
    boardFolderPath: board,
    filePath,
    taskId: TASK,
    sandboxRepoPath: repository.top,
  };
  // A second agent on the same task gives it two lanes, named codex::TASK-0001 and
  // claude::TASK-0001, which can be held separately.
  await app.ask("dispatchPacket", { ...dispatch, agent: "codex" });
  await card().press("Enter");
  const lane = (agent: string) =>
    page.locator(`[data-lane="${agent}::${TASK}"][data-testid=lane-hold]`);
  await lane("codex").getByRole("button", { name: "HOLD" }).press("Enter");
  // The palette must not open here, because it would take the focus and the text typed next.
  await page.keyboard.press("Control+k");
  // The text goes to whatever has the focus, so this works only if HOLD has moved it to the field
  // for the reason. The reason is long on purpose: 14 characters times 280 make 3,920.
  await page.keyboard.insertText("Wrong branch. ".repeat(280));
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await lane("codex")
    .getByText(/^HELD · Wrong branch/)
    .waitFor();

  // Holds the other lane by a direct request, without the page's controls. The page has to notice
  // it by itself.
  await app.ask("appendPacketEvent", {
    boardFolderPath: board,
    filePath,
    taskId: TASK,
    action: "operator_hold",
    verdict: "Held.",
    agentId: "claude",
    operatorReason: "From a terminal.",
    autonomyLevel: "FULL_HUMAN",
  });
  await lane("claude").getByText("HELD · From a terminal.").waitFor();
  // The hold also stops a dispatch that doesn't come from the page, and the error repeats the
  // operator's reason.
  await expect(app.ask("dispatchPacket", { ...dispatch, agent: "codex" })).rejects.toThrow(
    "Wrong branch.",
  );
  await lane("codex").getByRole("button", { name: "RELEASE" }).press("Enter");
  await page.getByLabel("Typed operator reason").fill("Mended.");
  await press("Record RELEASE");
  await lane("codex").getByRole("button", { name: "HOLD" }).waitFor();
});

test("removes the actions while the record is damaged, and keeps what was typed", async () => {
  await group("Gate's move ·").getByText(TASK).waitFor();
  await card().press("Enter");
  await page.getByRole("button", { name: "Request changes" }).press("Enter");
  // Waits for the field to have the focus and not just to exist, because the text inserted next
  // isn't aimed at an element.
  await page.getByLabel("What must change").and(page.locator(":focus")).waitFor();
  await page.keyboard.insertText("Half a sen");

  const record = join(board, ".tavrin", "events.jsonl");
  const text = await readFile(record, "utf8");
  // Changes only the first match, and only a capital letter: the line is still valid JSON, but its
  // type is no longer the same. The original text is kept to undo the damage.
  await writeFile(record, text.replace('"type":"dispatch"', '"type":"Dispatch"'));
  // Any change to a packet makes the app read the board again.
  await appendFile(filePath, "\n");
  await page.getByText(/^Controls unavailable\./).waitFor();
  expect(await page.getByTestId("lane-hold").count()).toBe(0);
  await writeFile(record, text);
  await appendFile(filePath, "\n");
  await page.getByLabel("What must change").waitFor();
  // The field was gone in the meantime, so the half-written sentence must have been kept somewhere
  // other than in the field.
  expect(await page.getByLabel("What must change").inputValue()).toBe("Half a sen");

  // The change sets off another reading of the board, and the rename takes the folder away from
  // it.
  await appendFile(filePath, "\n");
  await rename(board, `${board}-away`);
  await page.getByText(/^Operator controls need a verified board snapshot/).waitFor();
  // With no board to read, the page must not go on saying that the record is intact.
  expect(await page.getByText("Record intact").count()).toBe(0);
  await rename(`${board}-away`, board);
  await page.getByRole("button", { name: "Try again" }).press("Enter");
  await page.getByLabel("What must change").waitFor();
  expect(await page.getByLabel("What must change").inputValue()).toBe("Half a sen");
});
