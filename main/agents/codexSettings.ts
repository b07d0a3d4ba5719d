import { lstat, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { markerOf } from "../copies/worktreeLifecycle.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { blobId } from "../repository/git/objectIds.js";
import { tryGit } from "../repository/git/runner.js";
import { tomlText } from "./codexPermissions.js";

/** Here a repository can name programs that Codex starts outside of its sandbox. */
const SETTINGS = ".codex";

/**
 * The arguments with which Codex leaves out the settings of a copy, where these are neither those with
 * which the lane began nor those of the operator's branch. In its sandbox, Codex can't write them, but
 * it can commit them, and a copy that is made anew then has them. Otherwise there are none, since Codex
 * doesn't read `AGENTS.md` either in a folder that isn't trusted.
 */
export async function withoutForeignSettings(copy: string): Promise<readonly string[]> {
  const place = await realpath(copy).catch(() => copy);
  const repository = await repositoryOfCopy(place);
  if (repository === place || !(await isThere(path.join(place, SETTINGS)))) return [];
  const start = (await markerOf(place))?.startCommit;
  const own = await Promise.all([
    committedFiles(repository, "HEAD"),
    start === undefined ? null : committedFiles(repository, start),
  ]);
  const found = await filesIn(place, SETTINGS).catch(() => null);
  if (found !== null && own.some((files) => files !== null && isSame(files, found))) return [];
  return ["-c", `projects={${tomlText(place)}={trust_level=${tomlText("untrusted")}}}`];
}

async function isThere(file: string): Promise<boolean> {
  return await lstat(file).then(
    () => true,
    (error) => !isMissing(error),
  );
}

/** The ids of the files' texts by their names. Null if git can't tell. */
async function committedFiles(
  repository: string,
  commit: string,
): Promise<ReadonlyMap<string, string> | null> {
  const text = await tryGit(repository, ["ls-tree", "-r", "-z", commit, "--", SETTINGS]);
  if (text === null) return null;
  const entries = text.matchAll(/100\d+ blob (\w+)\t([^\0]+)\0/g);
  return new Map(Array.from(entries, ([, id = "", name = ""]) => [name, id]));
}

/** The texts by their names. Rejects if anything else lies there, such as a link. */
async function filesIn(top: string, folder: string): Promise<Map<string, Buffer>> {
  const files = new Map<string, Buffer>();
  if (!(await lstat(path.join(top, folder))).isDirectory()) throw new Error("not a folder");
  for (const entry of await readdir(path.join(top, folder), { withFileTypes: true })) {
    const name = `${folder}/${entry.name}`;
    if (entry.isFile()) files.set(name, await readRegularFile(path.join(top, name)));
    else for (const [inner, text] of await filesIn(top, name)) files.set(inner, text);
  }
  return files;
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
