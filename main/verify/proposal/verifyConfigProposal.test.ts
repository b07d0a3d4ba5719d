/*
 * Runs the proposal and its writer against real git repositories on disk, so that the answers
 * about roots, tracked files and commit states come from git itself. The repository `shop` is made
 * anew before each test and removed with its folder afterwards, and `file` names the verify file
 * in it. The tables under "other projects" build a second repository beside it through `propose`,
 * which replaces the Python probe and shortens the result to command lines and notes. The last
 * table swaps `PATH` to see how a git that can't run is reported.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, symlinkSync, unlinkSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { VerifyCommitStatus } from "../../../common/verify/verifyProposal.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import type { ProbeAnswer } from "./pythonChoice.js";
import { proposeVerifyConfig, writeProposedVerifyConfig } from "./verifyConfigProposal.js";

let folder: TestFolder;
let shop: TestRepository;
beforeEach(() => {
  folder = makeTestFolder();
  // The blank `lint` must give no check, because `isCheck` trims a script before judging it. That
  // is why the first test counts two checks for three scripts.
  const scripts = { test: "vitest", typecheck: "tsc", lint: " " };
  const packageJson = JSON.stringify({ scripts });
  // The file in `web` makes that folder exist. A proposal is refused for a folder that isn't
  // there.
  shop = makeTestRepository(path.join(folder.path, "shop"), {
    "package.json": packageJson,
    "web/a": "",
  });
});
afterEach(() => folder.remove());

/**
 * A function, since `shop` has another path once `beforeEach` has run again.
 */
const file = () => path.join(shop.top, ".corvane", "verify.json");

it("writes a repository's own scripts at its top and tells whether runs will have them", async () => {
  // Starts in a subfolder, but the file must land at the top that git names, because runs read it
  // from there.
  const written = await writeProposedVerifyConfig(path.join(shop.top, "web"), false);
  expect(written).toEqual({
    written: true,
    path: file(),
    checkCount: 2,
    root: shop.top,
    commit: "not_committed",
  });
  const text = readFileSync(file(), "utf8");
  // The order comes from `VERIFY_SCRIPT_SPECS` and not from package.json, which lists `test`
  // first. Only the tests get `CI`.
  expect(JSON.parse(text)).toEqual({
    version: 1,
    checks: [
      { name: "typecheck", command: ["npm", "run", "typecheck"], timeout_s: 300 },
      { name: "test", command: ["npm", "run", "test"], timeout_s: 600, env: { CI: "true" } },
    ],
  });
  // No files are passed, yet the status below turns from "not_committed" to "in_last_commit", so
  // this takes up the file just written.
  shop.commit({});
  expect((await proposeVerifyConfig(shop.top)).commit).toBe("in_last_commit");
});

it.each([
  ["tab", "\t"],
  ["space", "  "],
])("writes the file as a formatter with the indent style %s leaves it", async (style, indent) => {
  const scripts = { build: "tsc", test: "vitest" };
  // The indent is read from the first indented key here, `private`. The empty pyproject.toml adds
  // no check, since git lists no Python test.
  shop.write({
    "package.json": JSON.stringify({ private: true, scripts }, null, indent),
    "pyproject.toml": "",
  });
  await writeProposedVerifyConfig(shop.top, false);
  const formatter = createRequire(import.meta.url).resolve("@biomejs/biome/bin/biome");
  const check = ["format", `--indent-style=${style}`, ".corvane/verify.json"];
  // Without `--write`, the formatter only compares, and exits with an error if it would change the
  // file. `execFileSync` then throws, which fails the test.
  execFileSync(process.execPath, [formatter, ...check], { cwd: shop.top, stdio: "pipe" });
});

it("replaces an existing file only when told to", async () => {
  // A problem is reported only for a file that exists, so a project without one gets null,
  // whatever loading it said.
  expect((await proposeVerifyConfig(shop.top)).problem).toBeNull();
  shop.write({ ".corvane/verify.json": "mine" });
  expect((await proposeVerifyConfig(shop.top)).problem).toMatch("unreadable verify config");
  const kept = await writeProposedVerifyConfig(shop.top, false);
  expect(kept).toMatchObject({ written: false, reason: "exists" });
  expect(readFileSync(file(), "utf8")).toBe("mine");
  expect(await writeProposedVerifyConfig(shop.top, true)).toMatchObject({ written: true });
  expect(readFileSync(file(), "utf8")).toContain("typecheck");
  expect((await proposeVerifyConfig(shop.top)).problem).toBeNull();
});

it("never writes through a link", async () => {
  // The link's target lies inside the repository and overwriting is allowed, but the write must
  // still fail: `lstat` sees a link where a real folder has to be.
  mkdirSync(path.join(shop.top, "elsewhere"));
  symlinkSync("elsewhere", path.join(shop.top, ".corvane"));
  await expect(writeProposedVerifyConfig(shop.top, true)).rejects.toThrow(
    "must be a real directory, not a symlink",
  );
  unlinkSync(path.join(shop.top, ".corvane"));
  // With a real folder in place, the first guard passes and the one for the file itself is
  // reached. Writing through this link would replace package.json.
  mkdirSync(path.join(shop.top, ".corvane"));
  symlinkSync("../package.json", file());
  await expect(writeProposedVerifyConfig(shop.top, true)).rejects.toThrow("refusing to write");
});

describe("the commit status", () => {
  const status = async (at = shop.top): Promise<VerifyCommitStatus> =>
    (await proposeVerifyConfig(at)).commit;

  it("sees an edit that the index hides", async () => {
    expect(await status()).toBe("absent");
    shop.commit({ ".corvane/verify.json": "1" });
    shop.git("update-index", "--assume-unchanged", ".corvane/verify.json");
    shop.write({ ".corvane/verify.json": "2" });
    // Makes sure that git really hides the edit. Otherwise "changed" could come from the status,
    // and the comparison of `hash-object` with the committed id would go untested.
    expect(shop.git("status", "--porcelain")).toBe("");
    expect(await status()).toBe("changed");
  });

  it("tells an ignored file, a link and a folder that git doesn't know", async () => {
    shop.write({ ".gitignore": ".corvane", ".corvane/verify.json": "1" });
    expect(await status()).toBe("ignored");
    rmSync(file());
    symlinkSync("../package.json", file());
    // `-f` is needed because .gitignore covers the path. Once committed, the link equals the last
    // commit, but it still counts as "changed", since only a regular file in both places can be
    // "in_last_commit".
    shop.git("add", "-f", ".corvane/verify.json");
    shop.git("commit", "--quiet", "--message", "A link");
    expect(await status()).toBe("changed");
    const plain = path.join(folder.path, "plain");
    mkdirSync(plain);
    expect(await status(plain)).toBe("not_a_repository");
    // A repository without commits has no tree to look in, so it gets an answer of its own before
    // `ls-tree` is asked.
    repositoryAt(plain).git("init");
    expect(await status(plain)).toBe("no_commit");
  });
});

describe("other projects", () => {
  const propose = async (
    files: Record<string, string>,
    platform: NodeJS.Platform,
    answers: Record<string, ProbeAnswer> = {},
  ) => {
    const top = path.join(folder.path, "other");
    mkdirSync(top);
    repositoryAt(top).write(files);
    repositoryAt(top).git("init", "--quiet");
    // Staging is enough, because `ls-files` reads the index. It also leaves out what .gitignore
    // covers, which the rows with `ignored` rely on.
    repositoryAt(top).git("add", "--all");
    // A program that a row doesn't mention counts as "failed".
    const probe = async (program: string) => answers[program] ?? "failed";
    const { config, notes } = await proposeVerifyConfig(top, platform, probe);
    const commands = config.checks.map(({ command, env }) => {
      // Of the environment, only `PYTHONPATH` is shown. The tables therefore don't notice a change
      // to other variables or to time limits.
      const sources = env?.PYTHONPATH ? `PYTHONPATH=${env.PYTHONPATH} ` : "";
      return sources + command.join(" ");
    });
    return [commands, notes];
  };
  const named = "python_named_for_platform";
  const scripts = { "package.json": '{"scripts":{"test":"t","build":"b","lint":"l"}}' };
  const placeholder = '{"scripts":{"test":"echo \\"Error: no test specified\\" && exit 1"}}';
  const tested = { "setup.py": "", "tests/test_shop.py": "" };
  const sources = { ...tested, "src/shop/__init__.py": "" };
  const uv = { "pyproject.toml": "", "uv.lock": "", "shop_test.py": "" };
  const crate = { "Cargo.toml": "", "src/lib.rs": "" };
  // These lock files lie in the folder but aren't tracked. So uv is still recognised but runs
  // without `--frozen`, and cargo gets neither `--locked` nor the note that it writes a lock.
  const ignored = { ".gitignore": "*.lock", "uv.lock": "", "Cargo.lock": "" };

  // Several packages in one repository: those in `lib` are expected on the path, with `src` where
  // they use it, but neither the top folder's own package nor the one in `examples`.
  const parts = {
    ...{ ...tested, "shop/__init__.py": "" },
    ...{ "lib/a/pyproject.toml": "", "lib/a/src/a/__init__.py": "" },
    ...{ "lib/b/setup.cfg": "", "lib/b/b/__init__.py": "" },
    ...{ "examples/c/setup.py": "", "examples/c/c/__init__.py": "" },
  };

  // Each row holds files, platform, probe answers, commands and notes. A project file alone isn't
  // enough: go.mod without a .go file gives nothing, nor does setup.py without a file matching
  // `PYTHON_TEST`, which ignores case and so takes `TestShop.py`. On Windows, a probe without an
  // answer doesn't add "python_not_found", but a failed one does.
  it.each<[object, NodeJS.Platform, Record<string, ProbeAnswer>, string[], string[]]>([
    [scripts, "linux", {}, ["npm run build", "npm run lint", "npm run test"], []],
    [sources, "linux", {}, ["PYTHONPATH=src python3 -m pytest"], [named]],
    [parts, "linux", {}, ["PYTHONPATH=lib/a/src:lib/b python3 -m pytest"], [named]],
    [{ "package.json": placeholder }, "linux", {}, [], []],
    [uv, "linux", {}, ["uv run --frozen pytest"], []],
    [{ ...uv, ...ignored }, "linux", {}, ["uv run pytest"], []],
    [tested, "linux", {}, ["python3 -m pytest"], [named]],
    [{ "setup.py": "", "shop/__init__.py": "" }, "linux", {}, [], []],
    [{ "setup.py": "", "polls/tests.py": "" }, "linux", {}, ["python3 -m pytest"], [named]],
    [{ "setup.py": "", "checks/TestShop.py": "" }, "linux", {}, ["python3 -m pytest"], [named]],
    [tested, "win32", { py: "ran" }, ["py -3 -m pytest"], [named]],
    [tested, "win32", {}, ["python -m pytest"], ["python_not_found", named]],
    [tested, "win32", { py: "no_answer" }, ["python -m pytest"], [named]],
    [{ "go.mod": "", "main.go": "" }, "linux", {}, ["go vet ./...", "go test ./..."], []],
    [{ "go.mod": "", "Cargo.toml": "" }, "linux", {}, [], []],
    [crate, "linux", {}, ["cargo test --workspace"], ["cargo_writes_lock"]],
    [{ ...crate, ...ignored }, "linux", {}, ["cargo test --workspace"], []],
    [{ ...crate, "Cargo.lock": "" }, "linux", {}, ["cargo test --workspace --locked"], []],
  ])("with %j on %s, %j", async (files, platform, answers, commands, notes) => {
    expect(await propose({ ...files }, platform, answers)).toEqual([commands, notes]);
  });

  const ESLINT = { devDependencies: { eslint: "9" } };

  // Npm needs `--` before an option, pnpm must not get it. `--watch=false src/dev` needs no
  // `--run`, as the pattern wants `--watch` or `dev` to stand as a whole word. Quoted parts are
  // dropped before the search for `|` or `&&`: the eslint pattern in quotes keeps its option,
  // while `eslint . --fix && tsc` gets none, since it would go to `tsc`. A script named `check`
  // counts only if it checks types and doesn't write, but `check-types` is taken whatever it runs.
  it.each<[script: Record<string, string>, commands: string[], lists?: object, lock?: string]>([
    [{ test: "ng test" }, ["npm run test -- --no-watch"]],
    [{ test: "ng test" }, ["pnpm run test --no-watch"], {}, "pnpm-lock.yaml"],
    [{ test: "jest --watchAll" }, ["npm run test -- --no-watchAll"]],
    [{ test: "jest --watch" }, ["npm run test -- --no-watch"]],
    [{ test: "react-scripts test --watchAll" }, ["npm run test -- --no-watchAll"]],
    [{ test: "vitest --watch" }, ["npm run test -- --run"]],
    [{ test: "vitest --coverage -w" }, ["npm run test -- --run"]],
    [{ test: "vitest dev src" }, ["npm run test -- --run"]],
    [{ test: "vitest --watch=false src/dev" }, ["npm run test"]],
    [{ test: "vitest --run --mode dev" }, ["npm run test"]],
    [{ lint: "vue-cli-service lint" }, ["npm run lint -- --no-fix"]],
    [{ test: "jest", lint: "biome lint" }, ["npm run lint", "npm run test"]],
    [{ lint: 'eslint "src/*.(js|ts)" --fix' }, ["npm run lint -- --no-fix"]],
    [{ lint: "eslint . --fix && tsc" }, ["npm run lint"]],
    [{ lint: 'concurrently "eslint . --fix" "tsc"' }, ["npm run lint"]],
    [{ lint: "expo lint" }, []],
    [{ lint: "next lint" }, ["npm run lint"], ESLINT],
    [{ "test:unit": "vitest", "check-types": "t" }, ["npm run check-types", "npm run test:unit"]],
    [{ check: "svelte-kit sync && svelte-check" }, ["npm run check"]],
    [{ check: "biome check --write && tsc" }, []],
    [{ check: "prettier --check ." }, []],
  ])("with the scripts %j, %j", async (named, commands, lists = {}, lock = "package-lock.json") => {
    const packageJson = JSON.stringify({ scripts: named, ...lists });
    // The lock file's name decides which program runs the scripts.
    const files = { "package.json": packageJson, [lock]: "" };
    expect(await propose(files, "linux")).toEqual([commands, []]);
  });

  it("are never called untestable when there is no such folder", async () => {
    // The folder is looked up before git is asked or any file is read, so a wrong path gives an
    // error and not an empty proposal.
    await expect(proposeVerifyConfig("/none")).rejects.toThrow("there is no folder at /none.");
  });
});

it.each([
  ["git isn’t installed on this computer", undefined],
  // A folder can't run the script.
  ["git couldn’t be started (EACCES).", "#!/\n"],
])("says that %s", async (problem, program) => {
  const programs = path.join(folder.path, "programs");
  mkdirSync(programs);
  // The file is executable, so git is found, but its first line names `/` as the interpreter and
  // the start fails. Without a file, the folder stays empty and git counts as not installed.
  if (program) writeFileSync(path.join(programs, "git"), program, { mode: 0o755 });
  vi.stubEnv("PATH", programs);
  // Neither failure may pass for "no repository", which would make the given folder the root.
  await expect(proposeVerifyConfig(shop.top)).rejects.toThrow(problem);
  vi.unstubAllEnvs();
});
