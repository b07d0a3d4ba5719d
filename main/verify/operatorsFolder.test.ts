/*
 * Checks on real folders whether a check run in a copy would load packages from outside it. Each
 * test commits some files, adds a git worktree as the copy, lays out installed packages with plain
 * folders and symbolic links, and compares the kind of answer and sometimes its text. Nothing is
 * installed, and the temporary folder is made anew for each test and removed after it.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { readsElsewhere } from "./operatorsFolder.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

/** The operator's repository and an agent's copy of it, with the same files. */
function makeCopy(files: Record<string, string>): { own: string; copy: string } {
  const own = path.join(folder.path, "shop");
  const { git } = makeTestRepository(own, files);
  const copy = path.join(folder.path, "shop-worktrees", "codex-TASK-1");
  // A worktree holds the committed files alone, so whatever a test later writes into `own`, such
  // as `node_modules`, stays out of the copy until the test links it there.
  git("worktree", "add", "--quiet", copy);
  return { own, copy };
}

type Command = [string, ...string[]];
/** `problem` if the check can't run, or `note` if it can with a caveat. */
type Answer = "problem" | "note" | "nothing";

/**
 * The check itself isn't run: `readsElsewhere` takes only its name, command and environment, so
 * the time limit can be any number.
 */
async function ask(copy: string, command: Command, env: Record<string, string> | null = null) {
  const answer = await readsElsewhere(copy, { name: "unit", command, env, timeoutMs: 1 });
  const kind: Answer = answer.problem ? "problem" : answer.note ? "note" : "nothing";
  return { kind, text: answer.problem ?? answer.note };
}

describe("packages of Python", () => {
  const SRC = { "src/shop/__init__.py": "" };
  const FLAT = { "shop/__init__.py": "" };
  // The words `sys.path` stand only in a docstring here, so they must not count as a setting that
  // makes `src` importable.
  const COMMENT = { ...SRC, "tests/conftest.py": '"""A folder added to sys.path."""' };
  const PATH = { ...SRC, "pytest.ini": "pythonpath = src" };
  const MODULE: Command = ["python3", "-m", "pytest"];

  // `own` goes in front of the installed folder in `PYTHONPATH`, so it brings its separator along:
  // "src:" makes Python look in the copy's `src` first. `python3 -m pytest` also searches the
  // folder it starts in, but plain `pytest` adds the root only for a `conftest.py` there or for
  // tests that are a package.
  it.each<[what: string, files: object, command: Command, own: string, answer: Answer]>([
    ["installed from another folder", SRC, MODULE, "", "note"],
    ["installed elsewhere, whatever a comment says", COMMENT, MODULE, "", "note"],
    ["found through the check's own path", SRC, MODULE, "src:", "nothing"],
    ["found through the project's settings", PATH, MODULE, "", "nothing"],
    ["in the folder where Python starts", FLAT, MODULE, "", "nothing"],
    ["where pytest alone doesn't look", FLAT, ["pytest"], "", "note"],
    ["where pytest looks, too", { ...FLAT, "conftest.py": "" }, ["pytest"], "", "nothing"],
    ["beside tests of a package", { ...FLAT, "tests/__init__.py": "" }, ["pytest"], "", "nothing"],
    ["of no interest to another check", SRC, ["python3", "-m", "mypy"], "", "nothing"],
  ])("that are %s", async (_what, files, command, own, answer) => {
    const { copy } = makeCopy({ ...files });
    // This lies outside both the repository and the copy, so a package found here gives a note and
    // not a problem.
    const installed = path.join(folder.path, "installed");
    mkdirSync(installed);
    repositoryAt(installed).write(FLAT);
    const { kind, text } = await ask(copy, command, { PYTHONPATH: `${own}${installed}` });
    expect(kind).toBe(answer);
    if (answer === "note") expect(text).toContain(`imported shop from ${installed}/shop and not`);
  });

  it("that were installed in the operator's virtual environment are a caveat, as elsewhere", async () => {
    const { own, copy } = makeCopy(SRC);
    // Although this is inside the operator's folder, `site-packages` in the path marks it as
    // installed, not as his sources.
    const installed = path.join(own, ".venv/lib/site-packages");
    repositoryAt(installed).write(FLAT);
    expect((await ask(copy, MODULE, { PYTHONPATH: installed })).kind).toBe("note");
  });

  it("that are installed from the operator's folder stop the check until its path is right", async () => {
    // `a` lies under `src`, and `acme` has no `__init__.py`, so the path for `b` must end at
    // `lib/b`. The `email.py` would end any Python that imports it in place of the standard
    // module, and the answers must come out all the same.
    const { own, copy } = makeCopy({
      "lib/a/src/a/__init__.py": "",
      "lib/b/acme/b/__init__.py": "",
      "tests/test_a.py": "",
      "pyproject.toml": "",
      "email.py": "raise SystemExit",
    });
    // What `pip install -e` leaves: a path to the one, and a note of where the other one lies.
    const site = path.join(folder.path, "site");
    mkdirSync(path.join(site, "acme"), { recursive: true });
    const origin = { url: `file://${own}/lib/b`, dir_info: { editable: true } };
    repositoryAt(site).write({
      "b-1.0.dist-info/METADATA": "Name: b\n",
      "b-1.0.dist-info/direct_url.json": JSON.stringify(origin),
    });
    symlinkSync(path.join(own, "lib/b/acme/b"), path.join(site, "acme/b"));
    const installed = `${own}/lib/a/src:${site}`;

    const { text } = await ask(copy, MODULE, { PYTHONPATH: installed });
    expect(text).toContain(`would import a from ${own}/lib/a/src/a.`);
    const [, remedy = ""] = /PYTHONPATH "(.+?)"/.exec(text ?? "") ?? [];
    // The copy's folders come first because the earliest entry wins. The former entries stay
    // behind them, so whatever else they provide is still found.
    expect(remedy).toBe(`lib/a/src:lib/b:${installed}`);
    expect((await ask(copy, MODULE, { PYTHONPATH: remedy })).kind).toBe("nothing");
    // Whether these run tests can't be told.
    const others: Command[] = [["make"], ["poetry", "run", "pytest"], ["python3", "manage.py"]];
    for (const command of others) {
      expect((await ask(copy, command, { PYTHONPATH: installed })).kind).toBe("note");
    }
  });
});

describe("packages of Node.js", () => {
  // The semicolon in a folder name shows whether the suggested shell command quotes its paths.
  const FILES = {
    ...{ "package-lock.json": "{}", "packages/a/package.json": "{}" },
    "packages/a;id/package.json": "{}",
  };
  const TEST: Command = ["npm", "test"];

  /** Installs a downloaded package, and links to the project's own one. */
  function install(top: string): string {
    const installed = path.join(top, "node_modules");
    mkdirSync(path.join(installed, "left-pad"), { recursive: true });
    mkdirSync(path.join(installed, "@shop"));
    symlinkSync("../../packages/a", path.join(installed, "@shop/a"));
    return installed;
  }

  it("that lead to the operator's sources stop the check, and the link goes before an installation", async () => {
    const { own, copy } = makeCopy(FILES);
    symlinkSync(install(own), path.join(copy, "node_modules"));
    mkdirSync(path.join(own, "packages/a;id/node_modules"));
    const inner = "packages/a;id/node_modules";
    symlinkSync(path.join(own, inner), path.join(copy, inner));
    const { text } = await ask(copy, TEST);
    expect(text).toContain(`@shop/a is loaded from ${own}/packages/a.`);
    expect(text).toContain(`Run “rm node_modules '${inner}'” in ${copy}, then “npm ci”`);
    // `make` may start Node.js, so the linked package still counts; `go` never reads such
    // packages.
    expect((await ask(copy, ["make", "test"])).kind).toBe("problem");
    expect((await ask(copy, ["go", "test"])).kind).toBe("nothing");
  });

  it("that lie in another folder aren't deleted by a check", async () => {
    const { own, copy } = makeCopy(FILES);
    // With nothing in it, no linked package can be found, so the answer for `npm ci` comes from
    // the link alone. In `npm run ci` the second word is `run`, which installs nothing.
    mkdirSync(path.join(own, "node_modules"));
    symlinkSync(path.join(own, "node_modules"), path.join(copy, "node_modules"));
    expect((await ask(copy, ["npm", "ci"])).text).toContain("Run “rm node_modules” in");
    expect((await ask(copy, ["npm", "run", "ci"])).kind).toBe("nothing");
  });

  it("that were installed in the copy, or only downloaded, don't", async () => {
    const { own, copy } = makeCopy(FILES);
    install(copy);
    const downloaded = path.join(install(own), "left-pad");
    // This link leaves the copy too, but it ends in a downloaded package within `node_modules`,
    // not in the operator's sources.
    symlinkSync(downloaded, path.join(copy, "node_modules/right-pad"));
    expect((await ask(copy, TEST)).kind).toBe("nothing");
  });
});
