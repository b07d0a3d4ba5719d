import path from "node:path";
import { textsIn } from "../../../common/lib/json.js";
import { runConsentStore } from "../../agents/launchConsent.js";
import { hasRefusals, MANAGED_SETTINGS, mayUseSettings } from "../../agents/repositorySettings.js";
import { pinnedExam } from "../../board/acceptance/pinnedDispatch.js";
import type { DispatchOfRun } from "../../board/dispatch/runDispatchMatch.js";
import { examOf, withWindowsLineEnds } from "../../copies/examFiles.js";
import { filesForRun } from "../../copies/newFiles.js";
import { realOrResolved } from "../../platform/paths.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { isSameExam, readConfigHashes } from "../../verify/inputs/examPin.js";
import { listedPackagesOf } from "../../verify/missing/packageInstall.js";
import { loadVerifyConfig, type VerifyCheck } from "../../verify/verifyConfig.js";

/**
 * What the brief orders an agent to run in its copy, besides committing and merging. Claude Code may run
 * exactly this without asking.
 */
export interface OrderedCommands {
  checks: readonly (readonly string[])[];
  /** Installs the project's packages. Null if it has none, or if the agent may not. */
  install: readonly string[] | null;
  /** Give its branch a commit in common with the operator's again. */
  reconnect?: readonly (readonly string[])[];
  /** The folders beside its copy into which it has to look. */
  look?: readonly string[];
  /** The operator's new files, which its copy lacks. */
  files?: readonly string[];
}

export async function orderedCommands(
  { pin }: Pick<DispatchOfRun, "pin">,
  workspace: string,
  managedSettings = MANAGED_SETTINGS,
): Promise<OrderedCommands> {
  // Where the operator doesn't trust the repository, its checks and packages may start nothing either.
  const isTrusted = await mayUseSettings({ copy: workspace }, runConsentStore());
  const checks = isTrusted ? await pinnedChecks({ pin }, workspace) : [];
  const packages = isTrusted ? await listedPackagesOf(workspace) : null;
  return {
    checks: checks.flatMap(({ command, env }) => {
      // Agents also write a check's variables before its command, as a shell takes them.
      const variables = Object.entries(env ?? {}).map(([name, value]) => `${name}=${value}`);
      return variables.length > 0 ? [command, [...variables, ...command]] : [command];
    }),
    install: packages?.command.split(" ") ?? null,
    ...(pin.reconnects !== undefined && {
      reconnect: textsIn(pin.reconnects).map((command) => ["git", ...command.split(" ")]),
    }),
    // Somebody else may have written the record.
    ...(pin.mayRead !== undefined && {
      look: textsIn(pin.mayRead)
        .map(realOrResolved)
        .filter((folder) => path.dirname(folder) === realOrResolved(path.dirname(workspace))),
    }),
    ...(pin.newFiles !== undefined && {
      files: await openFiles(textsIn(pin.newFiles), workspace, managedSettings),
    }),
  };
}

async function openFiles(
  named: readonly string[],
  workspace: string,
  managedSettings: readonly string[],
): Promise<string[]> {
  const repository = await repositoryOfCopy(workspace);
  if (repository === null || (await hasRefusals(repository, managedSettings))) return [];
  const files = await filesForRun(repository, named);
  return files.map((name) => path.join(repository, name));
}

/**
 * The checks by which the work will be judged. An agent can change the file in its copy, so only the
 * checks of the dispatch count. The operator's own folder may still have them.
 */
async function pinnedChecks(
  { pin }: Pick<DispatchOfRun, "pin">,
  workspace: string,
): Promise<VerifyCheck[]> {
  const pinned = pinnedExam(pin)?.verifyConfig;
  const places = pinned?.present
    ? [workspace, (await repositoryOfCopy(workspace)) ?? []].flat()
    : [];
  for (const folder of places) {
    const written = examOf(folder);
    // Older pins hold the hash of the exact bytes alone, and on Windows, those have other line ends.
    for (const exam of [written, withWindowsLineEnds(written)]) {
      const found = await readConfigHashes(exam).catch(() => null);
      if (!pinned || !found || !isSameExam(found.verifyConfig, pinned)) continue;
      return await loadVerifyConfig(folder, exam).catch(() => []);
    }
  }
  return [];
}

/** Where the checks have Python look for modules. The agent runs the same tests, from any folder. */
export async function pythonPathOfChecks(
  dispatch: Pick<DispatchOfRun, "pin">,
  workspace: string,
): Promise<string | undefined> {
  const checks = await pinnedChecks(dispatch, workspace);
  const places = checks.flatMap(({ env }) => env?.PYTHONPATH?.split(path.delimiter) ?? []);
  const whole = places.filter(Boolean).map((place) => path.resolve(workspace, place));
  return [...new Set(whole)].join(path.delimiter) || undefined;
}
