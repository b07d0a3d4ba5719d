import { existsSync, mkdirSync, readdirSync, realpathSync, symlinkSync } from "node:fs";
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

it("links to the neighbours that a project needs, but not to its own folder or where it builds", async () => {
  for (const name of ["shared", "tools", "other", "core", "net", "server", "shop-build"]) {
    mkdirSync(path.join(folder.path, name));
  }
  makeTestRepository(path.join(folder.path, "api"), {
    "Cargo.toml": 'core = { path = "../core" }\nshop = { path = "../shop" }\n',
  });
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"), {
    "package.json": `{ "dependencies": { "shared": "file:../shared", "gone": "file:../gone" },
      "scripts": { "build": "vite build --outDir ../server/public" } }`,
    "packages/web/tsconfig.json": '{ "extends": "../../../api/tsconfig.json" }',
    "packages/web/package.json":
      '{ "dependencies": { "other": "../../other", "tools": "../tools" } }',
    "go.mod": "replace (\n\ta => ../shop\n\tb => ../shop-worktrees\n\tc => ../lib\n)\n",
    "Shop/Shop.csproj": '<ProjectReference Include="..\\..\\net\\net.csproj" />',
    Makefile: "test:\n\tcmake --build ../shop-build && ctest --test-dir ../shop-build\n",
  });
  symlinkSync(path.join(top, "packages"), path.join(folder.path, "lib"));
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
  expect(readdirSync(copies).sort()).toEqual(["api", "codex-TASK-1", "core", "net", "shared"]);
  expect(realpathSync(path.join(copy, "../shared"))).toBe(path.join(folder.path, "shared"));
  expect(existsSync(path.join(folder.path, "shared/shared"))).toBe(false);
});
