/*
 * Runs prepareWorkspace against real git repositories in a temporary folder, and checks the
 * result, the files on disk and the wording of refusals. The hooks give each test a fresh folder,
 * repository and expected copy path through shared variables. Typically a test makes a copy,
 * disturbs the repository, the copy or git's records of it, then prepares again and looks at
 * `created` to tell reuse from a new copy. The lock tests write git's lock file by hand or have
 * git killed midway. The last test only feeds text to the parser.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { runGit } from "../repository/git/runner.js";
import { parseWorktreePorcelain } from "../repository/git/worktrees.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";

let folder: TestFolder;
let shop: TestRepository;
let copy: string;
beforeEach(() => {
  folder = makeTestFolder();
  shop = makeTestRepository(path.join(folder.path, "shop"), { "src/a.ts": "1\n" });
  copy = path.join(folder.path, "shop-worktrees", "codex-TASK-0007");
});
afterEach(() => folder.remove());

/**
 * Reads `shop` when called, so a test can assign another repository first. `copy` doesn't follow
 * such a change.
 */
const prepare = () => prepareWorkspace(shop.top, "codex", "TASK-0007");

describe("the isolated copy", () => {
  it("lies beside the repository on a branch of its own, wherever this program was started", async () => {
    const other = makeTestRepository(path.join(folder.path, "other"));
    // A git process that inherited this variable would work on the other repository, whatever
    // folder it was started in.
    process.env.GIT_DIR = path.join(other.top, ".git");
    try {
      // Starts from a subfolder, with blanks and other letter case in the ids. The result must
      // still be the one path and branch that the plain spelling gives.
      const made = await prepareWorkspace(path.join(shop.top, "src"), " Codex ", "task-0007");
      expect(made).toEqual({
        workspace: copy,
        branch: "cv/codex/TASK-0007",
        repo: shop.top,
        baseRef: "HEAD",
        created: true,
        madeFrom: await shop.head(),
      });
    } finally {
      // The environment belongs to the whole process, so the variable would otherwise reach the
      // git calls of later tests.
      delete process.env.GIT_DIR;
    }
    expect(shop.git("status", "--porcelain")).toBe("");
    expect(repositoryAt(copy).git("branch", "--show-current")).toBe("cv/codex/TASK-0007");
    // Git prints one line per worktree, the main one included, so a single line means that nothing
    // was added here.
    expect(other.git("worktree", "list").split("\n")).toHaveLength(1);
    const marker = path.join(shop.top, ".git/worktrees/codex-TASK-0007/cv-worktree.json");
    expect(JSON.parse(readFileSync(marker, "utf8"))).toMatchObject({
      v: 1,
      workspace: copy,
      branch: "cv/codex/TASK-0007",
      repo: shop.top,
      ownerPid: process.pid,
    });
  });

  it("is used again with the work in it, also through a linked folder", async () => {
    const drive = path.join(folder.path, "drive");
    mkdirSync(drive);
    // Git lists the copy by its real path below `drive`, while prepareWorkspace asks for the one
    // through the link. findRegistration has to resolve both to see that they are the same, yet
    // the result keeps the unresolved path.
    symlinkSync(drive, path.join(folder.path, "shop-worktrees"));
    await prepare();
    writeFileSync(path.join(copy, "draft"), "work");
    expect(await prepare()).toMatchObject({ workspace: copy, created: false });
    expect(readFileSync(path.join(copy, "draft"), "utf8")).toBe("work");
  });

  it("doesn't take over a branch whose name a shell would run", async () => {
    await prepare();
    // Git accepts both names. The second isn't plain in a shell, so the result names the lane's
    // own branch instead, although the copy itself stays on the other one.
    for (const [name, expected] of [
      ["own-branch", "own-branch"],
      ["$(id)", "cv/codex/TASK-0007"],
    ]) {
      repositoryAt(copy).git("switch", "--quiet", "--create", name ?? "");
      expect(await prepare()).toMatchObject({ created: false, branch: expected });
    }
  });

  it("comes back on its branch when it was deleted", async () => {
    await prepare();
    repositoryAt(copy).commit({ new: "work" });
    // Git isn't told, so its entry remains and is prunable. The next start removes that entry and
    // checks out the existing branch, which brings back the commit made above.
    rmSync(copy, { recursive: true });
    expect(await prepare()).toMatchObject({ created: true });
    expect(existsSync(path.join(copy, "new"))).toBe(true);
  });

  it("leaves no branch behind when git can't finish it, so that the next start is up to date", async () => {
    shop.commit({ ".gitattributes": "* filter=bad\n" });
    shop.git("config", "filter.bad.smudge", "false");
    // Without `required`, git would check out the file unfiltered when the filter fails, and the
    // copy would succeed.
    shop.git("config", "filter.bad.required", "true");
    await expect(prepare()).rejects.toThrow("smudge filter bad failed");
    shop.git("config", "--remove-section", "filter.bad");
    // Tells the two outcomes apart: a branch left by the failed attempt would be reused at the
    // older commit, and `new` would be missing from the copy.
    shop.commit({ new: "work" });
    expect(await prepare()).toMatchObject({ created: true });
    expect(existsSync(path.join(copy, "new"))).toBe(true);
  });

  it("is complete and marked although a hook of the repository failed", async () => {
    const hook = path.join(shop.top, ".git/hooks/post-checkout");
    // Git runs this hook after the checkout and passes on its exit code. addWorktree therefore
    // sees an error, but finds the copy registered and unlocked, and returns the error as
    // `hookFailure` instead of throwing.
    writeFileSync(hook, "#!/bin/sh\necho no network >&2\nexit 1\n", { mode: 0o755 });
    const made = await prepare();
    expect(made).toMatchObject({ created: true, hookFailure: expect.stringMatching("no network") });
    const marker = path.join(shop.top, ".git/worktrees/codex-TASK-0007/cv-worktree.json");
    expect(existsSync(marker)).toBe(true);
  });

  it("needs the programs of the repository's filters, and a folder that can be written", async () => {
    shop.commit({ ".gitattributes": "* filter=lfs\n" });
    shop.git("config", "filter.lfs.process", "git-no-lfs filter-process");
    shop.git("config", "filter.lfs.required", "true");
    await expect(prepare()).rejects.toThrow("needs git-no-lfs, which isn't installed");
    rmSync(path.dirname(copy), { recursive: true });
    // The failed attempt had already made this folder. A plain file in its place makes `mkdir`
    // fail even with `recursive`.
    writeFileSync(path.dirname(copy), "");
    await expect(prepare()).rejects.toThrow(
      /^copies lie beside their repository, in .* can't be made/,
    );
  });

  it("names what puts it right after the repository was renamed, and is used again then", async () => {
    await prepare();
    const renamed = repositoryAt(`${shop.top}2`);
    renameSync(shop.top, renamed.top);
    await expect(runGit(copy, ["status"])).rejects.toThrow(
      `no longer lies at ${shop.top} — if you moved or renamed it, run “git worktree repair”`,
    );
    renamed.git("worktree", "repair");
    // The copy stays in the folder named after the old repository, where placeOfCopy finds it by
    // its ownership marker. Only a new task gets a folder beside the new name.
    const again = { workspace: copy, repo: renamed.top, created: false };
    expect(await prepareWorkspace(renamed.top, "codex", "TASK-0007")).toMatchObject(again);
    const { workspace } = await prepareWorkspace(renamed.top, "codex", "TASK-0008");
    expect(workspace).toBe(path.join(`${renamed.top}-worktrees`, "codex-TASK-0008"));
  });

  it("is kept when it was moved with its repository, once git knows it there", async () => {
    await prepare();
    const moved = path.join(folder.path, "moved");
    mkdirSync(moved);
    // With both moved, git still lists the copy at its old path, where nothing is left. That
    // missing namesake is how wasMoved tells this case from a foreign folder.
    for (const place of [shop.top, path.dirname(copy)]) {
      renameSync(place, path.join(moved, path.basename(place)));
    }
    const { top, git } = repositoryAt(path.join(moved, path.basename(shop.top)));
    const workspace = path.join(`${top}-worktrees`, path.basename(copy));
    const again = () => prepareWorkspace(top, "codex", "TASK-0007");
    await expect(again()).rejects.toThrow(`Run “git worktree repair” in ${top}`);
    // The path must be given, because git knows only the old place of the copy.
    git("worktree", "repair", workspace);
    expect(await again()).toMatchObject({ workspace, created: false });
  });

  it("is found again below a folder with a line feed and blanks in its name", async () => {
    // Reading git's answers by lines, or trimming them, would damage this path.
    shop = makeTestRepository(path.join(folder.path, "odd \nname "));
    const { workspace } = await prepare();
    expect(existsSync(path.join(workspace, "README.md"))).toBe(true);
    expect(await prepare()).toMatchObject({ workspace, created: false });
  });

  it("never takes the place of a foreign folder", async () => {
    mkdirSync(copy, { recursive: true });
    writeFileSync(path.join(copy, "mine"), "kept");
    await expect(prepare()).rejects.toThrow(
      `path exists but is not a registered worktree: ${copy}. Remove it manually`,
    );
    expect(readFileSync(path.join(copy, "mine"), "utf8")).toBe("kept");
  });

  // The task id is invalid too, but the agent is checked first, so the error names the agent.
  it.each(["-x", ".hidden", "a/b", "a b", ""])("refuses the agent id %j", async (agent) => {
    await expect(prepareWorkspace(shop.top, agent, "also bad")).rejects.toThrow(
      `agent must match [A-Za-z0-9._-] and start alphanumeric; got: ${JSON.stringify(agent)}`,
    );
  });

  it("isn't made or used without the checks that a sparse checkout leaves out", async () => {
    shop.commit({ ".corvane/verify.json": "{}" });
    // The first round has the repository itself refused before a copy exists. The second makes the
    // copy, then narrows only that one, so the check on reuse has to refuse it.
    for (const place of [shop, repositoryAt(copy)]) {
      if (place.top === copy) await prepare();
      place.git("sparse-checkout", "set", "src");
      // Turns either outcome into text. A start that wrongly succeeded gives "[object Object]",
      // which fails the next expectation.
      const refusal = await prepare().then(String, String);
      expect(refusal).toContain(`sparse checkout of ${place.top} leaves out .corvane`);
      // Takes the command out of the message and runs it, so the advice itself is tested.
      // Splitting at blanks works only while no argument contains one.
      const [, remedy = ""] = /“git (.+?)” there/.exec(refusal) ?? [];
      place.git(...remedy.split(" "));
    }
    expect(await prepare()).toMatchObject({ created: false });
    expect(existsSync(path.join(copy, ".corvane/verify.json"))).toBe(true);
  });

  it("says that there is no commit to start from", async () => {
    const empty = path.join(folder.path, "empty");
    mkdirSync(empty);
    repositoryAt(empty).git("init");
    await expect(prepareWorkspace(empty, "codex", "T1")).rejects.toThrow(
      `${empty} has no commit yet that a copy could be made from.`,
    );
  });
});

describe("a registration that is locked", () => {
  // Git keeps a lock as this file, with the reason as its content. Writing it directly gives a
  // finished copy the state of an interrupted one.
  const lock = (reason: string) => {
    writeFileSync(path.join(shop.top, ".git/worktrees/codex-TASK-0007/locked"), reason);
  };

  // Git never calls a locked worktree prunable, so even those without a folder reach canBeUsed. An
  // empty reason leaves out the brackets.
  it.each([
    ["initializing", true, "is not finished: git was stopped while making it"],
    ["on a drive", false, "is locked (on a drive) and its folder is gone. Connect the drive"],
    ["", false, "is locked and its folder is gone."],
  ])("with %j, folder there: %s", async (reason, there, words) => {
    await prepare();
    lock(reason);
    if (!there) rmSync(copy, { recursive: true });
    await expect(prepare()).rejects.toThrow(`the isolated copy at ${copy} ${words}`);
  });

  it("is made anew when git was stopped while making it and the folder is gone", async () => {
    await prepare();
    lock("initializing");
    rmSync(copy, { recursive: true });
    expect(await prepare()).toMatchObject({ created: true });
    expect(repositoryAt(copy).git("status", "--porcelain")).toBe("");
  });

  it("is left by a killed git, which later starts report until the folder is deleted", async () => {
    shop.commit({ ".gitattributes": "z filter=kill\n", a: "1", z: "2" });
    // Signal 9 to process 0 hits the whole process group, so git dies with its filter and can't
    // clean up or unlock. This relies on git running in another group than the tests.
    shop.git("config", "filter.kill.smudge", "kill -9 0");
    await expect(prepare()).rejects.toThrow("git was ended by SIGKILL");
    shop.git("config", "--unset", "filter.kill.smudge");
    await expect(prepare()).rejects.toThrow("is not finished");
    expect(existsSync(copy)).toBe(true);
    rmSync(copy, { recursive: true });
    // The killed attempt left its branch at the older commit. It has no commits of its own, so git
    // agrees to delete it and the copy starts from this one.
    shop.commit({ new: "work" });
    expect(await prepare()).toMatchObject({ created: true });
    expect(existsSync(path.join(copy, "new"))).toBe(true);
    expect(repositoryAt(copy).git("status", "--porcelain")).toBe("");
  });

  it("is used when the operator locked it", async () => {
    await prepare();
    lock("mine");
    expect(await prepare()).toMatchObject({ created: false });
  });
});

it("reads git's list of worktrees", () => {
  // The carriage returns and the line of noise before the first entry must not end up in the
  // values. The second entry has no branch line, so its branch is null.
  const text = [
    "worktree /src/shop",
    "HEAD 1234",
    "branch refs/heads/main",
    "",
    "worktree /src/gone",
    "HEAD 5678",
    "detached",
    "locked my reason",
    "prunable gitdir file points to non-existent location",
    "",
  ].join("\r\n");
  expect(parseWorktreePorcelain(`noise\n${text}`)).toMatchObject([
    { path: "/src/shop", head: "1234", branch: "main", locked: false, prunable: false },
    { path: "/src/gone", branch: null, detached: true, lockedReason: "my reason", prunable: true },
  ]);
});
