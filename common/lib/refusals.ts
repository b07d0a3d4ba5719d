import { isTextList, membersOf } from "./json.js";

/**
 * Refusals to which the page reacts in a special way. The operator reads the sentence, and the page
 * goes by the code. A refused action has put nothing on the board's record.
 */
const REFUSAL_CODES = [
  /**
   * Another program is writing to the record. `detail`: the system's error code if it refused the
   * lock file.
   */
  "EVENT_LOCK_BUSY",
  /** The task's State doesn't allow the action. `detail`: that State. */
  "ILLEGAL_TRANSITION",
  /** The action needs a reference to evidence, and the packet has none. */
  "EVIDENCE_MISSING",
  /** The lane is held, belongs to another agent, or can't be judged. */
  "LANE_REFUSED",
  /**
   * The work failed the gate, but the operator may give a reason and override it. `detail`: what is
   * wrong with the work.
   */
  "WORK_NOT_VERIFIED",
  /** The agent's folder or repository overlaps the board, or its copy is that of another board. */
  "AGENT_NOT_STARTED",
  /** The isolated copy couldn't be made. `detail`: the reason. */
  "WORKSPACE_NOT_MADE",
  /**
   * The lane's agent is still running from an earlier start of the application. `detail`: the id of
   * its run.
   */
  "AGENT_STILL_RUNNING",
  /** The board declares a command for the agent that the operator hasn't approved. */
  "RUN_COMMAND_NOT_APPROVED",
  /** Both sides changed the same lines. `files`: the files concerned. */
  "MERGE_CONFLICT",
  /**
   * The operator has to do something in his repository before it can take a merge. If he gave a reason
   * for the merge, that may be on the record already. `files`: what he has edited there, if he is to
   * commit it. `detail`: the command that does, unless it would commit something else too.
   */
  "REPOSITORY_NOT_READY",
  "UNKNOWN_AGENT",
  "NO_LAUNCH_COMMAND",
] as const;

type RefusalCode = (typeof REFUSAL_CODES)[number];

export interface Refusal {
  code: RefusalCode;
  /** The part of the sentence that the page shows or evaluates separately. */
  detail?: string;
  /** The files concerned. */
  files?: readonly string[];
}

/** An error that the main process throws. The page receives one with the same code and detail. */
export class RefusalError extends Error implements Refusal {
  readonly files?: readonly string[];

  constructor(
    readonly code: RefusalCode,
    message: string,
    readonly detail?: string,
    { files, ...options }: ErrorOptions & Pick<Refusal, "files"> = {},
  ) {
    super(message, options);
    if (files) this.files = files;
  }
}

/** Null for an error without a known code. */
export function refusalOf(error: unknown): Refusal | null {
  const { code, detail, files } = membersOf(error);
  const known = REFUSAL_CODES.find((each) => each === code);
  if (known === undefined) return null;
  return {
    code: known,
    ...(typeof detail === "string" && { detail }),
    ...(isTextList(files) && { files }),
  };
}
