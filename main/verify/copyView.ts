import { existsSync } from "node:fs";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { EXCLUDED_DEPENDENCIES } from "../repository/firstCommitRules.js";
import { type BoundGit, indexInfo, rawEntries } from "../repository/git/lists.js";
import { type GitOptions, OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { type Checkout, checkoutAsNoted, readCheckout } from "./checkoutSettings.js";
import type { CheckoutSettings } from "./dispatchPin.js";
import { gitFoldersOf } from "./worktreeLifecycle.js";

/** A folder and the commit that it is compared with. */
export interface CopyAtCommit {
  folder: string;
  /** A full commit id. */
  commit: string;
  /** Null or absent: git's settings and the commit's lists count as they are now. */
  origin?: LaneOrigin | null;
}

/** How a lane's copy began, by the record of its starts. */
export interface LaneOrigin {
  /** Null when the first start noted none. */
  commit: string | null;
  checkout: CheckoutSettings | null;
}

/** A commit as a git of our own sees it. */
export interface CommitView {
  commit: string;
  /** The top folder of the files that belong to it. */
  top: string;
  /** The folder of the operator's own files. Null: `top` is no copy of a repository. */
  repository: string | null;
  /** Git's folder, which is ours alone. */
  own: string;
  /** What lets git work there, with the files of a folder in sight. */
  optionsAt(folder: string): GitOptions;
  checkout: Checkout;
  origin: LaneOrigin | null;
}

/** A copy beside its commit. */
export interface CopyView extends CommitView {
  /** Sees the copy's files, and has the commit's list of files as its index. */
  git: BoundGit;
}

/**
 * Lets git work through a repository folder of our own, which holds nothing but the commit and the
 * objects of the operator's repository. Whatever an agent wrote into the shared repository (ignore
 * lists, attributes, settings, marks in the index) has no say there.
 */
export async function withCommitView<T>(
  copy: CopyAtCommit,
  work: (view: CommitView) => Promise<T>,
): Promise<T> {
  const own = await mkdtemp(path.join(tmpdir(), "ostrand-view-"));
  try {
    return await work(await openView(own, copy));
  } finally {
    await rm(own, { recursive: true, force: true });
  }
}

/** The same, with a list of the commit's files beside those of the copy. */
export async function withCopyView<T>(
  copy: CopyAtCommit,
  work: (view: CopyView) => Promise<T>,
): Promise<T> {
  return await withCommitView(copy, async (view) => {
    const { own, top } = view;
    const git = gitAt(view, top);
    await git(["read-tree", "HEAD"]);
    await markLeftOut(view, "HEAD");
    await addStagedNames(git, own, top).catch(() => {});
    return await work({ ...view, git });
  });
}

async function openView(
  own: string,
  { folder, commit, origin = null }: CopyAtCommit,
): Promise<CommitView> {
  const top = topOf(await realpath(folder));
  const repository = await repositoryOfCopy(top);
  const { common } = await gitFoldersOf(repository);
  const now = await readCheckout(top);
  const checkout = origin?.checkout ? checkoutAsNoted(now, origin.checkout) : now;
  await layOutGitFolder(own, commit, checkout, common);

  const optionsAt = (place: string): GitOptions => ({
    atMost: OBSERVE_MAX_BUFFER,
    variables: {
      GIT_DIR: own,
      GIT_WORK_TREE: place,
      GIT_CONFIG_GLOBAL: path.join(own, "none"),
      GIT_CONFIG_NOSYSTEM: "1",
    },
  });
  const copied = repository === top ? null : repository;
  return { commit, top, repository: copied, own, optionsAt, checkout, origin };
}

/** Marks in an index of this tree what a sparse checkout leaves out, so that it doesn't count as deleted. */
export async function markLeftOut(
  view: CommitView,
  tree: string,
  variables: Record<string, string> = {},
): Promise<void> {
  if (view.checkout.sparse === null) return;
  // Git also removes those files. In an empty folder there are none.
  const nowhere = { ...variables, GIT_WORK_TREE: path.join(view.own, "empty") };
  await gitAt(view, view.top)(["read-tree", "-m", "-u", tree], { variables: nowhere });
}

/** Git with the files of a folder in sight, as a view has it. */
export function gitAt(view: CommitView, folder: string): BoundGit {
  const bound = view.optionsAt(folder);
  return (gitArguments, options) => {
    const variables = { ...bound.variables, ...options?.variables };
    return runGit(folder, gitArguments, { ...bound, ...options, variables });
  };
}

/** They come by themselves when the operator looks at a folder. */
const LEFT_BY_FILE_MANAGERS = ".DS_Store\nThumbs.db\ndesktop.ini\n";

async function layOutGitFolder(
  own: string,
  commit: string,
  checkout: Checkout,
  common: string,
): Promise<void> {
  for (const folder of ["refs", "objects/info", "info", "empty"]) {
    await mkdir(path.join(own, folder), { recursive: true });
  }
  const [ownAttributes, repositoryAttributes] = checkout.attributes;
  const files = {
    HEAD: `${commit}\n`,
    config: settingsText(checkout, { own, common, commit }),
    "objects/info/alternates": `${JSON.stringify(path.join(common, "objects"))}\n`,
    "info/exclude": EXCLUDED_DEPENDENCIES + LEFT_BY_FILE_MANAGERS,
    // Whether a file is shown as text isn't the agent's to say.
    "info/attributes": `${repositoryAttributes}\n* !diff\n`,
    "info/sparse-checkout": checkout.sparse ?? "",
    attributes: ownAttributes,
    // Where the history ends that the operator's repository has.
    shallow: await readRegularFile(path.join(common, "shallow"), "utf8").catch(() => ""),
    none: "",
  };
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(own, name), text);
}

/** Git isn't asked: a setting can make it name another folder. */
function topOf(folder: string): string {
  for (let top = folder; ; top = path.dirname(top)) {
    if (existsSync(path.join(top, ".git"))) return top;
    if (top === path.dirname(top)) return folder;
  }
}

function settingsText(
  { core, filters, sparse }: Checkout,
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
      // Made for speed and anybody's to write: it can name another tree for a commit.
      commitGraph: "false",
      // Names in other scripts stay readable in a patch.
      quotePath: "false",
      excludesFile: path.join(own, "none"),
      attributesFile: path.join(own, "attributes"),
      ...(sparse !== null && { sparseCheckout: "true" }),
    }),
    ...(isSha256 ? section("extensions", { objectFormat: "sha256" }) : []),
    ...Object.entries(filters).flatMap(([name, settings]) =>
      section(`filter ${JSON.stringify(name)}`, settings),
    ),
    // Otherwise its filter would store each large file anew in our folder.
    ...section("lfs", { storage: path.join(common, "lfs") }),
    "",
  ].join("\n");
}

/** About five million files. */
const INDEX_MAX_BYTES = 512 * 1024 * 1024;

/**
 * Adds what the agent staged, so that a new file shows as added and a moved one as moved. It can hide
 * nothing: each of these entries differs from the commit, and so is a change by itself.
 */
async function addStagedNames(git: BoundGit, own: string, top: string): Promise<void> {
  const copied = path.join(own, "staged");
  const index = path.join((await gitFoldersOf(top)).own, "index");
  await writeFile(copied, await readRegularFileUpTo(index, INDEX_MAX_BYTES));
  const list = ["diff-index", "--cached", "--raw", "-z", "--no-renames", "--no-abbrev", "HEAD"];
  const staged = rawEntries(await git(list, { variables: { GIT_INDEX_FILE: copied } }));
  if (staged.length === 0) return;
  await git(["update-index", "-z", "--index-info"], { input: indexInfo(staged) });
}
