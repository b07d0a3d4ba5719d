/*
 * Answers requests to connect the coding tools, report on the guard, try it out and edit its
 * rules. The status reader and the dry runner are built once and share `readSetup`, which reads
 * `shell` anew on each call, so a board connected later is picked up. Provisioning feeds both: it
 * sets the time from which the dry runner measures and makes the status reader forget its last
 * result.
 */
import { appendFile } from "node:fs/promises";
import { join, relative } from "node:path";
import {
  nextNeedingReplace,
  provisionFailure,
  provisionRefusal,
} from "../../../common/agents/connectStatus.js";
import { nodeHookProbe, provisionAgents } from "../../agents/connectRunner.js";
import { settingsFolderOf } from "../../agents/settingsFolders.js";
import { checkGuardInstall } from "../../guard/guardDryRun.js";
import { createGuardDryRunner } from "../../guard/guardDryRunner.js";
import { guardProgramPolicy } from "../../guard/guardPrograms.js";
import { readGuardRuleSettings, saveGuardRuleSettings } from "../../guard/guardRuleSettings.js";
import { claudeSettingsPath, readGuardSetup } from "../../guard/guardSetup.js";
import { createGuardStatusReader } from "../../guard/guardStatusReader.js";
import { isPathInside } from "../../platform/paths.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

type ConnectState = Pick<
  Shell,
  | "dataFolder"
  | "desktop"
  | "firstConnectAt"
  | "lastAttachedSourceTarget"
  | "lastConnectedBoardFolder"
  | "mainLaunchedAt"
  | "provisionNeedingReplace"
>;

/**
 * Requests to connect the coding tools, and about the guard that Connect installs. The board comes
 * from the main process, never from a request.
 */
export function connectHandlers(shell: ConnectState) {
  const { facts } = shell.desktop;
  const place = { isPackaged: facts.packaged, resourcesPath: facts.resourcesFolder };
  const readSetup = () =>
    readGuardSetup({
      settingsPath: claudeSettingsPath(facts.folder("home")),
      board: shell.lastConnectedBoardFolder,
      programs: guardProgramPolicy(place),
    });
  const status = createGuardStatusReader({
    look: async () => checkGuardInstall(await readSetup()),
    board: () => shell.lastConnectedBoardFolder,
  });
  const dryRun = createGuardDryRunner({
    readSetup,
    // Passed as a function because it is null until the first provisioning, whereas the launch
    // time is already fixed.
    connectedAt: () => shell.firstConnectAt,
    launchedAt: shell.mainLaunchedAt,
    appendLine: (line) => appendFile(join(shell.dataFolder, "first-run-walk.jsonl"), line),
    log: (line) => console.info(line),
  });

  return {
    "agents:connectedFiles"() {
      const home = facts.folder("home");
      // With the home `/home/u`, the file `/home/u/a/b.md` is shown as `~/a/b.md`. A file outside
      // the home keeps its full path.
      const shortened = (file: string) =>
        isPathInside(file, home) ? join("~", relative(home, file)) : file;
      return {
        claude: shortened(claudeSettingsPath(home)),
        codex: shortened(join(settingsFolderOf("codex", home), "AGENTS.md")),
      };
    },
    async "agents:provision"(_request, { targets, force }) {
      // Only a literal `true` forces; an absent value becomes false.
      const request = { targets, force: force === true };
      // Judged by what earlier runs reported, and before the board is looked at, so a refused
      // request changes no state.
      const refusal = provisionRefusal(request, shell.provisionNeedingReplace);
      if (refusal) return refusal;
      const board = shell.lastConnectedBoardFolder;
      if (!board) return provisionFailure("no_board", "Connect an Ostrand board folder first.");
      const source = shell.lastAttachedSourceTarget;
      // The folder may have gone since it was attached. The run then continues without a
      // repository.
      const repo = source && nodeHookProbe.isDirectory(source) ? source : undefined;
      // Set before the run and only once, so a failed first attempt counts and later ones don't
      // restart the clock.
      shell.firstConnectAt ??= Date.now();
      // Even a failed run may have changed the guard's entry, so earlier results are discarded.
      const report = await provisionAgents(place, { board, repo, ...request }).finally(() =>
        status.forget(),
      );
      // Not reached if the run rejects, so the set then stays as it was.
      shell.provisionNeedingReplace = nextNeedingReplace(
        shell.provisionNeedingReplace,
        report.perAgent,
      );
      return report;
    },
    "guard:status": () => status.fresh(),
    "guard:statusRecent": () => status.recent(),
    "guard:dryRun": () => dryRun(),
    "guardRules:read": (_request, input) => readGuardRuleSettings(input),
    "guardRules:set": (_request, input) => saveGuardRuleSettings(input),
  } satisfies RequestHandlers;
}
