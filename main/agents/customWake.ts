/*
 * Turns an agent's custom launch command into a program and its arguments, without starting it.
 * This takes two stages: `approvedWake` checks the text and looks up the operator's approval once,
 * and the function that it returns fills in the values of a launch and checks the result again. A
 * refusal at either stage is thrown.
 */
import type { AgentEntry } from "../../common/agents/agents.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { consentToLaunch } from "./launchApproval.js";
import {
  expandLaunchCommand,
  isAllowedProgram,
  isSafeCustomLaunchCommand,
  launchWords,
} from "./launchCommand.js";
import { commandPreviewOf, isLaunchCommandApproved } from "./launchConsent.js";
import type { LaunchContext, Wake } from "./wakeCommands.js";

/**
 * Prepares the custom launch command of an agent, provided that the operator has approved exactly
 * this text for this board. The returned function fills in the values of a launch.
 */
export async function approvedWake(
  entry: AgentEntry,
  boardFolderPath: string,
  consentStoreFolder: string,
): Promise<(context: LaunchContext) => Wake> {
  const { name } = entry;
  // Checks, approval and launch all use the trimmed text. One of nothing but spaces counts as not
  // configured.
  const command = entry.launchCommand?.trim();
  if (!command) {
    throw new RefusalError(
      "NO_LAUNCH_COMMAND",
      `launchAgent: ${name} has no launchCommand configured in .tavrin/agents.json`,
    );
  }
  // Comes before the look at the approvals, so approval can't let such a text through.
  if (!isSafeCustomLaunchCommand(command)) refuseUnsafe(name);
  const { scope, template } = consentToLaunch(boardFolderPath, entry, command);
  if (!(await isLaunchCommandApproved(consentStoreFolder, scope, template))) {
    throw new Error(
      `launchAgent: ${name}'s custom launch command is not operator-approved, so Ostrand will not run it. Approve the exact command in Settings first. This gate exists because a custom vendor command lives in the agent-writable board folder — approval is pinned outside it and re-required if the command changes. Command: ${commandPreviewOf(command)}`,
    );
  }
  // Keeps the text that was approved, so a later change to `entry` doesn't reach this launch.
  return (context) => customWake(name, command, context);
}

function customWake(name: string, command: string, context: LaunchContext): Wake {
  // The approval covers the text with its placeholders. Values arrive only now, and a title like
  // "a & b" would bring in a control character. The expanded text serves this check alone.
  if (!isSafeCustomLaunchCommand(expandLaunchCommand(command, context))) {
    throw new Error(
      `launchAgent: ${name}'s launch command, after filling in the dispatch values, contains a shell control character (one of & | ; < > \` or $(/\${ or a newline). Refusing to run it — the custom-vendor lane cannot safely pass a prompt/title that contains shell metacharacters.`,
    );
  }
  const [program = "", ...args] = launchWords(command, context);
  // Checked again after filling in, because quotes and variables can hide a program's name.
  if (!isAllowedProgram(program)) refuseUnsafe(name);
  return { program, args };
}

function refuseUnsafe(name: string): never {
  throw new Error(
    `launchAgent: ${name} has a launchCommand with a shell control character (one of & | ; < > \` or $(/\${ or a newline). Refusing to run it — a custom vendor command must be a plain "program --flags {placeholders}" line.`,
  );
}
