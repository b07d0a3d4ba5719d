import path from "node:path";
import { namesIn } from "./lists.js";
import { askGit } from "./runner.js";

/** The folders that hold a committed file of this name, relative to the work tree. */
export async function foldersWith(workTree: string, file: string): Promise<string[]> {
  const files = await askGit(workTree, ["ls-files", "-z", "--", `:(glob)**/${file}`]);
  return files.ok ? namesIn(files.value).map((name) => path.posix.dirname(name)) : [];
}
