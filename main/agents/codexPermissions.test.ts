/*
 * Checks which arguments Codex gets for a folder. For a copy that allows commits, the arguments
 * are parsed as TOML and turned into a lookup of rights, so the test can ask about single files in
 * git's folder. The other tests compare the options directly where Codex must not commit or where
 * the Windows sandbox setting matters.
 */
import { existsSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { codexPermissions } from "./codexPermissions.js";

let root: TestFolder;
beforeEach(() => {
  root = makeTestFolder();
});
afterEach(() => root.remove());

/** What Codex may do at a path: the entry of the nearest folder decides. */
async function rightsIn(copy: string): Promise<(place: string) => string> {
  // The arguments alternate between "-c" and a value, and the gaps skip the flags. The order of
  // the three values therefore matters here.
  const [, older = "", , chosen = "", , profile = ""] = await codexPermissions(copy, "Codex");
  expect(parse(older)).toEqual({ sandbox_mode: "workspace-write" });
  expect(parse(chosen)).toEqual({ default_permissions: "lane" });
  expect(parse(profile)).toMatchObject({ permissions: { lane: { extends: ":workspace" } } });
  const entries = /filesystem=(\{.*\})\}$/.exec(profile)?.[1];
  // An inline table alone is no TOML document, so it is parsed as the value of a key.
  const access = parse(`at=${entries}`).at as Record<string, string>;
  return (place) => {
    let at = place;
    // `objects/ab/cdef` climbs to `objects` and is writable, while `objects/pack/a.pack` stops at
    // `objects/pack` and is not. The climb ends at the root, whose parent is itself, and a place
    // without an entry counts as readable only.
    while (!(at in access) && at !== path.dirname(at)) at = path.dirname(at);
    return access[at] ?? "read";
  };
}

// The apostrophe rules out single quotes around the paths, so this name also tests the
// double-quoted form.
test.each(["project", "Ana's project"])(
  "Codex can commit in its copy of %s, and change nothing else of the repository",
  async (name) => {
    const { top, git } = makeTestRepository(path.join(root.path, name));
    const copy = path.join(root.path, "copy");
    git("worktree", "add", "--quiet", "-b", "cv/codex/TASK-0001", copy);
    // Packing removes the loose branch file and the folders this leaves empty. The check at the
    // end of the test then shows that the branch folder was made again.
    git("pack-refs", "--all");
    const rights = await rightsIn(copy);
    const writable = [
      "worktrees/copy/index.lock",
      "worktrees/copy/HEAD",
      "objects/ab/cdef",
      "refs/heads/cv/codex/TASK-0001.lock",
      "logs/refs/heads/cv/codex/TASK-0001",
    ];
    // Several of these lie inside writable folders, such as `commondir` in the copy's own git
    // folder, and need a "read" entry of their own. Others, such as `config`, have no entry above
    // them.
    const refused = [
      "worktrees/copy/commondir",
      "worktrees/copy/gitdir",
      "worktrees/copy/config.worktree",
      "worktrees/copy/cv-worktree.json",
      "worktrees/other/HEAD",
      "objects/pack/a.pack",
      "objects/info/alternates",
      "refs/heads/main",
      "refs/heads/cv/claude/TASK-0001",
      "logs/refs/heads/main",
      "packed-refs",
      "hooks/post-commit",
      "config",
      "info/attributes",
      "index",
      "HEAD",
    ];
    const right = (names: string[]) => names.map((file) => rights(path.join(top, ".git", file)));
    expect(right(writable)).toEqual(writable.map(() => "write"));
    expect(right(refused)).toEqual(refused.map(() => "read"));
    for (const name of ["refs/heads/cv/codex", "worktrees/copy/config.worktree"]) {
      expect(existsSync(path.join(top, ".git", name))).toBe(true);
    }
  },
);

test("in the operator's own folder, or outside of any repository, Codex can't commit", async () => {
  const { top } = makeTestRepository(path.join(root.path, "project"));
  // `top` has its git folder outside `worktrees`, `root.path` is in no repository, and the last
  // folder doesn't exist. None counts as a copy, so only the basic sandbox remains.
  for (const folder of [top, root.path, path.join(root.path, "missing")]) {
    expect(await codexPermissions(folder, "codex")).toEqual(["--sandbox", "workspace-write"]);
  }
});

// Only a key that ends in `sandbox` counts as a choice. In the first row, `sandbox_mode` goes on
// after that word and the other line is a comment, so the option is still added.
test.each([
  ['model = "gpt-6"\nsandbox_mode = "read-only"\n# sandbox = "elevated"\n', true],
  ['[windows]\nsandbox = "elevated"\n', false],
  ['windows = { sandbox = "unelevated" }\n', false],
  ["[features]\nexperimental_windows_sandbox = true\n", false],
])("on Windows, with the settings %j, Codex needs a sandbox: %s", async (settings, isNeeded) => {
  // Makes the settings lookup read the file written below, not the one of whoever runs the tests.
  vi.stubEnv("CODEX_HOME", root.path);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  writeFileSync(path.join(root.path, "config.toml"), settings);
  const options = await codexPermissions(root.path, "codex", "win32");
  expect(options.includes("windows.sandbox='unelevated'")).toBe(isNeeded);
});

test.each([
  ["in a repository whose path looks like a pattern", "projects [2026]", "linux", true],
  ["in a repository that keeps its branches together", "project", "linux", false],
  ["on Windows", "project", "win32", true],
] as const)("%s, Codex works without committing", async (_, name, platform, areFiles) => {
  const { top, git } = makeTestRepository(path.join(root.path, name));
  const copy = path.join(root.path, "copy");
  git("worktree", "add", "--quiet", "-b", "cv/codex/TASK-0001", copy);
  const heads = path.join(top, ".git", "refs", "heads");
  // A file in place of the `refs/heads` folder imitates a repository whose branches aren't single
  // files.
  if (!areFiles) {
    rmSync(heads, { recursive: true });
    writeFileSync(heads, "this repository uses the reftable format\n");
  }
  // The exact comparison also shows that no profile is passed, so these runs get no write entries
  // for git's folders.
  expect(await codexPermissions(copy, "codex", platform)).toEqual([
    ...["--sandbox", "workspace-write"],
    ...(platform === "win32" ? ["-c", "windows.sandbox='unelevated'"] : []),
    ...["-c", "sandbox_workspace_write.network_access=false"],
  ]);
});
