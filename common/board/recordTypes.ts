import type { TypedLine } from "../lib/typedLine.js";

/**
 * Every type of record that a board's log can hold. Only these can be appended, and a comparison
 * with a misspelt one doesn't compile.
 */
export type RecordType = ConsoleRecordType | CompanionRecordType;

/** The folder of `main/` that writes each type stands in brackets. */
type ConsoleRecordType =
  // A packet was dispatched to an agent; `pin` describes its copy (board/dispatch).
  | "dispatch"
  // The checks and path rules ran on returned work (board/acceptance).
  | "verify"
  // The operator accepted work that had passed its checks (board/acts).
  | "accept"
  // The operator accepted work that had not, for a `reason` (board/acts).
  | "accept_override"
  // The operator sent a return back to its agent, for a `reason` (board/acts).
  | "request_changes"
  // The operator has a lane merged that didn't pass, for a `reason` (board/acceptance).
  | "promotion_override"
  // A lane's branch was merged into its repository (board/acceptance).
  | "promotion"
  // An agent returned work, on the board or pasted by the operator (board/returns).
  | "agent_signal"
  // A report in a report folder claims a return; it is evidence only (board/returns).
  | "report_evidence"
  // A lane was held or released, see `action` (board/acts, tool server).
  | "operator_lane_control"
  // Holds and releases that didn't validate were replaced (board/acts).
  | "operator_lane_control_repair"
  // A lane was steered or given to another agent, see `action` (board/acts).
  | "operator_lane_command"
  // An agent is reminded of a decision with its next dispatch (board/lanes).
  | "system_lane_command"
  // A referee compared a return with the recorded decisions (board/lanes).
  | "system_evidence"
  // A step of a lane's adversarial review, see `action` (board/acts).
  | "operator_gauntlet"
  // The operator called off a lane's adversarial review (board/acts).
  | "operator_gauntlet_standdown"
  // An agent was started in a window of its own (agents).
  | "agent_wake"
  // An entry of the agents registry changed (agents).
  | "agent_config"
  // The built-in entries of the agents registry were restored (agents).
  | "agent_registry_repair"
  // An entry of the access registry changed (agents).
  | "access_config"
  // The board's guard rules changed (guard).
  | "guard_settings"
  // The log was repaired after a crash, or a stale lock cleared, see `action` (record).
  | "operator_maintenance"
  // What a reclaim of leftovers will end and delete, then what it did, see `action` (runs).
  | "operator_reclaim"
  // A dispute was filed (authority).
  | "dispute_filed"
  // A dispute was resolved (authority).
  | "resolution_recorded"
  // The operator overrode the answer to a question (authority).
  | "operator_override_filed"
  // A signed acceptance; signing is switched off in this build (authority).
  | "operator_acceptance"
  // A post to a chat was approved, then sent; switched off in this build (board).
  | "external_post";

/** Written only by the companion program that is named in brackets. */
type CompanionRecordType =
  // A tool call was refused or needs the operator, see `decision` (command guard).
  | "guard"
  // Coding tools were connected to the board (connection helper).
  | "tools_connected"
  // An editor opened a governed session with an agent (editor relay).
  | "acp.session_new"
  // A turn of such a session ended (editor relay).
  | "acp.turn_end";

/** A line of the log as it was read. Other programs and later versions write to it too. */
export type RecordLine = TypedLine<RecordType>;
