/*
 * Checks how git is started and how its results become answers. Most tests put a shell script
 * named `git` into a new temporary folder and let `askGit` find it through PATH, so each can
 * choose the output, exit code and duration. The test of settings for one call needs the real git,
 * and those of `gitRunEnvironment` and `gitReason` start no program.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { isProcessAlive } from "../../platform/processFacts.js";
import { gitReason } from "./answers.js";
import { askGit, type GitOptions, gitRunEnvironment, tryGit } from "./runner.js";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "git-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** Runs `askGit` with this script in place of git. */
async function askStandIn(script: string, options: GitOptions = {}) {
  await writeFile(join(folder, "git"), `#!/bin/sh\n${script}\n`);
  await chmod(join(folder, "git"), 0o755);
  // The script's folder comes first, so it wins over an installed git. The other two supply tools
  // such as `seq` and `sleep`.
  const environment = { PATH: `${folder}:/usr/bin:/bin` };
  return await askGit(folder, ["ask"], { environment, ...options });
}

// Names are compared in upper case, so `Git_Dir` goes too.
it("gives git the person's settings files and none of its other variables", () => {
  const inherited = {
    Git_Dir: "/x",
    GIT_AUTHOR_NAME: "x",
    LANGUAGE: "de",
    GIT_CONFIG_GLOBAL: "/mine",
    HOME: "/home",
  };
  expect(gitRunEnvironment(inherited)).toEqual({
    GIT_CONFIG_GLOBAL: "/mine",
    HOME: "/home",
    LC_ALL: "C",
  });
});

// The command is the first word of only lower-case letters and hyphens, so `-c` and
// `core.safecrlf=false` are passed over and `commit` is found. `ask` isn't among the commands that
// start programs: it gets `C` and no LANGUAGE.
it.each([
  [["ask"], "C"],
  [["-c", "core.safecrlf=false", "commit"], "de_DE.UTF-8 en"],
  [["hook", "run", "commit-msg"], "de_DE.UTF-8 en"],
])("asks in English, and lets what %j starts read the operator's letters", async (call, locale) => {
  const script = "#!/bin/sh\necho $LC_ALL $LANGUAGE\n";
  await writeFile(join(folder, "git"), script, { mode: 0o755 });
  const environment = { PATH: `${folder}:/bin`, LC_ALL: "de_DE.UTF-8", LANGUAGE: "de" };
  expect(await askGit(folder, call, { environment })).toEqual({ ok: true, value: `${locale}\n` });
});

it("gives git settings for one call, which outrank the repository's", async () => {
  execFileSync("git", ["init", "-q", folder]);
  const name = "branch.a=b.mergeOptions";
  execFileSync("git", ["-C", folder, "config", name, "-s ours"]);
  const ask = (options?: GitOptions) => tryGit(folder, ["config", "--get", name], options);
  expect(await ask()).toBe("-s ours\n");
  // An empty value must still arrive as a setting, hence a bare line end and not null.
  // `realHistory` adds its own settings to the same numbered list, ahead of this one.
  expect(await ask({ settings: { [name]: "" }, realHistory: true })).toBe("\n");
});

describe("a call", () => {
  it("stops git and what it started at the time limit", async () => {
    const pid = join(folder, "pid");
    // The script notes the id of its background `sleep` and waits for it. Stopping the shell alone
    // would leave that process running.
    const answer = await askStandIn(`sleep 60 & echo $! >"${pid}"; wait`, { timeLimitMs: 800 });
    expect(answer).toMatchObject({ ok: false, timedOut: true, detail: "" });
    expect(isProcessAlive(Number(execFileSync("cat", [pid])))).toBe(false);
  });

  it("fails above its output limit, or keeps the first part where that is enough", async () => {
    // This writes 2 MiB: twice the limit set below, but less than the default of 4 MiB, which
    // would let it pass.
    const script = "head -c 2097152 /dev/zero | tr '\\0' x";
    expect(await askStandIn(script, { atMost: 1024 * 1024 })).toMatchObject({
      ok: false,
      message:
        "git ask wrote more than 1 MB, more than Ostrand reads at once; nothing from it was used",
    });
    const kept = { ok: true, value: "x".repeat(65_536), cut: true };
    expect(await askStandIn(script, { keepPart: true })).toEqual(kept);
  });

  it("keeps the last whole lines of a long error output", async () => {
    const answer = await askStandIn("seq 100000 >&2; exit 7", { keepPart: true });
    if (answer.ok) throw new Error("it should have failed");
    expect(answer.code).toBe(7);
    // The last line takes 7 bytes and those before it 6. A plain cut at 65,536 bytes would leave
    // 65,529 for the latter, which is 10,921 lines and 3 bytes of another. That remainder must go,
    // so the first line has all five digits.
    expect(answer.said).toMatch(/^\d{5}\n[\d\n]+\n100000$/);
    expect(answer.said.length).toBeLessThanOrEqual(65_536);
  });

  it("hands over its input and streams its output", async () => {
    const chunks: Buffer[] = [];
    const onStdout = (chunk: Buffer) => chunks.push(chunk);
    expect(await askStandIn("cat", { input: "a\0b", onStdout })).toEqual({ ok: true, value: "" });
    expect(Buffer.concat(chunks).toString()).toBe("a\0b");
  });

  it("tells a missing git from a refusal", async () => {
    const environment = { PATH: "/none" };
    expect(await askGit(folder, ["ask"], { environment })).toMatchObject({ missing: true });
    // With no error output, the exit code supplies the detail, while `said` stays empty.
    expect(await askStandIn("exit 3")).toEqual({
      ok: false,
      stdout: "",
      detail: "git exited 3",
      message: "git ask failed: git exited 3",
      said: "",
      code: 3,
    });
  });

  // The first message names the lock file itself. The second names the file to be locked, relative
  // to the folder, so `.lock` is added and the path is completed.
  it.each([
    ["fatal: Unable to create '/r/.git/index.lock': File exists.", "/r/.git/index.lock"],
    ["error: could not lock config file .git/config: File exists", ".git/config.lock"],
  ])("names the lock in %j", async (message, lockFile) => {
    const expected = lockFile.startsWith("/") ? lockFile : join(folder, lockFile);
    const answer = await askStandIn(`echo "${message}" >&2; exit 128`);
    expect(answer).toMatchObject({ busy: true, lockFile: expected });
  });
});

// An `error:` line wins over a later `fatal:` line, and of two `fatal:` lines the last counts.
// With neither, the hook's line is taken without its outer spaces, and a lone warning is kept
// whole.
it.each([
  ["warning: a\nerror: b\nfatal: c", "b"],
  ["hint: a\nfatal: b\r\nfatal: c", "c"],
  ["warning: a\n the hook says no \n", "the hook says no"],
  ["warning: a", "warning: a"],
  ["", ""],
])("the reason in %j is %j", (text, reason) => {
  expect(gitReason(text)).toBe(reason);
});
