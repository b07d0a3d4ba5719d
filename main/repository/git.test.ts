/*
 * Checks how git is started, stopped and understood, mostly without the real one: `standIn` writes
 * a shell script named `git` into a fresh temporary folder, and the runner under test finds it
 * through its PATH. The cases go from the environment through a single run to the reason and the
 * lock that a failed step reports.
 */
import { chmod, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { isProcessAlive } from "../platform/processFacts.js";
import { gitReason, gitRunEnvironment, gitStep, makeGitRunner } from "./git.js";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "git-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** A runner whose `git` is this script. */
async function standIn(script: string, timeLimitMs = 10_000) {
  await writeFile(join(folder, "git"), `#!/bin/sh\n${script}\n`);
  await chmod(join(folder, "git"), 0o755);
  // The script's folder comes first, so that it wins over an installed git. The other two supply
  // tools such as `head` and `seq`.
  return makeGitRunner(timeLimitMs, { PATH: `${folder}:/usr/bin:/bin` });
}

it("gives git the person's settings files and none of its other variables", () => {
  const inherited = {
    Git_Dir: "/x",
    GIT_AUTHOR_NAME: "x",
    LANGUAGE: "de",
    GIT_CONFIG_GLOBAL: "/mine",
    HOME: "/home",
  };
  // `Git_Dir` goes too, because names are compared in upper case.
  expect(gitRunEnvironment(inherited)).toEqual({
    GIT_CONFIG_GLOBAL: "/mine",
    HOME: "/home",
    LC_ALL: "C",
  });
});

describe("a run", () => {
  it("stops git and what it started at the time limit, and keeps the first output", async () => {
    // Writes 200 KiB, of which 64 KiB are kept, then waits for a background `sleep` whose process
    // id goes to stderr. That id shows below whether the child was stopped along with the script.
    const git = await standIn(
      "head -c 204800 /dev/zero | tr '\\0' x; sleep 60 & echo $! >&2; wait",
      800,
    );
    const run = await git([], folder);
    expect(run).toMatchObject({ code: -1, timedOut: true, stopUnconfirmed: true, stdoutCut: true });
    expect(run.stdout).toBe("x".repeat(65_536));
    expect(isProcessAlive(Number(run.stderr))).toBe(false);
  });

  it("keeps the last whole lines of a long error output", async () => {
    const git = await standIn("seq 100000 >&2; exit 7");
    const { code, stderr } = await git([], folder);
    expect(code).toBe(7);
    // A first line cut in two would have fewer than five digits.
    expect(stderr).toMatch(/^\d{5}\n[\d\n]+\n100000\n$/);
    expect(stderr.length).toBeLessThanOrEqual(65_536);
  });

  it("hands over its input and streams its output", async () => {
    const git = await standIn("cat");
    const chunks: Buffer[] = [];
    const run = await git([], folder, { input: "a\0b", onStdout: (chunk) => chunks.push(chunk) });
    expect(run).toMatchObject({ stdout: "", stdoutStreamed: true, inputTaken: true });
    expect(Buffer.concat(chunks).toString()).toBe("a\0b");
  });
});

it.each([
  ["warning: a\nerror: b\nfatal: c", "b"],
  ["hint: a\nfatal: b\r\nfatal: c", "c"],
  ["warning: a\n the hook says no \n", "the hook says no"],
  ["warning: a", "warning: a"],
  ["", ""],
])("the reason in %j is %j", (text, reason) => {
  // The first `error:` line wins over any `fatal:`, and among those the last one counts. Warnings
  // are used only when nothing else is there.
  expect(gitReason(text)).toBe(reason);
});

describe("a step", () => {
  it("tells a missing git from a refusal", async () => {
    expect(await gitStep(makeGitRunner(1000, { PATH: "/none" }), [], folder)).toEqual({
      ok: false,
      detail: "git could not be started",
      missing: true,
    });
    const git = await standIn("exit 3");
    expect(await gitStep(git, [], folder)).toEqual({ ok: false, detail: "git exited 3" });
  });

  it.each([
    ["fatal: Unable to create '/r/.git/index.lock': File exists.", "/r/.git/index.lock"],
    ["error: could not lock config file .git/config: File exists", ".git/config.lock"],
  ])("names the lock in %j", async (message, lockFile) => {
    const git = await standIn(`echo "${message}" >&2; exit 128`);
    // A relative lock path is resolved against the folder in which git ran. For a settings file,
    // `.lock` is added to the name git printed.
    const expected = lockFile.startsWith("/") ? lockFile : join(folder, lockFile);
    expect(await gitStep(git, [], folder)).toMatchObject({ busy: true, lockFile: expected });
  });
});
