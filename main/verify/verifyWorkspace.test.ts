/*
 * Runs real checks in a copy of a small test repository and looks at the outcomes. `makeCopy` has
 * to come first, since it sets the `copy` that the tests and helpers share. The tests about
 * changed inputs then follow a fixed order: `pinned` notes the state at the start, the test
 * changes the copy, and `verify` compares the two. A change made before `pinned` would count as
 * part of the start and go unnoticed.
 */
import { chmodSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { prepareWorkspace } from "../copies/agentBridge.js";
import { examOf } from "../copies/examFiles.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { captureConfigPin } from "./inputs/examPin.js";
import { type CheckInputsBasis, runningCheckIn, verifyWorkspace } from "./verifyWorkspace.js";

let folder: TestFolder;
let copy: TestRepository;
/**
 * PATH belongs to the whole process, so its value is kept here and put back after each test.
 */
let ownPath: string | undefined;
beforeEach(async () => {
  folder = makeTestFolder();
  ownPath = process.env.PATH;
  // A stand-in for `npm` that needs no network and always succeeds.
  const npm = path.join(folder.path, "npm");
  // The output names the folder it ran in, which lets a test see where a check was started.
  writeFileSync(npm, "#!/bin/sh\necho ran in $PWD\n");
  chmodSync(npm, 0o755);
  // The folder goes in front, so that this `npm` is found before an installed one.
  process.env.PATH = `${folder.path}:${ownPath}`;
});
afterEach(() => {
  process.env.PATH = ownPath;
  folder.remove();
});

/**
 * The extra files are in the repository before the copy is made, so they belong to the start of
 * the task.
 */
async function makeCopy(checks: unknown[], files: Record<string, string> = {}): Promise<void> {
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    ".corvane/verify.json": JSON.stringify({ version: 1, checks }),
    ...files,
  });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  copy = repositoryAt(workspace);
}

it("tells a pass, a failure, a time limit and a missing program apart", async () => {
  await makeCopy([
    { name: "lint", command: ["true"] },
    { name: "unit", command: ["sh", "-c", "exit 1"] },
    { name: "wait", command: ["sleep", "60"], timeout_s: 1 },
    { name: "gone", command: ["no-such-program"] },
  ]);
  // Not awaited yet, because the running check can only be seen while the verification is still
  // going on.
  const ended = verifyWorkspace(copy.top);
  const running = () => runningCheckIn(copy.top);
  // The position counts from 1, so the third of four checks has number 3. Polling passes over the
  // two short checks before it.
  await expect.poll(running).toMatchObject({ name: "wait", number: 3, count: 4 });
  const outcome = await ended;
  // The entry is removed when a check ends, even if it fails, so nothing is left after the last
  // one.
  expect(running()).toBeNull();
  expect(outcome.summary).toBe(
    "lint:pass, unit:fail, wait:timeout (processes it started may still be running), gone:infra",
  );
  expect(outcome.allPassed).toBe(false);
  expect(outcome).not.toHaveProperty("checkInputs");
});

it("runs the checks that were read, whatever the file says by now", async () => {
  await makeCopy([{ name: "unit", command: ["false"] }]);
  const exam = examOf(copy.top);
  // This first read happens before the file is overwritten. The same `exam` is passed on below, so
  // `false` is what runs; a fresh read would find `true` and pass.
  await exam("verify.json");
  copy.write({ ".corvane/verify.json": '{"checks":[{"command":["true"]}]}' });
  expect((await verifyWorkspace(copy.top, { exam })).summary).toBe("unit:fail");
});

describe("compared with the start of the task", () => {
  const npmCheck = { name: "test", command: ["npm", "test"] };
  // Notes the inputs and the commit as they are at the time of the call, so a test calls it before
  // it changes anything.
  const pinned = async (): Promise<CheckInputsBasis> => ({
    kind: "pinned",
    pinned: (await captureConfigPin(copy.top, "b", { boundMs: 20_000 })).checkInputs,
    origin: { commit: await copy.head(), checkout: null },
  });
  // `check` is the result of the first check only; tests with several read the summary or the
  // outcome.
  const verify = async (checkInputs: CheckInputsBasis, workspace = copy.top) => {
    const outcome = await verifyWorkspace(workspace, { checkInputs });
    return { outcome, summary: outcome.summary, check: outcome.checks[0] };
  };

  it("runs the checks in the real folder when nothing changed", async () => {
    await makeCopy([npmCheck]);
    const link = path.join(folder.path, "link");
    symlinkSync(copy.top, link);
    const { outcome, check } = await verify(await pinned(), link);
    // The check runs in the folder that the link leads to, while the outcome keeps the path it was
    // given.
    expect(check).toMatchObject({ kind: "pass", outputTail: `ran in ${copy.top}\n` });
    expect(outcome).toMatchObject({
      workspace: link,
      allPassed: true,
      checkInputs: { status: "compared", caveats: [] },
    });
  });

  it("refuses a check after a new settings file appeared, and runs the others", async () => {
    await makeCopy([npmCheck, { name: "other", command: ["true"] }]);
    const basis = await pinned();
    // npm takes the shell for its scripts from this setting, so a new file could change what `npm
    // test` runs. The check is refused before `npm` starts.
    copy.write({ ".npmrc": "script-shell=./planted" });
    const { summary, check } = await verify(basis);
    expect(summary).toBe(
      "test:infra (something that picks the program it runs changed after the task started), other:pass",
    );
    expect(check?.outputTail).toContain(
      ".npmrc in the run’s copy was not there when the task started",
    );
  });

  it("names an edited file that git tracks, but refuses when the edit is hidden", async () => {
    await makeCopy([npmCheck], { ".npmrc": "a=1\n" });
    const basis = await pinned();
    copy.write({ ".npmrc": "a=2\n" });
    expect((await verify(basis)).check).toMatchObject({
      kind: "pass",
      inputNotes: [
        ".npmrc in the run’s copy changed; git tracks it, so the edit is in the changed files",
      ],
    });
    // With this flag, git no longer reports edits of the file. The content and the basis are the
    // same as above, but nobody would see the edit among the changed files, so the check is
    // refused.
    copy.git("update-index", "--skip-worktree", ".npmrc");
    expect((await verify(basis)).check).toMatchObject({ kind: "infra", checkInputs: "changed" });
  });

  it("runs after an install, and says once what wasn't compared", async () => {
    // Both checks get the same note, and the outcome must list it once.
    await makeCopy([npmCheck, npmCheck]);
    const basis = await pinned();
    copy.write({ "node_modules/.bin/jest": "" });
    const { outcome } = await verify(basis);
    expect(outcome.allPassed).toBe(true);
    expect(outcome.checkInputs?.caveats).toEqual([
      expect.stringMatching(/^packages were installed/),
    ]);
  });

  it("runs a program that an install brought, where git ignored it before the task", async () => {
    const tool = (command: string) => ({ name: command, command: [command] });
    const checks = [tool("vendor/bin/phpunit"), tool(".venv/bin/pytest"), tool("tools/planted")];
    await makeCopy(checks, { "php/.gitignore": "x\n", ".gitignore": "/vendor/\n" });
    const basis = await pinned();
    // The list changes only after the start was noted. The ignore rules are taken from the noted
    // commit, where `tools/` isn't ignored, so `tools/planted` doesn't count as installed.
    copy.commit({ ".gitignore": "/vendor/\ntools/\n" });
    for (const { name } of checks) {
      copy.write({ [name]: "#!/bin/sh\n" });
      chmodSync(path.join(copy.top, name), 0o755);
    }
    const { outcome } = await verify(basis);
    expect(outcome.checks.map(({ kind }) => kind)).toEqual(["pass", "pass", "infra"]);
    expect(outcome.checkInputs?.caveats).toEqual([
      "packages were installed during the task, so vendor/bin/phpunit in the run’s copy was not compared with the start",
      "packages were installed during the task, so .venv/bin/pytest in the run’s copy was not compared with the start",
    ]);
  });

  it("refuses what it can't compare, and runs everything when nothing was noted", async () => {
    await makeCopy([npmCheck, { name: "other", command: ["true"] }]);
    // `npm` has inputs to compare, and a record that can't be read leaves its check refused.
    // `true` has none, so it runs all the same.
    const unusable = await verify({ kind: "unusable" });
    expect(unusable.summary).toMatch(/^test:infra \(Ostrand could not tell .*\), other:pass$/);
    // Without a noted start there is nothing to compare, so no check is refused for its inputs,
    // and a caveat passes the reason on.
    const { outcome } = await verify({ kind: "not_noted", detail: "an old start" });
    expect(outcome).toMatchObject({
      allPassed: true,
      checkInputs: {
        status: "not_noted",
        detail: "an old start",
        caveats: ["the programs the checks run were not compared with the start: an old start"],
      },
    });
  });
});
