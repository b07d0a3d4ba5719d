/*
 * Runs failing checks in a real worktree and looks at the hint and the command that runCheck adds
 * when the copy lacks an ignored file with settings. The operator's repository `own` gets such
 * files after the worktree was made, and `says` lets a check print any output. Tests then vary
 * what the output names, what the copy already has, and what lies at the place where the file
 * would go.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, renameSync, rmSync, symlinkSync, unlinkSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { runCheck } from "../checkRunner.js";

let folder: TestFolder;
let own: TestRepository;
let copy: TestRepository;
beforeEach(() => {
  folder = makeTestFolder();
  // `.env.example` is excepted from the pattern before it, so it is committed and the copy has it.
  const ignored = ".env\n.env.*\n!.env.example\n*.key\nnode_modules\nconfig.py\n*_pb2.py\n";
  const files = { ".gitignore": ignored, ".env.example": "DATABASE_URL=", "backend/app.js": "" };
  // The space in the name makes the commands depend on quoting.
  own = makeTestRepository(path.join(folder.path, "my shop"), files);
  const place = path.join(folder.path, "my shop-worktrees", "codex-TASK-1");
  own.git("worktree", "add", "--quiet", place);
  copy = repositoryAt(place);
});
afterEach(() => folder.remove());

/**
 * Of these names, only `DATABASE_URL` can point to the file when an output says it. `PORT` is a
 * single word, and `HOME_PAGE` is already in the environment that `says` gives to the check.
 */
const SETTINGS = `# secret
export DATABASE_URL="postgres://me:hunter2@db/shop"
PORT=80
NODE_ENV=development
HOME_PAGE=x
`;

/** Runs a check that prints this, and fails. */
const says = (output: string, exitCode = 1) => {
  // Printing from a file spares quoting the output for the shell.
  copy.write({ output });
  const command: [string, ...string[]] = ["sh", "-c", `cat output; exit ${exitCode}`];
  return runCheck(copy.top, { name: "unit", command, timeoutMs: 60_000, env: { HOME_PAGE: "y" } });
};

// The last two outputs name nothing that counts: a path outside the copy, a name of one word, and
// longer names that merely contain `MAIL_HOST`. They get the project's own `.env`, as an output
// without any names does.
it.each<[output: string, lacks: string]>([
  ["Error: ENOENT: no such file or directory, open '.env'", ".env"],
  ["FileNotFoundError: 'backend/tls.key'", "backend/tls.key"],
  ["KeyError: 'DATABASE_URL'", ".env"],
  ["KeyError: 'MAIL_HOST'", "backend/.env"],
  ["TypeError: Invalid URL", ".env"],
  ["TypeError: Invalid URL\n    at backend/app.js:1", "backend/.env"],
  ["see /etc/shop/.env.local and PORT", ".env"],
  ["MY_MAIL_HOST is wrong, and so are MAIL_HOSTS", ".env"],
])("a check that fails with “%s” may need %s", async (output, lacks) => {
  const secrets = { "backend/tls.key": "-----BEGIN", "node_modules/a/.env": "" };
  own.write({ ".env": SETTINGS, "backend/.env": "MAIL_HOST=x", ...secrets });
  const { kind, outputTail, hint, remedy } = await says(output);
  const command = `cp "${own.top}/${lacks}" "${copy.top}/${lacks}"`;
  expect({ kind, outputTail, remedy }).toEqual({
    kind: "fail",
    outputTail: output,
    remedy: command,
  });
  expect(hint).toBe(
    `This copy lacks ${lacks}, because git ignores it. If the check needs it, run “${command}” and check again. The agent can read the file then, and checks use what it names, such as a database.`,
  );

  // Started in the root folder, the command works only because both paths are absolute.
  execFileSync("sh", ["-c", command], { cwd: "/" });
  // Another file may be offered now. Once `.env` is there, the output “open '.env'” leads to
  // `backend/.env`.
  expect((await says(output)).remedy).not.toBe(command);
  expect(await says(output, 0)).toMatchObject({ kind: "pass" });
});

it("misses no setting that stands in another file of the copy", async () => {
  // `.env.production` declares nothing that the copy's `.env` lacks, so it is never offered here.
  // `.env.local` adds just `API_KEY`, and only an output with that name leads to it.
  own.write({
    ".env": SETTINGS,
    ".env.production": SETTINGS,
    ".env.local": `${SETTINGS}API_KEY=x`,
  });
  copy.write({ ".env": SETTINGS });
  expect((await says("DATABASE_URL not found")).hint).toBeUndefined();
  expect((await says("1 of 2 tests failed")).hint).toBeUndefined();
  expect((await says("API_KEY not found")).hint).toContain("lacks .env.local,");
});

it("offers the file of the part that was tested", async () => {
  own.write({ "backend/.env": SETTINGS, "app/.env": SETTINGS });
  // The folder `app` must exist in the copy, or its file wouldn't be offered.
  copy.write({ "app/index.js": "" });
  // The command ends with the target, as in `…/backend/.env"`, so the last part but one is the
  // folder.
  const lacks = async (output: string) => (await says(output)).remedy?.split("/").at(-2);
  expect(await lacks(`at ${copy.top}/backend/app.js:1\nopen '.env'`)).toBe("backend");
  expect(await lacks(`at ${copy.top}/backend/app.js:1\nDATABASE_URL not found`)).toBe("backend");
  // A file named with its folder goes before the part that the trace mentions.
  expect(await lacks(`at backend/app.js:1\nopen '${copy.top}/app/.env'`)).toBe("app");
});

it("offers Python's settings, and neither generated code nor a stranger's package of that name", async () => {
  own.write({ "backend/config.py": "KEY = 1", "config_pb2.py": "", "node_modules/six/six.py": "" });
  // Makes `backend` a module of the copy. Otherwise `backend.config` would pass for a package that
  // isn't installed, and the kind would be `infra`.
  copy.write({ "backend/app.py": "" });
  const lacks = (module: string) => says(`ModuleNotFoundError: No module named '${module}'`);
  const remedy = expect.stringContaining(`cp "${own.top}/backend/config.py"`);
  expect(await lacks("config")).toMatchObject({ kind: "fail", remedy });
  expect(await lacks("backend.config")).toMatchObject({ kind: "fail", remedy });
  const generated = await lacks("config_pb2");
  expect([generated.kind, generated.hint]).toEqual(["fail", undefined]);
  expect(await lacks("six")).toMatchObject({ kind: "infra" });
});

it("offers no command that leads out of the copy", async () => {
  own.write({ "backend/.env": SETTINGS });
  const isOffered = async () => (await says("open 'backend/.env'")).hint !== undefined;
  expect(await isOffered()).toBe(true);
  // Without the folder, `cp` would have nowhere to put the file.
  rmSync(path.join(copy.top, "backend"), { recursive: true });
  expect(await isOffered()).toBe(false);
  const elsewhere = path.join(folder.path, "elsewhere");
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, path.join(copy.top, "backend"));
  expect(await isOffered()).toBe(false);
  unlinkSync(path.join(copy.top, "backend"));
  mkdirSync(path.join(copy.top, "backend"));
  // The link's target doesn't exist, but the link does, and `cp` would write through it. So the
  // place counts as taken.
  symlinkSync(path.join(elsewhere, "new"), path.join(copy.top, "backend/.env"));
  expect(await isOffered()).toBe(false);
});

it("judges by its name alone a file that it can't read", async () => {
  const areOffered = async () => {
    const results = [await says("open '.env'"), await says("DATABASE_URL not found")];
    return results.map(({ hint }) => hint !== undefined);
  };
  const file = path.join(own.top, ".env");
  execFileSync("mkfifo", [path.join(folder.path, "pipe")]);
  symlinkSync(path.join(folder.path, "pipe"), file);
  // The file is still offered when the output says its name, but not for a setting, since none
  // could be read from it.
  expect(await areOffered()).toEqual([true, false]);
  rmSync(file);
  // The settings stand after a full megabyte, which makes the file larger than what is read.
  own.write({ ".env": `${"x".repeat(1024 * 1024)}\n${SETTINGS}` });
  expect(await areOffered()).toEqual([true, false]);
  rmSync(file);
  // A virtual environment can have this name too.
  own.write({ ".env/pyvenv.cfg": "", ".env/.env": SETTINGS });
  expect(await areOffered()).toEqual([false, false]);
});

it("names both folders where a shell would change their paths", async () => {
  // In double quotes a shell would replace `$hop` by the value of a variable. The copy's path
  // changes too, since its parent folder begins with the same words.
  const renamed = [own, copy].map(({ top }) => top.replace("my shop", "my $hop"));
  const [shop = "", place = ""] = renamed;
  renameSync(own.top, shop);
  renameSync(path.dirname(copy.top), path.dirname(place));
  [own, copy] = [repositoryAt(shop), repositoryAt(place)];
  // Git stores absolute paths between a repository and its worktrees, so after the move each must
  // learn where the other lies.
  own.git("worktree", "repair", place);
  own.write({ ".env": SETTINGS });
  const { hint, remedy } = await says("open '.env'");
  expect(remedy).toBeUndefined();
  expect(hint).toContain(`copy it from ${shop} to ${place} and check again.`);
});
