import { resolve } from "node:path";
import { inject } from "vitest";
import { runProgram } from "../../main/platform/processes.js";

/** One of the programs as it was built. */
export function builtProgram(name: string): string {
  return resolve(inject("applicationFolder"), "connect", name);
}

interface HookAnswer {
  permissionDecision: "ask" | "deny";
  permissionDecisionReason: string;
}

/**
 * Runs a hook's command as Claude Code does, by a shell and with the call on its input. Undefined:
 * it said nothing, and the call goes on.
 */
export async function askHook(
  command: string,
  input: object | string,
  environment: NodeJS.ProcessEnv,
): Promise<HookAnswer | undefined> {
  const text = typeof input === "string" ? input : JSON.stringify(input);
  const { end, stdout, stderr } = await runProgram("sh", ["-c", command], {
    input: text,
    environment,
    folder: "/",
  });
  if (end.kind !== "exited" || end.code !== 0) throw new Error(`${end.kind}: ${stderr.text}`);
  return stdout.text === "" ? undefined : JSON.parse(stdout.text).hookSpecificOutput;
}
