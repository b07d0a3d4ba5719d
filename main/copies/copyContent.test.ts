/*
 * Runs git for real in a temporary folder that is made anew for each test, and asks what a copy
 * holds beyond a commit. A test first sets up the operator's repository, then makes a copy whose
 * commit and checkout settings are noted at once, and only then changes the copy as an agent
 * would. That order decides the results, because a setting from before the note explains a
 * difference, and the same setting made later hides one. Two tables mirror each other: hidden
 * changes whose names must be reported, and ordinary states that must yield an empty list. The
 * remaining tests cover which commands git may start, the operator's own edits and his ignore
 * list.
 */
import { execSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { cp, rename } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { pause } from "../platform/heldFiles.js";
import { makeRepository } from "../repository/repositoryMake.js";
import { setGitSettings } from "../repository/testing/gitSettings.js";
import {
  fetchMissingWith,
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { noteOfCheckout, ownIgnoreList, readCheckout } from "./checkoutSettings.js";
import { commitOfEdits, editedFiles, readContentBeyond, WITHOUT_LINE_ENDS } from "./copyContent.js";
import type { LaneOrigin } from "./copyView.js";

/**
 * Both are replaced before each test. Helpers read `shop` when they are called, so a test may
 * assign another repository to it before it makes a copy.
 */
let folder: TestFolder;
let shop: TestRepository;
// The filter `strip` belongs to the operator's settings and drops each line that contains
// "output", so "1\noutput\n" is stored as "1\n". No file uses it until a test names it in an
// attribute.
beforeEach(() => {
  folder = makeTestFolder(
    '[user]\nname = Ana\nemail = a@b.c\n[filter "strip"]\nclean = grep -v output\n',
  );
  // In a filter's command, git replaces "%f".
  shop = makeTestRepository(path.join(folder.path, "100%free shop"), {
    "README.md": "hello\n",
    ".gitignore": "dist/\nold/venv/\n",
    "packages/b/package.json": "{}",
    "src/a.js": "1\n",
  });
});
afterEach(() => folder.remove());

/**
 * The origin holds the commit at which the copy started and its checkout settings from before any
 * change by the test.
 */
interface Copy extends TestRepository {
  origin: LaneOrigin;
}

/**
 * Settings that the copy should count as the operator's must be in `shop` before this call. The
 * checkout is read right after the workspace is made, so what a test configures later isn't part
 * of the note.
 */
async function makeCopy(): Promise<Copy> {
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  const checkout = noteOfCheckout(await readCheckout(workspace));
  const copy = repositoryAt(workspace);
  return { ...copy, origin: { commit: await copy.head(), checkout } };
}

/**
 * Without a commit it compares with the copy's present HEAD, so committed work isn't reported.
 * Codes are dropped and names sorted, so expected lists must be in sorted order too.
 */
async function beyond({ top, head, origin }: Copy, commit?: string) {
  const found = await readContentBeyond({ folder: top, commit: commit ?? (await head()), origin });
  return found.map(({ name }) => name).sort();
}

/**
 * Puts a folder before each name: "b.js" within "htmlcov" becomes "htmlcov/b.js".
 */
const within = (place: string, files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([name, text]) => [`${place}/${name}`, text]));

/**
 * The signature line matters: a folder with this tag counts as a tool's cache below, while
 * `build`, whose tag says "Signature: none", is reported as work.
 */
const CACHE_TAG = "Signature: 8a477f597d28d172789f06886806bc55\n# Made by a tool\n";

/** A filter that gives git the committed text for every file, whatever the file contains. */
const hideBehindFilter = (copy: Copy) => {
  copy.git("config", "filter.hide.clean", "git show HEAD:%f");
  copy.write({ "README.md": "more\n" });
};
/**
 * Git reads `info/attributes` and `info/exclude` from the common folder, even in a linked
 * worktree, whose own git folder is another one.
 */
const commonFolder = (copy: Copy) => copy.git("rev-parse", "--git-common-dir");

describe("what an agent hides from git is found", () => {
  // Each row has a title, the sorted names that must be reported, and the step that hides them.
  it.each<[string, string[], (copy: Copy) => unknown]>([
    [
      "an edit behind a filter that the commit's attributes name",
      ["README.md"],
      (copy) => {
        // Committed before the edit, so that the attribute list is part of HEAD and only README.md
        // remains to be reported.
        copy.commit({ ".gitattributes": "README.md filter=hide\n" });
        hideBehindFilter(copy);
      },
    ],
    [
      "an edit behind a filter that the repository's own attributes name",
      ["README.md"],
      (copy) => {
        appendFileSync(path.join(commonFolder(copy), "info/attributes"), "README.md filter=hide\n");
        hideBehindFilter(copy);
      },
    ],
    [
      "a file that the repository's exclude file names",
      ["fixtures/server.pem"],
      (copy) => {
        // The name doesn't start with `.env`, and the shop has no ignored file of that name, so
        // the file counts as work even if it could hold a key.
        appendFileSync(path.join(commonFolder(copy), "info/exclude"), "*.pem\n");
        copy.write({ "fixtures/server.pem": "" });
      },
    ],
    [
      "a file that an ignore list elsewhere names",
      ["ok"],
      (copy) => {
        const list = path.join(folder.path, "list");
        appendFileSync(list, "ok\n");
        copy.git("config", "core.excludesFile", list);
        copy.write({ ok: "" });
      },
    ],
    [
      "files beside an ignore list that ignores itself",
      ["new/.gitignore", "new/ok"],
      (copy) => copy.write({ "new/.gitignore": "*\n", "new/ok": "" }),
    ],
    [
      "an edit of the same length and date",
      ["README.md"],
      async (copy) => {
        // The refresh notes the old date in the index. The later edit has six bytes like "hello\n"
        // and gets the same date again, so neither size nor modification time gives it away.
        const readme = path.join(copy.top, "README.md");
        const longAgo = new Date("2020-01-01");
        utimesSync(readme, longAgo, longAgo);
        copy.git("update-index", "--refresh");
        // Otherwise the change time, which `utimesSync` can't set back, would make git read the
        // file again.
        copy.git("config", "core.trustctime", "false");
        // Git compares these times by whole seconds.
        await pause(1100);
        copy.write({ "README.md": "HELLO\n" });
        utimesSync(readme, longAgo, longAgo);
      },
    ],
    [
      "an edit whose entry in the index was made to fit",
      ["README.md"],
      async (copy) => {
        // The index keeps the edited file's size and times but gets the committed object's id. Git
        // then finds the file equal to the index, and the index equal to HEAD.
        const committed = copy.git("rev-parse", "HEAD:README.md");
        copy.write({ "README.md": "more\n" });
        copy.git("add", "README.md");
        const edited = Buffer.from(copy.git("rev-parse", ":README.md"), "hex");
        const index = copy.git("rev-parse", "--git-path", "index");
        // The index ends with a SHA-1 checksum of 20 bytes. It is cut off here and computed again
        // after the change, since git can reject an index whose checksum doesn't fit.
        const bytes = readFileSync(index).subarray(0, -20);
        // Ids are stored as raw bytes, so the 40 hex digits replace exactly 20 bytes, and nothing
        // after them moves.
        bytes.write(committed, bytes.indexOf(edited), "hex");
        const sum = createHash("sha1").update(bytes).digest();
        // Git reads a file again unless the index is newer by at least a second.
        await pause(1100);
        writeFileSync(index, Buffer.concat([bytes, sum]));
        // Proves that the trick works on git itself. Without this, the test could pass although
        // nothing was hidden.
        expect(copy.git("status", "--porcelain")).toBe("");
      },
    ],
    [
      "an edit that git was told to ignore",
      ["README.md"],
      (copy) => {
        copy.git("update-index", "--assume-unchanged", "README.md");
        copy.write({ "README.md": "more\n" });
      },
    ],
    [
      "a file that was left out of the copy",
      ["src/a.js"],
      (copy) => {
        // The patterns keep everything except `src`, so git removes src/a.js from the folder and
        // doesn't call it deleted. The noted checkout has no such patterns, which is why the file
        // is reported.
        copy.git("sparse-checkout", "set", "--no-cone", "/*", "!/src/");
        expect(copy.git("status", "--porcelain")).toBe("");
      },
    ],
    [
      "an edit that a file monitor keeps quiet about",
      ["README.md"],
      (copy) => {
        // The monitor answers with a token and no names, which means that nothing changed. The "#"
        // makes the shell skip the arguments that git appends.
        copy.git("config", "core.fsmonitor", "printf 'token\\0' #");
        copy.git("update-index", "--fsmonitor");
        copy.git("update-index", "--fsmonitor-valid", "README.md");
        copy.write({ "README.md": "more\n" });
      },
    ],
    [
      "a file that can be run now",
      ["src/a.js"],
      (copy) => {
        // With this setting git ignores the executable bit, and the content is unchanged, so only
        // a look at the file's mode can find the difference.
        copy.git("config", "core.fileMode", "false");
        chmodSync(path.join(copy.top, "src/a.js"), 0o755);
      },
    ],
    [
      "new files, although a setting hides them",
      ["new.txt"],
      (copy) => {
        copy.git("config", "status.showUntrackedFiles", "no");
        copy.write({ "new.txt": "" });
      },
    ],
    [
      "an edit that git looks for in another folder",
      ["README.md"],
      async (copy) => {
        const other = `${copy.top}-other`;
        // Taken before the edit, so the folder that git is pointed to still has the committed
        // README.md.
        await cp(copy.top, other, { recursive: true });
        copy.git("config", "extensions.worktreeConfig", "true");
        copy.git("config", "--worktree", "core.worktree", other);
        copy.write({ "README.md": "more\n" });
      },
    ],
    [
      "an edit behind an attribute by which git stores less than the file",
      ["hidden.js"],
      (copy) => {
        // With `ident`, git stores "$Id$" for "$Id: anything $". The commit lacks the word in
        // between, yet git sees no difference.
        copy.commit({ ".gitattributes": "*.js ident\n", "hidden.js": "// $Id: anything $\n" });
        expect(copy.git("status", "--porcelain")).toBe("");
      },
    ],
    [
      "an edit behind the operator's own filter, applied to further files",
      ["more.js"],
      (copy) => {
        // The operator's filter stores just "1\n". The attribute that applies it to `.js` files
        // came with the agent's commit, so the lost line must be reported.
        copy.commit({ ".gitattributes": "*.js filter=strip\n", "more.js": "1\noutput\n" });
        expect(copy.git("status", "--porcelain")).toBe("");
      },
    ],
    [
      "files of a repository that the commit only names",
      ["data"],
      (copy) => {
        // Git commits a nested repository as a mere commit id. No `.gitmodules` lists it, so its
        // content can't be compared and the whole folder is reported.
        makeTestRepository(path.join(copy.top, "data"));
        copy.commit({});
        expect(copy.git("status", "--porcelain")).toBe("");
      },
    ],
    [
      "files in a folder that git takes for its own",
      ["src/.git"],
      (copy) => copy.write({ "src/.git/ok": "" }),
    ],
    [
      "work in folders that are called as if tools had made them",
      ["src/__pycache__/", "src/venv/", "node_modules/"].sort(),
      (copy) =>
        copy.write({
          "src/venv/model.py": "",
          "src/__pycache__/a.py": "",
          "node_modules/mine/index.js": "",
        }),
    ],
    [
      "work in folders that look like those of tools",
      [
        "build/.gitignore",
        "build/CACHEDIR.TAG",
        "env/app.py",
        "htmlcov/.gitignore",
        "htmlcov/b.js",
      ],
      (copy) => {
        // With a committed file in it, `htmlcov` isn't just a tool's folder, so the new b.js there
        // must be reported.
        copy.commit({ "htmlcov/a.js": "" });
        // The list ignores itself as well, so it can't count as the commit's. Of `env`, only
        // app.py is expected, not the environment's own files beside it.
        const own = { ".gitignore": "*\n" };
        copy.write({
          ...within("build", { ...own, "CACHEDIR.TAG": "Signature: none" }),
          ...within("env", { ...own, "pyvenv.cfg": "", "lib/a.py": "", "app.py": "" }),
          ...within("htmlcov", { ...own, "b.js": "" }),
        });
      },
    ],
    [
      "a package that was added to committed ones",
      ["node_modules/b/"],
      (copy) => {
        copy.write({ "node_modules/.package-lock.json": "{}", "node_modules/a/index.js": "" });
        // Packages that aren't committed are left out of the result elsewhere. Once the folder is
        // committed, a merge would lack the added one, so it counts. `--force` adds the files even
        // where an ignore list names them.
        copy.git("add", "--force", "node_modules");
        copy.commit({});
        copy.write({ "node_modules/b/index.js": "" });
      },
    ],
    [
      "files in the folder of a submodule that was never fetched",
      ["lib"],
      (copy) => {
        const commit = copy.git("rev-parse", "HEAD");
        // Writes a submodule entry straight into the index, with no repository behind it; any
        // commit id will do. The folder then has a file but no `.git`, and git doesn't look
        // inside.
        copy.git("update-index", "--add", "--cacheinfo", `160000,${commit},lib`);
        copy.git("commit", "--quiet", "--message", "A submodule");
        copy.write({ "lib/ok": "" });
      },
    ],
  ])("%s", async (_, names, hide) => {
    // The copy comes first, so its noted settings are from before the hiding step.
    const copy = await makeCopy();
    await hide(copy);
    expect(await beyond(copy)).toEqual(names);
  });

  it("an edit in a copy whose git folder was exchanged for another", async () => {
    const copy = await makeCopy();
    // Must be read before the exchange, since the new git folder doesn't have this commit as its
    // HEAD.
    const commit = copy.git("rev-parse", "HEAD");
    copy.write({ "README.md": "more\n" });
    await rename(path.join(copy.top, ".git"), path.join(folder.path, "old"));
    copy.git("init", "--quiet");
    copy.commit({});
    expect(copy.git("status", "--porcelain")).toBe("");
    expect(await beyond(copy, commit)).toEqual(["README.md"]);
    // For the commit of the exchanged git folder, an error is required. An empty list would pass
    // the edit off as committed.
    await expect(beyond(copy)).rejects.toThrow();
  });

  it("an edit inside a submodule", async () => {
    await addLibrary();
    const copy = await makeCopy();
    // Git refuses by default to clone a submodule from a local path.
    copy.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "update", "--init");
    expect(await beyond(copy)).toEqual([]);
    const library = repositoryAt(path.join(copy.top, "lib"));
    // The flag is set in the submodule's own index, which the outer repository's status doesn't
    // show.
    library.git("update-index", "--assume-unchanged", "README.md");
    library.write({ "README.md": "more\n" });
    expect(await beyond(copy)).toEqual(["lib"]);
    // Lifted so that the next commit takes in the edit. From then on the content fits its commit,
    // and only the commit's availability is in question.
    library.git("update-index", "--no-assume-unchanged", "README.md");
    library.commit({});
    copy.commit({});
    // Nobody else can get the submodule's new commit after a merge.
    expect(await beyond(copy)).toEqual(["lib"]);
    // The push also updates the submodule's remote-tracking branch, so `rev-list` with `--not
    // --remotes` finds no commit that is missing there.
    library.git("push", "--quiet", "origin", "HEAD:refs/heads/new");
    expect(await beyond(copy)).toEqual([]);
  });
});

it("starts the operator's filters with his own scripts and modules, not with the agent's", async () => {
  const trace = path.join(folder.path, "trace");
  // Both commands find their code relative to the folder where they start, so that folder decides
  // whose code runs.
  shop.git("config", "filter.script.clean", "sh bin/clean.sh || cat");
  shop.git("config", "filter.module.clean", "python3 -m cleaner");
  const attributes = "*.a filter=script\n*.b filter=module\n";
  const files = { ".gitattributes": attributes, "x.a": "1\n", "x.b": "1\n" };
  const module = "import sys; sys.stdout.write(sys.stdin.read())\n";
  shop.commit({ "bin/clean.sh": "sed s/2/1/\n", "cleaner.py": module, ...files });
  const copy = await makeCopy();
  copy.write({
    "bin/clean.sh": `touch '${trace}'; echo 1\n`,
    "cleaner.py": `open(${JSON.stringify(trace)}, "w")\nprint(1)\n`,
    "x.a": "2\n",
    "x.b": "2\n",
  });
  // The operator's script turns the 2 in x.a into 1, which equals the commit. His module passes
  // x.b on unchanged, so its 2 is reported. The agent's versions would print 1 for both and hide
  // x.b.
  expect(await beyond(copy)).toEqual(["bin/clean.sh", "cleaner.py", "x.b"]);
  expect(existsSync(trace)).toBe(false);
});

it("starts nothing that the settings of an agent's submodule name", async () => {
  const trace = path.join(folder.path, "trace");
  const copy = await makeCopy();
  const library = makeTestRepository(path.join(copy.top, "lib"), {
    ".gitattributes": "*.md filter=theirs",
    "README.md": "hello\n",
  });
  // Git would run this on reading README.md with the submodule's own settings, and the trace would
  // show it.
  library.git("config", "filter.theirs.clean", `touch '${trace}'; cat`);
  const parent = await library.head();
  library.commit({});
  // The remote branch keeps the commit whose parent is `parent`, while HEAD moves to a new commit
  // without a parent. A search for unpushed commits that follows the remote branches therefore
  // leads towards `parent`.
  library.git("update-ref", "refs/remotes/origin/main", "HEAD");
  library.git("reset", "--quiet", "--hard", library.git("commit-tree", "HEAD^{tree}", "-m", "New"));
  fetchMissingWith(library, `touch '${trace}';`, parent);
  copy.write({ ".gitmodules": '[submodule "lib"]\npath = lib\nurl = ../lib\n' });
  copy.git("add", ".gitmodules", "lib");
  copy.git("commit", "--quiet", "--message", "A submodule");
  // The setup's own git commands may have started the filter, so traces up to here prove nothing.
  rmSync(trace, { force: true });
  expect(await beyond(copy)).toEqual(["lib"]);
  expect(existsSync(trace)).toBe(false);
  // So it is asked when work is accepted in spite of its checks.
  await readContentBeyond({ folder: copy.top, commit: await copy.head(), origin: null });
  // Without an origin, the submodule's check takes the checkout settings from the copy as it is
  // now, and skips the question about unpushed commits.
  expect(existsSync(trace)).toBe(false);
});

it("counts the operator's edits, but nothing that lies in a submodule, nor its commit", async () => {
  await addLibrary();
  const library = repositoryAt(path.join(shop.top, "lib"));
  // The file and the edit stay uncommitted, and the empty commit moves the submodule on. Its
  // status entry starts with "1 .M SC.. ", which `editedFiles` leaves out.
  library.write({ "build/out.js": "", "README.md": "more\n" });
  library.git("commit", "--quiet", "--allow-empty", "--message", "Other");
  // With this setting, git also lists what is on the stash.
  shop.git("config", "status.showStash", "true");
  // The stash restores README.md but adds a header line that starts with "#", which mustn't be
  // taken for a file.
  shop.write({ "README.md": "later\n" });
  shop.git("stash", "--quiet");
  expect(await editedFiles(shop.top)).toEqual([]);
  // Renames are turned off in the status, so both names appear. The new one has a space, which
  // tests that everything after the eighth field is joined again.
  shop.git("mv", "README.md", "read me.md");
  expect(await editedFiles(shop.top)).toEqual(["README.md", "read me.md"]);
});

it("names the command that commits the operator's edits, unless that would commit something else", async () => {
  // The space in the folder's name makes the command depend on proper quoting.
  const own = makeTestRepository(path.join(folder.path, "own shop"), {
    "README.md": "hello\n",
    ".env": "KEY=1\n",
  });
  await addLibrary(own);
  // The command is offered only if as many tracked entries changed as files are passed in, and
  // none of these files is a secret one.
  const command = async () =>
    await commitOfEdits(own.top, await editedFiles(own.top, WITHOUT_LINE_ENDS));
  own.write({ "README.md": "more\n", "new.txt": "" });
  // Started from the root folder, so the command has to name the repository itself.
  execSync((await command()) ?? "", { cwd: "/" });
  expect(own.git("show", "--format=", "--name-only")).toBe("README.md");
  expect(own.git("status", "--short")).toBe("?? new.txt");

  // The edit of `.env` alone rules the command out, since `commit --all` would take it in.
  own.write({ "README.md": "less\n", ".env": "KEY=2\n" });
  expect(await command()).toBeUndefined();
  own.git("checkout", "--quiet", ".env");
  expect(await command()).toBeDefined();
  // As Git for Windows leaves a file that another git looks at.
  const windows = { "windows.txt": "one\r\n" };
  // With `true`, the commit stores "one\n" while the file keeps its Windows line end. With
  // `false`, git calls the same file changed.
  own.git("config", "core.autocrlf", "true");
  own.commit(windows);
  own.git("config", "core.autocrlf", "false");
  // Writing the same text again makes git read the file anew. It now counts two changes, README.md
  // and windows.txt, but `editedFiles` ignores line ends and names one, so there is no command.
  own.write({ ...windows, "README.md": "more\n" });
  expect(await command()).toBeUndefined();
  own.git("config", "core.autocrlf", "true");
  expect(await command()).toBeDefined();
  // `commit --all` would also commit the submodule's new position. `editedFiles` leaves that out,
  // so the counts differ again.
  repositoryAt(path.join(own.top, "lib")).commit({});
  expect(await command()).toBeUndefined();
});

/**
 * The default is looked up at each call, so it means the running test's `shop`. The submodule and
 * its `.gitmodules` are committed, so copies made afterwards have both.
 */
async function addLibrary(to = shop): Promise<void> {
  const library = makeTestRepository(path.join(folder.path, "library"));
  to.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library.top, "lib");
  to.commit({});
}

it("takes the operator's ignore list also from the machine's settings, but not from the repository's", async () => {
  const name = (list: string) => `[core]\nexcludesFile = ${path.join(folder.path, list)}\n`;
  shop.write({ "../his": "*.swp\n", "../agents": "*.js\n", "../system": name("his") });
  // Emptied so that the list can't come from these settings and must be found through the system
  // file below.
  writeFileSync(path.join(folder.path, "gitconfig"), "");
  vi.stubEnv("GIT_CONFIG_NOSYSTEM", "0");
  vi.stubEnv("GIT_CONFIG_SYSTEM", path.join(folder.path, "system"));
  // Registered before the expectation, so the environment is restored even if that fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  // For git, the repository's setting wins over the machine's and would give "*.js\n". The result
  // must still be the operator's "*.swp\n".
  appendFileSync(path.join(shop.top, ".git/config"), name("agents"));
  expect(await ownIgnoreList(shop.top)).toBe("*.swp\n");
});

describe("a copy without hidden changes equals its commit", () => {
  // The optional third step changes the shop before the copy is made, and the second changes the
  // copy afterwards.
  it.each<[string, (copy: Copy) => unknown, (() => unknown)?]>([
    [
      "with what the commit ignores, packages and the caches of tools",
      (copy) =>
        copy.write({
          "dist/out.js": "",
          "old/venv/a.py": "",
          "node_modules/.package-lock.json": "{}",
          "node_modules/a/index.js": "",
          "packages/b/node_modules/a/index.js": "",
          ".venv/pyvenv.cfg": "",
          ".venv/lib/a.py": "",
          "src/__pycache__/a.pyc": "",
          ...within(".pytest_cache", { ".gitignore": "*\n", "README.md": "" }),
          ...within(".husky/_", { ".gitignore": "*\n", "pre-commit": "", h: "" }),
          ...within("out", { ".gitignore": "*\n", "CACHEDIR.TAG": CACHE_TAG, "deep/a.o": "" }),
          ...within("env311", { "pyvenv.cfg": "", "lib/a.py": "" }),
          "src/.DS_Store": "",
        }),
    ],
    [
      "with the line ends of Windows",
      (copy) => {
        // Makes sure that the setting reached the copy; with plain line ends the case would test
        // nothing.
        expect(readFileSync(path.join(copy.top, "README.md"), "utf8")).toBe("hello\r\n");
        copy.commit({ "new.txt": "one\r\n" });
      },
      () => shop.git("config", "core.autocrlf", "true"),
    ],
    [
      "with the line ends of Windows, and a new attribute that converts files",
      (copy) => copy.commit({ ".gitattributes": "*.md ident\n" }),
      () => shop.git("config", "core.autocrlf", "true"),
    ],
    [
      "with a filter that stores another text than the file's",
      (copy) => {
        // The commit holds "content\n", and the smudge filter wrote capitals on checkout. This
        // shows that the file and its stored text really differ.
        expect(readFileSync(path.join(copy.top, "big.bin"), "utf8")).toBe("CONTENT\n");
        copy.commit({ "more.bin": "MORE\n" });
      },
      () => {
        shop.git("config", "filter.big.clean", "tr A-Z a-z");
        shop.git("config", "filter.big.smudge", "tr a-z A-Z");
        shop.git("config", "filter.big.required", "true");
        // Committed after the filters are set, so that the stored text is the lower-case one.
        shop.commit({ ".gitattributes": "*.bin filter=big\n", "big.bin": "CONTENT\n" });
      },
    ],
    [
      "with a filter that only the repository's own attributes name",
      (copy) => copy.commit({ "b.ipynb": "2\noutput\n" }),
      () => {
        mkdirSync(path.join(shop.top, ".git/info"), { recursive: true });
        // Here the attribute exists before the copy, so the line that `strip` drops isn't
        // reported. In the table above, an attribute added to this file afterwards hides an edit.
        appendFileSync(path.join(shop.top, ".git/info/attributes"), "*.ipynb filter=strip\n");
      },
    ],
    [
      "with what the operator's own ignore list names, as editors leave it",
      (copy) => {
        copy.write({ "src/.a.js.swp": "", ".vscode/settings.json": "", ".env": "SECRET=1\n" });
        copy.write(
          within(".idea", { ".gitignore": "/shelf/\n", "modules.xml": "", "shelf/a": "" }),
        );
      },
      () => {
        const list = path.join(folder.path, "ignore");
        writeFileSync(list, "*.swp\n.vscode/\n.idea/*\n.env\n");
        setGitSettings(path.join(folder.path, "gitconfig"), `[core]\nexcludesFile = ${list}\n`);
      },
    ],
    ["with a submodule that wasn't fetched", () => {}, addLibrary],
    [
      "with a part of the files",
      (copy) => copy.git("sparse-checkout", "add", "docs/deep"),
      () => {
        shop.commit({ "docs/a": "", "docs/deep/b": "", "docs/other/c": "" });
        // Set before the copy, so the note of the checkout includes it and the missing docs aren't
        // reported. The copy then brings back docs/deep, while docs/other stays out.
        shop.git("sparse-checkout", "set", "src");
      },
    ],
    [
      "with a moved and a new file, committed",
      (copy) => {
        copy.git("mv", "README.md", "src/b.md");
        copy.commit({ "c.txt": "" });
      },
    ],
  ])("%s", async (_, work, before) => {
    // Must come before the copy, which takes over the shop's commit and settings as they are at
    // that moment.
    await before?.();
    const copy = await makeCopy();
    await work(copy);
    expect(await beyond(copy)).toEqual([]);
  });

  it("in a repository that was just made, whose ignore list is its own", async () => {
    const top = path.join(folder.path, "plain");
    mkdirSync(top);
    // `makeCopy` works from this variable, so the new repository has to take the usual one's
    // place.
    shop = repositoryAt(top);
    shop.write({ "index.js": "", ".env": "SECRET=1\n", "node_modules/a/index.js": "" });
    // These exist when the repository is made, and `build` is left out in the copy as well. The
    // same cache file in `out`, which appears only later, is reported at the end.
    shop.write({ "build/CMakeCache.txt": "", "build/shop": "" });
    expect(await makeRepository(top, { homeDir: folder.path })).toMatchObject({ state: "made" });
    const copy = await makeCopy();
    copy.write({ "node_modules/.bin/a": "", "node_modules/a/index.js": "" });
    copy.write({ "build/CMakeCache.txt": "", "build/shop": "", "build/lib/a.o": "" });
    // The operator brought the first for the checks and has changed it, and the second exists only here.
    copy.write({ ".env": "SECRET=2\n", "api/.env.local": "SECRET=3\n" });
    expect(await beyond(copy)).toEqual([]);
    copy.write({ "fixtures/server.pem": "", "out/CMakeCache.txt": "" });
    expect(await beyond(copy)).toEqual(["fixtures/server.pem", "out/CMakeCache.txt"]);
  });
});
