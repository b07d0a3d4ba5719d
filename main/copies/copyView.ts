import { mkdir, realpath, writeFile } from "node:fs/promises";
import path from "node:path";
import { withClosedFolder } from "../platform/closedFolder.js";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { EXCLUDED_DEPENDENCIES } from "../repository/firstCommitRules.js";
import { gitFoldersOf, workTreeAround } from "../repository/git/folders.js";
import {
  type BoundGit,
  indexInfo,
  shownEntries,
  type TrackedEntry,
  trackedEntries,
} from "../repository/git/lists.js";
import { linkPacks } from "../repository/git/packs.js";
import { type GitOptions, OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { requireCommitted } from "../repository/git/trueObjects.js";
import { type FileSettings, ownIgnoreList, readFileSettings } from "./checkoutSettings.js";
import type { CheckoutSettings } from "./dispatchPin.js";
import type { ChecksOutput } from "./leftByChecks.js";

/** A folder and the commit with which it is compared. */
export interface CopyAtCommit {
  folder: string;
  /** A full commit id. */
  commit: string;
  /** When null, git's current settings and the commit's own lists apply. */
  origin: LaneOrigin | null;
  /** The folder belongs to the operator, even if it is among another repository's copies. */
  isOperators?: true;
  /** For a submodule of a copy: the operator's own folder, to which the copy belongs. */
  outerRepository?: string | null;
}

/** How a lane's copy began, according to its recorded dispatches. */
export interface LaneOrigin {
  /** Null when the first dispatch didn't record it. */
  commit: string | null;
  checkout: CheckoutSettings | null;
  /** The operator's branch at that time, if it is known. */
  madeOn?: string | undefined;
  /** What the newest checks wrote there. */
  byChecks?: ChecksOutput | null | undefined;
}

/** A commit, read through a separate git folder. */
export interface CommitView {
  commit: string;
  /** The top folder of the work tree. */
  top: string;
  /** The operator's own folder. Null if `top` is neither that folder nor a copy of it. */
  repository: string | null;
  /** The separate git folder. */
  own: string;
  /** Options with which git uses the separate folder and the given work tree. */
  optionsAt(folder: string): GitOptions;
  checkout: FileSettings;
  origin: LaneOrigin | null;
}

/** A copy together with its commit. */
export interface CopyView extends CommitView {
  /** Runs git on the copy's files, with `tracked` as the index. */
  git: BoundGit;
  /** The commit's files, with what the agent staged. */
  tracked: readonly TrackedEntry[];
}

/**
 * Takes the commit into the packs of the operator's repository, if it isn't there yet. Then git gets a
 * separate, temporary git folder with only this commit and access to these packs. Whatever an agent
 * wrote to the shared repository has no effect there, such as ignore lists, attributes, settings or
 * flags in the index. No agent can write to it, or git would start a hook that it adds.
 */
export async function withPackedCommit<T>(
  copy: CopyAtCommit,
  work: (view: CommitView) => Promise<T>,
): Promise<T> {
  return await withClosedFolder(async (own) => work(await openView(own, copy)));
}

/** The same, with the copy as the work tree and its list of files loaded. */
export async function withCopyView<T>(
  copy: CopyAtCommit,
  work: (view: CopyView) => Promise<T>,
): Promise<T> {
  return await withPackedCommit(copy, async (view) => {
    const git = gitAt(view, view.top);
    const tracked = await loadStaged(view, git).catch(() => loadCommitted(git));
    const listed = (await git(["write-tree", "--missing-ok"])).trim();
    if (copy.outerRepository !== undefined) await requireAsCommitted(view, git, listed);
    if (view.checkout.sparse !== null) await markLeftOut(view, listed);
    return await work({ ...view, git, tracked });
  });
}

async function openView(
  own: string,
  { folder, commit, origin = null, isOperators, outerRepository }: CopyAtCommit,
): Promise<CommitView> {
  const place = await realpath(folder);
  const top = workTreeAround(place) ?? place;
  const repository = isOperators ? top : await repositoryOfCopy(top);
  const { common } = await gitFoldersOf(repository ?? top);
  const settings = await readFileSettings(top, origin?.checkout);
  const operators = outerRepository ?? (isOperators ? null : repository);
  const checkout = operators === null ? settings : withFiltersElsewhere(settings);
  const objects =
    outerRepository === undefined ? path.join(own, "packs") : path.join(common, "objects");
  const ignored = await ownIgnoreList(operators ?? top);
  await layOutGitFolder(own, commit, checkout, { common, objects, ignored });
  if (outerRepository === undefined) {
    await linkPacks(objects, common);
    await requireCommitted(repository ?? top, commit);
  }

  const optionsAt = (place: string): GitOptions => ({
    atMost: OBSERVE_MAX_BUFFER,
    variables: {
      GIT_DIR: own,
      GIT_WORK_TREE: place,
      GIT_CONFIG_GLOBAL: path.join(own, "none"),
      GIT_CONFIG_NOSYSTEM: "1",
      // Nobody else uses this index, so git can note which files it has read.
      GIT_OPTIONAL_LOCKS: "1",
      ...(operators !== null && { [FILTERS_FOLDER]: operators }),
    },
  });
  return { commit, top, repository, own, optionsAt, checkout, origin };
}

/** In this variable, filters find their folder. In a command, git would replace "%f" in its name. */
const FILTERS_FOLDER = "CORVANE_FILTERS_FOLDER";

/**
 * Git would start filters in the copy. Their own scripts lie there too, and Python looks there for
 * its modules, so they would be the agent's.
 */
function withFiltersElsewhere(settings: FileSettings): FileSettings {
  const there = ([name, value]: [string, string]) =>
    name === "required" || value === ""
      ? [name, value]
      : [name, `cd "$${FILTERS_FOLDER}" || exit; ${value}`];
  const filters = Object.entries(settings.filters).map(([name, filter]) => [
    name,
    Object.fromEntries(Object.entries(filter).map(there)),
  ]);
  return { ...settings, filters: Object.fromEntries(filters) };
}

/** Marks the files that a sparse checkout leaves out, so that they don't count as deleted. */
async function markLeftOut(view: CommitView, tree: string): Promise<void> {
  if (view.checkout.sparse === null) return;
  // This command also deletes those files, so it runs on an empty folder.
  const nowhere = { GIT_WORK_TREE: path.join(view.own, "empty") };
  await gitAt(view, view.top)(["read-tree", "-m", "-u", tree], { variables: nowhere });
}

/** Runs git with a view's separate git folder and the given work tree. */
export function gitAt(view: CommitView, folder: string): BoundGit {
  const bound = view.optionsAt(folder);
  return (gitArguments, options) => {
    const variables = { ...bound.variables, ...options?.variables };
    return runGit(folder, gitArguments, { ...bound, ...options, variables });
  };
}

/** The operator's ignore list for all repositories, in a separate git folder. */
export const ownIgnores = (own: string) => path.join(own, "ignore");

/** File managers create these when the operator opens a folder. */
const LEFT_BY_FILE_MANAGERS = ".DS_Store\nThumbs.db\ndesktop.ini\n";

async function layOutGitFolder(
  own: string,
  commit: string,
  checkout: FileSettings,
  { common, objects, ignored }: { common: string; objects: string; ignored: string },
): Promise<void> {
  for (const folder of ["refs", "objects/info", "info", "empty", "no-hooks"]) {
    await mkdir(path.join(own, folder), { recursive: true });
  }
  const [ownAttributes, repositoryAttributes] = checkout.attributes;
  const files = {
    HEAD: `${commit}\n`,
    config: settingsText(checkout, { own, common, commit }),
    "objects/info/alternates": `${JSON.stringify(objects)}\n`,
    "info/exclude": EXCLUDED_DEPENDENCIES + LEFT_BY_FILE_MANAGERS,
    // Keeps an agent from deciding whether a file is shown as text.
    "info/attributes": `${repositoryAttributes}\n* !diff\n`,
    "info/sparse-checkout": checkout.sparse ?? "",
    attributes: ownAttributes,
    ignore: ignored,
    // Where the history of a shallow repository ends.
    shallow: await readRegularFile(path.join(common, "shallow"), "utf8").catch(() => ""),
    none: "",
  };
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(own, name), text);
}

function settingsText(
  { core, filters, sparse }: FileSettings,
  { own, common, commit }: { own: string; common: string; commit: string },
): string {
  const section = (title: string, settings: Record<string, string>) => [
    `[${title}]`,
    ...Object.entries(settings).map(([name, value]) => `${name} = ${JSON.stringify(value)}`),
  ];
  const isSha256 = commit.length === 64;
  return [
    ...section("core", {
      ...core,
      repositoryformatversion: isSha256 ? "1" : "0",
      bare: "false",
      // Anybody can write to this cache, which could then name another tree for a commit.
      commitGraph: "false",
      // Keeps names in other scripts readable in a patch.
      quotePath: "false",
      excludesFile: ownIgnores(own),
      hooksPath: path.join(own, "no-hooks"),
      attributesFile: path.join(own, "attributes"),
      ...(sparse !== null && { sparseCheckout: "true" }),
    }),
    ...(isSha256 ? section("extensions", { objectFormat: "sha256" }) : []),
    ...Object.entries(filters).flatMap(([name, settings]) =>
      section(`filter ${JSON.stringify(name)}`, settings),
    ),
    // Otherwise the filter for large files would copy each of them into this folder.
    ...section("lfs", { storage: path.join(common, "lfs") }),
    "",
  ].join("\n");
}

/**
 * Names keep their bytes, because they go back to git. One that isn't UTF-8 would otherwise make
 * every copy differ from its commit.
 */
export const BYTES = { encoding: "latin1" } as const;

/** Enough for about five million files. */
const INDEX_MAX_BYTES = 512 * 1024 * 1024;

/**
 * Loads the files that the copy's index lists, so that staged files are shown as new or renamed.
 * This can't hide anything: an entry that differs from the commit is reported as a change, and the
 * flags and file times with which an agent could hide an edit aren't taken over.
 */
async function loadStaged(view: CommitView, git: BoundGit): Promise<TrackedEntry[]> {
  const copied = path.join(view.own, "staged");
  const index = path.join((await gitFoldersOf(view.top)).own, "index");
  await writeFile(copied, await readRegularFileUpTo(index, INDEX_MAX_BYTES));
  const variables = { GIT_INDEX_FILE: copied };
  const staged = await trackedEntries(git, { variables, ...BYTES });
  await git(["update-index", "-z", "--index-info"], { input: indexInfo(staged), ...BYTES });
  return shownEntries(staged);
}

/** For a copy whose index is missing or can't be read. */
async function loadCommitted(git: BoundGit): Promise<TrackedEntry[]> {
  const input = await git(["ls-tree", "-r", "-z", "HEAD"], BYTES);
  await git(["update-index", "-z", "--index-info"], { input, ...BYTES });
  return shownEntries(await trackedEntries(git, BYTES));
}

/**
 * An agent can replace everything that git stores of a submodule. So its content counts only if the list
 * of its files alone shows that it is the commit's.
 */
async function requireAsCommitted(view: CommitView, git: BoundGit, listed: string): Promise<void> {
  if ((await git(["rev-parse", "HEAD^{tree}"])).trim() === listed) return;
  throw new AgentBridgeError(`${view.top} holds staged changes`);
}
