import path from "node:path";
import {
  type HeadlessExecDecl,
  normalizeHeadlessExecDecl,
} from "../../../common/agents/headlessExec.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import type { RunCommandDescription } from "../../../common/runs/runs.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import {
  approveLaunchCommand,
  isLaunchCommandApproved,
  launchConsentKey,
  runConsentStore,
} from "../../agents/launchConsent.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { boardUsageKey } from "../runFolders.js";

/**
 * Agents can write to the board, and so change the commands that it declares. Such a command runs
 * only after the operator has approved exactly this one for this board and agent.
 */

/**
 * Throws when the board declares a command that isn't approved. The console's own commands need no
 * approval.
 */
export async function assertRunCommandApproved(
  boardFolderPath: string,
  agent: string,
  declared: unknown,
): Promise<void> {
  const command = normalizeHeadlessExecDecl(declared);
  if (command && !(await isApproved(boardFolderPath, agent, command))) {
    throw new RefusalError(
      "RUN_COMMAND_NOT_APPROVED",
      "This custom run command needs your approval. Review its executable and arguments first.",
    );
  }
}

export async function describeRunCommand(
  boardFolderPath: string,
  agent: string,
): Promise<RunCommandDescription> {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("Run command requires an absolute board path.");
  }
  assertBoardPathSafe(boardFolderPath);
  const entry = await findAgentRegistryEntry(boardFolderPath, agent);
  if (entry?.id !== agent) throw new Error("Choose an exact configured agent id.");
  const command = normalizeHeadlessExecDecl(entry.headlessExec);
  if (!command) return { needsApproval: false, approved: true, fingerprint: null, command: null };
  return {
    needsApproval: true,
    approved: await isApproved(boardFolderPath, agent, command),
    fingerprint: launchConsentKey(consentScope(boardFolderPath, agent), templateOf(command)),
    command,
  };
}

/** `fingerprint` identifies the command that the operator was shown. */
export async function approveRunCommand(
  boardFolderPath: string,
  agent: string,
  fingerprint: string,
): Promise<{ approved: true }> {
  const current = await describeRunCommand(boardFolderPath, agent);
  if (!current.command || current.fingerprint !== fingerprint) {
    throw new Error(
      "The run command changed. Refresh and review the current command before approving it.",
    );
  }
  if (!runConsentStore()) throw new Error("Run command approval storage is unavailable.");
  const scope = consentScope(boardFolderPath, agent);
  await approveLaunchCommand(runConsentStore(), scope, templateOf(current.command));
  return { approved: true };
}

function isApproved(
  boardFolderPath: string,
  agent: string,
  command: HeadlessExecDecl,
): Promise<boolean> {
  const scope = consentScope(boardFolderPath, agent);
  return isLaunchCommandApproved(runConsentStore(), scope, templateOf(command));
}

function consentScope(boardFolderPath: string, agent: string): string {
  return `headless:${boardUsageKey(boardFolderPath)}:${agent}`;
}

/** Placeholders aren't filled in, so that one approval covers every run. */
function templateOf({ cmd, args }: HeadlessExecDecl): string {
  return JSON.stringify({ cmd, args });
}
