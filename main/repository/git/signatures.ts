import { askGit, tryGit } from "./runner.js";

/** Whether git signs each new commit here. It does so by itself only where it also makes the commit. */
export function signsCommits(repository: string): Promise<boolean> {
  return isOn(repository, "commit.gpgSign");
}

/**
 * Why git would refuse to merge this commit, or null. Some repositories take only commits that are
 * signed with a trusted key.
 */
export async function reasonAgainstSignature(
  repository: string,
  commit: string,
): Promise<string | null> {
  if (!(await isOn(repository, "merge.verifySignatures"))) return null;
  const trust = await tryGit(repository, ["config", "--get", "gpg.minTrustLevel"]);
  // A merge asks for this much where nothing is set, and other commands for none.
  const settings = { "gpg.minTrustLevel": trust?.trim() ?? "marginal" };
  const answer = await askGit(repository, ["verify-commit", commit], { settings });
  if (answer.ok) return null;
  return `${commit.slice(0, 8)} isn't signed with a key that you trust, and merge.verifySignatures asks for that`;
}

async function isOn(repository: string, setting: string): Promise<boolean> {
  return (await tryGit(repository, ["config", "--type=bool", "--get", setting])) === "true\n";
}
