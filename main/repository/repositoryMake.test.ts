/*
 * Makes repositories with real git commands in a temporary home, and checks the returned result as
 * well as what the commit holds. Each test starts with an empty `shop` folder and, unless its
 * group sets other settings, with a complete identity. Several tests call `make` twice on purpose:
 * the second call shows that an attempt continues where a refused one stopped, or that a finished
 * repository is left as it is.
 */
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { makeRepository, makeRepositoryAsking } from "./repositoryMake.js";
import {
  makeTestFolder,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "./testing/testRepository.js";

const ANA = "[user]\nname = Ana\nemail = ana@example.com\n";
let folder: TestFolder;
let shop: TestRepository;
beforeEach(() => start(ANA));
afterEach(() => folder.remove());

/**
 * `folder` is still undefined at the very first call. A group with its own settings calls this a
 * second time before each test, so the folder of the first call has to go here: `afterEach`
 * removes only the latest one.
 */
function start(settings: string): void {
  folder?.remove();
  folder = makeTestFolder(settings);
  shop = repositoryAt(path.join(folder.path, "home", "shop"));
  mkdirSync(shop.top, { recursive: true });
}

/**
 * Without these options, the home folder and the well-known folders of the machine that runs the
 * tests would take part in the checks.
 */
const options = () => ({ homeDir: path.join(folder.path, "home"), wellKnownFolders: [] });
const make = (at = shop.top) => makeRepository(at, options());
const committed = () => shop.git("ls-tree", "-r", "--name-only", "HEAD").split("\n");

/** The id that git would give this content if it had read it. */
function blobOf(content: string): string {
  // Git hashes the type, the size in bytes and a NUL before the content, so `KEY=secret` gets the
  // header `blob 10` and a NUL. The size isn't the number of characters: “ü” counts as 2.
  const header = `blob ${Buffer.byteLength(content)}\0`;
  return createHash("sha1")
    .update(header + content)
    .digest("hex");
}

it("saves a folder's files without its secrets and dependencies", async () => {
  shop.write({ "src/a.ts": "1", ".env": "KEY=1", "node_modules/x/index.js": "", "ümlaut b": "" });
  expect(await make()).toEqual({
    state: "made",
    path: shop.top,
    repository: shop.top,
    initialized: true,
    leftOut: true,
    identitySaved: false,
  });
  expect(shop.git("log", "--format=%an %ae %s")).toBe("Ana ana@example.com First commit");
  expect(shop.git("-c", "core.quotePath=false", "ls-tree", "-r", "--name-only", "HEAD")).toBe(
    "src/a.ts\nümlaut b",
  );
  // An empty status shows that `.env` and `node_modules` are ignored. If they had only been
  // skipped while adding, they would be listed as untracked.
  expect(shop.git("status", "--porcelain")).toBe("");
  expect(await make()).toEqual({ state: "already", path: shop.top });
});

it("never lets git read a secret that the project's own rules bring back", async () => {
  // A `.gitignore` outranks `.git/info/exclude`, so this line cancels the rule against `.env` that
  // is written there.
  shop.write({ ".gitignore": "!.env\n", ".env": "KEY=secret" });
  expect(await make()).toMatchObject({
    state: "refused",
    reason: "secret-files",
    files: [".env"],
    initialized: true,
  });
  // `git add` stores a file's content at once, and taking the file off the index later doesn't
  // delete it. The missing object therefore proves more than a clean index would.
  expect(() => shop.git("cat-file", "-e", blobOf("KEY=secret"))).toThrow();
  shop.write({ ".gitignore": "" });
  // `initialized` is false because the refused attempt had already created the repository and left
  // it there.
  expect(await make()).toMatchObject({ state: "made", initialized: false, leftOut: true });
  const exclude = readFileSync(path.join(shop.top, ".git", "info", "exclude"), "utf8");
  // Two parts mean that the marker occurs once, so the second attempt didn't append the rules
  // again.
  expect(exclude.split("# Added by Ostrand")).toHaveLength(2);
});

it("leaves out virtual environments of Python, whatever their names", async () => {
  // The second name holds pattern characters and ends with a space, which an ignore rule takes
  // literally only if they are escaped.
  const environments = ["env", "api/my [env]* ", ".venv"];
  const inside = ["pyvenv.cfg", "bin/pytest", "lib/python3/site-packages/pytest.py"];
  for (const name of inside) {
    shop.write(Object.fromEntries(environments.map((place) => [`${place}/${name}`, ""])));
  }
  // These have to be saved. `api/env` shows that the rule for the top `env` doesn't reach deeper
  // folders, and `api/my e` would match `my [env]*` if its brackets and star acted as a pattern.
  shop.write({ "api/env/a.py": "", "api/my e/b.py": "", "environment.py": "" });
  expect(await make()).toMatchObject({ state: "made", leftOut: true });
  expect(committed()).toEqual(["api/env/a.py", "api/my e/b.py", "environment.py"]);
  expect(shop.git("status", "--porcelain")).toBe("");
});

it("leaves out the folders in which CMake builds, but none of the operator's sources", async () => {
  const made = ["CMakeCache.txt", "Makefile", "shop"];
  const builds = ["my [build]/", "cmake-build-debug/", "api/out/build/x64/"];
  // Beginners also start CMake among their sources.
  for (const place of ["", "src/", ...builds]) {
    shop.write(Object.fromEntries(made.map((name) => [`${place}${name}`, ""])));
  }
  // `build` has no CMake cache, and `buildings` has one but also a `CMakeLists.txt`, so neither
  // counts as a mere build folder.
  const own = ["src/a.cpp", "build/run.sh", "buildings/CMakeLists.txt", "buildings/CMakeCache.txt"];
  shop.write(Object.fromEntries(own.map((name) => [name, ""])));
  expect(await make()).toMatchObject({ state: "made", leftOut: true });
  const saved = [...made, ...made.map((name) => `src/${name}`), ...own];
  expect(committed()).toEqual(saved.sort());
});

// Here `pyvenv.cfg` lies beside the project's own files, so a rule against its whole folder would
// lose them.
it.each(["", "backend/"])(
  "saves a project that lies in its own virtual environment %s",
  async (place) => {
    shop.write({
      [`${place}pyvenv.cfg`]: "",
      [`${place}app.py`]: "",
      [`${place}shop/models.py`]: "",
    });
    expect(await make()).toMatchObject({ state: "made" });
    expect(committed()).toEqual(
      expect.arrayContaining([`${place}app.py`, `${place}shop/models.py`]),
    );
  },
);

it("leaves out a link to a dependency folder, through which copies would write into it", async () => {
  mkdirSync(path.join(folder.path, "packages"));
  // Git treats a link as a file, so an ignore rule that ends with a slash, and thus matches
  // folders only, wouldn't cover it.
  symlinkSync(path.join(folder.path, "packages"), path.join(shop.top, "node_modules"));
  shop.write({ a: "" });
  expect(await make()).toMatchObject({ state: "made" });
  expect(committed()).toEqual(["a"]);
});

it("names the repositories inside the folder, whose files no commit of it can hold", async () => {
  shop.write({ a: "", "tool/b": "" });
  const tool = repositoryAt(path.join(shop.top, "tool"));
  tool.git("init");
  // Git records an inner repository as a reference to its current commit. `tool` has none yet,
  // hence the refusal; once it has one, the outer commit can refer to it.
  const refusal = { reason: "inner-repository", files: ["tool"], initialized: true };
  expect(await make()).toMatchObject({ state: "refused", ...refusal });
  tool.commit({});
  expect(await make()).toMatchObject({ state: "made", innerRepositories: ["tool"] });
});

describe("in a repository without a commit", () => {
  beforeEach(() => void shop.git("init"));

  it("keeps the person's own rules and refuses a staged secret", async () => {
    shop.write({ ".env": "KEY=1", a: "", "node_modules/x": "" });
    shop.git("add", ".env");
    const refused = { reason: "secret-files", files: [".env"], staged: true };
    expect(await make()).toMatchObject({ state: "refused", ...refused });
    shop.git("rm", "--quiet", "--cached", ".env");
    shop.git("add", "a");
    shop.write({ ".gitignore": ".env" });
    // Only the person's own `.gitignore` decides here, which is why `node_modules/x` is saved.
    expect(await make()).toMatchObject({ state: "made", leftOut: false });
    expect(committed()).toEqual([".gitignore", "a", "node_modules/x"]);
  });

  it("removes a deleted secret from the index", async () => {
    shop.write({ ".env": "KEY=1", a: "" });
    shop.git("add", "--all");
    // With `a` taken off, the index holds nothing but `.env`, whose file is then deleted. The
    // commit has to drop that entry and take up `a`.
    shop.git("rm", "--quiet", "--cached", "-f", "a");
    rmSync(path.join(shop.top, ".env"));
    expect(await make()).toMatchObject({ state: "made" });
    expect(committed()).toEqual(["a"]);
  });

  it("names another program's lock and leaves it", async () => {
    const lockFile = path.join(shop.top, ".git", "index.lock");
    // An empty file is enough, because git goes by the existence of the lock and not by its
    // content.
    writeFileSync(lockFile, "");
    expect(await make()).toMatchObject({ reason: "git-busy", repository: shop.top, lockFile });
    expect(existsSync(lockFile)).toBe(true);
  });

  it("saves the whole repository for a folder inside it", async () => {
    shop.write({ a: "", "inner/b": "" });
    const inner = path.join(shop.top, "inner");
    expect(await make(inner)).toMatchObject({ path: inner, repository: shop.top, state: "made" });
    expect(committed()).toEqual(["a", "inner/b"]);
    expect(await make(path.join(shop.top, ".git"))).toMatchObject({ reason: "inside-git-dir" });
  });

  it("tells when a hook put a secret into the commit", async () => {
    const hook = path.join(shop.top, ".git", "hooks", "pre-commit");
    mkdirSync(path.dirname(hook), { recursive: true });
    // The hook runs after the index was checked, so only reading the finished commit back can
    // reveal the file. `-f` is needed because `.env` is ignored.
    writeFileSync(hook, "#!/bin/sh\ngit add -f .env\n");
    chmodSync(hook, 0o755);
    shop.write({ ".env": "KEY=1", a: "" });
    expect(await make()).toMatchObject({ state: "committed-secrets", files: [".env"] });
  });

  it("says which dependency folders the project's own rules saved", async () => {
    shop.write({ ".gitignore": "!node_modules/\n", "node_modules/x": "" });
    expect(await make()).toMatchObject({ state: "made", savedDependencies: ["node_modules"] });
  });
});

it.each([
  ["", "home"],
  ["..", "contains"],
  ["Documents", "standard"],
  ["/", "drive"],
])("refuses %j, which holds more than one project, as %s", async (name, protectedAs) => {
  const home = path.join(folder.path, "home");
  mkdirSync(path.join(home, "Documents"));
  // `path.resolve` turns the empty name into the home folder itself, `..` into its parent and `/`
  // into the root. No well-known folders are passed, so the defaults for this home apply and
  // include `Documents`.
  const result = await makeRepository(path.resolve(home, name), { homeDir: home });
  expect(result).toMatchObject({ state: "refused", reason: "home-or-root", protectedAs });
});

describe("without an identity", () => {
  // `useConfigOnly` stops git from making up an email from the user and host name, so a name alone
  // isn't an identity.
  beforeEach(() => start("[user]\nuseConfigOnly = true\nname = Ana\n"));
  const email = "ana@example.com";

  it("asks once and saves the answer in this repository alone", async () => {
    const settings = readFileSync(process.env.GIT_CONFIG_GLOBAL ?? "", "utf8");
    const asked: unknown[] = [];
    const ask = async (identity: unknown) => {
      asked.push(identity);
      return { name: "Ana", email: ` ${email} ` };
    };
    // Both spellings lead to the same key, so the second request receives the very result of the
    // first and `ask` runs once.
    const makes = [shop.top, `${shop.top}/`].map((at) => makeRepositoryAsking(at, ask, options()));
    const [one, other] = await Promise.all(makes);
    expect(one).toMatchObject({ state: "made", identitySaved: true });
    expect(other).toBe(one);
    expect(asked).toEqual([{ repository: shop.top, name: "Ana", email: "" }]);
    expect(shop.git("log", "--format=%an %ae")).toBe(`Ana ${email}`);
    // Only the email is saved, without its spaces, because the global settings already supply the
    // name.
    expect(shop.git("config", "--local", "--get-regexp", "^user")).toBe(`user.email ${email}`);
    expect(readFileSync(process.env.GIT_CONFIG_GLOBAL ?? "", "utf8")).toBe(settings);
  });

  it.each([
    ["no answer", async () => null],
    ["nonsense", async () => ({ name: "<", email })],
    ["a failure", async () => Promise.reject(new Error("closed"))],
  ])("changes nothing after %s", async (_, ask) => {
    const result = await makeRepositoryAsking(shop.top, ask, options());
    expect(result).toMatchObject({ state: "refused", reason: "no-identity" });
    // The identity is settled before `git init`, so the folder is untouched when no usable answer
    // comes.
    expect(existsSync(path.join(shop.top, ".git"))).toBe(false);
  });
});

it("doesn't ask for a name when a .git file refers to a missing repository", async () => {
  shop.write({ ".git": "gitdir: /gone" });
  const refusal = { reason: "git-error", detail: "not a git repository: /gone" };
  expect(await make()).toMatchObject({ state: "refused", ...refusal });
});

it("makes one repository after the other", async () => {
  const inner = path.join(shop.top, "inner");
  shop.git("init");
  shop.write({ "inner/a": "" });
  // The request for `inner` is first in the queue and commits the whole repository, so the one for
  // `shop` finds a commit.
  expect((await Promise.all([make(inner), make()])).map(({ state }) => state)).toEqual([
    "made",
    "already",
  ]);
  expect(shop.git("rev-list", "--count", "HEAD")).toBe("1");
});
