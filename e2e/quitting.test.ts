/*
 * Checks what happens to work under way when the app ends: a merge held up by a hook, and agents
 * that haven't returned yet. For merges, `quitInMerge` brings the app to the waiting notice, and
 * each test then either lets the hook finish or quits at once. For agents, files in the machine's
 * home tell each one when to return, so that one returns while no app runs and the other after the
 * next start. The record of events then shows what was really done.
 */
import { existsSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { clickToClose, openOnBoard, type RunningApp, waitFor } from "./machine.js";
import { createTask, dispatchTo, dispatchToCodex, holdHook, openWorkshop } from "./workshop.js";

/** The operator quits while a hook of his repository holds up a merge, and reads that Ostrand waits. */
async function quitInMerge() {
  const { machine, board, repository } = await openWorkshop(["true"]);
  // Closes the machine even if a later step fails, which matters because a held hook and the app
  // would otherwise go on running.
  onTestFinished(machine.close);
  const app = await machine.start();
  const { taskId, workspace } = await dispatchToCodex(app, board, repository);
  repositoryAt(workspace ?? "").commit({ "fix.txt": "small\n" });
  const hook = await holdHook(repository, "commit-msg");
  const lane = { boardFolderPath: board, taskId, agentId: "codex" };
  const how = { repoPath: repository.top, overrideReason: "I read it." };
  // Not awaited, because the request can't finish while the hook holds it. Quitting may break it
  // off, and the empty `catch` keeps that from failing the test.
  void app.ask("promoteLane", { ...lane, ...how }).catch(() => {});
  // Before the hook has begun there may be no merge to wait for, and the app could simply quit.
  await hook.begun();
  await app.page.keyboard.press("Control+q");
  const notice = await app.otherPage("Merge in progress");
  await notice.getByText("Ostrand quits when the merge is done.").waitFor();
  // A function, because the tests need the record as it is after the app has ended, not as it is
  // now.
  const record = () => readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  return { machine, board, repository, app, hook, notice, record };
}

test("quits after the merge that is under way, and a start meanwhile opens the next window", async () => {
  const { machine, board, app, hook, notice, record } = await quitInMerge();
  // Whoever holds the keys a little longer doesn't quit a second time.
  await notice.evaluate(() => {
    dispatchEvent(new KeyboardEvent("keydown", { key: "q", ctrlKey: true, repeat: true }));
  });
  // Also not awaited, as it can't have its window until the first app has gone. Awaiting it here
  // would block the `goOn` that it depends on.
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
  // With `--all`, a merge on any branch would show, not only one on the branch that is checked
  // out.
  expect(repository.git("log", "--all", "--format=%s")).not.toContain("Merge");
  // No output means that the broken-off merge left neither changed nor new files in the
  // repository.
  expect(repository.git("status", "--porcelain")).toBe("");
  expect(await record()).not.toContain('"type":"promotion"');
});

/** Like Claude Code without connected tools, it returns in its copy of the task's file. */
const RETURNS_IN_COPY = `case "$*" in *"the packet at"*) ;; *) exit 0;; esac
packet=$(echo "$*" | sed -n 's/.*the packet at \\(.*\\), not chat.*/\\1/p')
task=$(basename "$PWD" | grep -o 'TASK-.*')
until [ -e "$HOME/go-$task" ]; do sleep 0.1; done
printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=RETURNED\\nverdict=Sorted\\n\`\`\`\\n' "$task" >> "$packet"
touch "$HOME/done-$task"`;

test.each([
  [
    "the operator keeps it running",
    async (app: RunningApp) => {
      await app.page.keyboard.press("Control+q");
      const question = await app.otherPage("Agent runs still running");
      await clickToClose(question, "Keep them running and quit");
    },
  ],
  ["Ostrand is killed", async ({ pid }: RunningApp) => void process.kill(pid, "SIGKILL")],
])("an agent's return is there for review, once, when %s", async (_, end) => {
  const { machine, board, repository } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  machine.environment.ANTHROPIC_API_KEY = "none";
  await machine.installProgram("claude", RETURNS_IN_COPY);
  const app = await machine.start();
  // The substitute agent polls for `go-TASK-0001` or its like, appends its return, and then makes
  // the matching `done-` file. Waiting for the latter ensures that the return is written.
  const letReturn = async (taskId: string) => {
    await writeFile(join(machine.home, `go-${taskId}`), "");
    await waitFor(
      "the return",
      () => existsSync(join(machine.home, `done-${taskId}`)) || undefined,
    );
  };
  const tasks: string[] = [];
  for (const title of ["Sort the list", "Sort the names"]) {
    const task = await createTask(app, board, "claude", { title });
    await app.ask("startAgentRun", await dispatchTo("claude", app, task, repository));
    tasks.push(task.taskId);
  }
  const [early = "", late = ""] = tasks;
  await end(app);
  await app.exited;
  // Nobody is there to receive this return, so the next start has to find it.
  await letReturn(early);

  const next = await machine.start();
  await openOnBoard(next, board);
  const { page } = next;
  await page.locator(`#job-${early}`).getByText("to review").waitFor();
  // This agent outlived the first app, and its return has to reach the new one while it is
  // running.
  await letReturn(late);
  await page.locator(`#job-${late}`).getByText("to review").waitFor();
  const runs = await next.ask("listAgentRuns", board);
  expect(runs.map(({ returnLane }) => returnLane)).toEqual(["log-fallback", "log-fallback"]);
  // Polled, since the folder may be emptied a little after the returns are shown.
  await expect.poll(() => readdir(join(machine.home, ".config/Ostrand/runs"))).toEqual([]);
  await next.quit();

  // Another start reads the same returns again. Two tasks must still give two signals, not four.
  const last = await machine.start();
  await last.ask("readOpsSnapshot", board);
  const record = await readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  expect(record.match(/"type":"agent_signal"/g)).toHaveLength(2);
  await last.quit();
});
