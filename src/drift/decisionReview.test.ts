/*
 * Checks how decisions get their labels while a return waits for review, and how a referee check
 * run on request is recorded. Two builders supply a decision and a verdict with defaults, so a
 * test spells out just the fields it turns on. The label tests send decisions, a return text and a
 * verdict through labelReviewDecisions and look at label, provenance and summary. The last test
 * hands the target from refereeTargetOf to runRefereeOnRequest with a mocked bridge, whose queued
 * answers are used up in order.
 */
import { expect, it, vi } from "vitest";
import type { CanonDecision } from "../../common/board/canon.js";
import type { AutoRefereeVerdict } from "../../common/board/opsSnapshot.js";
import type { DriftCompareResult } from "../../common/hosted/referee.js";
import {
  labelReviewDecisions,
  refereeForReturn,
  refereeLineOf,
  reviewDecisionSummary,
  reviewDecisionsOf,
} from "./decisionReview.js";
import { refereeTargetOf, runRefereeOnRequest } from "./referee/refereeOnRequest.js";

const PACKET = `## Scope
- Don't do: add a new dependency to the build
- Don't do: touch the schema files
## Acceptance
- The list is sorted`;

function decision(id: string, decisionText: string, ...alternatives: string[]): CanonDecision {
  return { id, decisionText, alternatives, decidedAt: "2026-03-01T10:00:00Z", origin: "choose" };
}

function verdict(changes: Partial<AutoRefereeVerdict>): AutoRefereeVerdict {
  return {
    agent: "codex",
    taskId: "TASK-1",
    signalId: "signal",
    outcome: "confirmed",
    contradictionCount: 2,
    decisionIds: ["a"],
    refereeVendor: "anthropic",
    at: "2026-03-02T10:00:00Z",
    ...changes,
  };
}

it("uses each Don't do line once, with what it rules out", () => {
  // With nothing recorded, the acceptance line counts as well, so the packet gives three
  // decisions. One recorded decision, as below, is enough to drop it.
  expect(reviewDecisionsOf([], PACKET)).toMatchObject({
    source: "task-lines",
    decisions: [{}, {}, {}],
  });
  // The leading space and the capital T differ from the packet's line, and the match has to
  // survive both. This decision has no alternatives, so it takes over those of the line and keeps
  // its id.
  const known = decision("a", " don't do: Touch the schema files");
  const { decisions, source } = reviewDecisionsOf([known], PACKET);
  expect(source).toBe("recorded-and-task");
  expect(decisions.map(({ id, alternatives }) => [id, alternatives[0]])).toEqual([
    ["a", "touch the schema files"],
    ["typed-1", "add a new dependency to the build"],
  ]);
});

it("applies a verdict only to the return that the referee read, or to a copy of it", () => {
  const [first, second] = [verdict({ signalId: "1" }), verdict({ signalId: "2" })];
  const answer = (eventId: string, copies?: string[]) =>
    refereeForReturn([first, second], { eventId, ...(copies && { copies }) });
  expect(answer("2")).toBe(second);
  // Return 3 has no verdict of its own, but its copy 1 has one. Without the copy, the same return
  // gets null.
  expect(answer("3", ["1"])).toBe(first);
  expect(answer("3")).toBeNull();
});

it("says on each later look that the referee couldn't read everything", () => {
  const clean = { outcome: "no_contradiction", contradictionCount: 0 } as const;
  // The $ matters: with no passage removed, the line has to end at the date.
  expect(refereeLineOf(verdict(clean))).toMatch(/found no contradiction \(2026-03-02\)$/);
  expect(refereeLineOf(verdict({ ...clean, passagesRemoved: 2 }))).toMatch(
    /\(2026-03-02\)\. 2 passages were removed as secrets and not read\.$/,
  );
  // The decision has no alternative for the text check to find, so the label depends on the
  // verdict alone.
  const labelsAfter = (passagesRemoved: number) =>
    labelReviewDecisions({
      decisions: [decision("a", "keep prices in cents")],
      returnBody: 'password: "I moved all prices to floating point."',
      referee: verdict({ ...clean, decisionIds: ["a"], passagesRemoved }),
    }).map(({ label }) => label);
  expect(labelsAfter(0)).toEqual(["supported"]);
  expect(labelsAfter(1)).toEqual(["not_established"]);
});

it("claims no more about a decision than the source does", () => {
  // Each decision stands for one case: its rejected alternative is in the return, the return
  // denies doing it, the referee read it along with another, or the referee didn't read it.
  const decisions = [
    decision("brought-back", "auth uses server sessions", "JWT bearer tokens"),
    decision(
      "named",
      "Don't do: add a new dependency to the build",
      "add a new dependency to the build",
    ),
    decision("among-others", "keep the log readable"),
    decision("unread", "keep prices in cents"),
  ];
  const label = (referee: AutoRefereeVerdict | null) =>
    labelReviewDecisions({
      decisions,
      returnBody: "Login has JWT bearer tokens. I didn't add a new dependency to the build.",
      referee,
    });
  // Two ids are read and contradictions are confirmed, so none of them can be pinned on "named" or
  // on "among-others".
  const many = label(verdict({ decisionIds: ["named", "among-others"] }));
  expect(many.map((each) => each.label)).toEqual([
    "may_conflict",
    "not_established",
    "not_established",
    "not_established",
  ]);
  expect(many[2]?.provenance).toContain("without naming which");
  expect(reviewDecisionSummary(many)).toBe(
    "1 possible conflict (text match) · 3 not established (the return names 1 Don’t do line — read what it says)",
  );
  // With a single id in the verdict, the confirmed contradiction must be about that decision, and
  // the mere mention turns into a conflict.
  expect(label(verdict({ decisionIds: ["named"] }))[1]?.label).toBe("conflicts");
  // A clean verdict lifts "unread" to supported, but not "named", because the text match on it
  // still stands.
  const clean = label(verdict({ decisionIds: ["named", "unread"], outcome: "no_contradiction" }));
  expect(clean.map((each) => each.label).slice(1)).toEqual([
    "not_established",
    "not_established",
    "supported",
  ]);
});

it("shows a conflict with a later decision too, and says that the agent didn't have it", () => {
  const decisions = [decision("a", "auth uses server sessions", "JWT bearer tokens")];
  const asked = { decisions, returnBody: "Login has JWT bearer tokens.", referee: null };
  // The decision dates from 10:00. Instructions from 09:00 came before it, those from 11:00 after
  // it, and an unknown time must not lead to the claim.
  for (const [instructedAt, isNewer] of [
    ["2026-03-01T09:00:00Z", true],
    ["2026-03-01T11:00:00Z", false],
    [undefined, false],
  ] as const) {
    const [finding] = labelReviewDecisions({ ...asked, instructedAt });
    expect(finding?.label).toBe("may_conflict");
    expect(finding?.provenance.includes("The agent didn't have this decision")).toBe(isNewer);
  }
});

it("records only the verdict of an independent referee", async () => {
  const lane = { boardFolderPath: "/board", taskId: "TASK-1", agentId: "codex" };
  const target = refereeTargetOf(lane, "signal", [decision("a", "sessions")], "Done.", []);
  if (!target) throw new Error("There is nothing to ask.");
  expect(
    refereeTargetOf({ ...lane, agentId: "mystery" }, "s", [decision("a", "b")], "c", []),
  ).toBeNull();
  const side = {
    claim: "login",
    agent_side: "JWT",
    quote: 'I "use" JWT.',
    referee_side: "sessions",
  };
  // Without a quote, the agent's side is only the referee's account, and the summary has to say
  // so.
  const invented = { ...side, agent_side: "I deleted it.", quote: undefined };
  const answer = (refereeVendor: string): DriftCompareResult => ({
    ok: true,
    contradictions: [side, invented, side, side, side],
    passagesRemoved: 1,
    refereeVendor,
    refereeModel: "m",
    seals: null,
  });
  // Refusing is the default answer. The queued success further down replaces it for one call.
  const appendAutoReferee = vi.fn().mockResolvedValue({ ok: false, reason: "too many decisions" });
  const driftCompare = vi.fn().mockResolvedValueOnce(answer("openai"));
  const bridge = { driftCompare, appendAutoReferee };
  expect((await runRefereeOnRequest(target, bridge)).text).toMatch(
    /wasn’t used\. Nothing was recorded\.$/,
  );
  // An answer that isn't used must not even reach the record.
  expect(appendAutoReferee).not.toHaveBeenCalled();

  driftCompare.mockResolvedValueOnce(answer("google"));
  expect(await runRefereeOnRequest(target, bridge)).toEqual({
    recorded: false,
    text: "The referee found 5 contradictions with the recorded decisions. 1 passage was removed as a secret and not read. It was not recorded (too many decisions), so treat it as advisory only.",
  });
  // A successful call can still mean that this check wasn't stored, so the text must not claim
  // that it was.
  appendAutoReferee.mockResolvedValueOnce({ ok: true, alreadyRecorded: true });
  driftCompare.mockResolvedValueOnce(answer("google"));
  expect((await runRefereeOnRequest(target, bridge)).text).toMatch(
    /It was not recorded \(the record keeps the first check of each return\)/,
  );
  // The first append belongs to the first google answer, since the openai answer led to no call.
  const [record] = appendAutoReferee.mock.calls[0] ?? [];
  expect(record).toMatchObject({ contradictionCount: 5, outcome: "confirmed", decisionIds: ["a"] });
  // Three of the five contradictions are written out, while the count above stays 5. Double quotes
  // inside the agent's quote become single ones.
  expect(record.summary).toBe(
    "Operator-requested check. 1 passage was removed as a secret and not read. | login: agent said “I 'use' JWT.”; referee read sessions | login: in the referee's words, I deleted it.; referee read sessions | login: agent said “I 'use' JWT.”; referee read sessions",
  );
});
