import { appendFile, mkdir, realpath } from "node:fs/promises";
import path from "node:path";
import { laneBranchFolder } from "../../common/repository/copyPlaces.js";
import { MARKER_FILE } from "../copies/worktreeLifecycle.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { gitFoldersOf } from "../repository/git/folders.js";
import { branchesAreFiles } from "../repository/git/newBranch.js";
import { takeIntoPacks } from "../repository/git/packs.js";
import { stopTidying } from "../repository/git/tidying.js";
import { settingsFolderOf } from "./settingsFolders.js";

/**
 * The arguments that let Codex change its work folder and, in an isolated copy, commit there. The
 * network stays off. Codex may write in these places, also after its run, through a command that it
 * left running:
 *
 * - its work folder, and the system's folders for temporary files,
 * - the copy's own git folder, but for the files that decide which programs git starts,
 * - the repository's single objects, but not its packs, which hold all that was committed before,
 * - the branches of this agent, and their logs.
 *
 * Outside of its sandbox, nothing may trust what lies there. Looking first doesn't help, since Codex
 * can put a link or other content in the place right afterwards. Only a step is safe that itself
 * fails then, or that doesn't follow it.
 *
 * On Windows, and in a repository whose path looks like a pattern or whose branches aren't files, it
 * can't commit.
 */
export async function codexPermissions(
  workFolder: string,
  agentId: string,
  platform: NodeJS.Platform = process.platform,
): Promise<readonly string[]> {
  const sandbox = [...SANDBOX, ...(platform === "win32" ? await sandboxOnWindows() : [])];
  const git = await realpath(workFolder)
    .then(gitFoldersOf)
    // On a Mac, git can spell accents otherwise than the folders do.
    .then(async ({ own, common }) => ({ own: await realpath(own), common: await realpath(common) }))
    .catch(() => null);
  // Only a copy has a folder of its own among the worktrees. In the operator's repository, Codex
  // may not commit.
  const isCopy = git !== null && path.dirname(git.own) === path.join(git.common, "worktrees");
  if (!isCopy) return sandbox;
  // The sandbox for Windows refuses every command if a folder that may be written holds one that
  // may not.
  const canCommit =
    platform !== "win32" && !PATTERN.test(git.own) && (await branchesAreFiles(git.common));
  if (!canCommit) return [...sandbox, "-c", "sandbox_workspace_write.network_access=false"];
  const inCommon = (...names: string[]) => path.join(git.common, ...names);
  const branchFolders = [
    inCommon("refs", "heads", laneBranchFolder(agentId)),
    inCommon("logs", "refs", "heads", laneBranchFolder(agentId)),
  ];
  const objectLists = [inCommon("objects", "pack"), inCommon("objects", "info")];
  // `git pack-refs` removes empty folders, and Codex may not create them. What is missing looks
  // like an empty file to its commands.
  for (const folder of [...branchFolders, ...objectLists]) await mkdir(folder, { recursive: true });
  const ownSettings = path.join(git.own, "config.worktree");
  // If its user forbids it a folder, Codex sometimes doesn't start while this file is missing.
  await appendFile(ownSettings, "");

  await stopTidying(git.common);
  await takeIntoPacks(workFolder);

  const access: [string, "write" | "read"][] = [
    [git.own, "write"],
    // Whoever can change these decides which settings git uses in the copy, and with them which
    // programs it starts for the operator.
    [path.join(git.own, "commondir"), "read"],
    [path.join(git.own, "gitdir"), "read"],
    [ownSettings, "read"],
    // Ostrand reads here whose copy this is.
    [path.join(git.own, MARKER_FILE), "read"],
    [inCommon("objects"), "write"],
    ...objectLists.map((folder): [string, "read"] => [folder, "read"]),
    ...branchFolders.map((folder): [string, "write"] => [folder, "write"]),
  ];
  const filesystem = access.map(([place, right]) => `${tomlText(place)}=${tomlText(right)}`);
  return [
    // For versions that don't know profiles. Their own settings might allow everything.
    ...["-c", `sandbox_mode=${tomlText("workspace-write")}`],
    ...["-c", `default_permissions=${tomlText("lane")}`],
    "-c",
    `permissions.lane={extends=${tomlText(":workspace")},filesystem={${filesystem.join(",")}}}`,
  ];
}

const SANDBOX = ["--sandbox", "workspace-write"];

/**
 * On Windows, Codex may only read until its user has chosen a sandbox. This one needs no setup. His
 * choice stays, also one that older versions wrote.
 */
async function sandboxOnWindows(): Promise<string[]> {
  const file = path.join(settingsFolderOf("codex"), "config.toml");
  const settings = await readRegularFile(file, "utf8").catch(() => "");
  const hasChosen = /^[^#\n]*sandbox[ \t]*=/m.test(settings);
  return hasChosen ? [] : ["-c", `windows.sandbox=${tomlText("unelevated")}`];
}

/** Codex takes a path with one of these for a pattern, and ends at once if that may be written. */
const PATTERN = /[*?[\]]/;

/** In single quotes where possible, since PowerShell drops double ones from arguments. */
export function tomlText(text: string): string {
  return /^[^'\p{Cc}]*$/u.test(text)
    ? `'${text}'`
    : JSON.stringify(text).replaceAll("\x7f", "\\u007f");
}
