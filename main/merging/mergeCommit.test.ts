/*
 * Runs real merges in temporary repositories, with shell scripts as hooks, filters and merge
 * drivers, and checks what reaches the branch and the folder. Most tests build two diverged
 * branches, install a script, and merge. The merge has two steps: planning and making the commit,
 * which must leave branch and folder as they were, and then moving the branch to it. Both steps
 * check the branch and git status, so a test that only merges still proves both. The scripts
 * report through a file beside the repository, where it can't show up in git status.
 */
import { execFileSync } from "node:child_process";
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { pause } from "../platform/heldFiles.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { fastForward } from "./fastForward.js";
import { commitMerge } from "./mergeCommit.js";
import { planMerge } from "./mergePlan.js";

/**
 * Has no newline at its end, because commitMerge adds one when it writes the message file. The
 * comparison with git's own merge adds it by hand.
 */
const MESSAGE = "Merge lane into main\n\nOstrand promotion: TASK-1";

/** A repository on `main`, and a branch `lane` that changes these files. */
function makeShop(before: Record<string, string>, after: Record<string, string>) {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"), before);
  shop.git("checkout", "--quiet", "-b", "lane");
  shop.commit(after);
  shop.git("checkout", "--quiet", "main");
  // Without a commit of its own, main would be an ancestor of the lane, and the branches wouldn't
  // have diverged.
  shop.commit({ "own.txt": "mine\n" });
  return { shop, folder: folder.path };
}

function addHook({ top }: TestRepository, name: string, ...lines: readonly string[]): void {
  const script = ["#!/bin/sh", ...lines, ""].join("\n");
  // Git skips a hook that isn't executable. Adding a hook under the same name again replaces its
  // script, which some tests use for a second round.
  writeFileSync(path.join(top, ".git/hooks", name), script, { mode: 0o755 });
}

async function makeMerge({ top, git }: TestRepository, left = new AbortController().signal) {
  const [onto, commit] = [git("rev-parse", "main"), git("rev-parse", "lane")];
  const plan = await planMerge({ repository: top, commit }, null);
  expect(plan.obstacle).toBeNull();
  const merge = { repository: top, into: "main", onto, commit };
  const id = await commitMerge(merge, plan, { message: MESSAGE, left });
  expect([git("rev-parse", "main"), git("status", "--porcelain")]).toEqual([onto, ""]);
  // Moving the branch is left to the caller, so that a test can change the repository between the
  // commit and its arrival.
  return { id, arrive: () => fastForward(merge, plan, id, {}) };
}

async function mergeLane(shop: TestRepository, left?: AbortSignal) {
  const { id, arrive } = await makeMerge(shop, left);
  await arrive();
  const { git } = shop;
  expect([git("rev-parse", "main"), git("status", "--porcelain")]).toEqual([id, ""]);
  return id;
}

test("hooks find what they find in a merge of git's own, and can change its message", async () => {
  const { shop, folder } = makeShop({ a: "1\n", "old/b": "1\n" }, { a: "2\n", "new/b": "2\n" });
  const log = path.join(folder, "log");
  const settings = path.join(folder, "settings");
  writeFileSync(settings, "[user]\nemail = ana@work.example\n");
  // The pattern ends in a slash, so it holds for git folders anywhere below this one. The address
  // is found only if the git folder that the hooks are given lies there too.
  shop.git("config", "--global", `includeIf.gitdir:${folder}/.path`, settings);
  const note = (...facts: string[]) => [`{ echo "$(basename "$0") $2"`, ...facts, `} >>"${log}"`];
  const facts = [
    "git config user.email",
    "git symbolic-ref HEAD",
    "git diff --cached --name-status HEAD",
    "ls a",
  ];
  addHook(shop, "pre-merge-commit", ...note(...facts, "cd old && git diff --cached --name-only"));
  const merging = ["git rev-parse --verify MERGE_HEAD", 'cat "$1"'];
  addHook(shop, "prepare-commit-msg", ...note(...facts, ...merging), 'echo "Ticket: 7" >>"$1"');
  addHook(shop, "commit-msg", ...note(...facts, ...merging), 'echo "# seen" >>"$1"');
  addHook(shop, "post-merge", `echo "post-merge $1" >>"${log}"`);
  const git = repositoryAt(path.join(folder, "git"));
  // Copied only now, so that both repositories have the same commits, hooks and settings, and
  // write to the same log.
  cpSync(shop.top, git.top, { recursive: true });

  git.git("merge", "--quiet", "--no-ff", "-m", `${MESSAGE}\n`, "lane");
  const found = readFileSync(log, "utf8");
  expect(found).toContain("ana@work.example");
  writeFileSync(log, "");
  await mergeLane(shop);
  await vi.waitFor(() => expect(readFileSync(log, "utf8")).toBe(found));
  const form = ["log", "-1", "--format=%T %P%n%ae %ce%n%B"];
  // Compares tree, parents, addresses and message. The ids themselves would differ with the time
  // of the commit.
  expect(shop.git(...form)).toBe(git.git(...form));
  expect(existsSync(path.join(shop.top, ".git/ostrand-merge"))).toBe(false);
});

// Each row has a settings file and a line by which HOOK_MANAGER finds it. In the first, the
// pattern captures back/it'"'"'s.yaml, and replacing the quoted apostrophe gives back/it's.yaml.
// The last row names no settings, so the usual name is taken.
test.each([
  ["back/it's.yaml", `ARGS=(hook-impl '--config=back/it'"'"'s.yaml' --hook-type=commit-msg)`],
  ["own.yaml", "ARGS = ['hook-impl', '--config=own.yaml', '--hook-type=commit-msg']"],
  ["back/own.yaml", 'exec "$PREK" hook-impl --config="back/own.yaml" -- "$@"'],
  [".pre-commit-config.yaml", 'exec "$PREK" hook-impl --hook-dir "$HERE" -- "$@"'],
])("a hook manager with %s resets nothing that the operator saves", async (settings, line) => {
  const { shop } = makeShop({ a: "1\n", [settings]: "[]\n" }, { a: "2\n", [settings]: "[a]\n" });
  // Git then looks whether files are there that should be left out.
  shop.git("sparse-checkout", "set", "--no-cone", "/*");
  // The line is only a comment to the shell, but hookManagerSettings reads the hook as text and
  // finds it there. The settings differ between the folder and the merge's index, so git diff
  // would end the hook if they weren't marked.
  const reset = [`# ${line}`, `git diff --quiet "${settings}" || exit 1`, "git checkout -- ."];
  const whileSaving = (name: string) => [
    ...[`cp ${name} .git/before`, `echo saved >${name}`, ...reset],
    ...[`grep saved ${name} || exit 1`, `mv .git/before ${name}`],
  ];
  // The file a is part of the merge and stays unmarked for this hook, so the reset writes the
  // merged 2 into the folder, where grep must find it.
  addHook(shop, "pre-merge-commit", ...whileSaving("own.txt"), "grep 2 a");
  // A hook with arguments gets every file marked, so here even a must keep what is saved during
  // the reset.
  addHook(shop, "commit-msg", ...whileSaving("own.txt"), ...whileSaving("a"));
  await mergeLane(shop);
});

test("other hooks find no file marked, also beside the settings of a hook manager", async () => {
  const { shop } = makeShop({ a: "1\n", ".pre-commit-config.yaml": "[]\n" }, { a: "2\n" });
  // S is the tag of files with the skip-worktree mark. This script has no hook-impl, so nothing is
  // marked, although the settings file is there.
  addHook(shop, "pre-merge-commit", "! git ls-files -t | grep ^S");
  await mergeLane(shop);
});

test("hooks, filters and merge drivers read the operator's letters, as in his terminal", async () => {
  vi.stubEnv("LC_ALL", "C.UTF-8");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { shop, folder } = makeShop({ a: "1\n" }, { a: "2\n", ".gitattributes": "" });
  const log = path.join(folder, "log");
  const note = (name: string) => `echo ${name} $(locale charmap) >>"${log}"`;
  writeFileSync(path.join(shop.top, ".git/info/attributes"), "a filter=noted merge=noted\n");
  shop.git("config", "filter.noted.clean", `${note("clean")}; cat`);
  shop.git("config", "filter.noted.smudge", `${note("smudge")}; cat`);
  shop.git("config", "merge.noted.driver", `${note("driver")}; echo größer >%A`);
  addHook(shop, "commit-msg", note("hook"));
  // Now both branches change a. If only the lane did, git would take its version without calling
  // the driver.
  shop.commit({ a: "3\n" });
  await mergeLane(shop);
  const noted = new Set(readFileSync(log, "utf8").trim().split("\n"));
  expect([...noted].sort()).toEqual(["clean UTF-8", "driver UTF-8", "hook UTF-8", "smudge UTF-8"]);
});

test("a hook that forgets which repository it works in commits nothing to the operator's branch", async () => {
  const { shop, folder } = makeShop({ a: "1\n" }, { a: "2\n" });
  const { top } = makeTestRepository(path.join(folder, "other"));
  const commit = "git add README.md && git commit --quiet --no-verify -m Note";
  // GIT_DIR still names the merge's folder, whose HEAD is main, so this commit would land there.
  // It fails because COMMIT_EDITMSG is a folder, and the hook accepts the merge all the same.
  addHook(shop, "commit-msg", `cd "${top}"`, commit, "exit 0");
  await mergeLane(shop);
  // The hook staged README.md in the merge's index, but the commit is made from the planned tree.
  expect(shop.git("ls-files")).toBe("a\nown.txt");
});

test("a submodule takes a merge also where only some of its folders are checked out", async () => {
  const { shop } = makeShop({ a: "1\n" }, { a: "2\n" });
  // Seen from shop/.git this is the shop itself, but from shop/.git/ostrand-merge it would be
  // shop/shop. The next command moves the setting to config.worktree, which the merge's folder
  // gets as a copy, so it has to be removed there.
  shop.git("config", "core.worktree", "../../shop");
  shop.git("sparse-checkout", "set", "--no-cone", "/*");
  await mergeLane(shop);
});

test("a hook that checks the message from a subfolder finds it there, and may go elsewhere", async () => {
  const { shop, folder } = makeShop({ "front/a": "1\n" }, { "front/a": "2\n" });
  const other = makeTestRepository(path.join(folder, "other"));
  // Unsetting these two must be enough to leave the shop. With GIT_WORK_TREE set as well, git
  // clean would delete the shop's untracked files.
  const clean = ["unset GIT_DIR GIT_INDEX_FILE", `cd "${other.top}"`, "git clean -fdq"];
  addHook(shop, "commit-msg", "cd front", 'grep Merge "../$1" || exit 1', ...clean);
  await mergeLane(shop);
  // Git names the whole path in a work tree of its own.
  shop.git("reset", "--quiet", "--hard", "HEAD^");
  const beside = repositoryAt(path.join(shop.top, "../beside"));
  // Git doesn't check out a branch in two work trees at once, so the shop has to let go of main.
  shop.git("checkout", "--quiet", "--detach");
  shop.git("worktree", "add", "--quiet", beside.top, "main");
  addHook(shop, "commit-msg", "cd front", 'grep Merge "$1"');
  await mergeLane(beside);
});

test.each(["pre-merge-commit", "prepare-commit-msg", "commit-msg"])(
  "when %s is stopped or refuses, the folder is as before",
  async (name) => {
    const before = { a: "1\n", "b.txt": "1\n", d: "1\n" };
    const { shop, folder } = makeShop(before, { a: "2\n", "new/c": "2\n", d: "2\n" });
    const begun = path.join(folder, "begun");
    // Some programs put what is to be committed into the folder while they check it.
    const check = "git checkout -- .";
    addHook(shop, name, check, `touch "${begun}"`, "sleep 60");
    const left = new AbortController();
    const merge = mergeLane(shop, left.signal);
    // The merge may reject before the test awaits it, and Node would report that as unhandled.
    merge.catch(() => {});
    await vi.waitFor(() => expect(existsSync(begun)).toBe(true));
    // The merge doesn't touch b.txt, but it changes d, where the hook has already written 2. Both
    // edits must outlive the clean-up, while a and new/c go back.
    shop.write({ "b.txt": "mine\n", d: "3\n" });
    left.abort(new Error("closing"));
    await expect(merge).rejects.toThrow("closing");
    // The first line lacks its leading space because the output is trimmed.
    expect(shop.git("status", "--porcelain")).toBe("M b.txt\n M d");
    expect(readFileSync(path.join(shop.top, "d"), "utf8")).toBe("3\n");

    shop.git("checkout", "--quiet", ".");
    addHook(shop, name, check, "echo Not on a Friday. >&2", "exit 1");
    await expect(mergeLane(shop)).rejects.toThrow(
      "promotion merge failed and was aborted (working tree restored clean): Not on a Friday.",
    );
    expect(shop.git("status", "--porcelain")).toBe("");
  },
);

test("lines that the operator deletes while a hook runs stay deleted", async () => {
  const { shop } = makeShop({ a: "1\n2\n" }, { a: "1\n2\n3\n" });
  // The rest is also how the merged file begins.
  addHook(shop, "commit-msg", "echo 1 >a", "exit 1");
  await expect(mergeLane(shop)).rejects.toThrow("working tree still shows tracked changes");
  // No line added and one deleted: a still holds only its first line.
  expect(shop.git("diff", "--numstat")).toBe("0\t1\ta");
});

test("a hook that rewrites the merged files stops the merge, and others' changes stay out", async () => {
  const { shop } = makeShop({ a: "1\n" }, { a: "2\n" });
  addHook(shop, "pre-merge-commit", "echo 3 >a", "git add a", "git checkout HEAD a 2>/dev/null");
  // Stages the content 3 under a name without touching the folder, so only the index tells of it.
  const put = (name: string) =>
    `git update-index --add --cacheinfo 100644,$(echo 3 | git hash-object -w --stdin),${name}`;
  addHook(shop, "pre-merge-commit", put("a"));
  await expect(mergeLane(shop)).rejects.toThrow("a hook of the repository changes a in the merge");
  // The plan doesn't change a file of this name, so requireAsPlanned lets it pass, and the planned
  // tree leaves it out.
  addHook(shop, "pre-merge-commit", put("version"));
  await mergeLane(shop);
  expect(shop.git("ls-files")).toBe("a\nown.txt");
});

test("a merge is signed and asks for signatures as git does", async () => {
  const { shop, folder } = makeShop({ a: "1\n" }, { a: "2\n" });
  const key = path.join(folder, "key");
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  const signers = path.join(folder, "signers");
  writeFileSync(signers, `ana@example.com ${readFileSync(`${key}.pub`, "utf8")}`);
  const settings = { "gpg.format": "ssh", "user.signingKey": key };
  const set = { ...settings, "gpg.ssh.allowedSignersFile": signers, "commit.gpgSign": "true" };
  for (const [name, value] of Object.entries(set)) shop.git("config", name, value);
  shop.git("config", "merge.verifySignatures", "true");
  // Asked anew each time, because the amended commit, which is the first signed one, has another
  // id.
  const commit = () => shop.git("rev-parse", "lane");
  const obstacle = async () =>
    (await planMerge({ repository: shop.top, commit: commit() }, null)).obstacle;
  expect(await obstacle()).toBe(
    `${commit().slice(0, 8)} isn't signed with a key that you trust, and merge.verifySignatures asks for that`,
  );
  shop.git("checkout", "--quiet", "lane");
  shop.git("commit", "--quiet", "--amend", "--no-edit");
  shop.git("checkout", "--quiet", "main");
  expect(shop.git("log", "-1", "--format=%G?", await mergeLane(shop))).toBe("G");
});

test("a hook that refuses to move the branch gets the files taken back", async () => {
  const { shop } = makeShop({ a: "1\n", old: "1\n" }, { a: "2\n", "new/b": "2\n" });
  addHook(shop, "reference-transaction", '[ "$1" != prepared ] || ! grep -q " refs/heads/main"');
  const onto = shop.git("rev-parse", "main");
  await expect(mergeLane(shop)).rejects.toThrow("(working tree restored clean): ");
  expect([shop.git("rev-parse", "main"), shop.git("status", "--porcelain")]).toEqual([onto, ""]);
  // Git status doesn't show empty folders, so this needs a look of its own.
  expect(existsSync(path.join(shop.top, "new"))).toBe(false);
});

test("a merge that waits for another git program comes into no branch that this one checks out", async () => {
  const { shop } = makeShop({ a: "1\n" }, { a: "2\n" });
  const onto = shop.git("rev-parse", "main");
  const { arrive } = await makeMerge(shop);
  const lock = path.join(shop.top, ".git/index.lock");
  writeFileSync(lock, "");
  const merging = expect(arrive()).rejects.toThrow(
    "Nothing was merged: main isn't checked out any more.",
  );
  await pause(300);
  shop.git("branch", "next");
  // Changes the branch without the index, so it works in spite of the lock. Both branches are at
  // the same commit, so the folder stays clean.
  shop.git("symbolic-ref", "HEAD", "refs/heads/next");
  // A try that has just looked at the branch still meets the lock.
  await Promise.race([merging, pause(1000)]);
  rmSync(lock);
  await merging;
  expect([shop.git("rev-parse", "next"), shop.git("status", "--porcelain")]).toEqual([onto, ""]);
});

test("a merge is taken back also beside a folder that the operator has begun to replace", async () => {
  const { shop } = makeShop({ "lib/a": "a\n", z: "old\n" }, { z: "new\n" });
  shop.git("checkout", "--quiet", "lane");
  shop.git("rm", "--quiet", "-r", "lib");
  shop.commit({ lib: "one file\n" });
  shop.git("checkout", "--quiet", "main");
  // Set only after the last checkout, which would otherwise run the failing filter.
  writeFileSync(path.join(shop.top, ".git/info/attributes"), "z filter=far\n");
  // Git writes lib before z, so the filter adds its line to the new file lib and then fails, which
  // stops the merge halfway because the filter is required. Now lib holds more than the merge
  // wrote and must not be deleted to bring back lib/a.
  shop.git("config", "filter.far.smudge", "echo mine >>lib; false");
  shop.git("config", "filter.far.clean", "cat");
  shop.git("config", "filter.far.required", "true");
  await expect(mergeLane(shop)).rejects.toThrow("WARNING");
  expect(shop.git("status", "--porcelain").split("\n")).toContain("?? lib");
  expect(readFileSync(path.join(shop.top, "lib"), "utf8")).toMatch(/^one file\nmine\n/);
});
