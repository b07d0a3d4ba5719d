import { lstat, readdir, readlink, realpath } from "node:fs/promises";
import path from "node:path";
import { markerOf } from "../copies/worktreeLifecycle.js";
import { isMissing } from "../platform/heldFiles.js";
import { isPathInside } from "../platform/paths.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { blobId } from "../repository/git/objectIds.js";
import { tryGit } from "../repository/git/runner.js";
import { tomlText } from "./codexPermissions.js";

/** Here a repository can name programs that Codex starts outside of its sandbox. */
const SETTINGS = ".codex";
/** More than any honest project has there. Agents can write into the folders to which links lead. */
const SETTINGS_MAX_BYTES = 64 * 1024 * 1024;
const NOT_SKILLS = /^\.codex\/(?!skills(?:\/|$))/;

/**
 * The arguments with which Codex leaves out the settings of a copy, where these are neither those with
 * which the lane began nor those of the operator's branch. In its sandbox, Codex can't write them, but
 * it can commit them, and a copy that is made anew then has them. Otherwise there are none, since Codex
 * doesn't read `AGENTS.md` either in a folder that isn't trusted.
 */
export async function withoutForeignSettings(copy: string): Promise<readonly string[]> {
  const place = await realpath(copy).catch(() => copy);
  const repository = await repositoryOfCopy(place);
  if (repository === null || !(await isThere(path.join(place, SETTINGS)))) return [];
  const start = (await markerOf(place))?.startCommit;
  const found = await settingsIn(place).catch(() => null);
  const own = await Promise.all(
    ["HEAD", start].map((commit) => found && commit && committedFiles(repository, commit, found)),
  );
  if (found && own.some((files) => files && isSame(files, found.files))) return [];
  return ["-c", `projects={${tomlText(place)}={trust_level=${tomlText("untrusted")}}}`];
}

async function isThere(file: string): Promise<boolean> {
  return await lstat(file).then(
    () => true,
    (error) => !isMissing(error),
  );
}

interface Settings {
  /** The folder itself, and those to which links in it lead. */
  folders: Set<string>;
  /** The texts by the files' names. For git, a link's text says where it leads. */
  files: Map<string, Buffer>;
  /** How much more is read. */
  bytesLeft: number;
}

/**
 * Rejects if a link leads out of the copy or to a single file, or if it isn't among the skills. Codex
 * can write where links lead, also right after this look, and all other settings name programs that it
 * starts outside of its sandbox.
 */
async function settingsIn(top: string): Promise<Settings> {
  const found: Settings = {
    folders: new Set([SETTINGS]),
    files: new Map(),
    bytesLeft: SETTINGS_MAX_BYTES,
  };
  // Each link can add a folder.
  for (const name of found.folders) {
    const folder = path.join(top, name);
    if ((await realpath(folder)) !== folder) throw new Error(`${folder} is a link`);
    await addFiles(found, top, name);
  }
  return found;
}

async function addFiles(found: Settings, top: string, folder: string): Promise<void> {
  for (const entry of await readdir(path.join(top, folder), { withFileTypes: true })) {
    const name = `${folder}/${entry.name}`;
    const place = path.join(top, name);
    if (entry.isDirectory()) {
      await addFiles(found, top, name);
    } else if (entry.isSymbolicLink()) {
      if (NOT_SKILLS.test(name)) throw new Error(`${place} is a link`);
      const text = await readlink(place);
      const target = path.resolve(path.dirname(place), text);
      if (!isPathInside(target, top, { self: false })) throw new Error(`${place} leads elsewhere`);
      found.folders.add(path.relative(top, target).split(path.sep).join("/"));
      found.files.set(name, Buffer.from(text));
    } else {
      const text = await readRegularFileUpTo(place, found.bytesLeft);
      found.bytesLeft -= text.length;
      found.files.set(name, text);
    }
  }
}

/** The ids of the files' texts by their names. Null if git can't tell. */
async function committedFiles(
  repository: string,
  commit: string,
  { folders }: Settings,
): Promise<ReadonlyMap<string, string> | null> {
  const text = await tryGit(repository, ["ls-tree", "-r", "-z", commit, "--", ...folders]);
  if (text === null) return null;
  const entries = text.matchAll(/ blob (\w+)\t([^\0]+)\0/g);
  return new Map(Array.from(entries, ([, id = "", name = ""]) => [name, id]));
}

function isSame(
  committed: ReadonlyMap<string, string>,
  found: ReadonlyMap<string, Buffer>,
): boolean {
  return (
    committed.size === found.size &&
    [...found].every(([name, text]) => {
      const id = committed.get(name) ?? "";
      // Git may have written other line ends.
      const forms = [text, Buffer.from(text.toString("latin1").replaceAll("\r\n", "\n"), "latin1")];
      return forms.some((form) => blobId(form, id) === id);
    })
  );
}
