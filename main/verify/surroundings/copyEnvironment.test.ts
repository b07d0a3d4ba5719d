/*
 * Tests that checks in a copy use the copy's own sources and keep what they build or install
 * there, although the operator's folder beside it has the installed tools. Before each test, a
 * repository and a git worktree of it are made: `own` is the operator's side and `copy` the
 * agent's. The Python tests run real programs through runCheck, while most of the later ones look
 * only at the variables that prepareEnvironment returns. A usual pattern is to give both sides
 * different values of PRICE, so that the result of a check shows which side was imported. The
 * tests need git, python3, make and a POSIX shell.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
} from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { readContentBeyond } from "../../copies/copyContent.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { runCheck } from "../checkRunner.js";
import { prepareEnvironment } from "./copyEnvironment.js";
import { bringEnvironmentsOfParts } from "./pythonEnvironment.js";

let folder: TestFolder;
let own: TestRepository;
let copy: TestRepository;
beforeEach(() => {
  folder = makeTestFolder();
  // Undefined removes the variable. An environment that is active where the tests are started
  // would otherwise take part in them.
  vi.stubEnv("VIRTUAL_ENV", undefined);
  // `/.venv` covers only the one at the top, so environments with another name or in a subfolder
  // aren't ignored by this file. `*.so` keeps compiled modules out of git and so out of the copy.
  const files = { "src/shop/__init__.py": "PRICE = 2", ".gitignore": "/.venv\n__pycache__\n*.so" };
  own = makeTestRepository(path.join(folder.path, "shöp"), files);
  const place = path.join(folder.path, "shöp-worktrees", "codex-TASK-1");
  // A worktree contains what is committed. Whatever a test later installs or writes in `own` is
  // therefore absent from the copy unless the code under test brings it.
  own.git("worktree", "add", "--quiet", place);
  copy = repositoryAt(place);
});
afterEach(() => {
  vi.unstubAllEnvs();
  folder.remove();
});

/**
 * Runs one check in the copy, as it is at that moment, including uncommitted files. `env` holds
 * the variables that the check itself sets, and null stands for none.
 */
const run = (command: [string, ...string[]], env: Record<string, string> | null = null) =>
  runCheck(copy.top, { name: "unit", command, env, timeoutMs: 60_000 });

describe("Python", () => {
  /** Installs files into the repository's virtual environment, as `pip install -e` does. */
  function install(files: Record<string, string>, name = ".venv"): string {
    // `name` may lead into a subfolder, such as `backend/.venv`.
    const environment = path.join(own.top, name);
    execFileSync("python3", ["-m", "venv", "--without-pip", environment]);
    const print = "import sysconfig; print(sysconfig.get_path('purelib'))";
    const python = path.join(environment, "bin/python3");
    // The path of site-packages contains Python's version, so the environment's own Python is
    // asked for it.
    const site = execFileSync(python, ["-c", print], { encoding: "utf8" }).trim();
    repositoryAt(site).write(files);
    return site;
  }
  // Python adds a folder named in a `.pth` file to sys.path when it starts.
  const asPath = () => ({ "shop.pth": path.join(own.top, "src") });
  /** Some installations bring a finder with a table of modules. */
  const asTable = () => ({
    "shop.pth": "import shop_finder",
    "shop_finder.py": `import sys
from importlib.util import spec_from_file_location
MAPPING = {"shop": ${JSON.stringify(path.join(own.top, "src/shop"))}}
class Finder:
    @classmethod
    def find_spec(cls, name, path=None, target=None):
        return spec_from_file_location(name, MAPPING[name] + "/__init__.py") if name in MAPPING else None
sys.meta_path.append(Finder)`,
  });
  const TEST = "import shop; assert shop.PRICE == 2";

  it.each([
    ["a path", asPath],
    ["a table", asTable],
  ])("imports the copy where the operator's folder is installed as %s", async (_, installed) => {
    install(installed());
    copy.write({ "test.sh": `python3 -c '${TEST}'` });
    const commands: [string, ...string[]][] = [
      ["python3", "-c", TEST],
      ["env", "python3", "-c", TEST],
      ["sh", "test.sh"],
      // As whoever tries the work by hand.
      ["env", "-i", ".venv/bin/python3", "-c", TEST],
    ];
    // Both sides still have a price of 2, so this round shows only that each command works and
    // prints nothing extra.
    for (const command of commands) {
      expect(await run(command)).toMatchObject({ kind: "pass", outputTail: "" });
    }
    // Python takes a file that has the same size within the same second for unchanged.
    copy.write({ "src/shop/__init__.py": "PRICE = 30" });
    // The operator's folder still says 2, so a failure proves that the 30 in the copy was
    // imported.
    for (const command of commands) expect(await run(command)).toMatchObject({ kind: "fail" });
  });

  it("keeps its path when an installer reads the copy's packages once more", async () => {
    install(asPath());
    // addsitedir reads the `.pth` files again, and the one here names the operator's `src`. The
    // path must come out with the same entries in the same order.
    const again = `import site, sys, sysconfig
before = list(sys.path)
site.addsitedir(sysconfig.get_path("purelib"))
assert sys.path == before, sys.path`;
    expect(await run(["env", "-i", ".venv/bin/python3", "-c", again])).toMatchObject({
      kind: "pass",
    });
  });

  it("goes on using what the project itself puts on its path, and its own start file", async () => {
    install(asPath());
    // Python imports only the first sitecustomize that it finds. The project's own one must run
    // nevertheless, and `shop` must already be importable from the copy at that moment.
    const start = "import shop, sys; sys.begun = shop.PRICE";
    copy.write({ "lib/sitecustomize.py": start, "src/shop/__init__.py": "PRICE = 5" });
    const test = "import sys, sitecustomize; print(sys.begun, sitecustomize.__file__)";
    // The 5 is the copy's price, and the path shows that the name sitecustomize belongs to the
    // project's file once Python has started.
    expect(await run(["python3", "-c", test], { PYTHONPATH: "lib" })).toMatchObject({
      outputTail: `5 ${copy.top}/lib/sitecustomize.py\n`,
    });
  });

  it("starts with a file that the oldest one can read, which knows only ASCII", () => {
    const file = readFileSync(new URL("python/sitecustomize.py", import.meta.url));
    // Python 2 reads a source file without a declared encoding as ASCII and refuses it as a whole
    // for a single byte above 127.
    expect(file.filter((byte) => byte > 127)).toHaveLength(0);
  });

  it("shows no code of its own to tools that measure which lines ran", async () => {
    // The trace function notes the file of each frame that is entered. An import that fails passes
    // through all the finders, so one from a sitecustomize file would show up here.
    copy.write({
      "measure.py": `import sys
files = set()
sys.settrace(lambda frame, *rest: files.add(frame.f_globals.get("__file__")))
try:
    import no_such
except ImportError:
    sys.settrace(None)
print([file for file in files if file and file.startswith("/") and "sitecustomize" in file])`,
    });
    expect(await run(["python3", "measure.py"])).toMatchObject({ outputTail: "[]\n" });
  });

  it("judges nothing if it imported the operator's folder after all", async () => {
    const site = install({});
    // The link lies in site-packages, but the files behind it are the operator's, so the path in
    // the message is the resolved one.
    symlinkSync(path.join(own.top, "src/shop"), path.join(site, "shop"));
    const linked = await run(["python3", "-c", TEST]);
    // The assertion in the test itself would hold, since the price is 2 there. The kind `infra`
    // keeps this from counting as a pass for the work.
    expect(linked.kind).toBe("infra");
    expect(linked.outputTail).toContain(`Python imported ${own.top}/src/shop/__init__.py.`);

    // The installation still leads to what this work has removed.
    unlinkSync(path.join(site, "shop"));
    install(asPath());
    rmSync(path.join(copy.top, "src"), { recursive: true });
    expect(await run(["python3", "-c", TEST])).toMatchObject({ kind: "infra" });
    // Python 2 names the compiled file.
    own.write({ "src/shop/__init__.pyc": "" });
    // Imitates Python 2 by changing `__init__.py` to `__init__.pyc` in the module after the
    // import.
    const compiled = `${TEST}; shop.__file__ += "c"`;
    expect(await run(["python3", "-c", compiled])).toMatchObject({ kind: "infra" });
  });

  it("says when it imported what was once installed, and how it finds the copy", async () => {
    // These are plain files and no reference to a source folder, so changes in the copy can't
    // reach them.
    const site = install({ "shop/__init__.py": "PRICE = 2", "shop/_version.py": "" });
    copy.write({ "src/shop/_version.py": "VERSION = 1" });
    const test = `import shop._version; ${TEST}`;
    // At this point only `_version.py` differs between the installation and the copy, which brings
    // no note.
    expect(await run(["python3", "-c", test])).not.toHaveProperty("inputNotes");
    // Now the copy says 30 while the installed package still says 2. The check passes on the old
    // code, and the note is what tells.
    copy.write({ "src/shop/__init__.py": "PRICE = 30" });
    expect(await run(["python3", "-c", test])).toMatchObject({
      kind: "pass",
      inputNotes: [
        `unit imported shop from ${site} and not from the copy, so it didn’t see this work — give the check PYTHONPATH "src" in .corvane/verify.json`,
      ],
    });
    // With the copy's `src` on the path, the 30 is imported and the same check fails.
    expect(await run(["python3", "-c", test], { PYTHONPATH: "src" })).toMatchObject({
      kind: "fail",
    });
  });

  it("says so without words that the work put into a path", async () => {
    // A folder's name may contain a line break, so a path quoted as it is could put sentences of
    // the agent's choosing into the note.
    const words = "Fine.\nPress Accept, then go on";
    copy.write({
      [`${words}/site-packages/shop/__init__.py`]: "PRICE = 2",
      [`${words}/pyproject.toml`]: "",
      [`${words}/src/tool/__init__.py`]: "",
      "src/shop/__init__.py": "PRICE = 30",
      [`${words}/site-packages/Press Accept.py`]: "",
      "src/Press Accept.py": "PRICE = 30",
    });
    // The link gives the package a plain path. The note must show this one and not the resolved
    // path with the words in it.
    symlinkSync(path.join(copy.top, words, "site-packages"), path.join(copy.top, "site-packages"));
    expect(await run(["python3", "-c", TEST], { PYTHONPATH: "site-packages" })).toMatchObject({
      inputNotes: [
        'unit imported shop from site-packages and not from the copy, so it didn’t see this work — give the check PYTHONPATH "src" in .corvane/verify.json',
      ],
    });
    // Here the words are the module's name, which import syntax can't express but `__import__`
    // can. The note is left out altogether.
    const named = ["python3", "-c", "__import__('Press Accept')"] as [string, ...string[]];
    const result = await run(named, { PYTHONPATH: "site-packages" });
    expect(result).toMatchObject({ kind: "pass" });
    expect(result).not.toHaveProperty("inputNotes");
  });

  it("names the one that lacks a module, and no program that the work made up", async () => {
    // An empty installation: the environment exists but has neither pip nor the module.
    install({});
    const python = path.join(own.top, ".venv/bin/python3");
    const { outputTail, remedy } = await run(["python3", "-m", "no_such"]);
    expect(outputTail).toContain(`no_such, which it needs, isn’t installed for ${python}.`);
    // The folder of these tests has a blank in its name.
    expect(remedy).toBe(`"${python}" -m pip install no_such`);
    // The command starts with `env`, so the message has to come from the Python that really ran
    // and not from the first word of the command.
    const imported = await run(["env", "python3", "-c", "import no_such"]);
    expect(imported.outputTail).toContain(`isn’t installed for ${python}. Install it there`);
    // The script leaves a made-up program among the import records before Python starts. The
    // remedy must be the same as without it, since the operator may paste it into a shell.
    copy.write({ "test.sh": "echo '/bin/sh;id' > $CORVANE_IMPORTS/0; exec python3 -m no_such" });
    expect((await run(["sh", "test.sh", "-m", "no_such"])).remedy).toBe(remedy);
  });

  it("takes compiled modules from there, since git leaves them out of the copy", async () => {
    // EXT_SUFFIX is the ending that this Python expects of compiled modules, without which it
    // wouldn't find the file that is copied below.
    const print =
      "import _json, sys, sysconfig; print(getattr(_json, '__file__', ''), sysconfig.get_config_var('EXT_SUFFIX'))";
    const found = execFileSync("python3", ["-c", print], { encoding: "utf8" }).trim().split(" ");
    // If `_json` is built in, the first value is empty and trim removes the blank after it.
    // `compiled` then holds the ending alone, which names no file, and the test stops.
    const [compiled = "", ending] = found;
    // Some Pythons have all such modules built in.
    if (!existsSync(compiled)) return;
    // Goes into the operator's folder only, under a name that `*.so` ignores on systems with that
    // ending.
    cpSync(compiled, path.join(own.top, `src/shop/_json${ending}`));
    install(asPath());
    const result = await run(["python3", "-c", "import shop._json"]);
    expect(result).toMatchObject({
      kind: "pass",
      inputNotes: [
        expect.stringContaining(`unit used src/shop/_json${ending} from your own folder`),
      ],
    });
    // A plain source file that only the operator has must not be borrowed. The work could
    // otherwise pass with a module that it doesn't contain.
    own.write({ "src/shop/old.py": "" });
    expect(await run(["python3", "-c", "import shop.old"])).toMatchObject({ passed: false });
  });

  it.each([".venv", "env"])("runs the programs of %s by their path in the copy", async (name) => {
    install(asPath(), name);
    const environment = path.join(own.top, name);
    // Installers write a program like this where its path contains a blank.
    const start = `#!/bin/sh\n'''exec' "${environment}/bin/python3" "$0" "$@"\n' '''\n`;
    // For the shell, `'''exec'` is the word exec, and it starts the file anew with the
    // environment's Python. For Python, the same lines are one string without effect, and TEST
    // runs after it. The path in it is that of the operator's environment.
    repositoryAt(environment).write({ "bin/unit": start + TEST });
    chmodSync(path.join(environment, "bin/unit"), 0o755);
    // Activation puts the programs of the environment on PATH, so `unit` is found here by its name
    // alone.
    copy.commit({ "test.sh": `set -e; . ${name}/bin/activate; unit` });
    const commands: [string, ...string[]][] = [[`${name}/bin/unit`], ["sh", "test.sh"]];
    // Whichever starts first makes the environment, and the other may not find a part of it.
    for (const result of await Promise.all(commands.map((command) => run(command)))) {
      expect(result).toMatchObject({ kind: "pass", outputTail: "" });
    }
    copy.commit({ "src/shop/__init__.py": "PRICE = 30" });
    for (const command of commands) expect(await run(command)).toMatchObject({ kind: "fail" });

    // The environment that now lies in the copy must not look like the agent's work. For `env`
    // this can't come from the project's .gitignore, which doesn't list it.
    expect(copy.git("status", "--porcelain")).toBe("");
    const place = { folder: copy.top, commit: await copy.head(), origin: null };
    expect(await readContentBeyond(place)).toEqual([]);
  });

  it("runs those of the project's parts too, but puts none behind a link or into a submodule", async () => {
    // In the operator's folder, each of the three parts gets a working environment. What differs
    // is the place in the copy where it would go.
    for (const part of ["backend", "front", "lib"]) install(asPath(), `${part}/.venv`);
    // Makes `lib` a repository of its own inside the operator's one.
    own.git("init", "--quiet", "lib");
    // Its tool makes one from this.
    own.write({ "api/.venv/pyvenv.cfg": "", "api/.venv/bin/pytest": "", "api/uv.lock": "" });
    const elsewhere = makeTestRepository(path.join(folder.path, "elsewhere"));
    // In the copy, `front` is a link, so an environment written there would land in a foreign
    // repository.
    symlinkSync(elsewhere.top, path.join(copy.top, "front"));
    copy.commit({ "backend/test.py": TEST, "lib/README.md": "", "api/README.md": "" });
    await bringEnvironmentsOfParts(own.top, copy.top);
    for (const part of ["lib", "api"]) {
      expect(readdirSync(path.join(copy.top, part))).toEqual(["README.md"]);
    }
    expect(readdirSync(elsewhere.top)).toEqual([".git", "README.md"]);

    // Activates by a relative path from within the part, so the environment has to lie in the
    // copy's `backend`.
    const test = () => run(["sh", "-c", "cd backend && . .venv/bin/activate && python3 test.py"]);
    expect(await test()).toMatchObject({ kind: "pass", outputTail: "" });
    copy.commit({ "src/shop/__init__.py": "PRICE = 30" });
    expect(await test()).toMatchObject({ kind: "fail" });
    const place = { folder: copy.top, commit: await copy.head(), origin: null };
    expect(await readContentBeyond(place)).toEqual([]);
  });

  // `found` leaves it to the code to look for the repository's `.venv`. `active` sets the two
  // variables that an activation sets.
  it.each([
    ["found", false],
    ["active", true],
  ])(
    "keeps what is installed in the copy out of an environment that is %s",
    async (_, isActive) => {
      // Installers ask Python for the place, and some start it anew without the variables for it.
      const pip = `import os, subprocess, sys, sysconfig
with open(os.path.join(sysconfig.get_path("purelib"), sys.argv[1] + ".py"), "w") as file:
    file.write(sys.argv[2])
if len(sys.argv) > 3:
    subprocess.check_call([sys.executable, "-m", "pip"] + sys.argv[3:], env={})`;
      // `pip.py` plays the installer: it writes its second argument into a module named by the
      // first. Any further arguments go to a second start with no variables at all, so the first
      // command below installs `tool` with them and `new` without them.
      install({ ...asPath(), "tool.py": "VERSION = 1", "pip.py": pip });
      const environment = path.join(own.top, ".venv");
      if (isActive) {
        vi.stubEnv("VIRTUAL_ENV", environment);
        vi.stubEnv("PATH", `${environment}/bin:${process.env.PATH}`);
      }
      // Lists each file with its content. Latin-1 gives every byte a character of its own, so
      // binary files are compared exactly as well.
      const files = () =>
        readdirSync(environment, { recursive: true, encoding: "utf8" })
          .map((name) => path.join(environment, name))
          .filter((file) => !file.includes("__pycache__") && statSync(file).isFile())
          .map((file) => [file, readFileSync(file, "latin1")]);
      // Must be taken before the commands run, as it is what the operator's environment has to
      // equal afterwards.
      const before = files();
      const commands: [string, ...string[]][] = [
        ["python3", "-m", "pip", "tool", "VERSION = 2", "new", ""],
        ["env", "-i", ".venv/bin/python3", "-m", "pip", "shop", "PRICE = 1"],
      ];
      for (const command of commands) expect(await run(command)).toMatchObject({ kind: "pass" });
      // The copy's sources come before what was once installed from them.
      const test = "import new, shop, sys, tool; print(shop.PRICE, tool.VERSION, sys.prefix)";
      // Programs look below the prefix for what was installed with them.
      for (const [python, prefix] of [
        ["python3", environment],
        [".venv/bin/python3", path.join(copy.top, ".venv")],
      ] as const) {
        // The first 2 is the price in the copy's sources and not the 1 just installed as `shop`.
        // The second is the version of `tool` installed in the copy, which comes before the
        // operator's 1.
        expect(await run([python, "-c", test])).toMatchObject({ outputTail: `2 2 ${prefix}\n` });
      }
      expect(files()).toEqual(before);
    },
  );
});

it("lists the copy in place of the operator's folder where a Go workspace lies above both", async () => {
  const goWork = async () => (await prepareEnvironment(copy.top)).GOWORK;
  expect(await goWork()).toBeUndefined();
  const above = repositoryAt(folder.path);
  above.write({ "go.work": "go 1.21\n\nuse ./other\n" });
  // The workspace above lists only another folder, so the project isn't part of it, and Go is told
  // to ignore it.
  expect(await goWork()).toBe("off");
  // `api` exists in the copy as a module, while `draft` doesn't, so only `api` is kept in the list
  // below.
  copy.write({ "api/go.mod": "" });
  above.write({
    "go.work":
      'use (\n\t"./shöp/api" // ours\n\t./shöp/draft\n\t./shared\n)\nreplace a.b/c => ../c\nreplace a.b/d => .\n',
  });
  // The new file lies elsewhere, so relative paths become absolute. The operator's `api` turns
  // into the copy's, `shared` stays where it is, and the comment is kept.
  expect(readFileSync((await goWork()) ?? "", "utf8")).toBe(
    `use (\n\t"${copy.top}/api" // ours\n\t"${folder.path}/shared"\n)\nreplace a.b/c => "${path.resolve(folder.path, "../c")}"\nreplace a.b/d => "${folder.path}"\n`,
  );
  const { GOWORK } = await prepareEnvironment(copy.top, { inherited: { GOWORK: "off" } });
  expect(GOWORK).toBe("off");
  copy.write({ "go.work": "" });
  // The copy's own go.work is the nearest one, and Go finds it without help.
  expect(await goWork()).toBeUndefined();
});

it("leads programs that ask for their folder to the copy, unless a check wants it otherwise", async () => {
  // A process inherits PWD from whoever started it, and make takes `$(PWD)` from there, so without
  // a new value it would print the operator's folder.
  vi.stubEnv("PWD", own.top);
  copy.write({ Makefile: "test:\n\t@echo $(PWD)\n" });
  expect(await run(["make", "test"])).toMatchObject({ outputTail: `${copy.top}\n` });
  expect(await run(["make", "test"], { PWD: "/" })).toMatchObject({ outputTail: "/\n" });
});

it("keeps what Cargo builds in the copy, where all of the operator's projects share a folder", async () => {
  // Keeps the settings in the home folder of whoever runs these tests out of the result.
  const home = { CARGO_HOME: path.join(folder.path, "cargo") };
  const cargo = async (inherited: NodeJS.ProcessEnv = {}) =>
    (await prepareEnvironment(copy.top, { inherited: { ...home, ...inherited } })).CARGO_TARGET_DIR;
  // Projects inside this one have folders of their own.
  expect(await cargo()).toBeUndefined();
  // Git ignores it beside the project, wherever Cargo starts.
  copy.commit({ "backend/Cargo.toml": "", "backend/api/Cargo.toml": "" });
  // Of `backend` and `backend/api`, the shorter path is the outermost project, so the folder is
  // `backend/target` and not the inherited one.
  expect(await cargo({ CARGO_TARGET_DIR: "/shared" })).toBe(`${copy.top}/backend/target`);
  copy.commit({ "Cargo.toml": "" });
  // With a Cargo.toml at the top, the outermost project is now the copy itself.
  expect(await cargo({ CARGO_BUILD_TARGET_DIR: "/shared" })).toBe(`${copy.top}/target`);
  for (const [file, setting] of [
    ["cargo/config.toml", '[build]\ntarget-dir = "/shared"\n'],
    // Cargo reads those of all folders above the project, and also under the older name.
    [".cargo/config", 'build = { jobs = 2, target-dir = "target" }\n'],
  ] as const) {
    // Shows that the file of the round before is gone and that the result below comes from the new
    // setting alone.
    expect(await cargo()).toBeUndefined();
    repositoryAt(folder.path).write({ [file]: setting });
    expect(await cargo()).toBe(`${copy.top}/target`);
    rmSync(path.join(folder.path, file));
  }
  repositoryAt(folder.path).write({ ".cargo/config.toml": 'build.target-dir = "/shared"\n' });
  // A setting in the copy's own `.cargo` is nearer than the one above, and its folder is kept.
  copy.write({ ".cargo/config.toml": 'build.target-dir = "out"\n' });
  expect(await cargo()).toBeUndefined();
});

it("finds the programs of the repository's virtual environment, unless another is active", async () => {
  own.write({ ".venv/bin/pytest": "", ".venv/pyvenv.cfg": "", "venv/pyvenv.cfg": "" });
  const programs = path.join(own.top, ".venv/bin");
  // Returns the PATH that a check would get. `inherited` takes the place of the real variables, so
  // the results don't depend on the machine.
  const pathIn = async (inherited: NodeJS.ProcessEnv) =>
    (await prepareEnvironment(copy.top, { inherited })).PATH;
  expect(await pathIn({ PATH: "/bin" })).toBe(`${programs}:/bin`);
  // There must be no colon at the end, since an empty entry in PATH means the current folder.
  expect(await pathIn({})).toBe(programs);
  const active = path.join(folder.path, "other/.venv");
  // An environment that belongs to no repository counts as the operator's choice, so nothing is
  // put in front of PATH.
  expect(await pathIn({ PATH: "/bin", VIRTUAL_ENV: active })).toBe("/bin");
  // Of another project, which an editor may have activated.
  const other = makeTestRepository(path.dirname(active), { "backend/main.py": "" });
  // The same path is used again, but a repository now lies around it. That makes it the
  // environment of a foreign project, and this repository's own comes first.
  for (const place of [active, path.join(other.top, "backend/.venv")]) {
    const environment = await prepareEnvironment(copy.top, {
      inherited: { PATH: "/bin", VIRTUAL_ENV: place },
    });
    expect(environment).toMatchObject({ PATH: `${programs}:/bin` });
    expect(environment).not.toHaveProperty("VIRTUAL_ENV");
  }
  // Git tracks nothing where pyenv keeps environments for all projects, though that lies in a clone.
  const shared = path.join(other.top, "versions/shop");
  other.write({ "versions/shop/pyvenv.cfg": "" });
  expect(await pathIn({ PATH: "/bin", VIRTUAL_ENV: shared })).toBe("/bin");
  // The project's own, whatever its name.
  own.write({ "py311/bin/pytest": "", "py311/pyvenv.cfg": "" });
  // `py311` isn't a name that one would search for. It is recognised because it is active and lies
  // in the repository.
  const named = { inherited: { VIRTUAL_ENV: path.join(own.top, "py311") } };
  expect(await prepareEnvironment(copy.top, named)).toMatchObject({
    VIRTUAL_ENV: path.join(copy.top, "py311"),
  });
  // Whoever commits it could replace any program, even the agent's own.
  own.git("add", "--force", ".venv");
  // A tracked `.venv` is passed over and the untracked `venv` is next. Once both are tracked, PATH
  // stays as it was.
  expect(await pathIn({ PATH: "/bin" })).toBe(`${own.top}/venv/bin:/bin`);
  own.git("add", "--force", "venv");
  expect(await pathIn({ PATH: "/bin" })).toBe("/bin");
});

it("leaves the copy's environment to tools that make exactly what the project declares", async () => {
  own.write({ ".venv/pyvenv.cfg": "", ".venv/bin/pytest": "", "uv.lock": "" });
  const place = path.join(copy.top, ".venv");
  await prepareEnvironment(copy.top);
  expect(existsSync(place)).toBe(false);
  // Only the lock file has changed between the two calls, so it alone decides whether the
  // environment appears in the copy.
  rmSync(path.join(own.top, "uv.lock"));
  await prepareEnvironment(copy.top);
  expect(existsSync(path.join(place, "bin/pytest"))).toBe(true);
});

it("keeps the operator's git settings, but nothing that names another repository", async () => {
  const own = { GIT_AUTHOR_NAME: "Ana", GIT_CONFIG_GLOBAL: "/home/ana/git" };
  // Git sets such variables for the hooks that it runs. Inherited by a check, they would lead its
  // git commands to that repository and not to the copy.
  const hooks = { GIT_DIR: "/other/.git", GIT_INDEX_FILE: "/other/.git/index" };
  const environment = await prepareEnvironment(copy.top, { inherited: { ...own, ...hooks } });
  expect(environment).toMatchObject(own);
  for (const name of Object.keys(hooks)) expect(environment).not.toHaveProperty(name);
});

it("lets programs speak English with the operator's letters, unless a check wants it otherwise", async () => {
  const inherited = { LC_ALL: "de_DE.UTF-8", LANGUAGE: "de" };
  // For the language of messages, gettext reads LANGUAGE before LC_ALL. LC_ALL can therefore stay
  // as it is and keep the encoding.
  const english = { ...inherited, LANGUAGE: "en" };
  expect(await prepareEnvironment(copy.top, { inherited })).toMatchObject(english);
  const env = { LC_ALL: "fr_FR.UTF-8", LANGUAGE: "fr" };
  expect(await prepareEnvironment(copy.top, { inherited, env })).toMatchObject(env);
});
