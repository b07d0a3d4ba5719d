import { existsSync } from "node:fs";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { EXCLUDED_DEPENDENCIES } from "../repository/firstCommitRules.js";
import { type BoundGit, indexInfo, rawEntries } from "../repository/git/lists.js";
import { OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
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

/** A copy as a git of our own sees it. */
export interface CopyView {
  git: BoundGit;
  /** The top folder of the copy's files. */
  top: string;
  /** Git's folder, which is ours alone. */
  own: string;
  origin: LaneOrigin | null;
}

/**
 * Lets git look at a copy through a repository folder of our own, which holds nothing but the commit's
 * list of files and the objects of the operator's repository. Whatever an agent wrote into the shared
 * repository (ignore lists, attributes, settings, marks in the index) has no say there.
 */
export async function withCopyView<T>(
  copy: CopyAtCommit,
  work: (view: CopyView) => Promise<T>,
): Promise<T> {
  const own = await mkdtemp(path.join(tmpdir(), "ostrand-view-"));
  try {
    return await work(await openView(own, copy));
  } finally {
    await rm(own, { recursive: true, force: true });
  }
}

async function openView(
  own: string,
  { folder, commit, origin = null }: CopyAtCommit,
): Promise<CopyView> {
  const top = topOf(await realpath(folder));
  const { common } = await gitFoldersOf(await repositoryOfCopy(top));
  const now = await readCheckout(top);
  const checkout = origin?.checkout ? checkoutAsNoted(now, origin.checkout) : now;
  await layOutGitFolder(own, commit, checkout, common);

  const variables = {
    GIT_DIR: own,
    GIT_WORK_TREE: top,
    GIT_CONFIG_GLOBAL: path.join(own, "none"),
    GIT_CONFIG_NOSYSTEM: "1",
  };
  const git: BoundGit = (gitArguments, options) =>
    runGit(top, gitArguments, {
      atMost: OBSERVE_MAX_BUFFER,
      ...options,
      variables: { ...variables, ...options?.variables },
    });
  await git(["read-tree", "HEAD"]);
  if (checkout.sparse !== null) {
    // Marks what was left out. In an empty folder there is nothing that it could remove.
    const nowhere = { GIT_WORK_TREE: path.join(own, "empty") };
    await git(["read-tree", "-m", "-u", "HEAD"], { variables: nowhere });
  }
  await addStagedNames(git, own, top).catch(() => {});
  return { git, top, own, origin };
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
