/**
 * The start brake refuses new agents on a board once the tokens used there reach the operator's
 * ceiling. "Budget" in a name means this brake, and "burn" the measured usage.
 */

/** Refusals refer the operator to this place, so it must match the titles on the settings page. */
export const START_BRAKE_SETTING_PATH = "Settings → Usage & billing → Start brake";

/** The brake in force, and any problem with its file. */
export interface StartBrake {
  /** In tokens; 0 means no brake. */
  ceiling: number;
  /** Why the brake ends with this session of the application. */
  notStored?: string;
  /** Why the stored brake isn't in force: the file that can't be read. */
  unreadable?: string;
}

/** Set when a running agent's usage reached the brake. New starts then wait for the operator. */
export interface UsageHold {
  /** The ceiling that was in force at that time. */
  ceiling: number;
  /** The board's measured usage at that time. */
  observedTokens: number;
  runId: string;
  agent: string;
  taskId: string;
  at: string;
}

/**
 * The measured token usage of a board. Real usage may be higher, since not every agent reports it.
 */
export interface BoardBurn {
  measuredTokens: number;
  runsMeasured: number;
  runsWithUnknownCost: number;
  unknownByAgent: Record<string, number>;
  runLogDir: "present" | "absent" | "unreadable";
  startsHeldByRunningUsage: UsageHold | null;
}

export interface BoardUsage extends BoardBurn {
  /** 0 means no brake. */
  ceiling: number;
}
