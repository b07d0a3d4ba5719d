/*
 * Follows a guard's setup through its dry run to an install state, a log line and a cached status.
 * The dry-run tests put a small shell script where the guard's program belongs, so a real process
 * starts and its exit code and output are judged. Before each test, `setup` is pointed at a
 * program in a new folder that nobody has written yet, so a test has to call `guard` before it can
 * expect an answer. The parser and the status reader need no process: the parser gets plain text,
 * and the reader gets a clock, a board and a look that the test controls.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { ConfiguredGuard, GuardInstallState } from "../../common/guard/guardStatus.js";
import { makeProgram } from "../agents/testing/standIn.js";
import { makeFolder } from "../platform/testing/folders.js";
import { checkGuardInstall, parseGuardCheckOutput, runGuardDryRun } from "./guardDryRun.js";
import { createGuardDryRunner } from "./guardDryRunner.js";
import { realGuardMachine } from "./guardPrograms.js";
import { readGuardSetup } from "./guardSetup.js";
import { createGuardStatusReader } from "./guardStatusReader.js";

/**
 * The scripts echo this text inside single quotes, so its apostrophe has to be the curly one; a
 * straight one would end the quoting. The long dash is the separator that the parser requires.
 */
const DENY = "DENY: Deletes a root folder — it can’t be undone [rule fs.recursive_delete_root]";

let folder: string;
let setup: ConfiguredGuard;
beforeEach(async () => {
  folder = await makeFolder();
  const program = path.join(folder, "corvane-hook");
  setup = { state: "configured", program, multiplexed: false, board: "/my board" };
});
const guard = (script: string) => makeProgram(setup.program, script);

it("finds a guard that Connect installed, and lets it judge the example", async () => {
  // `$*` joins the arguments with blanks, so their text and order are compared in one go. On a
  // mismatch the script ends with code 1, and the dry run fails.
  await guard(`[ "$*" = "guard --check rm -rf ~ --board /my board" ] && echo '${DENY}'`);
  const settingsPath = path.join(folder, "settings.json");
  const hook = {
    type: "command",
    command: 'corvane-hook pretooluse --board "/my board"',
    timeout: 20,
  };
  await writeFile(settingsPath, JSON.stringify({ hooks: { PreToolUse: [{ hooks: [hook] }] } }));
  // The hook names its program without a folder. With the new folder first on this PATH, the
  // reader has to return the full path that `setup` holds.
  const machine = { ...realGuardMachine, env: { PATH: `${folder}:/bin` } };
  const read = await readGuardSetup({
    settingsPath,
    board: "/my board",
    programs: { packaged: false },
    machine,
  });
  expect(read).toEqual(setup);
  expect(await runGuardDryRun(read)).toMatchObject({
    ok: true,
    example: "rm -rf ~",
    verdict: { decision: "deny", rule: "fs.recursive_delete_root" },
  });
  expect(await checkGuardInstall(read)).toEqual({ ...setup, state: "installed" });
});

describe("a guard that doesn't answer", () => {
  const silent = (detail: string) => ({ state: "did-not-answer", detail });
  it.each<[string, string, object]>([
    [
      "exits with 1 behind its verdict",
      `echo '${DENY}'; echo broken >&2; exit 1`,
      silent("broken"),
    ],
    ["exits with 1 without a word", "exit 1", silent("the guard check ended with exit code 1")],
    ["is an empty program", "", silent("it printed nothing")],
    ["says something else", "echo hello", silent("an answer Ostrand can’t read: hello")],
    ["sleeps", "exec sleep 30", silent("no answer within 20 seconds")],
  ])("is never installed: it %s", async (_, script, expected) => {
    await guard(script);
    // Output is parsed only after exit code 0, so the first case fails despite its valid DENY
    // line. The timeout's detail is a fixed text, which is why it says 20 seconds although 500 ms
    // apply here.
    expect(await checkGuardInstall(setup, { timeLimitMs: 500 })).toMatchObject(expected);
  });

  it("the system's error determines the reason", async () => {
    expect(await checkGuardInstall(setup)).toEqual({
      state: "program-missing",
      program: setup.program,
    });
    // A file written this way has no execute permission, so the start fails with EACCES instead of
    // ENOENT.
    await writeFile(setup.program, "");
    expect(await checkGuardInstall(setup)).toMatchObject({
      state: "program-blocked",
      detail: "EACCES",
    });
  });
});

// Blank lines are dropped before the first two lines are taken, so the `also trips` line still
// counts as the second. Empty ids between commas vanish: `a.b, ,c` gives two. Case, the long dash
// and the rule are all required.
it.each([
  [
    "\r\nASK: Force push — rewrites history [rule git.force]\r\n\r\n  also trips: a.b, ,c \r\n",
    {
      decision: "ask",
      title: "Force push",
      why: "rewrites history",
      rule: "git.force",
      also: ["a.b", "c"],
    },
  ],
  ["allowed: not a protected operation \n", { decision: "allowed" }],
  ["DENY: A - with a hyphen [rule x]", null],
  ["DENY: A — no rule", null],
  ["deny: A — b [rule x]", null],
  ["allowed: something", null],
])("reads the answer %j", (output, verdict) => {
  expect(parseGuardCheckOutput(output)).toEqual(verdict);
});

it("runs one dry run for two clicks and notes how long the guard took", async () => {
  await guard(`echo x >> '${folder}/runs'; sleep 0.2; echo '${DENY}'`);
  const lines: string[] = [];
  let connectedAt: number | null = null;
  const dryRun = createGuardDryRunner({
    readSetup: async () => setup,
    now: () => 5000,
    connectedAt: () => connectedAt,
    launchedAt: 6000,
    // The rejection must not reach the caller: the dry run returns its result even when the log
    // can't be written.
    async appendLine(line) {
      lines.push(line);
      throw new Error("the disk is full");
    },
  });
  const [first, second] = await Promise.all([dryRun(), dryRun()]);
  // Both calls get the same promise and therefore the same object. It is cleared before the await
  // ends, so the call below starts a new run.
  expect(first).toBe(second);
  connectedAt = 1000;
  await dryRun();
  // The first run has no Connect time, hence null. The second gives 5000 - 1000 = 4000. The launch
  // at 6000 lies after the clock's 5000, and the negative difference is raised to 0.
  expect(lines.map((line) => JSON.parse(line))).toMatchObject([
    { outcome: "caught", decision: "deny", connectToCatchMs: null, launchToCatchMs: 0 },
    { outcome: "caught", rule: "fs.recursive_delete_root", connectToCatchMs: 4000 },
  ]);
  expect(lines.join("")).not.toContain(folder);
});

describe("the guard's status", () => {
  /** Checks that answer only when told to, with their number as the detail. */
  function makeReader() {
    const world = { now: 0, board: "/a", answers: [] as ((failure?: Error) => void)[] };
    const reader = createGuardStatusReader({
      now: () => world.now,
      board: () => world.board,
      look: () =>
        new Promise((resolve, reject) => {
          const detail = String(world.answers.length + 1);
          const install: GuardInstallState = { state: "unreadable", detail };
          world.answers.push((failure) => (failure ? reject(failure) : resolve(install)));
        }),
    });
    // Answers nothing if that look hasn't begun. The reader therefore has to call `look` before
    // `recent` or `fresh` returns, or the awaiting test would hang.
    const answer = (look: number, failure?: Error) => world.answers[look - 1]?.(failure);
    return { world, answer, ...reader };
  }
  const told = (detail: string, checkedAt: number) => ({
    install: { state: "unreadable", detail },
    checkedAt,
  });

  it("is shared by recent requests and reused for half a minute", async () => {
    const { world, answer, recent } = makeReader();
    const both = [recent(), recent()];
    answer(1);
    expect(await Promise.all(both)).toEqual([told("1", 0), told("1", 0)]);
    // The result from time 0 is still reused at an age of 29,999 ms, but at exactly 30,000 ms a
    // new look is due.
    world.now = 29_999;
    expect(await recent()).toEqual(told("1", 0));
    world.now = 30_000;
    const later = recent();
    answer(2);
    expect(await later).toEqual(told("2", 30_000));
    // The last result has an age of 0 here, so only the changed board can cause the third look.
    world.board = "/b";
    const other = recent();
    answer(3);
    expect(await other).toEqual(told("3", 30_000));
  });

  it("is always looked up anew when the operator asks", async () => {
    const { world, answer, recent, fresh } = makeReader();
    const first = recent();
    const second = fresh();
    answer(2);
    await second;
    answer(1);
    await first;
    // The check that began later counts, whichever answered last.
    expect(await recent()).toEqual(told("2", 0));
    // Two looks in all prove that the last `recent` was served from the kept result.
    expect(world.answers).toHaveLength(2);
  });

  it("is discarded by Connect, and a failed check isn't kept", async () => {
    const { answer, recent, forget } = makeReader();
    const old = recent();
    // Look 1 is still open at this point. Its caller gets the answer, but `next` must not join it,
    // and the late result must not be kept for `third`.
    forget();
    const next = recent();
    answer(1);
    expect(await old).toEqual(told("1", 0));
    answer(2, new Error("no look"));
    await expect(next).rejects.toThrow("no look");
    const third = recent();
    answer(3);
    expect(await third).toEqual(told("3", 0));
  });
});
