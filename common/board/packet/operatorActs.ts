import type { JsonObject } from "../../lib/json.js";
import { cleanSignalAction } from "../signalText.js";
import type { AgentAttribution } from "./returns.js";
import { isTransitionVerb, PARK_VERB } from "./states.js";

/** What a signal block says of itself, or the record that was made of it. */
export type ActClaims = Readonly<JsonObject> | KnownClaims;

interface KnownClaims {
  action?: unknown;
  /** Only the block's own `agent`. Its `owner` and `reviewer` are people's roles, not its author. */
  declaredAgent?: unknown;
  state?: unknown;
  /** What a withheld return claimed. */
  originalState?: unknown;
  /** Only of a record. */
  agentAttribution?: unknown;
}

/**
 * Whether the console or the operator wrote a block, and not an agent that returns its work. Checks,
 * changes of State and notes leave a trace in the packet that looks much like a return.
 */
export function isConsoleAct(claims: ActClaims): boolean {
  const { declaredAgent, agentAttribution = DECLARED } = claims;
  const act = typeof claims.action === "string" ? cleanSignalAction(claims.action) : "";
  if (isActOfOperator(act)) return true;
  // In an agent's own files, and in what the operator pastes, the agent is known without its name.
  if (agentAttribution !== DECLARED || (declaredAgent ?? "") !== "") return false;
  const verb = act.toLowerCase();
  return verb === "verify" || verb === PARK_VERB || isTransitionVerb(verb) || isNote(claims);
}

const DECLARED: AgentAttribution = "declared";

/** The operator's note leaves the State open; a return always claims one. */
function isNote({ state, originalState = state }: ActClaims): boolean {
  return originalState === "UNKNOWN";
}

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
