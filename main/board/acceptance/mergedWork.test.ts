import { mkdirSync, renameSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { RecentDispatch } from "../../../common/board/opsSnapshot.js";
import { makeTestFolder, repositoryAt } from "../../repository/testing/testRepository.js";
import { dispatchOf } from "../lanes/testing/chain.js";
import { withMerges } from "./mergedWork.js";

const TASK = "TASK-0042";

test("accepted work counts as merged once the operator's branch has it, or its branch is gone", async () => {
  const { path: folder, remove } = makeTestFolder();
  onTestFinished(remove);
  mkdirSync(path.join(folder, "shop"));
  const { git } = repositoryAt(path.join(folder, "shop"));
  git("init", "--initial-branch=main");
  git("commit", "--allow-empty", "-m", "first");
  git("checkout", "-b", "cv/codex/work");
  git("commit", "--allow-empty", "-m", "work");
  git("checkout", "main");
  const pin = {
    sandboxWorkspace: path.join(folder, "shop-worktrees", `codex-${TASK}`),
    sandboxBranch: "cv/codex/work",
  };
  const { agentId, ...dispatch } = dispatchOf(TASK, "codex");
  const dispatches: RecentDispatch[] = [{ ...dispatch, agentId, pin }];
  const accepted = { taskId: TASK, agent: "codex", chainPosition: 3 };
  const isMerged = async () =>
    (await withMerges([accepted], dispatches, folder))[0]?.isMerged ?? false;

  expect(await isMerged()).toBe(false);
  git("merge", "--no-ff", "-m", "by hand", "cv/codex/work");
  expect(await isMerged()).toBe(true);
  git("reset", "--hard", "HEAD^");
  expect(await isMerged()).toBe(false);
  git("branch", "-D", "cv/codex/work");
  expect(await isMerged()).toBe(true);
  renameSync(path.join(folder, "shop"), path.join(folder, "elsewhere"));
  expect(await isMerged()).toBe(false);
});
