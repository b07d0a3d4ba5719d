/**
 * Acts that only the operator, or the console on their behalf, may claim. The lists differ on
 * purpose: each reader refuses what it would otherwise take for such an act.
 */

/**
 * In a block found on the board: no agent's return, only the trace of an act. The companion program
 * has the same list.
 */
const ACTS_THAT_ARE_NO_RETURN: ReadonlySet<string> = new Set([
  ...["create_packet", "dispatch", "accept", "close", "request_changes"],
  ...["operator_hold", "operator_release", "operator_repair_lane_control"],
  ...["operator_steer", "operator_reassign", "operator_reclaim", "operator_reclaim_result"],
  ...["gauntlet_round_opened", "gauntlet_verdict", "gauntlet_operator_verified"],
  "gauntlet_stand_down",
]);

export function isActOfOperator(action: string): boolean {
  return ACTS_THAT_ARE_NO_RETURN.has(action.toLowerCase());
}

/** In what a supervised run returns. */
const ACTS_CLOSED_TO_RUNS: ReadonlySet<string> = new Set([
  ...["accept", "accept_override", "promote", "promotion", "merge", "dispatch", "create_packet"],
  ...["release", "hold", "verify", "close", "request_changes", "operator_hold"],
  ...["operator_release", "operator_repair_lane_control", "operator_steer", "operator_reassign"],
  ...["gauntlet_round_opened", "gauntlet_verdict", "gauntlet_operator_verified"],
  ...["gauntlet_stand_down", "operator_reclaim", "operator_reclaim_result"],
  // The companion program reads this one as a lane's launch record.
  "ignition",
]);

export function isActClosedToRuns(action: string): boolean {
  const act = action.toLowerCase();
  return ACTS_CLOSED_TO_RUNS.has(act) || /^(?:operator|gauntlet)_/.test(act);
}
