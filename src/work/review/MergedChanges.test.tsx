/*
 * Tests the command offered after merges. One test merges twice, runs the copied command in a
 * shell and reads the diff it prints; the other renders a made-up merge whose folder can't go into
 * a command. Both get the text through one helper that clicks the copy link under a stubbed
 * clipboard.
 */
import { execSync } from "node:child_process";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { promoteLaneBranch } from "../../../main/board/acceptance/mergeLane.js";
import { makeReturnedWork, TASK } from "../../../main/board/acceptance/testing/returnedWork.js";
import { readTaskSteps } from "../../../main/board/readModel/taskSteps.js";
import { judgeRepositories } from "../../../main/repository/knownRepositories.js";
import { makeTestFolder } from "../../../main/repository/testing/testRepository.js";
import { MergedChanges } from "./MergedChanges.js";

// Otherwise the stubbed navigator and the rendered block would reach the next test.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Waiting for “copied” lets the asynchronous write finish before the mock's last call is read.
 */
async function copied(): Promise<string> {
  const writeText = vi.fn(async (_text: string) => {});
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  fireEvent.click(screen.getByRole("button", { name: "copy git command" }));
  await screen.findByText("copied");
  return writeText.mock.lastCall?.[0] ?? "";
}

test("a command shows what each merge of a task changed, except in a repository of others", async () => {
  const { request, shop, copy } = await makeReturnedWork();
  const { boardFolderPath } = request;
  const merge = () =>
    promoteLaneBranch({
      ...{ boardFolderPath, taskId: TASK, agentId: "claude", repoPath: shop.top },
      overrideReason: "Read it.",
    });
  await merge();
  // Gives the second merge a change of its own, so the command has to cover two commits.
  copy.commit({ "more.txt": "more\n" });
  await merge();
  const steps = () => readTaskSteps({ boardFolderPath, taskId: TASK });
  render(<MergedChanges steps={await steps()} />);
  const shown = execSync(await copied(), { encoding: "utf8" });
  // Matches only added lines of a single word, so a header such as “+++ b/more.txt” doesn't count.
  expect(shown.match(/^\+\w+$/gm)).toEqual(["+done", "+more"]);

  cleanup();
  const data = makeTestFolder();
  onTestFinished(() => data.remove());
  await judgeRepositories(data.path);
  render(<MergedChanges steps={await steps()} />);
  expect(screen.queryByRole("button")).toBeNull();
});

test("where a shell would misread the folder, the command is for a terminal in it", async () => {
  // A shell expands $(…) even inside double quotes.
  const merge = { repository: "/$(shop)", commit: "a1" };
  render(<MergedChanges steps={[{ kind: "merge", at: "", merge }]} />);
  screen.getByText(/^A git command shows it in a terminal that is open in \/\$\(shop\) \(“q” ends/);
  expect(await copied()).toBe("git show --first-parent --patch-with-stat a1");
});
