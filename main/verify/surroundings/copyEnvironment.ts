import { homedir } from "node:os";
import path from "node:path";
import { IN_ENGLISH } from "../../platform/inEnglish.js";
import { realOrResolved } from "../../platform/paths.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { workTreeAround } from "../../repository/git/folders.js";
import { holdsCommittedFiles } from "../../repository/git/headCommit.js";
import { localVariables } from "../../repository/git/localVariables.js";
import { checkEnv } from "../checkLaunch.js";
import { buildFolders } from "./buildFolders.js";
import { goWorkspace } from "./goWorkspace.js";
import { bringEnvironment, leadingVariables, PYTHON_START } from "./pythonEnvironment.js";

/**
 * What a copy needs in the environment of the programs that work there, checks and agents alike, so
 * that they work with the copy and not with the operator's own folder.
 */

interface Surroundings {
  /** Variables that override all others. */
  env?: Record<string, string> | null;
  /** Default: the environment of this process. */
  inherited?: NodeJS.ProcessEnv;
  /** Each Python leaves a note here of what it imported. */
  notes?: string;
}

/** The variables for these programs. What they lead to is made in the copy if it isn't there yet. */
export async function prepareEnvironment(
  folder: string,
  { env = null, inherited: given = process.env, notes }: Surroundings = {},
): Promise<NodeJS.ProcessEnv> {
  const { platform } = process;
  // Shells write it down by themselves. Without one, it would be the folder of this process.
  const always = { ...IN_ENGLISH, ...(platform !== "win32" && { PWD: folder }) };
  const others = checkEnv(always, platform, await withoutOtherRepository(given, folder));
  const copy = realOrResolved(folder);
  const own = await repositoryOfCopy(copy);
  if (own === null) return checkEnv(env, platform, others);
  const repository = realOrResolved(own);
  const inherited = await withoutOtherEnvironment(others, repository);
  const before = env?.PYTHONPATH ?? inherited.PYTHONPATH;
  const python = {
    PYTHONPATH: [PYTHON_START, ...(before ? [before] : [])].join(path.delimiter),
    ...leadingVariables(repository, copy),
    ...(notes && { CORVANE_IMPORTS: notes }),
  };
  const found = {
    ...(await bringEnvironment(repository, copy, inherited)),
    ...(await buildFolders(copy, inherited)),
    // Some projects build only without one, for example from their own copies of packages.
    ...(inherited.GOWORK !== "off" && (await goWorkspace(repository, copy))),
  };
  return checkEnv({ ...env, ...python }, platform, checkEnv(found, platform, inherited));
}

/** Git sets such variables for its hooks, and one of these can have started the application. */
async function withoutOtherRepository(
  inherited: NodeJS.ProcessEnv,
  folder: string,
): Promise<NodeJS.ProcessEnv> {
  if (!Object.keys(inherited).some(isGits)) return inherited;
  const names = await localVariables(folder);
  const others = Object.entries(inherited).filter(([name]) => {
    return !(names ? names.includes(name) : isGits(name));
  });
  return Object.fromEntries(others);
}

const isGits = (name: string) => /^GIT_/i.test(name);

/**
 * Editors activate a project's virtual environment by themselves, also in the terminal in which the
 * application is started. One that lies in no project can be meant for any of them.
 */
async function withoutOtherEnvironment(
  inherited: NodeJS.ProcessEnv,
  repository: string,
): Promise<NodeJS.ProcessEnv> {
  const { VIRTUAL_ENV: active, ...others } = inherited;
  const beside = active ? realOrResolved(path.dirname(active)) : repository;
  const project = workTreeAround(beside);
  if (project === null || project === repository) return inherited;
  if (project === beside) return others;
  // Those for all projects can lie in a clone too, as pyenv's do, or in a home folder that is kept in
  // git. There, nothing or only settings are committed beside them.
  const isForAll = project === realOrResolved(homedir()) || !(await holdsCommittedFiles(beside));
  return isForAll ? inherited : others;
}
