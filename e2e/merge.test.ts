/*
 * Takes one task through two rounds of work, a review and a merge, on the machine that its worker
 * shares. The rounds are prepared through the bridge and with Git, without a real agent. The page
 * is then opened on the board, and everything up to the merge happens in the task's drawer.
 */
import { execSync } from "node:child_process";
import { appendFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { openOnBoard, sharedMachine } from "./machine.js";
import { createTask, openTask, openWorkshop, pressKey, pressNext } from "./workshop.js";

test("reviews, accepts and merges a second round, and says what the merge leaves out", async () => {
  const machine = await sharedMachine();
  // The command succeeds only where fix.txt exists, so the first round's feature.txt alone can't
  // satisfy it.
  const { board, repository } = await openWorkshop(["test", "-e", "fix.txt"], undefined, machine);
  const app = await machine.running();
  const task = await createTask(app, board, "codex");
  await appendFile(task.filePath, "\nreview_policy: adversarial\nadversary: claude\n");
  const start = { ...task, agent: "Codex", sandboxRepoPath: repository.top };
  const copy = repositoryAt((await app.ask("dispatchPacket", start)).sandbox?.workspace ?? "");
  copy.commit({ "feature.txt": "new\n" });
  // `--no-ff` forces a merge commit, and `--mainline=1` undoes what it brought to main. The first
  // round's commit stays in main's history, so merging the branch again brings fix.txt but not
  // feature.txt.
  repository.git("merge", "--quiet", "--no-ff", "--no-edit", `cv/codex/${task.taskId}`);
  repository.git("revert", "--no-edit", "--mainline=1", "HEAD");
  await app.ask("dispatchPacket", start);
  copy.commit({ "fix.txt": "small\n" });
  await app.ask("ingestManualAgentReturn", {
    ...{ boardFolderPath: board, projectId: "shop", taskId: task.taskId, agentId: "codex" },
    ...{ agent: "Codex", body: "Fixed.", state: "REVIEW_READY", verdict: "Fixed." },
  });

  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  const { page } = app;
  await openTask(page);
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  // A name can occur more than once in the drawer, and the last such button is pressed.
  const press = (name: string) => drawer.getByRole("button", { name, exact: true }).last().click();
  const leftOut = drawer.getByText("main has undone feature.txt; a merge leaves it out");
  await leftOut.first().waitFor();
  await press("Run checks");
  await drawer.getByText("Round 1: Claude Code reviews commit").waitFor();
  await press("Accept");
  await pressKey(drawer, "Go to the review");
  await pressNext(page, "Open round");
  await press("Safe");
  await drawer.getByLabel("Number of findings").fill("0");
  await press("Record verdict");
  await press("Confirm verdict");
  await drawer.getByText(/^The review of commit \w+ is passed/).waitFor();
  await press("Accept");
  await press("Land this lane…");
  await leftOut.first().waitFor();
  // The operator has begun something of his own.
  repository.write({ "README.md": "hello again\n" });
  await press("Merge now");
  await drawer.getByText("README.md", { exact: true }).waitFor();
  // The shown command runs as it stands, in the test's own working folder, so it must name the
  // repository itself. A failing command throws here.
  execSync(await drawer.getByLabel("Command that commits your changes").innerText());
  await press("Merge now");
  await drawer.getByText(/^Landed cv\/codex\/.* → main .* gate green$/).waitFor();
  expect(repository.git("ls-files")).not.toContain("feature.txt");
  // The operator's change has to survive the merge that follows his commit.
  expect(repository.git("show", "HEAD:README.md")).toBe("hello again");
});
