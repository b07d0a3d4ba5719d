/*
 * Sets up projects with neighbours in a temporary folder, runs `linkNeighbours`, and looks at
 * which links then lie beside the copy. All tests but the first and the last go through `linksOf`,
 * which calls the project `web`, so a neighbour that needs it points to `../web`. Neighbours must
 * exist before that call, because a place that doesn't exist gets no link.
 */
import { existsSync, mkdirSync, readdirSync, realpathSync, renameSync, symlinkSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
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
  // The project itself never names `core`, so a link to it shows that a neighbour's own needs are
  // followed.
  makeTestRepository(path.join(folder.path, "api"), {
    "Cargo.toml": 'core = { path = "../core" }\n',
  });
  // A need must have as many steps up as its file's path has parts. For
  // `packages/web/tsconfig.json` that is three, so `../../../api` is a neighbour, while
  // `../../other` from the same folder stays inside the project. `server`, `site`, `vendor` and
  // `bin` follow the names of output settings, and a Makefile isn't searched.
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"), {
    "package.json": `{ "dependencies": { "shared": "file:../shared", "gone": "file:../gone" },
      "scripts": { "build": "vite build --outDir ../server/public" } }`,
    "packages/web/tsconfig.json": '{ "extends": "../../../api/tsconfig.json" }',
    "packages/web/package.json":
      '{ "dependencies": { "other": "../../other", "tools": "../tools" } }',
    "tsconfig.json":
      '{ "compilerOptions": { "outDir": "../site/js" }, "extends": "../base/tsconfig.json" }',
    "jsconfig.json": '{ "compilerOptions": { "rootDirs": ["../..", "../."] } }',
    "composer.json": '{ "config": { "vendor-dir": "../vendor" } }',
    "CMakeLists.txt": "set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ../bin)\n",
    "go.mod": "replace (\n\ta => ../shop\n\tb => ../shop-worktrees\n\tc => ../lib\n)\n",
    "Shop/Shop.csproj": '<ProjectReference Include="..\\..\\net\\net.csproj" />',
    Makefile: "test:\n\tcmake --build ../shop-build && ctest --test-dir ../shop-build\n",
  });
  // `go.mod` names `../lib`, which looks like a neighbour but leads into the project. Only its
  // real path shows that.
  symlinkSync(path.join(top, "packages"), path.join(folder.path, "lib"));
  const copies = path.join(folder.path, "shop-worktrees");
  const copy = path.join(copies, "codex-TASK-1");
  git("worktree", "add", "--quiet", copy);
  // These would add line numbers and colours to what `git grep` finds, and its lines could no
  // longer be split into file and way. The copy shares its repository's settings, so the search
  // has to override them.
  for (const [name, value] of [
    ["grep.lineNumber", "true"],
    ["color.ui", "always"],
  ] as const) {
    git("config", name, value);
  }
  await linkNeighbours(top, copy);
  // The second run meets the links of the first, and must not put another one inside the folder to
  // which a link leads.
  await linkNeighbours(top, copy);
  expect(readdirSync(copies).sort()).toEqual([...needed, "codex-TASK-1"].sort());
  expect(realpathSync(path.join(copy, "../shared"))).toBe(path.join(folder.path, "shared"));
  expect(existsSync(path.join(folder.path, "shared/shared"))).toBe(false);
});

/** Makes a project with these files among its neighbours, and a copy of it. Returns the names of its links. */
async function linksOf(files: Record<string, string>): Promise<string[]> {
  const top = path.join(folder.path, "web");
  const { git } = makeTestRepository(top, files);
  const copy = path.join(folder.path, "web-worktrees", "codex-TASK-1");
  git("worktree", "add", "--quiet", copy);
  await linkNeighbours(top, copy);
  return readdirSync(path.dirname(copy)).filter((name) => name !== path.basename(copy));
}

it("doesn't link to neighbours that need the project themselves, also through others", async () => {
  const needs = (name: string) => ({
    "package.json": `{ "dependencies": { "x": "file:../${name}" } }`,
  });
  const neighbours = repositoryAt(folder.path);
  // `web` needs `a`, `a` needs `b`, and `b` needs `web` again, so neither gets a link. `c` and `d`
  // need each other but never lead to `web`: the search must end despite the circle, and both are
  // linked.
  for (const [name, needed] of [
    ["a", "b"],
    ["b", "web"],
    ["c", "d"],
    ["d", "c"],
  ] as const) {
    neighbours.write({ [`${name}/package.json`]: needs(needed)["package.json"] });
  }
  const files = { ...needs("a"), "tsconfig.json": '{ "extends": "../c/tsconfig.json" }' };
  expect(await linksOf(files)).toEqual(["c", "d"]);
});

// In each row, the neighbour's file comes first and the project's second. If a solution or a
// `<module>` counted as a need, `api` would need `web` and get no link.
it.each([
  [
    ...["api/All.sln", 'Project("{A}") = "Web", "..\\web\\Web.csproj", "{B}"'],
    ...["Web.csproj", '<ProjectReference Include="..\\api\\Api.csproj" />'],
  ],
  [
    ...["api/pom.xml", "<modules>\n  <module>../web</module>\n</modules>"],
    ...["pom.xml", "<parent><relativePath>../api/pom.xml</relativePath></parent>"],
  ],
])("links to a neighbour whose %s only lists the project too", async (list, all, file, text) => {
  repositoryAt(folder.path).write({ [list]: all });
  expect(await linksOf({ [file]: text })).toEqual(["api"]);
});

it("links to a neighbour whose build a project uses", async () => {
  mkdirSync(path.join(folder.path, "api"));
  // `BUILD_PATH` follows an underscore here, not a space or a bracket, so it isn't taken for where
  // the project itself builds.
  const text = "set(API_BUILD_PATH $ENV{PWD}/../api/build)\n";
  expect(await linksOf({ "CMakeLists.txt": text })).toEqual(["api"]);
});

it.each(["'../api/lib'", '\\"../api/lib\\"', "../api/lib"])(
  "takes %s in a command for no need",
  async (way) => {
    mkdirSync(path.join(folder.path, "api"));
    const packageJson = `{ "scripts": { "build": "cp -r lib ${way}" } }`;
    expect(await linksOf({ "package.json": packageJson })).toEqual([]);
  },
);

// The test's `tsconfig.json` needs `api` as well, but an output outweighs a need. An output may
// also have more steps up than its file's path has parts, such as the two of `../../api/public` in
// `vite.config.js`. In the last row, the neighbour `shared` writes to `api`, which counts just the
// same.
it.each([
  ["vite.config.ts", 'outDir: path.resolve(import.meta.dirname, "../api/public"),'],
  ["vite.config.js", "root: 'src', build: { outDir: '../../api/public', emptyOutDir: true }"],
  ["webpack.config.js", 'path: path.join(__dirname, "../api/public"),'],
  ["vite.config.mjs", "outDir: resolve(import.meta.dirname, '..', 'api', 'public'),"],
  ["angular.json", '"outputPath": { "base": "../api/wwwroot", "browser": "" }'],
  ["jest.config.mjs", "coverageDirectory: '../api/coverage'"],
  ["package.json", '{ "scripts": { "build": "babel src --out-dir ../api/lib" } }'],
  ["package.json", `{ "scripts": { "build": "BUILD_PATH='../api/public' react-scripts build" } }`],
  ["CMakeLists.txt", "set(CMAKE_INSTALL_PREFIX $ENV{PWD}/../api)"],
  ["CMakeLists.txt", "set(BUILD_PATH $ENV{PWD}/../api)"],
  ["../shared/tsconfig.json", '{ "compilerOptions": { "declarationDir": "../api/types" } }'],
])("doesn't link to a neighbour into which %s builds: %s", async (file, text) => {
  for (const name of ["api", "shared"]) mkdirSync(path.join(folder.path, name));
  const tsconfig = '{ "include": ["src", "../api/src", "../shared/src"] }';
  expect(await linksOf({ "tsconfig.json": tsconfig, [file]: text })).toEqual(["shared"]);
});

it("takes back earlier links to neighbours into which the project builds, but no copy of one", async () => {
  // `web-worktrees/site` is a real folder, not a link to `site`. Their real paths differ, so it
  // must stay.
  repositoryAt(folder.path).write({ "api/a": "", "site/a": "", "web-worktrees/site/a": "" });
  // No setting needs `types`, which is only an output, yet its earlier link must go too.
  for (const name of ["api", "types"]) {
    mkdirSync(path.join(folder.path, name), { recursive: true });
    symlinkSync(path.join(folder.path, name), path.join(folder.path, "web-worktrees", name));
  }
  const files = {
    "tsconfig.json": '{ "include": ["../api/src", "../site/src"], "declarationDir": "../types" }',
    "vite.config.ts": 'api: { outDir: "../api/public" },\nsite: { outDir: "../site/public" },',
  };
  expect(await linksOf(files)).toEqual(["site"]);
  expect(existsSync(path.join(folder.path, "api/a"))).toBe(true);
});

it("keeps its links when all have moved, and mends those that led to a full path", async () => {
  const [old, moved] = ["old", "new"].map((name) => path.join(folder.path, name)) as [
    string,
    string,
  ];
  const copy = "shop-worktrees/codex-TASK-1";
  repositoryAt(old).write({
    ...{ "core/a": "", "shared/a": "" },
    [`${copy}/go.mod`]: "replace (\n\ta => ../core\n\tb => ../shared\n)\n",
  });
  // This link holds a full path. It still works during the first run, which therefore leaves it
  // alone, and it breaks with the move. The relative link to `shared` survives that.
  symlinkSync(path.join(old, "core"), path.join(old, "shop-worktrees/core"));
  await linkNeighbours(path.join(old, "shop"), path.join(old, copy));
  renameSync(old, moved);
  const lead = (name: string) => existsSync(path.join(moved, copy, "..", name, "a"));
  expect(["core", "shared"].map(lead)).toEqual([false, true]);
  await linkNeighbours(path.join(moved, "shop"), path.join(moved, copy));
  expect(["core", "shared"].map(lead)).toEqual([true, true]);
});
