import { tryGit } from "./runner.js";

/** The names of the variables that lead git to one repository. Null where git can't tell. */
export async function localVariables(folder: string): Promise<string[] | null> {
  return (await tryGit(folder, ["rev-parse", "--local-env-vars"]))?.split("\n") ?? null;
}
