/*
 * Checks how a ledger row becomes a cue, its ordered verbs and the texts shown with it. The cases
 * start from the row that ledgerRowOf builds and override a few fields, so a case states just what
 * matters to it. A table covers the choice of the cue; the tests after it cover silence texts,
 * headlines, labels and consequences.
 */
import { expect, test } from "vitest";
import type { StandingAct } from "../../common/board/standing.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { ledgerRowOf, standingAt } from "../lanes/testing/ledgerRows.js";
import { laneCue, silenceText, splitLaneVerbs, verbConsequence, verbLabel } from "./laneCues.js";

const { lane, nextAction } = ledgerRowOf("TASK-1");
const held = { ...lane, held: true, blockedReason: "Wait." };
/**
 * Replaces just the verb, so the actor and the texts stay those of the default row.
 */
const next = (verb: string) => ({ ...nextAction, verb });

// The columns are the name, the overrides, the expected cue type and the verbs in order, main
// action first. An undefined type means that the row must give no cue, and then the verbs are left
// out too.
test.each<[string, Partial<LedgerRow>, string | undefined, string?]>([
  [
    "a return",
    { nextAction: next("verify") },
    "RETURN",
    "verify accept request-changes reassign hold",
  ],
  ["a held lane", { lane: held }, "BREACH", "release steer reassign stop"],
  [
    "a held lane that died",
    { lane: held, truthGap: "died_silently" },
    "GAP",
    "release reassign steer stop status",
  ],
  [
    "a task that waits for its first run",
    {
      state: "IN_PROGRESS",
      nextAction: next("await"),
      truthGap: "unobserved",
      lane: { ...lane, attentionReason: "never-ignited" },
    },
    "SPAWN",
    "await steer hold",
  ],
  [
    "merged work",
    { state: "MERGED", nextAction: next("release") },
    "RELEASE",
    "release promote evidence hold",
  ],
  ["work under way", { state: "IN_PROGRESS", standing: standingAt("working") }, undefined],
  [
    "work that nobody sees",
    { state: "IN_PROGRESS", nextAction: next("await") },
    "SPAWN",
    "await steer hold",
  ],
  [
    "an override that isn't merged",
    { state: "AUDITED", acceptedWithOverride: true, nextAction: next("decide") },
    "PROOF",
    "decide verify accept request-changes hold",
  ],
  ["a parked task", { state: "DEFERRED", lane: held }, undefined],
])("offers the actions for %s", (_what, changes, type, verbs) => {
  const cue = laneCue(ledgerRowOf("TASK-1", changes));
  expect(cue?.type).toBe(type);
  expect(cue?.verbs.map(({ verb }) => verb).join(" ")).toBe(verbs);
});

test("says that returned work can be judged while another agent works", () => {
  const said = (acts: readonly StandingAct[]) =>
    silenceText(ledgerRowOf("TASK-1", { standing: standingAt("working", { acts }) }));
  // "accept" need not come first, because silenceText looks for it anywhere in the acts.
  expect(said(["checks", "accept"])).toMatch(/can already be judged/);
  expect(said(["run"])).toMatch(/nothing for you/);
});

test("says that merged work is done, and not that somebody works on it", () => {
  const changes = { state: "AUDITED", whoseMove: "parked", acceptedWithOverride: true } as const;
  expect(silenceText(ledgerRowOf("TASK-1", changes))).toMatch(/^You accepted this work/);
});

test("says what each action records", () => {
  const merged = laneCue(ledgerRowOf("TASK-1", { state: "MERGED", nextAction: next("release") }));
  expect(merged?.consequence).toMatch(/^Stages the release artifacts/);
  // The hold decides all three fields: its blockedReason, the governor as actor and the
  // consequence of release.
  expect(laneCue(ledgerRowOf("TASK-1", { lane: held }))).toMatchObject({
    reason: "Wait.",
    actor: "governor",
    consequence: "Lifts the hold and returns the lane to its prior move; recorded.",
  });
  const given = { state: "IN_PROGRESS", standing: standingAt("given") } as const;
  expect(laneCue(ledgerRowOf("TASK-1", given))?.headline).toMatch(/^Operator: start the/);
  // The first act decides, so requestChanges wins over the accept behind it.
  const failed = { standing: standingAt("returned", { acts: ["requestChanges", "accept"] }) };
  expect(
    laneCue(ledgerRowOf("TASK-1", { state: "RETURNED_UNREVIEWED", ...failed }))?.headline,
  ).toBe("Operator: request changes");
  // Plain objects inherit "constructor", so a lookup without the own-property check would find a
  // function and miss the capitalized fallback.
  expect([verbLabel("rework"), verbLabel("constructor")]).toEqual([
    "Request changes",
    "Constructor",
  ]);
  // The verb status has a label but no consequence, so the fallback text is expected.
  expect(verbConsequence("status")).toMatch(/^What this move records is not described yet/);
  expect(splitLaneVerbs([{ verb: "stop" }, { verb: "hold" }])).toEqual({
    live: [{ verb: "hold" }],
    recognized: [{ verb: "stop" }],
  });
});
