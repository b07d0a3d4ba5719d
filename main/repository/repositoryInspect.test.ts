/*
 * Checks the verdicts on folders with real git commands in a temporary folder. The same small tree
 * is built before each test and removed after it: `shop` has a commit, `new` has none, and beside
 * them lie a plain folder, a file and a link. The tests then damage, rename or reconfigure a
 * repository, or change `PATH`, and compare the verdict that follows.
 */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { repositoryProblem } from "../../common/repository/repositoryProblemCopy.js";
import { findProgram } from "../platform/findProgram.js";
import { repositoryExists } from "./repositoryExists.js";
import { inspectRepository } from "./repositoryInspect.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "./testing/testRepository.js";

let folder: TestFolder;
const at = (...names: string[]) => path.join(folder.path, ...names);
beforeEach(() => {
  folder = makeTestFolder();
  makeTestRepository(at("shop"), { "src/a": "" });
  mkdirSync(at("new", "inner"), { recursive: true });
  repositoryAt(at("new")).git("init");
  mkdirSync(at("plain"));
  writeFileSync(at("file"), "");
  symlinkSync(at("new"), at("link"));
});
afterEach(() => folder.remove());

it("tells whether a folder can host agent work", async () => {
  // Keys are paths below the temporary folder. Only `new/inner` names a repository, because its
  // top folder is another one. `link` names none, since both paths are compared with links
  // resolved.
  const states = {
    "": { state: "missing" },
    "shop/src": { state: "ok" },
    "shop/.git": { state: "not-git" },
    plain: { state: "not-git" },
    file: { state: "missing" },
    gone: { state: "missing" },
    new: { state: "no-commits" },
    link: { state: "no-commits" },
    "new/inner": { state: "no-commits", repository: at("new") },
  };
  for (const [name, verdict] of Object.entries(states)) {
    const given = name === "" ? "" : at(name);
    // The added spaces must be gone from the returned path.
    expect(await inspectRepository(` ${given} `)).toEqual({ path: given, ...verdict });
  }
  expect(await inspectRepository("shop")).toEqual({ path: "shop", state: "missing" });
});

it("takes neither a damaged repository nor one with another work tree for a plain folder", async () => {
  // `null` deletes HEAD and the empty text empties it. Both leave `.git/objects` and `.git/refs`,
  // which tell damage from a plain folder.
  for (const text of [null, ""]) {
    makeTestRepository(at("broken"), { a: "" });
    const head = at("broken", ".git", "HEAD");
    if (text === null) rmSync(head);
    else writeFileSync(head, text);
    expect(await inspectRepository(at("broken"))).toMatchObject({
      state: "git-error",
      detail: expect.stringMatching(/^this repository is damaged/),
    });
    rmSync(at("broken"), { recursive: true });
  }
  repositoryAt(at("shop")).git("config", "core.worktree", at("plain"));
  expect(await inspectRepository(at("shop"))).toMatchObject({
    state: "git-error",
    detail: expect.stringContaining(`core.worktree points to ${at("plain")}`),
  });
});

it("names the repository of a copy, also after it was renamed", async () => {
  const copy = at("shop-worktrees", "codex-TASK-1");
  repositoryAt(at("shop")).git("worktree", "add", copy);
  expect(await inspectRepository(copy)).toMatchObject({ state: "ok", repository: at("shop") });
  // By default, a work tree refers to its repository by absolute path, so the rename breaks the
  // copy until `repair` runs in `store`.
  renameSync(at("shop"), at("store"));
  expect(await inspectRepository(copy)).toMatchObject({
    state: "git-error",
    detail: expect.stringContaining("run “git worktree repair” in its new folder"),
  });
  repositoryAt(at("store")).git("worktree", "repair");
  expect(await inspectRepository(copy)).toMatchObject({ state: "ok", repository: at("store") });
});

it("tells a missing git and a repository that git refuses", async () => {
  writeFileSync(at("shop", ".git", "config"), "[core\n");
  expect(await inspectRepository(at("shop"))).toMatchObject({
    state: "git-error",
    detail: expect.stringContaining("bad config line"),
  });
  vi.stubEnv("PATH", "/none");
  expect(await inspectRepository(at("shop"))).toMatchObject({ state: "git-missing" });
  vi.unstubAllEnvs();
});

// The major number counts first: 1.99.0 is too old although 99 exceeds 38, and 3.1.0 will do
// although 1 is below it.
it.each([
  ["2.34.1", "git-outdated"],
  ["1.99.0", "git-outdated"],
  ["2.38.0.windows.1", "ok"],
  ["3.1.0", "ok"],
])("takes git %s for %s", async (version, state) => {
  // Looked up before `PATH` changes, or the script would find and start itself.
  const real = findProgram("git");
  // Answers only when the third argument is `version`. Everything else goes to the real git, so
  // the repository is read as usual.
  const script = `#!/bin/sh\n[ "$3" = version ] && echo "git version ${version}" || exec "${real}" "$@"\n`;
  mkdirSync(at("bin"));
  writeFileSync(at("bin", "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${at("bin")}:${process.env.PATH}`);
  const inspection = await inspectRepository(at("shop"));
  // Comes before the expectations, so that a failing one can't leave the changed `PATH` to later
  // tests.
  vi.unstubAllEnvs();
  expect(inspection.state).toBe(state);
  if (state === "ok") return;
  const summary = repositoryProblem(inspection)?.summary;
  expect(summary).toContain(`needs git 2.38 or newer, and this machine has ${version}.`);
});

it("knows an existing folder by its absolute path alone", async () => {
  const answers = [` ${at("plain")} `, at("file"), at("gone"), "plain", " ", 3].map(
    repositoryExists,
  );
  expect(await Promise.all(answers)).toEqual([true, false, false, false, false, false]);
});
