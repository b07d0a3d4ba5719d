/*
 * Runs `isConsoleAct` on bare claim objects, which may lack any member, and checks whether it sees
 * the console's words or an agent's return.
 */
import { expect, it } from "vitest";
import { isConsoleAct } from "./operatorActs.js";

// The dispatch passes although it names an agent, because the operator's own actions are tested
// before attribution.
it.each([
  ["a dispatch, which names the agent", { action: "dispatch", declaredAgent: "codex" }, true],
  ["checks", { action: "verify", state: "RETURNED" }, true],
  ["an escalation", { action: "\u200bEscalate", state: "BLOCKED" }, true],
  ["a withheld park", { action: "operator_parked", originalState: "DEFERRED" }, true],
  ["a note", { action: "comment", state: "UNKNOWN" }, true],
  ["a return without a name", { action: "mended", state: "RETURNED" }, false],
  ["a review by an agent", { action: "verify", declaredAgent: "claude", state: "BLOCKED" }, false],
  ["a return in an agent's file", { action: "block", agentAttribution: "dispatch_path" }, false],
])("tells the console's own words from a return: %s", (_, claims, own) => {
  expect(isConsoleAct(claims)).toBe(own);
});
