import { existsSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { linkNeighbours } from "./neighbours.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

it("links to the neighbours that committed files name, but never to the operator's own folder", async () => {
  for (const name of ["shared", "api", "tools", "other"]) mkdirSync(path.join(folder.path, name));
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"), {
    "package.json": '{ "dependencies": { "shared": "file:../shared", "gone": "file:../gone" } }',
    "packages/web/tsconfig.json": '{ "extends": "../../../api/tsconfig.json" }',
    "packages/web/index.js": 'import "../../other"; import "../tools";',
    Makefile: "test:\n\tcd ../shop && make -C ../shop-worktrees\n",
  });
  const copies = path.join(folder.path, "shop-worktrees");
  const copy = path.join(copies, "codex-TASK-1");
  git("worktree", "add", "--quiet", copy);
  for (const [name, value] of [
    ["grep.lineNumber", "true"],
    ["color.ui", "always"],
  ] as const) {
    git("config", name, value);
  }
  await linkNeighbours(top, copy);
  await linkNeighbours(top, copy);
  expect(readdirSync(copies).sort()).toEqual(["api", "codex-TASK-1", "shared"]);
  expect(realpathSync(path.join(copy, "../shared"))).toBe(path.join(folder.path, "shared"));
  expect(existsSync(path.join(folder.path, "shared/shared"))).toBe(false);
});
