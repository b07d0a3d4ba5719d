import { isTextList, membersOf } from "./json.js";

/**
 * Refusals that the page answers in a way of its own. The sentence is for the operator; the page
 * goes by the code. After each of them the refused act has put nothing on the board's record.
 */
const REFUSAL_CODES = [
  /** Another program writes the record. `detail`: the disk's code, when it refused the lock file. */
  "EVENT_LOCK_BUSY",
  /** The task's State doesn't allow the act. `detail`: that State. */
  "ILLEGAL_TRANSITION",
  /** The act needs a reference to evidence, and the packet has none. */
  "EVIDENCE_MISSING",
  /** The lane is held, has another agent, or can't be judged. */
  "LANE_REFUSED",
  /** An override reason would let the act through. `detail`: what speaks against the work. */
  "WORK_NOT_VERIFIED",
  /** The agent's folder or repository overlaps the board. */
  "AGENT_NOT_STARTED",
  /** The isolated copy couldn't be made. `detail`: why. */
  "WORKSPACE_NOT_MADE",
  /** The lane's agent lives on from an earlier start of the application. `detail`: its run's id. */
  "AGENT_STILL_RUNNING",
  /** The board declares the agent's command, and the operator hasn't approved this one. */
  "RUN_COMMAND_NOT_APPROVED",
  /** Both sides changed the same lines. `files`: where. */
  "MERGE_CONFLICT",
  "UNKNOWN_AGENT",
  "NO_LAUNCH_COMMAND",
] as const;

type RefusalCode = (typeof REFUSAL_CODES)[number];

export interface Refusal {
  code: RefusalCode;
  /** The part of the sentence that the page shows or judges by itself. */
  detail?: string;
  /** The files that it is about. */
  files?: readonly string[];
}

/** Thrown in the main process, it reaches the page as an error with the same code and detail. */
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

/** Null: an error that has only its sentence. */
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
