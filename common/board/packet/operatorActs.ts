import type { JsonObject } from "../../lib/json.js";
import { cleanSignalAction } from "../../lib/signalText.js";
import type { AgentAttribution } from "./returns.js";
import { isTransitionVerb, PARK_VERB } from "./states.js";

/** The members of a signal block, or of the record that was made of it. */
export type ActClaims = Readonly<JsonObject> | KnownClaims;

interface KnownClaims {
  action?: unknown;
  /**
   * Only the block's own `agent` member. `owner` and `reviewer` name people's roles, not the
   * author.
   */
  declaredAgent?: unknown;
  state?: unknown;
  /** The State that a withheld return claimed. */
  originalState?: unknown;
  /** Present only in a record. */
  agentAttribution?: unknown;
}

/**
 * Whether the console or the operator wrote a signal block, rather than an agent that returns work.
 * Checks, State changes and notes leave blocks in the packet that look much like a return.
 */
export function isConsoleAct(claims: ActClaims): boolean {
  const { declaredAgent, agentAttribution = DECLARED } = claims;
  const act = typeof claims.action === "string" ? cleanSignalAction(claims.action) : "";
  if (isActOfOperator(act)) return true;
  // In an agent's own files and in text that the operator pastes, the agent is known even if the
  // block doesn't name it.
  if (agentAttribution !== DECLARED || (declaredAgent ?? "") !== "") return false;
  const verb = act.toLowerCase();
  return verb === "verify" || verb === PARK_VERB || isTransitionVerb(verb) || isNote(claims);
}

const DECLARED: AgentAttribution = "declared";

/** The operator's notes leave the State open, while a return always claims one. */
function isNote({ state, originalState = state }: ActClaims): boolean {
  return originalState === "UNKNOWN";
}

/**
 * Actions that only the operator, or the console for the operator, may claim. The lists differ on
 * purpose: each reader refuses those that it would otherwise mistake for the real action.
 */

/**
 * In a block found on the board, these are traces of an action and never an agent's return. The
 * companion program has the same list.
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

/** Refused in what a supervised run returns. */
const ACTS_CLOSED_TO_RUNS: ReadonlySet<string> = new Set([
  ...["accept", "accept_override", "promote", "promotion", "merge", "dispatch", "create_packet"],
  ...["release", "hold", "verify", "close", "request_changes", "operator_hold"],
  ...["operator_release", "operator_repair_lane_control", "operator_steer", "operator_reassign"],
  ...["gauntlet_round_opened", "gauntlet_verdict", "gauntlet_operator_verified"],
  ...["gauntlet_stand_down", "operator_reclaim", "operator_reclaim_result"],
  // The companion program treats this one as the record of a lane's launch.
  "ignition",
]);

export function isActClosedToRuns(action: string): boolean {
  const act = action.toLowerCase();
  return ACTS_CLOSED_TO_RUNS.has(act) || /^(?:operator|gauntlet)_/.test(act);
}
