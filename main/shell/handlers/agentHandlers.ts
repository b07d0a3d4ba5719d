/*
 * Answers requests about which agents are installed, whether they are signed in, how they are
 * declared and which launch commands are approved. Most handlers hand the page's input straight to
 * the agents modules. The three approval requests also pass on the data folder, so reading,
 * approving and revoking work on the same stored approvals. The sign-in probe is the one with
 * logic of its own, since it checks its arguments and finds the folder with the settings first.
 */
import path from "node:path";
import { saveAccessProfile } from "../../agents/accessRegistry.js";
import { probeAgentAuth } from "../../agents/agentAuthProbe.js";
import { detectInstalledAgents } from "../../agents/agentDetect.js";
import {
  approveConfiguredLaunchCommand,
  readLaunchCommandApprovalState,
  revokeConfiguredLaunchCommand,
} from "../../agents/launchApproval.js";
import {
  repairAgentRegistryDefaults,
  saveAgentProfile,
  setAgentDeclaration,
} from "../../agents/registryEdits.js";
import { folderWithSettings } from "../../agents/repositorySettings.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

/**
 * Requests about the board's agents. Approvals of their commands are stored in the data folder and
 * never on the board.
 */
export function agentHandlers({ dataFolder }: Pick<Shell, "dataFolder">) {
  // The data folder is captured once, when the handlers are made, and stays the same for as long
  // as they are registered.
  return {
    "board:detectAgents": () => detectInstalledAgents(),
    async "board:probeAgentAuth"(_request, workFolder, agentId) {
      // This comes before the folder is looked at, so a wrong id is refused with or without a
      // folder. Undefined is allowed and is passed on as it is.
      if (agentId !== undefined && typeof agentId !== "string") {
        throw new Error("probeAgentAuth: agentId must be text");
      }
      // Without a folder the probe gets no projectDir at all. Null isn't treated as missing: it
      // goes on to the next check and is refused.
      if (workFolder === undefined) return probeAgentAuth({}, agentId);
      // A relative path would depend on the working directory of the process, so "shop" is refused
      // and "/work/shop" is accepted.
      if (typeof workFolder !== "string" || !path.isAbsolute(workFolder)) {
        throw new Error("probeAgentAuth: workFolderPath must be an absolute path");
      }
      return probeAgentAuth(
        { projectDir: await folderWithSettings(workFolder, dataFolder) },
        agentId,
      );
    },
    "board:saveAgentProfile": (_request, input) => saveAgentProfile(input),
    "board:setAgentDeclaration": (_request, input) => setAgentDeclaration(input),
    "board:repairAgentRegistryDefaults": (_request, board, options) =>
      repairAgentRegistryDefaults(board, options),
    "board:saveAccessProfile": (_request, input) => saveAccessProfile(input),
    "board:launchCommandApprovalState": (_request, input) =>
      readLaunchCommandApprovalState(input, dataFolder),
    "board:approveLaunchCommand": (_request, input) =>
      approveConfiguredLaunchCommand(input, dataFolder),
    "board:revokeLaunchCommand": (_request, input) =>
      revokeConfiguredLaunchCommand(input, dataFolder),
  } satisfies RequestHandlers;
}
