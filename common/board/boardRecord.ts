import type { JsonValue } from "../lib/json.js";
import type { RecordLine } from "./recordTypes.js";

/**
 * One validated line of the board's record. Its members depend on its `type`, and readers must
 * check their values. The whole object is frozen.
 */
export type BoardEventRecord = RecordLine & {
  readonly chainPrev: string | null;
  readonly chainHash: string;
};

/** The result of a chain check, as shown to the operator. */
export interface EventChainCheck {
  /** The records verify and the head records agree with them. */
  valid: boolean;
  /**
   * The records themselves verify. If `valid` is false nevertheless, only the end of the record is
   * unproven; nothing suggests that an entry was altered.
   */
  recordsValid: boolean;
  /** How many records were verified. This is the only count to show to the operator. */
  checked: number;
  /** Non-empty lines of the log, including those written before the chain began. */
  length: number;
  /**
   * Index of the first bad line among the non-empty lines, counted from zero. Equals `length` when
   * only the head records disagree.
   */
  brokenAt: number | null;
  /** Tasks were started on this board that its record doesn't know. */
  lacksStartedTasks?: true;
}

/** The result of a check that the operator asked for. */
export interface RequestedChainCheck extends EventChainCheck {
  /** The last line of the log is incomplete. */
  lastWriteUnfinished: boolean;
}

/** The current state of a board's append lock. */
export interface EventLockDiagnosis {
  locked: boolean;
  pid: number | null;
  acquiredAt: string | null;
  /** Null when this machine can't tell. */
  holderAlive: boolean | null;
  unreadable: boolean;
  /** Clearing the lock needs the operator's confirmation. */
  needsConfirmation: boolean;
  note: string;
}

export type ClearLockResult =
  { ok: true } | { ok: false; reason: string; needsConfirmation?: true };

/** The result of saving a copy of the page's state on the board. */
export type SidecarSaveResult = { ok: true } | { ok: false; reason: string };

export type CrashFindingKind =
  | "torn_tail"
  | "unterminated_last_line"
  | "local_anchor_behind"
  | "local_anchor_unreadable"
  | "local_anchor_missing"
  | "guard_anchor_behind"
  | "guard_anchor_unreadable"
  | "guard_anchor_missing"
  | "unrecorded_quarantine";

export interface CrashFinding {
  kind: CrashFindingKind;
  detail: string;
}

/** The damage that a crash left on the board's record. */
export interface CrashDiagnosis {
  state: "clean" | "repairable" | "not_repairable" | "busy";
  findings: CrashFinding[];
  summary: string;
  /** Set only when `state` is "busy". */
  reason?: "writer" | "wedged" | "unknown" | "lock_unavailable";
}

export type CrashRepairResult =
  | { ok: true; repaired: CrashFindingKind[]; quarantineFile: string | null; summary: string }
  | { ok: false; reason: string }
  | { ok: false; incomplete: true; quarantineFile: string | null; reason: string };

/**
 * The record of a project's ground truth that a companion program keeps, with the result of
 * checking its log.
 */
export interface ProjectTruthRead {
  present: boolean;
  truth: JsonValue;
  chain: TruthLogCheck;
  recordVsChain?: "matches" | "differs" | "not-chained" | "unreadable";
}

export interface TruthLogCheck {
  verified: boolean;
  length: number;
  /** Counted from one. */
  brokenAt?: number;
  why?: string;
}

/** The folder that was created for the operator's first board. */
export type DefaultBoardAnswer =
  { ok: true; folder: string } | { ok: false; folder: ""; error: string };
