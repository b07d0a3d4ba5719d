import type { CrashDiagnosis, CrashFinding, CrashFindingKind } from "../../common/boardRecord.js";
import type { BoardEffects } from "./effects.js";

export interface KeptFile {
  file: string;
  bytes: number;
  /** null: too large to be read while the lock is held. */
  sha256: string | null;
}

/** What the repair will do. */
export interface CrashRepairPlan {
  /** How many bytes of the log to keep. */
  bodyLength: number;
  /** The bytes to set aside. */
  tail: Buffer | null;
  /** Only the last line's ending is missing. */
  terminate: boolean;
  /** Where the head records belong, when they must be written again. */
  head: { chainHash: string; chainPosition: number; at: string } | null;
  /** A kept file that already holds exactly the tail. */
  reuseFile: string | null;
  /** Kept files that no repair has named yet. */
  late: KeptFile[];
}

export type PlannedCrashDiagnosis = CrashDiagnosis & { plan: CrashRepairPlan | null };
export type { CrashFinding, CrashFindingKind };

/** The caller holds the board's append lock: a healthy append looks like a crash for a moment. */
export async function diagnoseCrashLeftoversAt(
  _eventPath: string,
  _effects?: BoardEffects,
): Promise<PlannedCrashDiagnosis> {
  throw new Error("Not built yet.");
}

/** What a crash left on the board. Never waits for a writer. */
export async function diagnoseCrashLeftovers(_boardFolderPath: string): Promise<CrashDiagnosis> {
  throw new Error("Not built yet.");
}
