/*
 * Decides which of a repository's own settings an agent's program may load, and rewrites the run's
 * command accordingly. Codex gets options against foreign settings. Claude Code is limited to the
 * user's settings until the repository is trusted, and after that loses only the declined tool
 * servers. A command that needs no change comes back as the same object. The remaining functions
 * look up what a repository brings and store the operator's answer, through the same consent store
 * that the check reads.
 */
import type {
  RepositorySettings,
  RepositorySettingsAnswer,
  RepositorySettingsRequest,
} from "../../../common/agents/repositorySettings.js";
import { commandInWords } from "../../../common/repository/toldCommand.js";
import { startsClaude, startsCodex } from "../../agents/agentProcess.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import { withoutForeignSettings } from "../../agents/codexSettings.js";
import { runConsentStore } from "../../agents/launchConsent.js";
import {
  declinedToolServers,
  judgeSettings,
  mayUseSettings,
  settingsOf,
} from "../../agents/repositorySettings.js";
import { missingPackagesOf } from "../../verify/missing/packageInstall.js";
import { supervisorNote } from "../runLog.js";
import { type HeadlessCommand, programOfRun, withCodexOptions } from "./headlessCommand.js";

const WITHOUT_SETTINGS = supervisorNote(
  "[Claude Code runs without this repository's own settings, tool servers, AGENTS.md and CLAUDE.md, and may not run its checks, because you haven't said that you trust it.]",
);

/**
 * Whether Claude Code would run for a repository that the operator hasn't said he trusts. Then it may
 * start nothing that the repository brings.
 */
export async function isUntrusted(program: string, folder: string): Promise<boolean> {
  // False for another program means only that this question doesn't arise, not that the folder is
  // trusted. The consent store is then not asked.
  return startsClaude(program) && !(await mayUseSettings({ copy: folder }, runConsentStore()));
}

const WITHOUT_CODEX_SETTINGS = supervisorNote(
  "[Codex runs without this copy's .codex folder and its AGENTS.md, since an agent may have changed these settings: your branch has others, or a link leads to them.]",
);

/** The command, so that the agent uses only those settings of the folder that are trusted. */
export async function withTrustedSettings(
  command: HeadlessCommand,
  folder: string,
): Promise<HeadlessCommand> {
  const { args } = command;
  if (startsCodex(command.cmd)) {
    const options = await withoutForeignSettings(folder);
    // Nothing to keep out, so the command stays as it is and carries no note.
    if (options.length === 0) return command;
    return { ...withCodexOptions(command, options), note: WITHOUT_CODEX_SETTINGS };
  }
  if (!startsClaude(command.cmd)) return command;
  if (await isUntrusted(command.cmd, folder)) {
    const packages = await missingPackagesOf(folder);
    const note = packages
      ? supervisorNote(
          `[So it may not install the project's packages. Run ${commandInWords(packages.told)} first.]`,
        )
      : "";
    // Leaves out the project and local sources, which are the ones that lie in the repository.
    const sources = ["--setting-sources", "user"];
    // The options go in front, so that `-p` and the prompt behind it stay together: `-p` becomes
    // `--setting-sources user -p`.
    return { ...command, args: [...sources, ...args], note: WITHOUT_SETTINGS + note };
  }
  // From here on the repository is trusted as a whole, but single servers may still have been
  // declined.
  const disabledMcpjsonServers = await declinedToolServers(folder);
  if (disabledMcpjsonServers.length === 0) return command;
  // With one declined server `db` this is `{"disabledMcpjsonServers":["db"]}`, passed as a single
  // argument.
  const settings = JSON.stringify({ disabledMcpjsonServers });
  return { ...command, args: ["--settings", settings, ...args] };
}

/** What the repository brings for the agent's program. Null if it is nothing. */
export async function repositorySettings(
  request: RepositorySettingsRequest,
): Promise<RepositorySettings | null> {
  const { boardFolderPath, agentId } = request;
  const entry = await findAgentRegistryEntry(boardFolderPath, agentId);
  if (!startsClaude(programOfRun(agentId, entry) ?? "")) return null;
  return await settingsOf(request, runConsentStore());
}

export async function judgeRepositorySettings(answer: RepositorySettingsAnswer): Promise<void> {
  await judgeSettings(answer, answer, runConsentStore());
}
