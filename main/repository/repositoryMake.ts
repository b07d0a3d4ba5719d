import os from "node:os";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type {
  GitIdentity,
  GitIdentityAsk,
  MakeRepositoryResult,
} from "../../common/repository/repository.js";
import { normalizedPath } from "../platform/paths.js";
import { checkGitIdentity } from "./gitIdentityPrompt.js";
import { defaultWellKnownFolders } from "./protectedFolders.js";
import { makeChanges } from "./repositoryMakeChanges.js";
import { checkBeforeChanging, type MakeOptions, MakeStopped } from "./repositoryMakeChecks.js";

/**
 * "Make this a repository": turns a folder into a repository with a first commit. Only one folder
 * is processed at a time, because two requests within the same new repository would each create a
 * first commit.
 */

interface MakeRepositoryOptions {
  homeDir?: string;
  /** Folders that contain much more than one project. */
  wellKnownFolders?: readonly string[];
}

type AskIdentity = (ask: GitIdentityAsk) => Promise<GitIdentity | null>;

const makesInFlight = new Map<string, Promise<MakeRepositoryResult>>();

/**
 * Makes a repository, and asks once for a name and email if git has none. A second request for the
 * same folder gets the result of the first. Never rejects.
 */
export function makeRepositoryAsking(
  folder: unknown,
  askIdentity?: AskIdentity,
  options: MakeRepositoryOptions = {},
): Promise<MakeRepositoryResult> {
  const given = typeof folder === "string" ? folder.trim() : "";
  if (given === "") return makeRepository(folder, options);
  // Compares only the spelling, because file access on a slow drive would delay the answer.
  const key = normalizedPath(given);
  const running = makesInFlight.get(key);
  if (running) return running;
  const make = makeWithAnswer(given, askIdentity, options).finally(() => makesInFlight.delete(key));
  makesInFlight.set(key, make);
  return make;
}

async function makeWithAnswer(
  folder: string,
  askIdentity: AskIdentity | undefined,
  options: MakeRepositoryOptions,
): Promise<MakeRepositoryResult> {
  const result = await makeRepository(folder, options);
  if (result.state !== "refused" || !result.identity || !askIdentity) return result;
  const answer = await askIdentity(result.identity).catch(() => null);
  const identity = checkGitIdentity(answer);
  return identity === null ? result : await makeRepository(folder, { ...options, identity });
}

let makeQueue: Promise<unknown> = Promise.resolve();

/** Makes a repository without asking, after any earlier request is done. Never rejects. */
export function makeRepository(
  folder: unknown,
  options: MakeRepositoryOptions & { identity?: GitIdentity } = {},
): Promise<MakeRepositoryResult> {
  const given = typeof folder === "string" ? folder.trim() : "";
  const { homeDir = os.homedir(), identity } = options;
  const wellKnownFolders = options.wellKnownFolders ?? defaultWellKnownFolders(homeDir);
  const make = makeQueue.then(() =>
    makeRepositoryNow(given, { homeDir, wellKnownFolders, identity: checkGitIdentity(identity) }),
  );
  makeQueue = make;
  return make;
}

async function makeRepositoryNow(
  folder: string,
  options: MakeOptions,
): Promise<MakeRepositoryResult> {
  try {
    const plan = await checkBeforeChanging(folder, options);
    return plan === "already" ? { state: "already", path: folder } : await makeChanges(plan);
  } catch (error) {
    if (error instanceof MakeStopped) return error.result;
    const detail = errorMessageOf(error);
    return { state: "refused", path: folder, reason: "git-error", detail };
  }
}
