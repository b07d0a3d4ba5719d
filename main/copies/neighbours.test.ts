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
  const needed = ["api", "base", "core", "net", "shared"];
  const others = ["bin", "other", "server", "shop-build", "site", "tools", "vendor"];
  for (const name of [...needed, ...others]) mkdirSync(path.join(folder.path, name));
  makeTestRepository(path.join(folder.path, "api"), {
    "Cargo.toml": 'core = { path = "../core" }\nshop = { path = "../shop" }\n',
  });
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"), {
    "package.json": `{ "dependencies": { "shared": "file:../shared", "gone": "file:../gone" },
      "scripts": { "build": "vite build --outDir ../server/public" } }`,
    "packages/web/tsconfig.json": '{ "extends": "../../../api/tsconfig.json" }',
    "packages/web/package.json":
      '{ "dependencies": { "other": "../../other", "tools": "../tools" } }',
    "tsconfig.json":
      '{ "compilerOptions": { "outDir": "../site/js" }, "extends": "../base/tsconfig.json" }',
    "composer.json": '{ "config": { "vendor-dir": "../vendor" } }',
    "CMakeLists.txt": "set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ../bin)\n",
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
  expect(readdirSync(copies).sort()).toEqual([...needed, "codex-TASK-1"].sort());
  expect(realpathSync(path.join(copy, "../shared"))).toBe(path.join(folder.path, "shared"));
  expect(existsSync(path.join(folder.path, "shared/shared"))).toBe(false);
});
