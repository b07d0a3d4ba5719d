/*
 * Replays short chains of board records and checks whether a task's accept still stands, is
 * outdated or is gone. The constants are single records, and small helpers copy a check with
 * another commit, copy or state of its changes. Each table row lists what follows the first
 * dispatch to codex, and the order within a row matters, because each record is judged against the
 * accept that the earlier ones left.
 */
import { expect, test } from "vitest";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import { chainOf, dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { acceptedTasksOf, acceptsOf } from "./acceptedTasks.js";
import { noteFoundMerge } from "./foundMerges.js";

const TASK = "TASK-0007";
const event = (type: string, facts: object = {}) => ({ id: type, type, taskId: TASK, ...facts });

const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
const returned = event("agent_signal", { agent: "codex", state: "RETURNED" });
const withheld = { ...returned, state: NEEDS_OPERATOR, originalState: "RETURNED" };
/**
 * With acceptLeavesRecord set, a passed check doesn't stand for an accept itself. It names no
 * commit, so it can't show either that the copy holds other work.
 */
const checked = event("verify", {
  ...{ checkCount: 1, failCount: 0, infraCount: 0, allPassed: true, policyAllowed: true },
  ...{ pinStatus: "intact", pinDetails: [], acceptLeavesRecord: true },
});
/**
 * Without the flag, a passed check counts as the accept, and a later failed check or a new return
 * removes it altogether.
 */
const checkedBefore = { ...checked, acceptLeavesRecord: undefined };
const failed = { ...checked, failCount: 1 };
/**
 * The default copy is the one pinned in the first dispatch. A check of any other copy is no
 * evidence about the accepted work.
 */
const on = (verify: object, workspaceHead: string, workspace = "/copies/codex") => ({
  ...verify,
  ...{ workspaceHead, workspace },
});
/**
 * At an unchanged commit, only the step from clean to dirty ends an accept. Work accepted while
 * dirty may be checked dirty again.
 */
const clean = (verify: object) => ({ ...verify, workspaceClean: true });
const dirty = (verify: object) => ({ ...verify, workspaceClean: false });
const accept = event("accept", { agent: "codex" });
/**
 * It names no agent, so the accept awaits every agent that was sent the task so far, and sending
 * any of them back ends it.
 */
const override = event("accept_override");
const promotion = event("promotion", { agent: "codex" });
const sentBack = event("request_changes");
const sentBackTo = (agent: string) => ({ ...sentBack, agent });
/**
 * A dispatch with startedFrom drops the accept at once, so even a passed check afterwards doesn't
 * bring it back.
 */
const startedAgain = dispatchOf(TASK, "codex", { id: "d-2", startedFrom: "DEFERRED" });
/**
 * This one keeps the accept but marks it as sent again, so a failed check now ends it even if no
 * commit is known.
 */
const sentAgain = { ...dispatch, id: "d" };
const toClaude = dispatchOf(TASK, "claude", { id: "d-3" });
const moved = event("operator_lane_command", { fromAgent: "codex", toAgent: "claude" });
/**
 * Claude's return is only a note unless the accept awaits claude. After an override it is awaited
 * only if the task was sent to it before.
 */
const byClaude = { ...returned, agent: "Claude", declaredAgent: "Claude" };

// The accept takes its commit from the last check of the copy. With checks at "a" and then "b"
// around it, "a" differs from "b" and the accept ends. With both checks after it, it has no commit
// to compare, so it stands.
test.each<[string, boolean, object[]]>([
  ["checked, and not accepted", false, [returned, checked]],
  ["accepted", true, [returned, checked, accept]],
  ["accepted, then returned again", false, [accept, returned]],
  ["accepted, then returned without a name", false, [accept, { ...returned, agent: "agent" }]],
  ["accepted, then returned by nobody knows whom", true, [accept, withheld]],
  ["accepted, then noted by a stranger", true, [accept, byClaude]],
  ["accepted over a red gate, then noted by a stranger", true, [override, byClaude]],
  ["accepted for one of two agents", true, [toClaude, accept, byClaude]],
  ["accepted, then given to another agent too", true, [accept, toClaude, byClaude]],
  ["accepted, then started again and checked", false, [accept, startedAgain, failed, checked]],
  ["accepted, then noted by the operator", true, [accept, { ...returned, action: "accept" }]],
  ["accepted, then sent back", false, [accept, sentBackTo("codex")]],
  ["accepted, then sent back to nobody named", false, [accept, sentBack]],
  ["accepted, with another agent's work sent back", true, [toClaude, accept, sentBackTo("claude")]],
  ["accepted, then sent back under a new id", false, [accept, sentBackTo("codex-2")]],
  ["accepted for nobody named, then sent back", false, [toClaude, override, sentBackTo("claude")]],
  ["accepted, then checked in vain", true, [accept, failed]],
  [
    "accepted, then checked in vain on a new commit",
    false,
    [on(checked, "a"), accept, on(failed, "b")],
  ],
  [
    "accepted, then checked while git couldn't tell the commit",
    true,
    [on(checked, "a"), accept, { ...failed, workspace: "/copies/codex" }],
  ],
  ["accepted, then checked on a new commit", false, [on(checked, "a"), accept, on(checked, "b")]],
  ["accepted, then checked as it was", true, [on(checked, "a"), accept, on(checked, "a")]],
  [
    "accepted, then checked with uncommitted changes",
    false,
    [clean(on(checked, "a")), accept, dirty(on(checked, "a"))],
  ],
  [
    "accepted with uncommitted changes, then checked with them",
    true,
    [dirty(on(checked, "a")), accept, dirty(on(checked, "a"))],
  ],
  [
    "accepted with uncommitted changes, then checked once they were committed",
    false,
    [dirty(on(checked, "a")), accept, clean(on(checked, "b"))],
  ],
  ["accepted before its first check", true, [accept, on(checked, "a"), on(checked, "b")]],
  [
    "accepted at another commit than was checked, then checked there",
    true,
    [on(checked, "a"), { ...override, agent: "codex", workspaceHead: "b" }, on(checked, "b")],
  ],
  [
    "accepted at a commit that was never checked, then checked on the next one",
    false,
    [{ ...override, agent: "codex", workspaceHead: "a" }, on(checked, "b")],
  ],
  [
    "accepted for nobody named, then checked on a new commit",
    false,
    [on(checked, "a"), override, on(checked, "b")],
  ],
  ["accepted, then checked in vain as it was", true, [on(checked, "a"), accept, on(failed, "a")]],
  [
    "accepted, then checked in vain in another copy",
    true,
    [on(checked, "a"), accept, on(failed, "b", "/copies/claude")],
  ],
  [
    "merged, then checked on a new commit",
    true,
    [on(checked, "a"), accept, promotion, on(checked, "b")],
  ],
  [
    "merged, then checked in vain on a new commit",
    true,
    [on(checked, "a"), accept, promotion, on(failed, "b")],
  ],
  ["accepted, then given to another agent", false, [accept, moved]],
  ["accepted, then sent out again and checked in vain", false, [accept, sentAgain, failed]],
  ["accepted, then sent out again and checked", true, [accept, sentAgain, checked]],
  ["accepted over a red gate", true, [returned, failed, override]],
  ["merged alone", true, [returned, promotion]],
  ["merged, with a word of thanks", true, [accept, promotion, returned, byClaude]],
  ["merged, then sent back", false, [accept, promotion, sentBack]],
  [
    "merged, with another agent's work sent back",
    true,
    [toClaude, accept, promotion, sentBackTo("claude")],
  ],
  ["merged, then given to its agent again", false, [promotion, sentAgain, returned]],
  ["checked before accepts were recorded", true, [returned, checkedBefore]],
  ["checked then, and returned again", false, [checkedBefore, returned]],
  ["checked then, and sent back", false, [toClaude, checkedBefore, sentBackTo("claude")]],
  ["checked then, and in vain now", false, [checkedBefore, failed]],
])("a task that was %s counts as accepted: %s", (_case, counts, later) => {
  expect(acceptedTasksOf(chainOf(dispatch, ...later)).has(TASK)).toBe(counts);
});

// False covers two outcomes here: a new accept or merge replaced the outdated one, or sending the
// work back deleted it.
test.each<[string, boolean, object[]]>([
  ["checked on a new commit", true, [on(checked, "b")]],
  ["returned again", true, [returned]],
  ["returned again and accepted again", false, [returned, accept]],
  ["returned again and merged", false, [returned, promotion]],
  ["sent back", false, [sentBack, returned]],
  ["returned again and sent back", false, [returned, sentBackTo("codex")]],
  ["returned again, with another agent's work sent back", true, [returned, sentBackTo("claude")]],
])("an accept is outdated once its work was %s: %s", (_case, counts, later) => {
  // Claude must have been sent the task first, or sending its work back would be taken for codex
  // under a new id and would delete the accept.
  const records = chainOf(dispatch, toClaude, on(checked, "a"), accept, ...later);
  expect(acceptsOf(records).outdated.has(TASK)).toBe(counts);
});

test("work that was merged alone is told from work that was accepted before", () => {
  const taken = (...later: object[]) => acceptedTasksOf(chainOf(dispatch, ...later)).get(TASK);
  // A merge with no accept before it begins one of its own, marked byMerge. After an accept, it
  // only changes the fate of the one that stands.
  expect(taken(returned, promotion)).toMatchObject({ fate: { kind: "merged" }, byMerge: true });
  expect(taken(returned, accept, promotion)?.byMerge).toBeUndefined();
});

test("what an agent returns after it got merged work again isn't merged", () => {
  const asked = { ...returned, state: "BLOCKED" };
  // The merge stops awaiting codex, and only the second dispatch makes it awaited again. Without
  // that, its question would be a mere note and the work would stay merged.
  const { outdated } = acceptsOf(chainOf(dispatch, promotion, sentAgain, asked));
  expect(outdated.get(TASK)?.fate).toEqual({ kind: "waits" });
});

test("work that the operator merged by hand tells when that was found", async () => {
  const records = chainOf(dispatch, returned, accept);
  // A function, because the same records must be walked again after the merge is noted. Nothing in
  // the chain itself changes.
  const foundAt = () => acceptedTasksOf(records).get(TASK)?.foundAt;
  expect(foundAt()).toBeUndefined();
  // The last record is the accept, so the merge is noted under the hash of the very entry that
  // begins it.
  await noteFoundMerge(records.at(-1)?.chainHash ?? "");
  expect(foundAt()).toMatch(/^20/);
});
