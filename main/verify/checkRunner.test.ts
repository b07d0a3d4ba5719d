/*
 * Drives `runCheck` with real shell scripts and small programs in a temporary folder that plays
 * the isolated copy, and compares the outcome it reports. The first tests cover the process
 * itself: exit codes, kept output, time limit, output cap, and what remains in the background. The
 * later ones lay out manifests, lock files or package folders in the copy, print the words of some
 * tool and expect either `infra`, where something wasn't installed, or `fail`, where the work
 * itself is to blame. Many then change one thing and run the same script again, so the order of
 * steps within a test matters.
 */
import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import { pause } from "../platform/heldFiles.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { sleepFor } from "../platform/testing/sleep.js";
import { repositoryAt } from "../repository/testing/testRepository.js";
import { runCheck } from "./checkRunner.js";
import { missingToolOf } from "./missing/missingTools.js";

/**
 * Shared by the helpers below and replaced before each test, so what one test writes can't reach
 * another.
 */
let copy: string;
beforeEach(async () => {
  copy = await mkdtemp(path.join(tmpdir(), "check-runner-"));
});
afterEach(() => rm(copy, { recursive: true, force: true }));

/**
 * Without a PATH option, `env` is null and the check sets no variables of its own. The 20 s limit
 * is a default; tests about time pass a shorter one.
 */
const run = (command: [string, ...string[]], options: { timeoutMs?: number; PATH?: string } = {}) =>
  runCheck(copy, {
    name: "test",
    command,
    timeoutMs: options.timeoutMs ?? 20_000,
    env: options.PATH === undefined ? null : { PATH: options.PATH },
  });
/**
 * The script is one argument of `sh -c`, so the check's program is `sh` and failures inside the
 * script come from the shell, not from the start of the check.
 */
const shell = (script: string, timeoutMs?: number) => run(["sh", "-c", script], { timeoutMs });

/** The process id that a script wrote to a file in the copy. */
async function writtenPid(file: string): Promise<number> {
  // Polls because the script runs at the same time. A file that doesn't exist yet reads as empty
  // text, and a number counts only with its final newline, so a half-written id is never taken.
  for (;;) {
    const text = await readFile(path.join(copy, file), "utf8").catch(() => "");
    if (text.endsWith("\n")) return Number(text);
    await pause(10);
  }
}

it("tells a pass, a failure and a signal apart", async () => {
  expect(await shell("echo ok")).toEqual({
    name: "test",
    command: ["sh", "-c", "echo ok"],
    durationS: expect.any(Number),
    exitCode: 0,
    passed: true,
    outputTail: "ok\n",
    timedOut: false,
    kind: "pass",
  });
  expect(await shell("exit 3")).toMatchObject({ kind: "fail", exitCode: 3, passed: false });
  // A process ended by a signal has no exit code: Node.js reports null, which must not pass for 0.
  expect(await shell("kill -9 $$")).toMatchObject({ kind: "fail", exitCode: null });
});

it("gives a check no input to wait for", async () => {
  // `cat` without arguments reads its input until the end. If the input stayed open, this check
  // would run into its time limit instead of passing.
  expect(await run(["cat"])).toMatchObject({ kind: "pass", outputTail: "" });
});

it("keeps the end of the output, the errors last", async () => {
  // Writes 100 characters to the standard output and 3000 to the error output. The last 2000 of
  // the errors are kept, and joined after the 100 they fill the whole tail, so nothing of the
  // standard output remains: 1999 zeros and the 2.
  const { outputTail } = await shell("printf %0100d 1; printf %03000d 2 >&2");
  expect(outputTail).toBe("2".padStart(2000, "0"));
});

it("stops an endless check with everything in its group", async () => {
  // `wait` keeps the shell in the foreground until the limit of 700 ms, while the `sleep` in the
  // background shows whether the whole group is stopped.
  const result = await shell("sleep 60 & echo $! > pid; seq -f 'test %g' 1000; wait", 700);
  expect(result).toMatchObject({
    kind: "timeout",
    timedOut: true,
    exitCode: null,
    stopUnconfirmed: true,
    hint: expect.stringMatching(/^test reached its time limit of 0\.7 s\. .+ up to 600\./),
  });
  expect(result.outputTail).toMatch(/^\[timed out — [^\n]*\.\]\n(test \d+\n)+test 1000$/);
  // The page takes longer texts for cut ones, and leaves out their first line.
  expect(result.outputTail.length).toBeLessThan(RUN_TAIL_MAX_CHARS);
  // Asked once, without polling: a stopped check gives its result only after the kill has been
  // waited for.
  expect(isProcessAlive(await writtenPid("pid"))).toBe(false);
});

it("doesn't time out because the computer slept", async () => {
  // Only these timers are faked. Files and processes go on in real time, so the script really runs
  // while the test moves the clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const done = shell("echo $$ > pid; until [ -e awake ]; do sleep 0.01; done");
  await writtenPid("pid");
  // An hour against the default limit of 20 s. Only after this jump does the file `awake` let the
  // script end, so a limit that counted the sleep would have struck first.
  sleepFor(3_600_000);
  await writeFile(path.join(copy, "awake"), "");
  expect(await done).toMatchObject({ kind: "pass" });
});

it("stops a check that writes without end", async () => {
  // `yes` prints the same line without end, so it reaches the cap on output long before the 20 s
  // are over. That counts as a failure and not as a timeout.
  const result = await run(["yes"]);
  expect(result).toMatchObject({ kind: "fail", timedOut: false, stopUnconfirmed: true });
  expect(result.outputTail).toMatch(/^\[output exceeded the 8MB cap — [^\n]*\]\n[y\n]*$/);
  expect(result.outputTail.length).toBeLessThan(RUN_TAIL_MAX_CHARS);
});

it("ends what a finished check left behind in its group", async () => {
  // This `sleep` has its outputs redirected, so it doesn't keep those of the check open and the
  // check ends at once. It must be ended all the same, as it is still in the group.
  expect(await shell("sleep 60 >/dev/null 2>&1 & echo $! > pid")).toMatchObject({ kind: "pass" });
  const left = await writtenPid("pid");
  // Here the result doesn't wait for the kill to take effect, so the test polls until the process
  // is gone.
  while (isProcessAlive(left)) await pause(10);
});

// This `sleep` inherits the outputs and holds them open after the shell has ended. The exit code
// must still be that of the shell, and the last of the 20000 lines must not be lost when the
// outputs are finally closed.
it.each([
  [0, "pass"],
  [3, "fail"],
])(
  "ends a server that a check left, with exit code %i, and keeps all that it wrote",
  async (exitCode, kind) => {
    const result = await shell(`sleep 60 & echo $! > pid; seq 20000 >&2; exit ${exitCode}`);
    expect(result).toMatchObject({ kind, exitCode, timedOut: false });
    expect(result.outputTail).toMatch(/\n20000\n$/);
    expect(isProcessAlive(await writtenPid("pid"))).toBe(false);
  },
);

it("doesn't wait for a server that has left the check's group", async () => {
  // `setsid` moves the `sleep` to a session of its own, where a kill of the group can't reach it,
  // though it still holds the outputs. The runner waits about two seconds in all before it closes
  // them itself, well within the limit of 5 s. As `setsid` isn't a group leader here, it doesn't
  // fork, and `$!` is the id of the `sleep`.
  const result = await shell("setsid sleep 60 & echo $! > pid", 5000);
  // The runner leaves this process alive, so the test has to end it.
  process.kill(await writtenPid("pid"));
  expect(result).toMatchObject({ kind: "pass", exitCode: 0 });
});

it("counts a check that ended just before its time limit, though its server is still there", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const done = shell("sleep 60 & echo $$ > pid", 900);
  // `$$` is the shell itself, not the `sleep`: the test needs the moment at which the check has
  // ended.
  const check = await writtenPid("pid");
  // Its id remains until Node.js has noticed the end too.
  while (existsSync(`/proc/${check}`)) await pause(10);
  // Passes the limit of 900 ms after the shell has exited but while the `sleep` may still hold the
  // outputs. The result is a pass only if the exit has already cancelled the limit.
  await vi.advanceTimersByTimeAsync(950);
  expect(await done).toMatchObject({ kind: "pass", timedOut: false });
});

it("never starts a program of the copy by its bare name", async () => {
  const planted = path.join(copy, "npm");
  await writeFile(planted, "#!/bin/sh\necho planted\n");
  await chmod(planted, 0o755);
  const others = process.env.PATH ?? "";
  // The `.` comes first in PATH and leads to the planted file, so the lookup ends there although a
  // real `npm` may follow.
  const refused = await run(["npm", "test"], { PATH: `.:${others}` });
  expect(refused).toMatchObject({ kind: "infra", exitCode: null, passed: false });
  expect(refused.outputTail).toContain(`PATH entry "." is a relative folder`);
  expect(refused.outputTail).toContain("with its folder in verify.json (./npm)");
  // The colon at the end makes an empty entry, which means the current folder. The check is
  // refused even though `sh` is found in an earlier entry, because the programs it starts would
  // search the same PATH.
  expect((await run(["sh", "-c", "exit 0"], { PATH: `${others}:` })).outputTail).toContain(
    "the check’s PATH has an empty entry",
  );
  // Written with its folder, the same file is named on purpose and may run.
  expect(await run(["./npm"])).toMatchObject({ kind: "pass", outputTail: "planted\n" });
});

it("says what to do about a program that can't be started", async () => {
  await mkdir(path.join(copy, "folder"));
  await writeFile(path.join(copy, "plain"), "");
  // The file is executable, so the lookup finds it. The start then fails with ENOENT, because the
  // interpreter in its first line doesn't exist, and not because the file is missing.
  await writeFile(path.join(copy, "broken"), "#!/none\n");
  await chmod(path.join(copy, "broken"), 0o755);
  // `Promise.all` keeps the order of the programs, so each expected text below belongs to the
  // program at the same place in the list. “make all” is one word of the command here, hence the
  // advice to put each word separately.
  const tails = await Promise.all(
    [
      "no-such-program",
      "make all",
      "make && make test",
      "./none",
      "/none",
      "./folder",
      "./plain",
      "./broken",
    ].map(async (program) => (await run([program, "a b"])).outputTail),
  );
  expect(tails).toEqual([
    expect.stringMatching(
      /^command not found: no-such-program — no program by that name is on PATH/,
    ),
    expect.stringMatching(/^command not found: make all — Put each word/),
    expect.stringMatching(/^command not found: make && make test — Put each word/),
    expect.stringContaining("there is no program at ./none in the run’s copy, so"),
    expect.stringContaining("there is no program at /none, so"),
    expect.stringContaining("is there, but it is a folder, not a program"),
    expect.stringContaining("is there, but it is not marked executable"),
    expect.stringContaining("it could not be started (ENOENT"),
  ]);
});

// `exec` replaces the outer shell, so exit code 127 comes straight from the one that found no
// program. The rows with `exit 1` hide that code and leave only the words to go by. The last three
// show the reverse: neither a quoted message nor a bare 127 is enough to excuse a failure.
it.each<[what: string, script: string, kind: string, advice: string]>([
  ["a shell finds no program", "exec sh -c tinytest", "infra", "The copy lacks it: run “cd "],
  ["a shell that has translations finds none", "exec bash -c tinytest", "infra", "run “cd "],
  [
    "a script finds no interpreter",
    "/usr/bin/env nosuch",
    "infra",
    "nosuch, which it needs, isn’t",
  ],
  [
    "a package manager hides the exit code",
    "tinytest; exit 1",
    "infra",
    "tinytest, which it needs",
  ],
  [
    "Bun says in which package",
    "p='@shop/web test:'; echo \"$p sh: 1: tinytest: not found\n$p Exited with code 127\"; exit 1",
    "infra",
    "tinytest, which it needs",
  ],
  ["a module isn't found", "echo Cannot find module x; exit 1", "infra", "the packages it needs"],
  [
    "Nest says so in colour",
    "printf '\\033[0mCannot find module x'; exit 1",
    "infra",
    "lacks them",
  ],
  [
    "Yarn finds nothing installed",
    'echo "Usage Error: Couldn\'t find the node_modules state file - run an install"; exit 1',
    "infra",
    "The copy lacks them: run “cd ",
  ],
  [
    "Yarn knows no such package",
    'echo "Your application tried to access x, but it isn\'t declared in your dependencies;"; exit 1',
    "infra",
    "lacks them",
  ],
  [
    "Yarn knows no package that another needs",
    'echo "x tried to access y, but it isn\'t declared in its dependencies;"; exit 1',
    "infra",
    "lacks them",
  ],
  ["pnpm does", "echo 'Error: ERR_PNPM_VERIFY_DEPS_BEFORE_RUN'; exit 1", "infra", "lacks them"],
  ["a test fails", "echo 1 of 2 failed; exit 1", "fail", "1 of 2 failed"],
  [
    "a test shows what a shell said",
    "echo 'Received text: sh: 1: a: not found'; exit 1",
    "fail",
    "",
  ],
  ["a test asks for 127", "exit 127", "fail", ""],
])("blames nobody for what isn't installed: %s", async (_what, script, kind, advice) => {
  // Asks for German messages where translations are installed, so recognition can't depend on the
  // English words of a shell.
  vi.stubEnv("LC_ALL", "C.UTF-8");
  vi.stubEnv("LANGUAGE", "de");
  onTestFinished(() => void vi.unstubAllEnvs());
  // Declares `tinytest` while there is no `node_modules`, which is what makes a missing `tinytest`
  // a matter of installation.
  await writeFile(path.join(copy, "package.json"), '{"devDependencies":{"tinytest":"1"}}');
  const result = await shell(script);
  expect(result).toMatchObject({ kind, passed: false });
  expect(result.outputTail).toContain(advice);
  // A failure that was never excused has no second half to test.
  if (kind === "fail") return;
  // With the packages installed, only a program that no shell finds is still missing.
  await mkdir(path.join(copy, "node_modules"));
  // For example, `exec sh -c tinytest` still ends with 127 and stays `infra`, while `tinytest;
  // exit 1` ends with 1 and now counts as a failure.
  const isStillMissing = result.exitCode === 127;
  expect(await shell(script)).toMatchObject({ kind: isStillMissing ? "infra" : "fail" });
});

it("excuses a check for want of a new package only if it says that something is missing", async () => {
  const { write } = repositoryAt(copy);
  // Of the two declared packages only `a` is there, so the copy looks installed but incomplete.
  write({ "package.json": '{"dependencies":{"a":"1","b":"1"}}', "node_modules/a/index.js": "" });
  const remedy = `cd "${copy}" && npm install --no-package-lock`;
  const lacking = "echo 'Error: Could not resolve \"b\"'; exit 1";
  const outputTail = expect.stringMatching(/because of what this task added, request changes\./);
  // The output names the package that is absent, so the failure is excused.
  expect(await shell(lacking)).toMatchObject({ kind: "infra", remedy, outputTail });
  const hint = expect.stringMatching(/^This copy lacks packages\. If the check needs them, run/);
  // The copy lacks the same package, but the output doesn't speak of anything missing. The command
  // is then only offered as a hint, and the failure stands.
  expect(await shell("echo 1 failed; exit 1")).toMatchObject({ kind: "fail", remedy, hint });
  write({ "node_modules/b/index.js": "" });
  // The same words with `b` in place: nothing is lacking any more, so there is neither an excuse
  // nor a hint.
  const complete = await shell(lacking);
  expect([complete.kind, complete.hint]).toEqual(["fail", undefined]);
});

it("tells how to get the versions of packages that a merge has raised, and excuses no failure", async () => {
  const { write } = repositoryAt(copy);
  // Makes a lock file with one installed package and one part of the project, `web`, whose key
  // lies outside `node_modules`.
  const lock = (a: string, web: string) =>
    JSON.stringify({ packages: { "node_modules/a": { version: a }, web: { version: web } } });
  // In this file npm records what it has really installed. The tests compare the project's own
  // lock file with it.
  write({ "node_modules/.package-lock.json": lock("1.9.0", "1.0.0") });
  const failed = async (locked: string) => {
    write({ "package-lock.json": locked });
    // The result is reduced to two fields. An undefined `remedy` equals an absent one for
    // `toEqual`, so the expectations without it mean that no command is offered.
    const { kind, remedy } = await shell("echo Cannot find module x; exit 1");
    return { kind, remedy };
  };
  const remedy = `cd "${copy}" && npm ci`;
  // 1.10.0 is higher than 1.9.0 only when the parts are compared as numbers; as text it would sort
  // lower.
  expect(await failed(lock("1.10.0", "1.0.0"))).toEqual({ kind: "fail", remedy });
  // The project's own part has no other version installed.
  expect(await failed(lock("1.9.0", "2.0.0"))).toEqual({ kind: "fail" });
  // Through a link, the command would empty the operator's folder.
  await rename(path.join(copy, "node_modules"), path.join(copy, "own"));
  // The installed versions can still be read through the link, and `a` is outdated as before, yet
  // no command may be offered now.
  await symlink("own", path.join(copy, "node_modules"));
  expect(await failed(lock("1.10.0", "1.0.0"))).toEqual({ kind: "fail" });
});

it("tells how to get the packages of the part that a check names, and excuses no failure", async () => {
  const { git, write } = repositoryAt(copy);
  git("init", "--quiet");
  const listed = '{"devDependencies":{"tinytest":"1"}}';
  // Both parts declare the same tool, so its name alone doesn't tell which part is meant.
  write({ "api/package.json": listed, "api/package-lock.json": "", "web/package.json": listed });
  git("add", "--all");
  const command = `cd "${copy}/api" && npm ci`;
  const hint = `This copy lacks packages. If the check needs them, run “${command}” and check again.`;
  // The path of the importing file is what points to the part `api`.
  const lacking = `echo "Cannot find package 'x' imported from ${copy}/api/a.js"; exit 1`;
  // Run from the top, the check may cover more than `api`, so the missing package is only a hint.
  expect(await shell(lacking)).toMatchObject({ kind: "fail", hint, remedy: command });
  // As with `npm --prefix api test`, which judges that part alone.
  const within = (script: string, ...words: string[]) => run(["sh", "-c", script, ...words]);
  expect(await within(lacking, "--prefix", "./api")).toMatchObject({ kind: "infra" });
  expect(await shell(`cd api && ${lacking}`)).toMatchObject({ kind: "infra" });
  // A folder among the words isn't enough without the option before it.
  expect(await within(lacking, "lint", "./api")).toMatchObject({ kind: "fail" });
  // The option names the part, but the output speaks of nothing missing.
  expect(await within("exit 1", "--prefix", "api")).toMatchObject({ kind: "fail" });
  // Two forms in which npm announces the script that it starts. With such a line in the output,
  // the shell's failure to find `tinytest` is laid to the part `api`.
  for (const printed of ["> tinytest run", "npm notice run tinytest run"]) {
    const start = `cd api; echo '${printed}'; tinytest`;
    expect(await shell(start)).toMatchObject({ kind: "infra", remedy: command });
  }
  // The first script lacks the announcement, and the second merely mentions the word “api”.
  // Neither leads to a command.
  for (const other of ["cd api; tinytest", "echo 1 failed in api; exit 1"]) {
    expect((await shell(other)).remedy).toBeUndefined();
  }
  // One installation at the top serves all parts.
  write({ "package.json": '{"workspaces":["api","web"]}', "node_modules/x/index.js": "" });
  // The top folder now has its `node_modules`, so an installation in `api` alone would be the
  // wrong advice.
  expect((await shell(lacking)).remedy).toBeUndefined();
});

/**
 * The path goes through `tests/..` before it reaches `vendor`, so a comparison with a fixed
 * beginning would miss it.
 */
const UNLOADED = "PHP Warning:  require(/copy/tests/../vendor/autoload.php): Failed to open stream";
const UNCHECKED = '* jason (Hex package)\n  the dependency is not available, run "mix deps.get"';

// Each row gives the manifest of a package manager, the folder in which it installs, and the words
// printed when that folder is missing.
it.each<[what: string, list: string, packages: string, output: string]>([
  ["PHP", "composer.json", "vendor", "Could not open input file: vendor/bin/phpunit"],
  ["a script of PHP", "composer.json", "vendor", UNLOADED],
  ["cmd.exe", "composer.json", "vendor", 'Der Befehl "vendor\\bin\\phpunit" ist entweder falsch'],
  ["PHPUnit", "composer.json", "vendor", 'Cannot open file "/copy/vendor/autoload.php".'],
  [
    "Composer",
    "composer.json",
    "vendor",
    "sh: 1: phpunit: not found\nScript phpunit --colors=never tests handling the test event returned with error code 127",
  ],
  ["Elixir", "mix.exs", "deps", UNCHECKED],
])("blames nobody for packages that %s lacks", async (_what, list, packages, output) => {
  const command = {
    "composer.json": `composer install --working-dir "${copy}"`,
    "mix.exs": `cd "${copy}" && mix deps.get`,
  }[list];
  // The texts contain quotes of both kinds, backslashes and newlines. Printed from a file, they
  // reach the check unchanged.
  await writeFile(path.join(copy, "output"), output);
  // Projects in PHP often have packages of Node.js too.
  await writeFile(path.join(copy, "package.json"), '{"devDependencies":{"tinytest":"1"}}');
  const says = () => shell("cat output; exit 1");
  // Without the manifest, the same words must not lead to this package manager.
  expect((await says()).remedy).not.toBe(command);
  await writeFile(path.join(copy, list), "{}");
  const lacking = await says();
  expect(lacking).toMatchObject({ kind: "infra", remedy: command });
  expect(lacking.outputTail).toContain(`The copy lacks them: run “${command}”, then check again.`);
  // Composer prints what it starts, also where the packages lie elsewhere.
  const tested = "echo '> lib/vendor/bin/phpunit tests'; echo 1 not found in vendors; exit 1";
  // The path to the program lies under `lib`, and “vendors” only begins like the folder's name, so
  // this stays an ordinary failure.
  expect(await shell(tested)).toMatchObject({ kind: "fail" });
  await mkdir(path.join(copy, packages));
  // Once the folder exists, its absence can't be the reason any more, whatever the output says.
  expect((await says()).remedy).not.toBe(command);
});

it("tells how to get a program that belongs to the packages which the copy lacks", async () => {
  await writeFile(path.join(copy, "composer.json"), "{}");
  // The program can't be started at all, so there is neither output nor an exit code. The path
  // under `vendor` is enough to find the command.
  const { kind, outputTail, remedy } = await run(["./vendor/bin/phpunit"]);
  expect({ kind, remedy }).toEqual({
    kind: "infra",
    remedy: `composer install --working-dir "${copy}"`,
  });
  expect(outputTail).toContain("there is no program at ./vendor/bin/phpunit");
});

/**
 * What npm prints before it runs a script. The tool's name in this text is what ties a message in
 * an unknown language to a program that was really started.
 */
const PRINTED = "\n> shop@1.0.0 test\n> node a.js && tinytest run\n\n";
const GERMAN = 'Der Befehl "tinytest" ist entweder falsch geschrieben oder\r\nkonnte nicht';

// The first three rows differ in language and package manager, but each quotes a program that was
// announced as started. The others break one condition: too much text after the message, a program
// that wasn't announced, or a quoted name that belongs to an ordinary error.
it.each<[what: string, output: string, missing: string | null]>([
  ["cmd.exe in German", PRINTED + GERMAN, "tinytest"],
  ["cmd.exe, for npm 12", PRINTED.replaceAll(">", "npm notice run") + GERMAN, "tinytest"],
  ["cmd.exe in French, for Yarn", "$ tinytest\n'tinytest' n'est pas reconnu", "tinytest"],
  ["cmd.exe, quoted in a long output", PRINTED + GERMAN + "x".repeat(400), null],
  ["a test of another program", "> node a.js\n'tinytest' is wrong", null],
  ["a test that names its own program", "> node a.js\n'node' expected, got 'deno'", null],
  ["a program that found no settings", "> tinytest\nError: 'tinytest' has no settings", null],
])("on Windows, knows what the copy lacks by the words of %s", async (_what, output, missing) => {
  await writeFile(path.join(copy, "package.json"), '{"devDependencies":{"tinytest":"1"}}');
  const ended = { folder: copy, exitCode: 1, output, pythons: [] };
  // Calls `missingToolOf` directly with a platform, so the rules for Windows can be tested on
  // another system.
  const named = async (command: [string, ...string[]], platform: NodeJS.Platform) =>
    (await missingToolOf({ ...ended, command }, platform))?.name ?? null;
  expect(await named(["npm", "test"], "win32")).toBe(missing);
  // Only package managers are started through cmd.exe.
  expect(await named(["node", "a.js"], "win32")).toBeNull();
  expect(await named(["npm", "test"], "linux")).toBeNull();
  await mkdir(path.join(copy, "node_modules"));
  // With `node_modules` there, the same output no longer counts as a missing installation.
  expect(await named(["npm", "test"], "win32")).toBeNull();
});

it("blames nobody for packages that Cargo can't download, or for an empty submodule", async () => {
  await writeFile(path.join(copy, "Cargo.toml"), "");
  const fetch = `cargo fetch --manifest-path "${copy}/Cargo.toml"`;
  for (const said of [
    "  failed to download from `https://a.b/c`",
    "Caused by:\n  download of config.json failed",
  ]) {
    const cargo = await shell(`echo '${said}'; exit 101`);
    expect(cargo).toMatchObject({ kind: "infra", remedy: fetch });
    expect(cargo.outputTail).toContain(`run “${fetch}”`);
  }
  // The line with the test result proves that the tests were built and ran, so the words about a
  // download are only part of what they printed.
  const tested =
    "echo 'failed to download'; echo 'test result: FAILED. 3 passed; 1 failed'; exit 101";
  expect(await shell(tested)).toMatchObject({ kind: "fail" });

  const { git, write } = repositoryAt(copy);
  git("init", "--quiet");
  write({ ".gitmodules": "" });
  // Enters a submodule in the index by its mode and a made-up commit, without a second repository.
  // Its folder `lib` therefore has no content.
  git("update-index", "--add", "--cacheinfo", `160000,${"1".repeat(40)},lib`);
  const says = (text: string) => shell(`echo "${text}"; exit 1`);
  const lacking = await says("Error: no such file: ./lib/a.c");
  expect(lacking).toMatchObject({ kind: "infra" });
  expect(lacking.outputTail).toContain(`run “git -C "${copy}" submodule update --init”`);
  // “lib” occurs here in the path of another folder and inside a word, and neither may count as
  // the submodule.
  expect(await says("1 failed at /usr/lib/a.c, calibrated")).toMatchObject({ kind: "fail" });
});

it("tells how to install a module that Python starts", async () => {
  // Python itself starts well and fails on the module, so the advice uses the same `python3` with
  // pip.
  const { kind, outputTail } = await run(["python3", "-m", "no_such_module"]);
  expect(kind).toBe("infra");
  expect(outputTail).toContain("run “python3 -m pip install no_such_module”, then");
});

// A message about a missing command counts when it closes the output or is followed only by what
// `make` adds. In the fourth row a test summary follows, and in the last one the command was found
// but failed.
it.each<[what: string, output: string, missing: string | null]>([
  ["Poetry", "Creating virtualenv shop\nCommand not found: pytest", "pytest"],
  ["Pipenv", "Error: the command ruff could not be found within PATH.", "ruff"],
  [
    "what make started",
    "Command not found: pytest\nmake: *** [Makefile:2: test] Error 1",
    "pytest",
  ],
  ["a test with such words", "Command not found: sort\n1 failed in 0.02s", null],
  ["a test of a command", "1 failed\nError: the command exited with status 2", null],
])("blames nobody for an empty environment, by the words of %s", async (_what, output, missing) => {
  const { kind, outputTail } = await shell(`echo '${output}'; exit 1`);
  expect(kind).toBe(missing === null ? "fail" : "infra");
  if (missing !== null) expect(outputTail).toContain(`${missing}, which it needs, isn’t installed`);
});

it("tells a package of Python that isn't installed from one that the work lacks", async () => {
  const { git, write } = repositoryAt(copy);
  git("init", "--quiet");
  write({ "src/shop/__init__.py": "" });
  const lacking = (name: string) => run(["python3", "-c", `import ${name}`]);
  // The import names a submodule, but the advice must name the package at its top,
  // `no_such_module`.
  const missing = await lacking("no_such_module.part");
  expect(missing).toMatchObject({ kind: "infra" });
  expect(missing.outputTail).toContain("no_such_module, which it needs, isn’t installed");
  // `shop` exists in the copy under `src`, so a failed import is a matter of the work and not of
  // the installation.
  expect(await lacking("shop")).toMatchObject({ kind: "fail" });
  // The lines after the Python call imitate a program such as `make`, which replaces the exit code
  // with its own.
  const started = (name: string) => shell(`python3 -m ${name}; echo Error 1; exit 2`);
  expect(await started("no_such_module")).toMatchObject({ kind: "infra" });
  expect(await started("shop")).toMatchObject({ kind: "fail" });
  // It is there, but can't be started.
  expect(await started("email")).toMatchObject({ kind: "fail" });
});

// The text goes unquoted into the script, so a `;` starts another command and `-` just prints a
// first line. pytest ends with 5 when it collected no tests, so the same words with 4 remain a
// failure. In the row with `seq 999`, its 3888 characters push FAILED out of the kept 2000. The
// earlier OK then can't vouch for the whole run, and the result is `infra`.
it.each([
  ["no tests ran in 0.01s", 5, "infra"],
  ["2 deselected in 0.01s", 5, "infra"],
  ["1 failed in 0.01s", 5, "fail"],
  ["no tests ran in 0.01s", 4, "fail"],
  ["No tests were found!!!", 0, "infra"],
  ["No tests were found!!!", 8, "fail"],
  ["Ran 0 tests in 0.000s; echo; echo OK", 0, "infra"],
  ["Ran 0 tests in 0.000s; echo; echo NO TESTS RAN", 0, "infra"],
  ["Ran 10 tests in 0.000s; echo; echo OK", 0, "pass"],
  ["-; echo Ran 5 tests in 0.1s; echo OK; echo Ran 0 tests in 0.000s; echo; echo OK", 0, "pass"],
  ["-; echo Ran 5 tests in 0.1s; echo FAILED; echo Ran 0 tests in 0.000s; echo OK", 0, "infra"],
  [
    "-; echo FAILED; seq 999; echo Ran 5 tests in 0.1s; echo OK; echo Ran 0 tests in 0s; echo OK",
    0,
    "infra",
  ],
  ["-; echo Ran 5 tests in 0.1s; echo OK; echo Ran 0 tests in 0s; echo NO TESTS RAN", 0, "pass"],
  ["-; echo Ran 5 tests in 0.1s; echo OK; echo No tests were found!!!", 0, "infra"],
  ["-; echo Ran 5 migrations; echo Ran 0 tests in 0.000s; echo OK", 0, "infra"],
  ["No tests were found!!!; echo 2 passed", 0, "pass"],
])("a check that ends with “%s” and %i is %s", async (text, code, kind) => {
  expect(await shell(`echo ${text}; exit ${code}`)).toMatchObject({ kind });
});

it("adds a caveat to a pass if the last of several suites had no tests", async () => {
  // Prints the summary of one suite. With 5 and then 0 tests the check passes with a note; with 5
  // and 2 there is nothing to note.
  const suite = (tests: number) => `echo; echo Ran ${tests} tests in 0.1s; echo OK`;
  const { kind, inputNotes } = await shell(`${suite(5)}; ${suite(0)}`);
  expect({ kind, inputNotes }).toEqual({
    kind: "pass",
    inputNotes: ["test found no tests in its last part"],
  });
  expect((await shell(`${suite(5)}; ${suite(2)}`)).inputNotes).toBeUndefined();
});

it("says how pytest finds tests such as polls/tests.py, which it took none of", async () => {
  // The words in small letters with exit code 5 are those of pytest, for which the setting
  // `python_files` is useful advice. The capitals below come from another test runner.
  expect((await shell("echo no tests ran; exit 5")).outputTail).toContain("python_files");
  expect((await shell("echo NO TESTS RAN; exit 5")).outputTail).not.toContain("python_files");
});
