import { isKnownAgent } from "../../common/agents/agentPrograms.js";
import type {
  ApproveLaunchCommandResult,
  LaunchApprovalState,
  RevokeLaunchCommandResult,
} from "../../common/agents/agents.js";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { requireString } from "../../common/board/signalText.js";
import { isJsonObject } from "../../common/lib/json.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "./agentRegistry.js";
import {
  approveLaunchCommand,
  commandPreviewOf,
  isLaunchCommandApproved,
  launchConsentKey,
  revokeLaunchCommand,
} from "./launchConsent.js";

/** The launch command that the board currently configures for an agent. */
interface CustomLaunchTemplate {
  boardFolderPath: string;
  agentId: string;
  /** Null when none is configured, or when the console uses its own. */
  command: string | null;
  /** The console provides the command for this kind, so no approval is needed. */
  builtIn: boolean;
}

/**
 * The page names only the agent. The command is read from the board, so that nothing else can be
 * approved.
 */
async function resolveCustomLaunchTemplate(input: unknown): Promise<CustomLaunchTemplate> {
  const request = isJsonObject(input) ? input : {};
  const boardFolderPath = requireBoardPath(request.boardFolderPath, "launchCommand consent");
  const agentId = safeAgentSlug(requireString(request.agentId, "agentId"));
  const entries = await readAgentRegistryFile(
    agentRegistryPathOf(boardFolderPath),
    boardFolderPath,
  );
  const entry = entries.find(({ id }) => id === agentId);
  if (!entry) throw new Error(`launchCommand consent: unknown agent ${agentId}`);
  const builtIn = isKnownAgent(entry.kind);
  const command = (!builtIn && entry.launchCommand?.trim()) || null;
  return { boardFolderPath, agentId, command, builtIn };
}

export async function readLaunchCommandApprovalState(
  input: unknown,
  storeFolder: string,
): Promise<LaunchApprovalState> {
  const { agentId, command } = await resolveCustomLaunchTemplate(input);
  if (command === null) {
    return {
      needsApproval: false,
      approved: true,
      commandPreview: null,
      command: null,
      fingerprint: null,
    };
  }
  return {
    needsApproval: true,
    approved: await isLaunchCommandApproved(storeFolder, agentId, command),
    commandPreview: commandPreviewOf(command),
    command,
    fingerprint: launchConsentKey(agentId, command),
  };
}

/** Approves the command that was shown. If it has changed since, nothing is approved. */
export async function approveConfiguredLaunchCommand(
  input: unknown,
  storeFolder: string,
): Promise<ApproveLaunchCommandResult> {
  const { agentId, command, builtIn } = await resolveCustomLaunchTemplate(input);
  const refuse = (reason: string) => ({ approved: false, reason }) as const;
  if (builtIn) {
    return refuse("built-in agent kinds use Ostrand-authored commands and need no approval");
  }
  if (command === null) return refuse("no custom launch command is configured for this agent");
  const shown = isJsonObject(input) ? input.fingerprint : undefined;
  if (shown !== launchConsentKey(agentId, command)) {
    return refuse("The launch command changed. Review the current command before approving it.");
  }
  const { commandPreview } = await approveLaunchCommand(storeFolder, agentId, command);
  return { approved: true, commandPreview };
}

export async function revokeConfiguredLaunchCommand(
  input: unknown,
  storeFolder: string,
): Promise<RevokeLaunchCommandResult> {
  const { agentId, command } = await resolveCustomLaunchTemplate(input);
  return {
    revoked: command !== null && (await revokeLaunchCommand(storeFolder, agentId, command)),
  };
}
