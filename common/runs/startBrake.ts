/**
 * The start brake refuses new agents on a board once the tokens used there reach the operator's
 * ceiling. "Budget" in a name means this brake, and "burn" the measured usage.
 */

/** Refusals send the operator to this place; the settings page's titles have to match it. */
export const START_BRAKE_SETTING_PATH = "Settings → Usage & billing → Start brake";

/** The brake in force, and what is wrong with its file. */
export interface StartBrake {
  /** Tokens; 0: no brake. */
  ceiling: number;
  /** Why the application's next start won't know it. */
  notStored?: string;
  /** Why the stored one isn't in force: which file can't be read. */
  unreadable?: string;
}

/** A running agent's report brought its board to the brake: new starts wait for the operator. */
export interface UsageHold {
  /** In force when it was crossed. */
  ceiling: number;
  /** The board's recognised usage at that moment. */
  observedTokens: number;
  runId: string;
  agent: string;
  taskId: string;
  at: string;
}

/** The recognised token usage of a board: a lower bound, since not every agent reports it. */
export interface BoardBurn {
  measuredTokens: number;
  runsMeasured: number;
  runsWithUnknownCost: number;
  unknownByAgent: Record<string, number>;
  runLogDir: "present" | "absent" | "unreadable";
  startsHeldByRunningUsage: UsageHold | null;
}

export interface BoardUsage extends BoardBurn {
  /** 0: no brake. */
  ceiling: number;
}
