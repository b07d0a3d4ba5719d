import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { isSecretFile } from "../../common/lib/secretFileNames.js";
import { quotedForShell } from "../../common/repository/toldCommand.js";
import { mapWithConcurrency } from "../platform/mapWithConcurrency.js";
import { dependencyFolderOf } from "../repository/firstCommitRules.js";
import {
  listedSubmodules,
  namesIn,
  type StatusEntry,
  SUBMODULE_MODE,
  statusEntries,
} from "../repository/git/lists.js";
import { OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { noteOfCheckout, readCheckout } from "./checkoutSettings.js";
import { type CopyAtCommit, type CopyView, ownIgnores, withCopyView } from "./copyView.js";
import { foldersAround } from "./folderNames.js";
import { ignoredSecrets } from "./ignoredFiles.js";
import { ignoredNames, ignoringLists, namesIgnoredBy, newlyConverted } from "./ignoreLists.js";
import { changeTimes, isAsLeftBy, isIn } from "./leftByChecks.js";
import { namesMadeByTools } from "./madeByTools.js";

/**
 * Finds what a copy contains beyond a commit. Checks see these files, but a merge of the commit
 * wouldn't include them. Every question whether a copy has changes is answered here.
 */
export async function readContentBeyond(copy: CopyAtCommit): Promise<BeyondEntry[]> {
  return await withCopyView(copy, async (view) => (await compareWithHead(view)).beyond);
}

export interface BeyondEntry extends StatusEntry {
  /** The files in a changed submodule that its commit doesn't hold. */
  inside?: readonly string[];
}

/** A copy compared with the commit of its view. */
export interface CopyContent {
  beyond: BeyondEntry[];
  /** What else differs, but was written by the copy's newest checks. */
  byChecks: BeyondEntry[];
  /** Files that the commit's own ignore lists exclude, without dependencies. */
  ignored: string[];
  /** New files with passwords or keys that aren't work, though the commit's lists don't name them. */
  secrets: readonly string[];
  /** New files that tools made for themselves. */
  madeByTools: ReadonlySet<string>;
}

/** A submodule whose content differs from its commit. */
const CHANGED_SUBMODULE = " m";
/** A submodule at a commit that exists nowhere else, so that nobody could get it after a merge. */
const UNPUSHED_SUBMODULE = "m ";

export function isUnpushed({ code }: StatusEntry): boolean {
  return code === UNPUSHED_SUBMODULE;
}

const STATUS = [
  "status",
  "--porcelain",
  "-z",
  "--untracked-files=all",
  "--ignored=matching",
  // Otherwise git would look into submodules and use settings that an agent can change.
  "--ignore-submodules=dirty",
];

const ATTRIBUTES = /(?:^|\/)\.gitattributes$/;

/** For callers that ask the same view further questions. */
export async function compareWithHead(view: CopyView): Promise<CopyContent> {
  const entries = statusEntries(await view.git(STATUS));
  const isIgnored = ({ code }: StatusEntry) => code === "!!";
  const hiding = new Set(
    entries
      .filter((entry) => isIgnored(entry) && /(?:^|\/)\.gitignore$/.test(entry.name))
      .map(({ name }) => name.slice(0, -".gitignore".length)),
  );
  const isNew = (entry: StatusEntry) => entry.code === "??" || isIgnored(entry);
  const madeByTools = await namesMadeByTools(view, entries.filter(isNew), hiding);
  const secrets = await ignoredSecretsIn(view, entries);
  const content: CopyContent = { beyond: [], byChecks: [], ignored: [], secrets, madeByTools };
  const others = entries.filter(({ name }) => !madeByTools.has(name) && !secrets.includes(name));
  // Only ignore lists that belong to the commit count. One that is itself ignored doesn't.
  const isBesideHiding = (name: string) => foldersAround(name).some((folder) => hiding.has(folder));
  const doubtful = others.flatMap(({ name }) => (isBesideHiding(name) ? name : []));
  const byCommit = new Set(await namesIgnoredBy(view, view.commit, doubtful));
  for (const entry of others) {
    const { name } = entry;
    const isHidden =
      dependencyFolderOf(name) !== null || (isBesideHiding(name) && !byCommit.has(name));
    if (!isIgnored(entry)) content.beyond.push(entry);
    else if (isHidden) {
      content.beyond.push({ ...entry, code: "??" });
    } else content.ignored.push(name);
  }
  const listed = new Set(content.beyond.map(({ name }) => name));
  const add = (code: string, names: string[]) => {
    const unlisted = names.filter((name) => !listed.has(name));
    content.beyond.push(...unlisted.map((name) => ({ code, name, source: null })));
  };
  const submodules = await changedSubmodules(view);
  content.beyond.push(...submodules.filter(({ name }) => !listed.has(name)));
  add("??", await hiddenGitFolders(view));
  // Without such a list, no attribute of the commit can hide a file.
  const hasAttributes = [...view.tracked, ...entries].some(({ name }) => ATTRIBUTES.test(name));
  if (hasAttributes) add(" M", await newlyConverted(view));
  const byChecks = await writtenByChecks(view, content.beyond);
  const beyond = content.beyond.filter((entry) => !byChecks.has(entry));
  return { ...content, beyond, byChecks: [...byChecks] };
}

/**
 * An ignored `.env` is never work, or the advice would be to commit the passwords. Where only the
 * repository's own list names other such files, they can be work, unless the operator has one of that name.
 */
async function ignoredSecretsIn(
  { git, top, own, repository }: CopyView,
  entries: readonly StatusEntry[],
): Promise<string[]> {
  const secretsOf = (kind: string) =>
    entries.flatMap(({ code, name }) => (code === kind && isSecretFile(name) ? name : []));
  const lists = await ignoringLists(git, secretsOf("!!"));
  const byOwnList = [...lists].flatMap(([name, list]) => (list === ownIgnores(own) ? name : []));
  const others = secretsOf("??");
  if (others.length === 0) return byOwnList;
  const his = repository === null ? [] : await ignoredSecrets(repository);
  const ignored = await ignoredNames((...ask) => runGit(top, ...ask), others);
  const isSettings = (name: string) => path.posix.basename(name).startsWith(".env");
  const isIgnored = (name: string) => his.includes(name) || (isSettings(name) && ignored.has(name));
  return [...byOwnList, ...others.filter(isIgnored)];
}

const LOOKS_AT_ONCE = 100;

async function writtenByChecks(
  { top, origin }: CopyView,
  beyond: readonly BeyondEntry[],
): Promise<ReadonlySet<BeyondEntry>> {
  const output = origin?.byChecks;
  const isOutput = isIn(output?.names);
  const written = beyond.filter((entry) => !isUnpushed(entry) && isOutput(entry.name));
  if (!output?.isBeforeRound) return new Set(written);
  const isAsLeft = isAsLeftBy(output);
  const unchanged = await mapWithConcurrency(written, LOOKS_AT_ONCE, async (entry) => {
    const times = await changeTimes(top, entry.inside ?? [entry.name]);
    return [...times].every((file) => isAsLeft(...file)) ? entry : [];
  });
  return new Set(unchanged.flat());
}

/** With these, git takes no file for changed that only has the line ends of Windows. */
export const WITHOUT_LINE_ENDS = { "core.autocrlf": "input" };

/**
 * The tracked files of the operator's own repository that have uncommitted changes. Files that he
 * told git to overlook are overlooked here too.
 */
export async function editedFiles(
  repository: string,
  settings: Record<string, string> = {},
): Promise<string[]> {
  const entries = await trackedChanges(repository, settings);
  return entries.filter((entry) => !SUBMODULE_ELSEWHERE.test(entry)).map(nameInStatus);
}

/**
 * The command with which he commits these files, which he has edited or `made` there. Undefined where it
 * would also commit something else, or passwords.
 */
export async function commitOfEdits(
  repository: string,
  edited: readonly string[],
  made: readonly string[] = [],
): Promise<string | undefined> {
  const quoted = quotedForShell(repository);
  if (quoted === null || edited.some(isSecretFile)) return undefined;
  const isAll = (await trackedChanges(repository)).length === edited.length;
  // On two lines, since PowerShell doesn't know "&&", and cmd.exe no ";".
  const add = made.length > 0 ? `git -C ${quoted} add ${made.map(quotedForShell).join(" ")}\n` : "";
  return isAll ? `${add}git -C ${quoted} commit --all -m "chore: add my changes"` : undefined;
}

/** As `git stash pop` leaves them where newer work changed the same lines. */
export async function filesWithConflicts(repository: string): Promise<string[]> {
  const ask = ["diff", "--name-only", "--diff-filter=U", "-z"];
  return namesIn(await runGit(repository, ask, { atMost: OBSERVE_MAX_BUFFER }));
}

/** All that `git commit --all` would commit, unless `settings` say otherwise. */
async function trackedChanges(
  repository: string,
  settings: Record<string, string> = {},
): Promise<string[]> {
  // No merge is made that would change what lies in a submodule.
  const submodules = "--ignore-submodules=dirty";
  const format = ["--porcelain=v2", "-z", "--no-renames"];
  const status = ["status", ...format, "--untracked-files=no", submodules];
  const options = { atMost: OBSERVE_MAX_BUFFER, settings };
  const entries = namesIn(await runGit(repository, status, options));
  return entries.filter((entry) => !entry.startsWith("#"));
}

/** The name comes last, and may contain spaces. A file with a conflict has more fields before it. */
function nameInStatus(entry: string): string {
  return entry
    .split(" ")
    .slice(entry.startsWith("u") ? 10 : 8)
    .join(" ");
}

/**
 * Matches a submodule at an unexpected commit, which is its normal state after a merge has updated
 * it.
 */
const SUBMODULE_ELSEWHERE = /^1 \.M SC\.\. /;

/** Submodules that contain something which isn't available from the commit alone. */
async function changedSubmodules(view: CopyView): Promise<BeyondEntry[]> {
  const changed: BeyondEntry[] = [];
  for (const { mode, id, name } of view.tracked) {
    if (mode !== SUBMODULE_MODE) continue;
    const content = await readdir(path.join(view.top, name)).catch((): string[] => []);
    // The folder of a submodule that was never fetched is empty, and git doesn't look into it.
    if (content.length === 0) continue;
    const changes = content.includes(".git")
      ? await submoduleChanges(view, name, id).catch(() => null)
      : null;
    changed.push(...(changes ?? [{ code: CHANGED_SUBMODULE, name, source: null }]));
  }
  return changed;
}

/** Null if git can't tell. */
async function submoduleChanges(
  { git, top, origin, repository }: CopyView,
  name: string,
  commit: string,
): Promise<BeyondEntry[] | null> {
  const folder = path.join(top, name);
  // The agent can change the submodule's own settings, so only those count that the copy has too.
  const outer = origin?.checkout ?? noteOfCheckout(await readCheckout(top));
  // The patterns of a sparse checkout refer to the outer repository only.
  const checkout = { ...outer, sparse: null };
  if (!(await listedSubmodules(git)).includes(name)) return null;
  const beyond = await readContentBeyond({
    ...{ folder, commit, origin: { commit: null, checkout } },
    outerRepository: repository,
  });
  const inside = beyond.flatMap((entry) => entry.inside ?? entry.name);
  const changes: BeyondEntry[] = [];
  if (inside.length > 0) {
    const files = inside.map((each) => `${name}/${each}`);
    changes.push({ code: CHANGED_SUBMODULE, name, source: null, inside: files });
  }
  const before = origin?.commit && (await git(["ls-tree", origin.commit, "--", name]));
  if (before === undefined || before === null || before.includes(commit)) return changes;
  // The agent changed the submodule's commit, perhaps to one of its own.
  const unpushed = ["rev-list", "--max-count=1", commit, "--not", "--remotes"];
  if ((await runGit(folder, unpushed, { isForeign: true })) !== "") {
    changes.push({ code: UNPUSHED_SUBMODULE, name, source: null });
  }
  return changes;
}

/** Finds anything called `.git` beside files of the commit, since git never looks there. */
async function hiddenGitFolders({ top, tracked }: CopyView): Promise<string[]> {
  const folders = new Set(tracked.map(({ name }) => path.posix.dirname(name)));
  folders.delete(".");
  const places = [...folders].map((folder) => `${folder}/.git`);
  return places.filter((place) => existsSync(path.join(top, place)));
}

/**
 * The first repository inside a folder, even in an ignored one, or null. Its work may exist nowhere
 * else, and the outer repository doesn't list it.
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
