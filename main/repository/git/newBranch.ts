import { chmod, mkdir, stat } from "node:fs/promises";
import path from "node:path";
import {
  pathPresent,
  placeNewFile,
  removeQuietly,
  writeTempSynced,
} from "../../platform/wholeFiles.js";
import { AgentBridgeError } from "../agentBridgeError.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { askGit } from "./runner.js";

/**
 * Makes a branch at a commit. False if anything has its name. An agent may write where its branches
 * and their logs lie, and git would follow a link that it puts there at the last moment. So git only
 * judges the name, and the files get their places in a step that fails when something is there.
 */
export async function makeBranch(
  repository: string,
  branch: string,
  commit: string,
): Promise<boolean> {
  const { common } = await gitFoldersOf(repository);
  const reference = `refs/heads/${branch}`;
  const place = path.join(common, reference);
  // Also spares git a named pipe, for which it would wait.
  if (await pathPresent(place)) return false;
  const areFiles = await branchesAreFiles(common);
  const input = `create ${reference} ${commit}\nprepare\n${areFiles ? "abort" : "commit"}\n`;
  const answer = await askGit(repository, ["update-ref", "--stdin"], { input });
  if (!answer.ok && isTaken(answer.said, reference)) return false;
  const [, inTheWay] = answer.ok ? [] : (OUTER_BRANCH.exec(answer.said) ?? []);
  if (inTheWay !== undefined) {
    throw new AgentBridgeError(
      `agents work on branches such as ${branch}, and git can't make any while one is called ${inTheWay}. Rename that one (“git branch -m ${inTheWay} <new name>”), then start again.`,
    );
  }
  required(answer);
  if (!areFiles) return true;

  const log = path.join(common, "logs", reference);
  const isLogged = await pathPresent(path.join(common, "logs"));
  if (isLogged && !(await placeText(common, log, firstLogLine(commit)))) return false;
  if (await placeText(common, place, `${commit}\n`)) return true;
  if (isLogged) await removeQuietly(log);
  return false;
}

/** Newer repositories can keep all branches together, where no agent writes. */
export async function branchesAreFiles(common: string): Promise<boolean> {
  return (await stat(path.join(common, "refs", "heads"))).isDirectory();
}

/** Git's message when a branch has the name of a folder that the new one needs. */
const OUTER_BRANCH = /'refs\/heads\/([^']+)' exists; cannot create/;

/** Other refusals concern every branch of the agent. */
function isTaken(said: string, reference: string): boolean {
  return (
    said.includes(`'${reference}/`) ||
    / reference already exists$| reference broken$|blocking reference|: File exists\.$/m.test(said)
  );
}

/** As git begins the log of a branch. It tells when the branch was made. */
function firstLogLine(commit: string): string {
  const seconds = Math.floor(Date.now() / 1000);
  const begun = `${commit.replaceAll(/./g, "0")} ${commit} Ostrand <> ${seconds} +0000`;
  return `${begun}\tbranch: Created from ${commit}\n`;
}

/** The text is written where no agent can change it. */
async function placeText(common: string, place: string, text: string): Promise<boolean> {
  // In a repository that several accounts share, all of them may write there.
  const { mode } = await stat(path.join(common, "refs", "heads"));
  const finished = await writeTempSynced(path.join(common, "new-branch"), text, {
    mode: mode & 0o666,
  });
  try {
    const folder = path.dirname(place);
    const first = await mkdir(folder, { recursive: true });
    for (let made = folder; first && made.length >= first.length; made = path.dirname(made)) {
      await chmod(made, mode & 0o7777);
    }
    return await placeNewFile(finished, place);
  } finally {
    await removeQuietly(finished);
  }
}
