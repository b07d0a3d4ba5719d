import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { createTask, holdHook, openWorkshop } from "./workshop.js";

test("quits after the merge that is under way, and a start meanwhile opens the next window", async () => {
  const { machine, board, repository } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  const first = await machine.start();
  const task = await createTask(first, board, "codex");
  const start = { ...task, agent: "Codex", sandboxRepoPath: repository.top };
  const copy = repositoryAt((await first.ask("dispatchPacket", start)).sandbox?.workspace ?? "");
  copy.commit({ "fix.txt": "small\n" });
  const merge = await holdHook(repository, "commit-msg");
  const lane = { boardFolderPath: board, taskId: task.taskId, agentId: "codex" };
  const how = { repoPath: repository.top, overrideReason: "I read it." };
  void first.ask("promoteLane", { ...lane, ...how }).catch(() => {});
  await merge.begun();

  await first.page.keyboard.press("Control+q");
  const notice = await first.otherPage("Merge in progress");
  await notice.getByText("Ostrand quits when the merge is done.").waitFor();
  // Whoever holds the keys a little longer doesn't quit a second time.
  await notice.evaluate(() => {
    dispatchEvent(new KeyboardEvent("keydown", { key: "q", ctrlKey: true, repeat: true }));
  });
  const second = machine.start();
  // A start that reaches nobody gives up earlier.
  await first.page.waitForTimeout(7000);
  await merge.goOn();
  await first.exited;
  const next = await second;
  const record = await readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  expect(record).toContain('"type":"promotion"');
  await createTask(next, board, "codex");
  await next.quit();
});
