/*
 * Lets one deletion fail while `withCommitView` runs, and expects the answer of the work all the
 * same.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { withCommitView } from "./copyView.js";

// With `spy`, the real functions still run and their calls are recorded.
vi.mock("node:fs/promises", { spy: true });

test("a temporary folder that can't be deleted changes no result", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  const held = Object.assign(new Error("ENOTEMPTY: directory not empty"), { code: "ENOTEMPTY" });
  vi.mocked(rm).mockRejectedValueOnce(held);
  const copy = { folder: top, commit: git("rev-parse", "HEAD") };
  expect(await withCommitView(copy, async ({ commit }) => commit)).toBe(copy.commit);
  // The rejected call deleted nothing, so its first argument names the folder that is left to
  // remove here.
  const [[own = ""] = []] = vi.mocked(rm).mock.calls;
  await rm(own, { recursive: true });
});
