import type { JsonValue } from "../lib/json.js";
import type { RecordLine } from "./records.js";

/**
 * One validated line of the board's record. Which members it has depends on its `type`; what one
 * of them holds is for its reader to test. It is frozen, with everything in it.
 */
export type BoardEventRecord = RecordLine & {
  readonly chainPrev: string | null;
  readonly chainHash: string;
};

/** The answer of a chain check, as it is shown to the operator. */
export interface EventChainCheck {
  /** The records verify, and the head records agree with them. */
  valid: boolean;
  /**
   * The records themselves verify. When `valid` is false all the same, it is only unproven where
   * the record ends; nothing says that an entry was altered.
   */
  recordsValid: boolean;
  /** How many records were verified: the only count to show to a person. */
  checked: number;
  /** Non-empty lines of the log, those from before the chain included. */
  length: number;
  /** Counted from zero among the non-empty lines; `length` when only the head records disagree. */
  brokenAt: number | null;
}

/** The answer when somebody asked for the check. */
export interface RequestedChainCheck extends EventChainCheck {
  /** The log ends in a line that was cut off. */
  lastWriteUnfinished: boolean;
}

/** What a board's append lock looks like right now. */
export interface EventLockDiagnosis {
  locked: boolean;
  pid: number | null;
  acquiredAt: string | null;
  /** null: it can't be judged from here. */
  holderAlive: boolean | null;
  unreadable: boolean;
  /** A Clear would ask the operator to confirm. */
  needsConfirmation: boolean;
  note: string;
}

export type ClearLockResult =
  { ok: true } | { ok: false; reason: string; needsConfirmation?: true };

/** Of the files in which a board holds a copy of what the page knows. */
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

/** What a crash left on the board's record. */
export interface CrashDiagnosis {
  state: "clean" | "repairable" | "not_repairable" | "busy";
  findings: CrashFinding[];
  summary: string;
  /** Only when `state` is busy. */
  reason?: "writer" | "wedged" | "unknown" | "lock_unavailable";
}

export type CrashRepairResult =
  | { ok: true; repaired: CrashFindingKind[]; quarantineFile: string | null; summary: string }
  | { ok: false; reason: string }
  | { ok: false; incomplete: true; quarantineFile: string | null; reason: string };

/** The companion's record of a project's ground truth, with what its log says about it. */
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

/** The folder that was made for a first board. */
export type DefaultBoardAnswer =
  { ok: true; folder: string } | { ok: false; folder: ""; error: string };
