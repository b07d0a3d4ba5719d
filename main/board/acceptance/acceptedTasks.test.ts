import { expect, test } from "vitest";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import { chainOf, dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { acceptedTasksOf } from "./acceptedTasks.js";

const TASK = "TASK-0007";
const event = (type: string, facts: object = {}) => ({ id: type, type, taskId: TASK, ...facts });

const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
const returned = event("agent_signal", { agent: "codex", state: "RETURNED" });
const withheld = { ...returned, state: NEEDS_OPERATOR, originalState: "RETURNED" };
const checked = event("verify", {
  ...{ checkCount: 1, failCount: 0, infraCount: 0, allPassed: true, policyAllowed: true },
  ...{ pinStatus: "intact", pinDetails: [], acceptLeavesRecord: true },
});
const checkedBefore = { ...checked, acceptLeavesRecord: undefined };
const failed = { ...checked, failCount: 1 };
const accept = event("accept", { agent: "codex" });
const override = event("accept_override");
const promotion = event("promotion", { agent: "codex" });
const sentBack = event("request_changes");

test.each<[string, boolean, object[]]>([
  ["checked, and not accepted", false, [returned, checked]],
  ["accepted", true, [returned, checked, accept]],
  ["accepted, then returned again", false, [accept, returned]],
  ["accepted, then returned by somebody else", true, [accept, withheld]],
  ["accepted, then noted by the operator", true, [accept, { ...returned, action: "accept" }]],
  ["accepted, then sent back", false, [accept, sentBack]],
  ["accepted, then checked in vain", true, [accept, failed]],
  ["accepted over a red gate", true, [returned, failed, override]],
  ["merged alone", true, [returned, promotion]],
  ["checked before accepts were recorded", true, [returned, checkedBefore]],
  ["checked then, and returned again", false, [checkedBefore, returned]],
  ["checked then, and in vain now", false, [checkedBefore, failed]],
])("a task that was %s counts as accepted: %s", (_case, counts, later) => {
  expect(acceptedTasksOf(chainOf(dispatch, ...later)).has(TASK)).toBe(counts);
});
