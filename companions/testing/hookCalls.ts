import { resolve } from "node:path";
import { inject } from "vitest";
import { runProgram } from "../../main/platform/processes.js";

/** The path of one of the built programs. */
export function builtProgram(name: string): string {
  return resolve(inject("applicationFolder"), "connect", name);
}

interface HookAnswer {
  permissionDecision: "ask" | "deny";
  permissionDecisionReason: string;
}

/**
 * Runs a hook's command as Claude Code does: through a shell, with the call as its input. Undefined
 * when the hook prints nothing, so that the call continues.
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
