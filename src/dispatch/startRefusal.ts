import { pathName } from "../lib/pathName.js";
import type { ActFailure } from "../lib/sendAct.js";

/** Why an agent can't start now, and what the operator can do about it. */
export interface StartRefusal {
  message: string;
  remedies: readonly StartRemedy[];
  /** The obstacle is gone, and the message says how. */
  isSolved?: true;
}

export type StartRemedy =
  | ({ kind: "makeRepository" } & MakeOffer)
  /** For the project, if it has a source of its own. Otherwise it becomes the default. */
  | { kind: "chooseRepository"; projectId?: string | undefined }
  /** The agent has no current instructions, or its copy is gone. A new start brings both. */
  | { kind: "startAgain" }
  | { kind: "approveCommand" }
  | { kind: "stopRun"; runId: string };

export interface MakeOffer {
  repo: string;
  hint?: string | undefined;
  /** It has already been tried. */
  again?: boolean;
}

/**
 * The refusal of the main process, which checks everything again. Null if the start failed on the
 * way, so that something may have been written.
 */
export function refusalOfFailure(
  { message, code, detail = message }: ActFailure,
  repository = "the repository",
): StartRefusal | null {
  switch (code) {
    case "RUN_COMMAND_NOT_APPROVED":
      return { message, remedies: [{ kind: "approveCommand" }] };
    case "AGENT_STILL_RUNNING":
      return { message, remedies: [{ kind: "stopRun", runId: detail }] };
    case "AGENT_NOT_STARTED":
      return { message, remedies: [{ kind: "chooseRepository" }] };
    case "WORKSPACE_NOT_MADE":
      return {
        message: `Start did not complete: Ostrand couldn’t make the isolated copy of ${pathName(repository)}, so nothing was written to the record. The reason: ${detail} Check the repository, or choose another, then start again.`,
        remedies: [{ kind: "chooseRepository" }],
      };
    default:
      return null;
  }
}
