import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { clickToClose } from "./machine.js";
import { createTask, dispatchToCodex, holdHook, openWorkshop } from "./workshop.js";

/** The operator quits while a hook of his repository holds up a merge, and reads that Ostrand waits. */
async function quitInMerge() {
  const { machine, board, repository } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  const app = await machine.start();
  const { taskId, workspace } = await dispatchToCodex(app, board, repository);
  repositoryAt(workspace ?? "").commit({ "fix.txt": "small\n" });
  const hook = await holdHook(repository, "commit-msg");
  const lane = { boardFolderPath: board, taskId, agentId: "codex" };
  const how = { repoPath: repository.top, overrideReason: "I read it." };
  void app.ask("promoteLane", { ...lane, ...how }).catch(() => {});
  await hook.begun();
  await app.page.keyboard.press("Control+q");
  const notice = await app.otherPage("Merge in progress");
  await notice.getByText("Ostrand quits when the merge is done.").waitFor();
  const record = () => readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  return { machine, board, repository, app, hook, notice, record };
}

test("quits after the merge that is under way, and a start meanwhile opens the next window", async () => {
  const { machine, board, app, hook, notice, record } = await quitInMerge();
  // Whoever holds the keys a little longer doesn't quit a second time.
  await notice.evaluate(() => {
    dispatchEvent(new KeyboardEvent("keydown", { key: "q", ctrlKey: true, repeat: true }));
  });
  const second = machine.start();
  // A start that reaches nobody gives up earlier.
  await app.page.waitForTimeout(7000);
  await hook.goOn();
  await app.exited;
  const next = await second;
  expect(await record()).toContain('"type":"promotion"');
  await createTask(next, board, "codex");
  await next.quit();
});

test("quits at once if the operator doesn't wait for a hook, and nothing is merged", async () => {
  const { machine, repository, app, notice, record } = await quitInMerge();
  await clickToClose(notice, "Quit now");
  await app.exited;
  expect(await machine.processes()).toEqual([]);
  expect(repository.git("log", "--all", "--format=%s")).not.toContain("Merge");
  expect(repository.git("status", "--porcelain")).toBe("");
  expect(await record()).not.toContain('"type":"promotion"');
});
