/*
 * Sets up a repository and a worktree of it, places files and symbolic links in both, and asserts
 * for which commands `elsewhereProblem` returns a text and for which null. The cases cover places
 * named in a command, Composer's classes, build folders of CMake and packages of Node.js. Many
 * tests change the same copy step by step, so the order of their lines matters: an expectation
 * depends on the files and links left by the lines before it.
 */
import { mkdirSync, symlinkSync, unlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "../../repository/testing/testRepository.js";
import { buildsElsewhere } from "./cmakeBuild.js";
import { elsewhereProblem } from "./operatorsFolder.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

/** The operator's repository and an agent's copy of it, with the same files. */
function makeCopy(files: Record<string, string>): { own: string; copy: string } {
  const own = path.join(folder.path, "shop");
  const { git } = makeTestRepository(own, files);
  // The copy lies beside the repository, and its path begins with the same text, `…/shop`. A
  // search for the operator's folder therefore has to stop at the end of a folder's name.
  const copy = path.join(folder.path, "shop-worktrees", "codex-TASK-1");
  // The worktree gets what is committed at this moment. Files that a test later writes into `own`
  // don't reach the copy.
  git("worktree", "add", "--quiet", copy);
  return { own, copy };
}

type Command = [string, ...string[]];
const ask = (copy: string, command: Command) =>
  elsewhereProblem(copy, { name: "unit", command, env: null, timeoutMs: 1 });

it("a command that names the operator's folder stops the check, unless git lacks what it names", async () => {
  const { own, copy } = makeCopy({ "tests/a.js": "", "data/.gitkeep": "", ".env.example": "" });
  // These files are never committed, so `git ls-files` doesn't list them, and a command that names
  // them isn't stopped.
  repositoryAt(own).write({ ".venv/bin/pytest": "", "data/a.csv": "", ".env": "" });
  // On POSIX systems `homedir()` follows this variable, so `~/shop` and `$HOME/shop` both mean
  // `own`.
  vi.stubEnv("HOME", folder.path);
  onTestFinished(() => void vi.unstubAllEnvs());
  const stopped: Command[] = [
    ["sh", "-c", "cd ~/shop && npm test"],
    ["sh", "-c", 'cd "$HOME"/shop; npm test'],
    ["sh", "-c", "node --test ~/shop/tests/*.js"],
    ["cargo", "test", "--manifest-path", `${own}/tests/a.js`],
    ["make", `-C${own}`, "test"],
    ["docker", "run", "-v", `${own}:/app`, "node", "npm", "test"],
  ];
  for (const command of stopped) {
    // The command stands on both sides so that a failure shows which one was wrong.
    expect([command, await ask(copy, command)]).toEqual([
      command,
      expect.stringContaining(
        `it names ${own}. That is your own folder, so the check wouldn’t see`,
      ),
    ]);
  }
  // The first three name things that git lacks, or has only as `.gitkeep` or `.env.example`, which
  // the search leaves out. In the others, the path begins in the middle of a word, goes on as
  // another name such as `shop-data`, or ends above the repository.
  const others: Command[] = [
    ["sh", "-c", "~/shop/.venv/bin/pytest"],
    ["sh", "-c", "cp -r ~/shop/data . && make test"],
    ["sh", "-c", "cp ~/shop/.env* . && make test"],
    ["make", "-C", `tests${own}`],
    ["ls", `${own}-data`, `${own}.git`, path.dirname(own)],
  ];
  for (const command of others)
    expect([command, await ask(copy, command)]).toEqual([command, null]);
});

it("also one with a blank in its name", async () => {
  const own = path.join(folder.path, "my shop");
  const { git } = makeTestRepository(own, { a: "" });
  const copy = path.join(folder.path, "my shop-worktrees", "codex-TASK-1");
  git("worktree", "add", "--quiet", copy);
  // Quotes are removed before the search, and so is a backslash on POSIX systems. Both spellings
  // thus become the plain path with its blank.
  for (const written of [`"${own}"`, own.replaceAll(" ", "\\ ")]) {
    expect(await ask(copy, ["sh", "-c", `cd ${written} && make`])).toContain("your own folder");
  }
});

it("classes of PHP that Composer finds in the operator's folder stop the check", async () => {
  const { own, copy } = makeCopy({ "api/composer.json": "{}", "go.mod": "" });
  for (const vendor of ["vendor", "api/vendor"]) mkdirSync(path.join(own, vendor));
  symlinkSync(path.join(own, "vendor"), path.join(copy, "vendor"));
  const test: Command = ["composer", "test"];
  // The link at the top leads to the operator's folder, but no `composer.json` lies beside it, so
  // it doesn't count as Composer's.
  expect(await ask(copy, test)).toBeNull();
  symlinkSync(path.join(own, "api/vendor"), path.join(copy, "api/vendor"));
  const text = await ask(copy, test);
  expect(text).toContain(`vendor is loaded from ${own}/api/vendor. That is your own folder`);
  // The advice is relative to the part whose packages are linked, here `api`, and not to the top
  // of the copy.
  expect(text).toContain(`Run “rm vendor” in ${copy}/api, then “composer install”, then check`);
  expect(await ask(copy, ["go", "test"])).toBeNull();
  // This removes the link alone. The operator's folder behind it stays, and a real folder in the
  // copy then takes its place.
  unlinkSync(path.join(copy, "api/vendor"));
  mkdirSync(path.join(copy, "api/vendor"));
  expect(await ask(copy, test)).toBeNull();
});

it("a committed build folder of CMake that names other sources stops the check", async () => {
  const { own, copy } = makeCopy({ "build/CMakeCache.txt": "" });
  const { git } = repositoryAt(copy);
  const build: Command = ["cmake", "--build", "build"];
  // Rewrites the cache so that it names other sources. Each call replaces what the call before it
  // wrote.
  const name = (sources: string) => {
    const line = `CMAKE_HOME_DIRECTORY:INTERNAL=${sources}\n`;
    writeFileSync(path.join(copy, "build/CMakeCache.txt"), line);
  };
  // Neither the copy itself nor a folder that no longer exists counts as sources elsewhere.
  for (const harmless of [copy, path.join(folder.path, "gone")]) {
    name(harmless);
    expect(await ask(copy, build)).toBeNull();
  }
  name(own);
  expect(await ask(copy, build)).toContain(
    `build/CMakeCache.txt leads CMake to ${own}. That isn’t the copy, so the check wouldn’t see this work. In your own folder, take what CMake made out of the repository`,
  );
  // The cache still names the operator's folder, but this command doesn't go into `build`.
  // `buildsElsewhere` lists the folder nevertheless, and `withCopyNotes` makes a note of that.
  expect(await ask(copy, ["make", "test"])).toBeNull();
  expect(await buildsElsewhere(copy)).toEqual(["build"]);
  // Configuring again doesn't help while the old cache is there. Further down, the same folder is
  // accepted after `rm -rf build` or with `--fresh`.
  expect(await ask(copy, ["sh", "-c", "cmake -B build; cmake --build build"])).not.toBeNull();
  expect(await ask(copy, ["sh", "-c", "cd 'build' && cmake --build ."])).not.toBeNull();
  // `C` may be the last of several joined letters, with the folder in the next word, or have the
  // folder attached to it as in the next case.
  expect(await ask(copy, ["make", "-sC", "build"])).not.toBeNull();
  expect(await ask(copy, ["make", "-Cbuild"])).not.toBeNull();
  expect(await ask(copy, ["cargo", "test"])).toBeNull();

  // Where CMake was started among the sources, they hold its file too.
  writeFileSync(path.join(copy, "CMakeCache.txt"), `CMAKE_HOME_DIRECTORY:INTERNAL=${own}\n`);
  git("add", "--all");
  // Now the top of the copy is a build folder too, so even a plain `make` stops, though `make
  // test` was accepted above.
  for (const command of [["cmake", "--build", "."], ["make"], ["sh", "-c", "make && ctest"]]) {
    expect(await ask(copy, command as Command)).not.toBeNull();
  }
  // Here `build` is only the value of a variable, the name of a script, or a folder whose old
  // cache goes first. The others work in `out`.
  const others: Command[] = [
    ["cmake", "-S", ".", "-B", "out", "-Dfmt_DIR=build"],
    ["cmake", "--build", "out"],
    ["ctest", "--test-dir", "out"],
    ["sh", "-c", "cmake -S . -B out && cmake --build out && ctest --test-dir out"],
    ["sh", "-c", "rm -rf build && cmake -S . -B build && ctest --test-dir build"],
    ["cmake", "--fresh", "-S", ".", "-B", "build"],
    ["npm", "run", "build"],
  ];
  for (const command of others)
    expect([command, await ask(copy, command)]).toEqual([command, null]);
});

it("a build folder of CMake that an agent took from the operator stops the check", async () => {
  // Without a slash at its end, the pattern also ignores a symbolic link named `build`, not just a
  // folder.
  const { own, copy } = makeCopy({ "CMakeLists.txt": "", ".gitignore": "/build" });
  repositoryAt(own).write({ "build/CMakeCache.txt": `CMAKE_HOME_DIRECTORY:INTERNAL=${own}\n` });
  const library = path.join(folder.path, "library");
  mkdirSync(library);
  // Also built in the copy, but from sources that belong to neither.
  repositoryAt(copy).write({ "a/CMakeCache.txt": `CMAKE_HOME_DIRECTORY:INTERNAL=${library}\n` });
  expect(await ask(copy, ["make"])).toBeNull();
  symlinkSync(path.join(own, "build"), path.join(copy, "build"));
  const text = await ask(copy, ["ctest", "--test-dir", "build"]);
  expect(text).toContain(`build/CMakeCache.txt leads CMake to ${own}.`);
  expect(text).toContain(`Delete build in ${copy}, run “cmake -S . -B build” there, then check`);
  // Nobody may delete the operator's, or set it up for the copy.
  const his = await ask(copy, ["cmake", "--build", path.join(own, "build")]);
  expect(his).toContain(
    "wouldn’t see this work. In .corvane/verify.json, name a folder in the copy",
  );
  expect(his).not.toContain("Delete");
});

it("a check without CMake runs where the application was started in the operator's folder", async () => {
  const { own, copy } = makeCopy({ "package.json": "{}" });
  const before = process.cwd();
  onTestFinished(() => process.chdir(before));
  // The working folder belongs to the whole process, hence the step that restores it. A relative
  // path that was resolved from here instead of from the copy would lead to the operator's files.
  process.chdir(own);
  expect(await ask(copy, ["npm", "test"])).toBeNull();
});

it("a build folder of CMake that the copy lacks stops the check, since no tests in it would pass", async () => {
  // The folder `build` exists because of its `.gitkeep`, but CMake has never set it up.
  const { copy } = makeCopy({ "CMakeLists.txt": "", "build/.gitkeep": "" });
  const test: Command = ["ctest", "--test-dir", "build", "-V"];
  expect(await ask(copy, test)).toContain(`Run “cmake -S . -B build” in ${copy}, then check`);
  // With a preset, the command itself doesn't say which folder is meant, so nothing is reported.
  expect(await ask(copy, ["cmake", "--build", "--preset", "a"])).toBeNull();
  // That of a part has no cache of its own.
  writeFileSync(path.join(copy, "build/CTestTestfile.cmake"), "");
  expect(await ask(copy, test)).toBeNull();
});

describe("packages of Node.js", () => {
  // The semicolon in a folder's name would end a command in a shell, so the advice below has to
  // quote that path.
  const FILES = {
    ...{ "package-lock.json": "{}", "packages/a/package.json": "{}" },
    "packages/a;id/package.json": "{}",
  };
  const TEST: Command = ["npm", "test"];

  /** Installs a downloaded package, and links to the project's own one. */
  function install(top: string): string {
    const installed = path.join(top, "node_modules");
    mkdirSync(path.join(installed, "left-pad"), { recursive: true });
    mkdirSync(path.join(installed, "@shop"));
    symlinkSync("../../packages/a", path.join(installed, "@shop/a"));
    return installed;
  }

  it("that lead to the operator's sources stop the check, and the link goes before an installation", async () => {
    const { own, copy } = makeCopy(FILES);
    symlinkSync(install(own), path.join(copy, "node_modules"));
    mkdirSync(path.join(own, "packages/a;id/node_modules"));
    const inner = "packages/a;id/node_modules";
    symlinkSync(path.join(own, inner), path.join(copy, inner));
    const text = await ask(copy, TEST);
    expect(text).toContain(`@shop/a is loaded from ${own}/packages/a.`);
    expect(text).toContain(`Run “rm node_modules '${inner}'” in ${copy}, then “npm ci”`);
    // `make` may start a program that reads these packages, so it is stopped as well. Go and
    // pytest, below, are not.
    expect(await ask(copy, ["make", "test"])).not.toBeNull();
    expect(await ask(copy, ["go", "test"])).toBeNull();
    expect(await ask(copy, ["python3", "-m", "pytest"])).toBeNull();
  });

  it("that lie in another folder aren't deleted by a check", async () => {
    const { own, copy } = makeCopy(FILES);
    // The folder is empty, so no linked package can be found in it. The word `ci` directly after
    // `npm` is what stops this check.
    mkdirSync(path.join(own, "node_modules"));
    symlinkSync(path.join(own, "node_modules"), path.join(copy, "node_modules"));
    expect(await ask(copy, ["npm", "ci"])).toContain("Run “rm node_modules” in");
    // Here the second word is `run`, so `ci` is a script of the project and no installation.
    expect(await ask(copy, ["npm", "run", "ci"])).toBeNull();
  });

  it("that were installed in the copy, or only downloaded, don't", async () => {
    const { own, copy } = makeCopy(FILES);
    install(copy);
    const downloaded = path.join(install(own), "left-pad");
    symlinkSync(downloaded, path.join(copy, "node_modules/right-pad"));
    expect(await ask(copy, TEST)).toBeNull();
  });
});
