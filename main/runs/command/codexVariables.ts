import { startsCodex } from "../../agents/agentProcess.js";
import { tomlText } from "../../agents/codexPermissions.js";
import { type HeadlessCommand, withCodexOptions } from "./headlessCommand.js";

/** With these, Python and a shell's settings load files from the copy, where the agent can write. */
const LEAD_TO_COPY = ["PYTHONPATH", "VIRTUAL_ENV", "CORVANE_COPY", "CORVANE_REPOSITORY"];

/** Such a shell runs the system's `/etc/profile`, which can set the search path anew. */
const NO_LOGIN_SHELL = ["-c", "allow_login_shell=false"];

/**
 * Codex also starts programs outside of its sandbox: the operator's shell, his hooks and `notify`. So
 * only the commands inside get the variables that lead to the copy.
 */
export function withVariablesInside(
  command: HeadlessCommand,
  environment: NodeJS.ProcessEnv,
): { command: HeadlessCommand; environment: NodeJS.ProcessEnv } {
  if (!startsCodex(command.cmd)) return { command, environment };
  const outside = { ...environment };
  const inside: string[] = [];
  for (const name of LEAD_TO_COPY) {
    const value = environment[name];
    delete outside[name];
    if (value) inside.push("-c", `shell_environment_policy.set.${name}=${tomlText(value)}`);
  }
  return {
    command: withCodexOptions(command, [...NO_LOGIN_SHELL, ...inside]),
    environment: outside,
  };
}
