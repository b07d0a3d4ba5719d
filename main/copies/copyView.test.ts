/*
 * Opens views through withPackedCommit on a throwaway repository and checks how their temporary
 * git folders are cleared up. One test plants folders under the id of an ended process and expects
 * just the one in the user's data folder to go. The other makes rm fail for a while and expects
 * the caller's result to arrive unchanged.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, rm, stat, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { PRODUCT_NAME } from "../../common/product.js";
import { userFolder } from "../platform/userFolders.js";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { withPackedCommit } from "./copyView.js";

// With this option the real functions still run, until a test replaces one of them.
vi.mock("node:fs/promises", { spy: true });

test("the folder that a killed process left is deleted, and none in the system's temporary folder", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => {
    vi.unstubAllEnvs();
    folder.remove();
  });
  vi.stubEnv("HOME", folder.path);
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  // The child has ended once its output is returned, so this id belongs to a process that no
  // longer runs.
  const pid = execFileSync(process.execPath, ["-p", "process.pid"], { encoding: "utf8" }).trim();
  const left = path.join(userFolder("data", PRODUCT_NAME), "views", `${pid}-test`);
  const anybodys = path.join(tmpdir(), `ostrand-view-${pid}-test`);
  onTestFinished(() => rm(anybodys, { recursive: true }));
  for (const place of [anybodys, left]) {
    await mkdir(path.join(place, "objects"), { recursive: true });
    await utimes(place, 0, 0);
  }
  // The first view of a process looks for them.
  vi.resetModules();
  // After the reset, this import gets fresh module state, unlike the one at the top.
  const { withPackedCommit } = await import("./copyView.js");
  await withPackedCommit(
    { folder: top, commit: git("rev-parse", "HEAD"), origin: null },
    async ({ own }) => {
      expect(path.dirname(own)).toBe(path.dirname(left));
      expect((await stat(own)).mode & 0o777).toBe(0o700);
    },
  );
  // Polled, because the deletion may end after the view has returned.
  await vi.waitFor(() => expect(existsSync(left)).toBe(false));
  expect(existsSync(anybodys)).toBe(true);
});

test("a temporary folder that can't be deleted changes no result", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  const held = Object.assign(new Error("ENOTEMPTY: directory not empty"), { code: "ENOTEMPTY" });
  vi.mocked(rm).mockRejectedValue(held);
  const copy = { folder: top, commit: git("rev-parse", "HEAD"), origin: null };
  expect(await withPackedCommit(copy, async ({ commit }) => commit)).toBe(copy.commit);
  const [own = ""] = vi.mocked(rm).mock.calls.at(-1) ?? [];
  // Brings back the real rm, which has to delete the folder that stayed behind.
  vi.mocked(rm).mockReset();
  await rm(own, { recursive: true });
});
