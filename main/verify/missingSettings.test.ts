/*
 * Runs real shell commands in a Git worktree and checks how `runCheck` judges what they print. If
 * a failure points to an ignored file that the main folder has and the worktree lacks, the result
 * is `infra` with a command that copies the file, and otherwise a plain `fail`. Before each test,
 * `own` and its worktree `copy` are made anew. The tests then write settings into `own` and the
 * output to print into `copy`.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { runCheck } from "./checkRunner.js";

let folder: TestFolder;
let own: TestRepository;
let copy: TestRepository;
beforeEach(() => {
  folder = makeTestFolder();
  // In a `.gitignore` the last match wins, so the exception has to follow `.env.*`. It lets
  // `.env.example` reach the worktree, while `.env` stays behind in `own`.
  const ignored = ".env\n.env.*\n!.env.example\n*.key\nnode_modules\n";
  const files = { ".gitignore": ignored, ".env.example": "DATABASE_URL=", "backend/app.js": "" };
  // The space in the name makes the suggested command fail unless it quotes its paths.
  own = makeTestRepository(path.join(folder.path, "my shop"), files);
  const place = path.join(folder.path, "my shop-worktrees", "codex-TASK-1");
  own.git("worktree", "add", "--quiet", place);
  copy = repositoryAt(place);
});
afterEach(() => folder.remove());

/**
 * `DATABASE_URL` is the name that the cases expect to be noticed, here with `export` and quotes
 * around its value. `HOME_PAGE` is no loss to the check, which gets it from its own environment.
 */
const SETTINGS = `# secret
export DATABASE_URL="postgres://me:hunter2@db/shop"
PORT=80
NODE_ENV=development
HOME_PAGE=x
`;

/** Runs a check that prints this, and fails. */
const says = (output: string, exitCode = 1) => {
  // Printing from a file spares the text any quoting for the shell. Since each run overwrites that
  // file, runs in one test must follow one another.
  copy.write({ output });
  const command: [string, ...string[]] = ["sh", "-c", `cat output; exit ${exitCode}`];
  return runCheck(copy.top, { name: "unit", command, timeoutMs: 60_000, env: { HOME_PAGE: "y" } });
};

it.each<[output: string, lacks: string | null]>([
  ["Error: ENOENT: no such file or directory, open '.env'", ".env"],
  ["node: .env: not found", ".env"],
  ["Copy .env.example to .env.", ".env"],
  ["FileNotFoundError: 'backend/tls.key'", "backend/tls.key"],
  ["ImproperlyConfigured: Set the DATABASE_URL environment variable", ".env"],
  ["KeyError: 'DATABASE_URL'", ".env"],
  // A failure like any other
  ["1 of 2 tests failed", null],
  ["expected .env.example to hold PORT", null],
  ["see /etc/shop/.env and shop.env", null],
  ["MY_DATABASE_URL is wrong, and so are DATABASE_URLS", null],
  ["PORT is taken, HOME_PAGE is wrong", null],
  // What stands there whether the tests pass or not
  ["[dotenv@17.2.3] injecting env (0) from .env -- tip: set DATABASE_URL\n1 failed", null],
  ["◇ injected env (0) from .env\n1 failed", null],
  ["> NODE_ENV=test jest\n1 failed", null],
  ["> dotenv -e .env -- jest\n1 failed", null],
  ["DATABASE_URL=sqlite:// pytest\n1 failed", null],
  ["if (process.env.NODE_ENV !== 'production') {", null],
])("a check that fails with “%s” lacks %s", async (output, lacks) => {
  // The `.env` inside `node_modules` is a decoy: the cases below expect the one at the top.
  own.write({ ".env": SETTINGS, "backend/tls.key": "-----BEGIN", "node_modules/a/.env": "" });
  const { kind, outputTail, remedy } = await says(output);
  if (lacks === null) {
    // `toEqual` treats an undefined property like an absent one, so this also demands that there
    // is no `remedy`.
    expect({ kind, outputTail, remedy }).toEqual({ kind: "fail", outputTail: output });
    return;
  }
  expect(kind).toBe("infra");
  expect(outputTail).toContain(`${lacks}, which only your own folder has`);
  // The advice may name the file, but must show neither the password in it nor a setting that the
  // output didn't mention.
  expect(outputTail).not.toMatch(/hunter2|NODE_ENV/);
  expect(remedy).toBe(`cp "${own.top}/${lacks}" "${copy.top}/${lacks}"`);

  // With the file in place, the same words are a failure, and a pass is one either way.
  execFileSync("sh", ["-c", remedy ?? ""], { cwd: "/" });
  expect(await says(output)).toMatchObject({ kind: "fail", outputTail: output });
  expect(await says(output, 0)).toMatchObject({ kind: "pass" });
});

it("offers the file of the part that was tested", async () => {
  own.write({ "backend/.env": SETTINGS, "app/.env": SETTINGS });
  // Git doesn't bring `app` into the worktree, as `own` has just an ignored file there. Without
  // this folder, a copy command would have no place to write to.
  copy.write({ "app/index.js": "" });
  // The command ends in `/backend/.env"`, so the last but one piece between slashes is the folder,
  // here `backend`.
  const lacks = async (output: string) => (await says(output)).remedy?.split("/").at(-2);
  expect(await lacks(`at ${copy.top}/backend/app.js:1\nopen '.env'`)).toBe("backend");
  expect(await lacks(`at ${copy.top}/backend/app.js:1\nDATABASE_URL not found`)).toBe("backend");
  expect(await lacks(`at backend/app.js:1\nopen '${copy.top}/app/.env'`)).toBe("app");
});

it("offers no command that leads out of the copy", async () => {
  own.write({ "backend/.env": SETTINGS });
  const lacking = "open 'backend/.env'";
  expect(await says(lacking)).toMatchObject({ kind: "infra" });
  // From here on the copy's `backend` is first absent, then a link to another folder, then a real
  // folder whose `.env` is a dangling link. Each time the file is still lacking, but copying it
  // would fail or could write outside the copy.
  rmSync(path.join(copy.top, "backend"), { recursive: true });
  expect(await says(lacking)).toMatchObject({ kind: "fail" });
  const elsewhere = path.join(folder.path, "elsewhere");
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, path.join(copy.top, "backend"));
  expect(await says(lacking)).toMatchObject({ kind: "fail" });
  rmSync(path.join(copy.top, "backend"));
  mkdirSync(path.join(copy.top, "backend"));
  symlinkSync(path.join(elsewhere, "new"), path.join(copy.top, "backend/.env"));
  expect(await says(lacking)).toMatchObject({ kind: "fail" });
});

it("judges by its name alone a file that it can't read", async () => {
  const outputs = ["open '.env'", "DATABASE_URL not found"];
  const kinds = async () => {
    const results = [];
    for (const output of outputs) results.push((await says(output)).kind);
    return results;
  };
  const file = path.join(own.top, ".env");
  execFileSync("mkfifo", [path.join(folder.path, "pipe")]);
  // Opening a pipe that nobody writes to would block, so the settings in such a file can't be
  // looked up. The output that names `.env` still gives `infra`, the one that names just a setting
  // gives `fail`.
  symlinkSync(path.join(folder.path, "pipe"), file);
  expect(await kinds()).toEqual(["infra", "fail"]);
  rmSync(file);
  // The settings stand behind more than 1 MiB of filler, and the expected `fail` shows that they
  // aren't found there.
  own.write({ ".env": `${"x".repeat(1024 * 1024)}\n${SETTINGS}` });
  expect(await kinds()).toEqual(["infra", "fail"]);
  rmSync(file);
  // A virtual environment can have this name too.
  own.write({ ".env/pyvenv.cfg": "", ".env/.env": SETTINGS });
  expect(await kinds()).toEqual(["fail", "fail"]);
});

it("names both folders where a shell would change their paths, however long they are", async () => {
  const name = `my $hop ${"x".repeat(200)}`;
  // Within double quotes a shell would still expand `$hop`. In `replace` itself, `$h` is no
  // special pattern, so the name goes in unchanged.
  const renamed = [own, copy].map(({ top }) => top.replace("my shop", name));
  const [shop = "", place = ""] = renamed;
  renameSync(own.top, shop);
  renameSync(path.dirname(copy.top), path.dirname(place));
  [own, copy] = [repositoryAt(shop), repositoryAt(place)];
  // A repository and its worktree note each other's absolute paths, and both have just moved. Git
  // needs these notes mended before it can work in `place`.
  own.git("worktree", "repair", place);
  own.write({ ".env": SETTINGS });
  // The output alone has 300 lines of 9 characters, so 2700, before the advice adds two long
  // paths.
  const { kind, outputTail, remedy } = await says(`${"1 failed\n".repeat(300)}open '.env'`);
  expect({ kind, remedy }).toEqual({ kind: "infra", remedy: undefined });
  expect(outputTail).toContain(`Copy it from ${shop} to ${place}, then check again.`);
  // The page takes longer texts for cut ones, and leaves out their first line.
  expect(outputTail.length).toBeLessThan(RUN_TAIL_MAX_CHARS);
});
