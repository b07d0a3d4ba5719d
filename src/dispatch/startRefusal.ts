import { pathName } from "../lib/pathName.js";
import type { ActFailure } from "../lib/sendAct.js";
import type { TaskOnBoard } from "../lib/workSettings.js";

/** Why an agent can't start now, and what the operator can do about it. */
export interface StartRefusal {
  message: string;
  remedies: readonly StartRemedy[];
  /** The obstacle is gone, and the message says how. */
  isSolved?: true;
}

/** Nothing was started. Without a refusal, the operator changed his mind and needs no explanation. */
export interface NoStart {
  ok: false;
  refusal: StartRefusal | null;
}

/** A text alone is a refusal that nothing here helps against. */
export function noStart(why: StartRefusal | string | null): NoStart {
  const refusal = typeof why === "string" ? { message: why, remedies: [] } : why;
  return { ok: false, refusal };
}

export type StartRemedy =
  | ({ kind: "makeRepository" } & MakeOffer)
  | ChooseRemedy
  /** The agent has no current instructions, or its copy is gone. A new start brings both. */
  | { kind: "startAgain" }
  | { kind: "approveCommand" }
  | { kind: "stopRun"; runId: string };

export interface ChooseRemedy {
  kind: "chooseRepository";
  /** The project that has it as its source. Otherwise it becomes the task's, and the default. */
  projectId?: string | undefined;
  task?: TaskOnBoard;
}

export interface MakeOffer {
  repo: string;
  hint?: string | undefined;
  /** What the operator can do instead. */
  choose: readonly ChooseRemedy[];
  /** It has already been tried. */
  again?: boolean;
}

/**
 * The refusal of the main process, which checks everything again. Null if the start failed on the
 * way, so that something may have been written.
 */
export function refusalOfFailure(
  { message, code, detail = message }: ActFailure,
  repository: string | undefined,
  choose: readonly ChooseRemedy[],
): StartRefusal | null {
  switch (code) {
    case "RUN_COMMAND_NOT_APPROVED":
      return { message, remedies: [{ kind: "approveCommand" }] };
    case "AGENT_STILL_RUNNING":
      return { message, remedies: [{ kind: "stopRun", runId: detail }] };
    case "AGENT_NOT_STARTED":
      return { message, remedies: choose };
    case "WORKSPACE_NOT_MADE":
      return {
        message: `Start did not complete: Ostrand couldn’t make the isolated copy of ${pathName(repository ?? "the repository")}, so nothing was written to the record. The reason: ${detail} Check the repository${choose.length > 0 ? ", or choose another," : ""} then start again.`,
        remedies: choose,
      };
    default:
      return null;
  }
}
