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
 * "Make this a repository": turns a folder into a repository with a first commit, from the app. Makes
 * run one at a time, since two picks inside one new repository would each save a first commit.
 */

interface MakeRepositoryOptions {
  homeDir?: string;
  /** Folders that hold far more than one project. */
  wellKnownFolders?: readonly string[];
}

type AskIdentity = (ask: GitIdentityAsk) => Promise<GitIdentity | null>;

const makesInFlight = new Map<string, Promise<MakeRepositoryResult>>();

/**
 * Makes a repository and asks once for a name and e-mail when git has none. A second make of the same
 * folder joins the running one. Never fails.
 */
export function makeRepositoryAsking(
  folder: unknown,
  askIdentity?: AskIdentity,
  options: MakeRepositoryOptions = {},
): Promise<MakeRepositoryResult> {
  const given = typeof folder === "string" ? folder.trim() : "";
  if (given === "") return makeRepository(folder, options);
  // By its spelling alone: a slow drive could keep a question waiting.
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

/** One make in its turn, without asking. Never fails. */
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
