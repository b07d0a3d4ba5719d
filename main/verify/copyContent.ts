import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { dependencyFolderOf } from "../repository/firstCommitRules.js";
import { OBSERVE_MAX_BUFFER, runGit } from "./bridgeGit.js";
import { type CopyAtCommit, type CopyView, withCopyView } from "./copyView.js";
import { type StatusEntry, statusEntries } from "./gitLists.js";

/**
 * What lies in a copy that a commit doesn't hold. Checks see such files, and a merge of the commit
 * would lack them. Everyone who asks whether a copy is changed asks here.
 */
export async function readContentBeyond(copy: CopyAtCommit): Promise<StatusEntry[]> {
  return await withCopyView(copy, contentBeyondHead);
}

const STATUS = [
  "status",
  "--porcelain",
  "-z",
  "--untracked-files=all",
  "--ignored=matching",
  "--ignore-submodules=none",
];

/** The same, for those who ask the view more than this. */
export async function contentBeyondHead(view: CopyView): Promise<StatusEntry[]> {
  const entries = statusEntries(await view.git(STATUS));
  const hiding = entries
    .filter(({ code, name }) => code === "!!" && /(?:^|\/)\.gitignore$/.test(name))
    .map(({ name }) => name.slice(0, -".gitignore".length));
  const shown = entries.flatMap((entry) => {
    if (entry.code !== "??" && entry.code !== "!!") return [entry];
    if (dependencyFolderOf(entry.name) !== null) return [];
    if (entry.code === "??") return [entry];
    // The commit's own ignore lists count. One that is ignored itself isn't the commit's.
    const isHidden = hiding.some((folder) => entry.name.startsWith(folder));
    return isHidden && !TOOL_CACHE.test(entry.name) ? [{ ...entry, code: "??" }] : [];
  });
  const named = new Set(shown.map(({ name }) => name));
  for (const name of await changedSubmodules(view)) {
    if (!named.has(name)) shown.push({ code: " M", name, source: null });
  }
  return shown;
}

/**
 * Whether the operator's own repository has uncommitted changes to tracked files. What the person told
 * git to overlook stays overlooked: a merge that touches such a file is refused by git itself.
 */
export async function hasTrackedChanges(repository: string): Promise<boolean> {
  const status = ["status", "--porcelain", "--untracked-files=no", "--ignore-submodules=none"];
  return (await runGit(repository, status, { atMost: OBSERVE_MAX_BUFFER })) !== "";
}

/** Folders that tools make for themselves, with an ignore list that leaves out the whole folder. */
const TOOL_CACHE = /(?:^|\/)(?:\.(?:pytest|mypy|ruff)_cache|\.hypothesis|\.tox|htmlcov)\//;

/**
 * Git looks at a submodule with the submodule's own settings, and not at all into the folder of one
 * that was never fetched.
 */
async function changedSubmodules({ git, top, checkout }: CopyView): Promise<string[]> {
  // What a sparse checkout leaves out is told by the names of the repository itself.
  const inner = checkout && { ...checkout, sparse: null };
  const list = await git(["ls-files", "--stage", "-z"]);
  const changed: string[] = [];
  for (const [, commit = "", name = ""] of list.matchAll(/(?:^|\0)160000 (\w+) \d\t([^\0]+)/g)) {
    const folder = path.join(top, name);
    const inside = await readdir(folder).catch((): string[] => []);
    if (inside.length === 0) continue;
    const differs = inside.includes(".git")
      ? await readContentBeyond({ folder, commit, checkout: inner }).then(
          (found) => found.length > 0,
          () => true,
        )
      : true;
    if (differs) changed.push(name);
  }
  return changed;
}

/** Those of the names that a commit's own ignore lists leave out, or that lie among dependencies. */
export async function namesIgnoredBy(copy: CopyAtCommit, names: string[]): Promise<string[]> {
  return await withCopyView(copy, async ({ git, emptyFolder }) => {
    const variables = { GIT_WORK_TREE: emptyFolder };
    // Without what the agent staged.
    await git(["read-tree", "HEAD"]);
    const lists = await git(["ls-files", "-z", "--", ".gitignore", "**/.gitignore"]);
    await git(["checkout-index", "-z", "--stdin"], { variables, input: lists });
    const ask = ["check-ignore", "--no-index", "-z", "--stdin"];
    // It fails when it has none to name.
    const ignored = await git(ask, { variables, input: names.join("\0") }).catch(() => "");
    return ignored.split("\0").filter((name) => name !== "");
  });
}

/**
 * The first repository found inside a folder, also in what git ignores; null when there is none. Its
 * work may exist nowhere else, and no list of the outer repository shows it.
 */
export async function repositoryInside(folder: string): Promise<string | null> {
  const folders = [folder];
  for (let next = folders.pop(); next !== undefined; next = folders.pop()) {
    for (const entry of await readdir(next, { withFileTypes: true })) {
      if (entry.name === ".git" && next !== folder) return path.relative(folder, next);
      if (entry.isDirectory()) folders.push(path.join(next, entry.name));
    }
  }
  return null;
}

/** The commit's files that were touched in the copy since an instant, whatever they hold now. */
export async function filesTouchedSince({ git, top }: CopyView, since: number): Promise<string[]> {
  const names = (await git(["ls-files", "-z"])).split("\0").filter((name) => name !== "");
  const touched: string[] = [];
  for (let at = 0; at < names.length; at += LOOKS_AT_ONCE) {
    const looks = names.slice(at, at + LOOKS_AT_ONCE).map(async (name) => {
      // An agent can set a file's other times.
      const status = await lstat(path.join(top, name)).catch(() => null);
      return status?.isDirectory() === false && status.ctimeMs >= since ? [name] : [];
    });
    touched.push(...(await Promise.all(looks)).flat());
  }
  return touched;
}

const LOOKS_AT_ONCE = 1000;
