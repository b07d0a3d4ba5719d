import { isKnownAgent } from "../../common/agents/agentPrograms.js";
import type {
  AgentEntry,
  ApproveLaunchCommandResult,
  LaunchApprovalState,
  RevokeLaunchCommandResult,
} from "../../common/agents/agents.js";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { isJsonObject } from "../../common/lib/json.js";
import { requireString } from "../../common/lib/signalText.js";
import { normalizedPath } from "../platform/paths.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "./agentRegistry.js";
import {
  approveLaunchCommand,
  commandPreviewOf,
  isLaunchCommandApproved,
  launchConsentKey,
  revokeLaunchCommand,
} from "./launchConsent.js";

/** What the operator approves, in the form in which approvals are stored. */
interface LaunchConsent {
  scope: string;
  template: string;
}

/**
 * The board and the agent's folder count too: the same words can start another program there, such
 * as another Makefile.
 */
export function consentToLaunch(
  boardFolderPath: string,
  { id, launchCwd }: Pick<AgentEntry, "id" | "launchCwd">,
  command: string,
): LaunchConsent {
  return {
    scope: `launch:${normalizedPath(boardFolderPath)}:${id}`,
    template: JSON.stringify({ command, folder: launchCwd?.trim() || null }),
  };
}

/** The launch command that the board currently configures for an agent. */
interface CustomLaunchTemplate {
  /** Null when none is configured, or when the console uses its own. */
  command: string | null;
  /** Where the agent is opened. Null for the task's folder, or else the board's. */
  folder: string | null;
  consent: LaunchConsent;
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
  const consent = consentToLaunch(boardFolderPath, entry, command ?? "");
  return { command, folder: entry.launchCwd?.trim() || null, consent, builtIn };
}

export async function readLaunchCommandApprovalState(
  input: unknown,
  storeFolder: string,
): Promise<LaunchApprovalState> {
  const { command, folder, consent } = await resolveCustomLaunchTemplate(input);
  if (command === null) {
    return {
      needsApproval: false,
      approved: true,
      commandPreview: null,
      command: null,
      folder: null,
      fingerprint: null,
    };
  }
  return {
    needsApproval: true,
    approved: await isLaunchCommandApproved(storeFolder, consent.scope, consent.template),
    commandPreview: commandPreviewOf(command),
    command,
    folder,
    fingerprint: launchConsentKey(consent.scope, consent.template),
  };
}

/** Approves the command that was shown. If it has changed since, nothing is approved. */
export async function approveConfiguredLaunchCommand(
  input: unknown,
  storeFolder: string,
): Promise<ApproveLaunchCommandResult> {
  const { command, consent, builtIn } = await resolveCustomLaunchTemplate(input);
  const refuse = (reason: string) => ({ approved: false, reason }) as const;
  if (builtIn) {
    return refuse("built-in agent kinds use Ostrand-authored commands and need no approval");
  }
  if (command === null) return refuse("no custom launch command is configured for this agent");
  const shown = isJsonObject(input) ? input.fingerprint : undefined;
  if (shown !== launchConsentKey(consent.scope, consent.template)) {
    return refuse("The launch command changed. Review the current command before approving it.");
  }
  await approveLaunchCommand(storeFolder, consent.scope, consent.template);
  return { approved: true, commandPreview: commandPreviewOf(command) };
}

export async function revokeConfiguredLaunchCommand(
  input: unknown,
  storeFolder: string,
): Promise<RevokeLaunchCommandResult> {
  const { command, consent } = await resolveCustomLaunchTemplate(input);
  const { scope, template } = consent;
  return {
    revoked: command !== null && (await revokeLaunchCommand(storeFolder, scope, template)),
  };
}
