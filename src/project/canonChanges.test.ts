/*
 * Checks the canon functions together with the code that consumes a canon: merging, prompt lines,
 * dispatches and the text for a review. Small builders create decisions, threads and canons at
 * fixed minutes, so that order and age are known exactly. The first tests cover single changes and
 * their limits, the later ones follow a canon through validation, merging and the texts made from
 * it. Many expectations use toBe on purpose, because callers treat a new object as a change to
 * store.
 */
import { expect, test, vi } from "vitest";
import type { CanonDecision, CanonThread, ContinuityCanon } from "../../common/board/canon.js";
import { sanitizeContinuityCanon } from "../../main/board/dispatch/briefInputs.js";
import { canonPromptLines } from "../dispatch/canonPrompt.js";
import { dispatchCanonFor } from "../dispatch/dispatchCanon.js";
import { canonOpsFromSignals } from "../task/canon/canonOperations.js";
import { serializeCanonForReview } from "../task/hostedReview/conversationText.js";
import {
  appendCanonDecisionRecord,
  appendCanonStateRecord,
  editCanonDecisionText,
  emptyContinuityCanon,
  openCanonThreadRecord,
  patchCanonDecisionRecord,
  resolveCanonThreadRecord,
  validateContinuityCanon,
} from "./canonChanges.js";
import { mergeContinuityCanon } from "./canonMerge.js";
import { newProjectRecord } from "./newProject.js";
import type { GeneratedRoadmap } from "./projectRecord.js";
import { ROADMAP } from "./testing/roadmap.js";

/**
 * Pads the minute to two digits, so the times sort correctly as text, which is how merging
 * compares them. Minutes must stay between 0 and 59.
 */
const time = (minute: number) => `2026-03-02T10:${String(minute).padStart(2, "0")}:00.000Z`;
/**
 * The text defaults to the id, so a test that is only about order can name a decision once.
 */
const decision = (id: string, minute: number, text = id): CanonDecision => ({
  id,
  decisionText: text,
  alternatives: [],
  decidedAt: time(minute),
  origin: "choose",
});
const thread = (id: string, minute: number, status: CanonThread["status"]): CanonThread => ({
  id,
  text: id,
  openedAt: time(minute),
  status,
});
/**
 * Starts at time(0) instead of the current time, so a test decides which copy is newer by setting
 * updatedAt.
 */
const canonWith = (changes: Partial<ContinuityCanon>): ContinuityCanon => ({
  ...emptyContinuityCanon("p-1", time(0)),
  ...changes,
});
const ids = (entries: readonly { id: string }[] | undefined) => entries?.map(({ id }) => id);

// The fixed epochMs of 36 is "10" in base 36. Each addition finds the earlier ids taken and counts
// on, so the second decision gets "11" and the third "12".
test("drops the first decision when the 51st is added, and gives simultaneous ones different ids", () => {
  let canon = emptyContinuityCanon("p-1");
  for (let count = 1; count <= 51; count += 1) {
    ({ canon } = appendCanonDecisionRecord(canon, {
      decisionText: count === 51 ? "x".repeat(401) : `decision ${count}`,
      alternatives: ["a", "b", "c", "d", "e", "f"],
      epochMs: 36,
    }));
  }
  expect([canon.decisions.length, canon.droppedDecisionCount]).toEqual([50, 1]);
  expect(canon.decisions[0]?.decisionText).toBe("decision 2");
  expect(ids(canon.decisions.slice(0, 2))).toEqual(["cd-p-1-11", "cd-p-1-12"]);
  // The last text has 401 characters, one too many. It keeps 399 and ends in an ellipsis, which
  // makes exactly 400. Of the six alternatives, five remain.
  const last = canon.decisions.at(-1);
  expect([last?.decisionText, last?.alternatives.length]).toEqual([`${"x".repeat(399)}…`, 5]);
});

test("returns the same object if nothing changes", () => {
  const canon = canonWith({
    openThreads: [thread("t", 1, "resolved")],
    currentState: [{ id: "s", label: "", detail: "", at: time(1) }],
  });
  // The id alone decides: a state entry that is already recorded isn't updated, even with a new
  // label.
  expect(appendCanonStateRecord(canon, { id: "s", label: "new", detail: "" })).toBe(canon);
  // The thread is resolved, and opening it again must not revive it.
  expect(openCanonThreadRecord(canon, { id: "t", text: "again" })).toBe(canon);
  expect(resolveCanonThreadRecord(canon, "t")).toBe(canon);
  expect(patchCanonDecisionRecord(canon, "gone", { decisionText: "" })).toBe(canon);
});

test("drops a resolved thread first when the 21st is added", () => {
  const threads = Array.from({ length: 20 }, (_, index) => thread(`t-${index}`, index, "open"));
  const open = (openThreads: CanonThread[]) =>
    ids(openCanonThreadRecord(canonWith({ openThreads }), { id: "new", text: "" }).openThreads);
  // Here t-1 is the only resolved thread, so it goes although t-0 is older. If all are open, as in
  // the next expectation, the oldest goes.
  expect(open(threads.with(1, thread("t-1", 1, "resolved")))?.slice(0, 2)).toEqual(["t-0", "t-2"]);
  expect(open(threads)?.slice(0, 2)).toEqual(["t-1", "t-2"]);
});

test("leaves out invalid entries of a stored canon", () => {
  // Keeps the expected warnings out of the test output and records them for the last expectation.
  const warnings = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(validateContinuityCanon({ version: 2 })).toBeUndefined();
  const stored = canonWith({
    decisions: [decision("a", 1), { ...decision("b", 2), decidedAt: "" }],
  });
  expect(ids(validateContinuityCanon(stored)?.decisions)).toEqual(["a"]);
  // Each warning has one argument, so flattening the calls gives the list of messages in order.
  // The position in decisions[1] counts from zero in the stored list.
  expect(warnings.mock.calls.flat()).toEqual([
    "[continuity-canon] unsupported canon version 2 — ignoring",
    "[continuity-canon] canon for p-1 dropped 1 invalid entry: decisions[1]",
  ]);
});

// The board is newer, so its order c, b stays, although b was decided first. Then a (minute 1) is
// inserted before c, the first decision that is later, and d (minute 9) finds no later one and
// goes to the end.
test("keeps the newer copy's order when merging, and inserts missing decisions by time", () => {
  const page = canonWith({
    updatedAt: time(0),
    decisions: [decision("a", 1), decision("b", 3), decision("d", 9)],
    openThreads: [thread("t", 1, "resolved"), thread("u", 2, "open")],
  });
  const board = canonWith({
    updatedAt: time(5),
    decisions: [decision("c", 4), decision("b", 3, "b, as edited")],
    openThreads: [thread("t", 1, "open")],
  });
  const merged = mergeContinuityCanon(page, board);
  expect(merged?.decisions.map(({ decisionText }) => decisionText)).toEqual([
    "a",
    "c",
    "b, as edited",
    "d",
  ]);
  // The board's copy is newer but still has t open. The page's resolved state wins, and u, which
  // the board lacks, is kept.
  expect(merged?.openThreads).toEqual(page.openThreads);
  // If nothing is new, the same object is returned, so that nothing is stored.
  expect(mergeContinuityCanon(merged, board)).toBe(merged);
  // A clone shares no objects with the original, so this passes only if contents are compared and
  // not references.
  expect(mergeContinuityCanon(merged, structuredClone(merged))).toBe(merged);
});

test("a blocked return opens a thread, and the next one resolves it", () => {
  const lane = {
    id: "claude",
    status: "returned",
    taskId: "TASK-1",
    lastEventAt: time(1),
  } as const;
  // The spaces around the state are deliberate: it must be recognized anyway.
  const signal = {
    taskId: "TASK-1",
    at: time(1),
    agent: "Claude Code",
    state: " blocked ",
    verdict: "No key",
  };
  const ops = (state: string) => canonOpsFromSignals("p-1", [lane], [{ ...signal, state }]);
  expect(ops(" blocked ")).toMatchObject([
    {
      kind: "open-thread",
      id: "ct-p-1-claude-TASK-1",
      text: "agent claude blocked on TASK-1: No key",
    },
    { kind: "state", detail: "No key" },
  ]);
  // The id is built from project, lane and task, so the later return names the same thread without
  // looking it up.
  expect(ops("REVIEW_READY")[0]).toEqual({
    kind: "resolve-thread",
    id: "ct-p-1-claude-TASK-1",
    resolvedAt: time(1),
  });
  // The signal comes from another agent than this lane's, so it must not change anything.
  expect(canonOpsFromSignals("p-1", [{ ...lane, id: "codex" }], [signal])).toEqual([]);
});

test("a brief says when a decision's text was changed, also after a merge with the board", () => {
  const page = canonWith({ decisions: [decision("a", 1), decision("b", 2)] });
  // editCanonDecisionText takes no time and reads the clock, so the clock is set for the expected
  // "Text changed" line.
  vi.useFakeTimers({ now: new Date(time(30)) });
  const edited = editCanonDecisionText(page, "a", "a, as edited");
  vi.useRealTimers();
  // Passes the canon through JSON and validation, as for a stored copy, to show that rewordedAt
  // survives both. Its updatedAt is minute 30 and the page's is minute 0, so the edited text wins
  // the merge.
  const board = validateContinuityCanon(JSON.parse(JSON.stringify(edited)));
  const lines = canonPromptLines(mergeContinuityCanon(page, board) ?? page);
  expect(lines.slice(1)).toEqual([
    `- [${time(2)}] b`,
    "  Recorded locally on this device",
    `- [${time(1)}] a, as edited`,
    `  Text changed: ${time(30)}`,
    "  Recorded locally on this device",
  ]);
});

test("includes the newest decisions in the instructions, and says how many were left out", () => {
  // The 50 texts have 15,000 characters together, more than the largest limit below, so something
  // must be left out each time. With the 10 dropped earlier, the total is 60.
  const many = canonWith({
    decisions: Array.from({ length: 50 }, (_, index) =>
      decision(`d-${index}`, index, "x".repeat(300)),
    ),
    droppedDecisionCount: 10,
    openThreads: [thread("open thread", 1, "open"), thread("old thread", 1, "resolved")],
  });
  // Adds one for the line break after each line.
  const lengthOf = (lines: string[]) => lines.reduce((sum, line) => sum + line.length + 1, 0);
  for (const maxChars of [8000, 3000, 2995, 2990, 400]) {
    const lines = canonPromptLines(many, { maxChars });
    // Thread lines also start with "- [", so the text is checked too.
    const shown = lines.filter((line) => line.startsWith("- [") && line.includes("xxx")).length;
    expect(lengthOf(lines)).toBeLessThanOrEqual(maxChars);
    expect(lines).toContain(`Showing ${shown} of 60 recorded decisions (older entries elided).`);
  }
  const plan = {
    headline: "Ship it",
    nextMove: "test",
    roadmap: [{ title: "One", state: "done" as const }],
  };
  expect(canonPromptLines(canonWith({ openThreads: many.openThreads }), { plan })).toEqual([
    "Plan: Ship it — next: test (phases: One=done)",
    "Open threads:",
    `- [${time(1)}] open thread`,
  ]);
  // Only the resolved thread is left. A plan alone isn't worth a brief, so there are no lines at
  // all.
  expect(canonPromptLines(canonWith({ openThreads: many.openThreads.slice(1) }), { plan })).toEqual(
    [],
  );
});

test("a dispatch includes every decision, and the alternatives only as far as there is room", () => {
  const alternatives = Array.from({ length: 5 }, () => "y".repeat(300));
  // Every decision is close to its largest size, with 400 characters of text and 1,500 of
  // alternatives, so that not everything fits.
  const decisions = Array.from({ length: 50 }, (_, index) => ({
    ...decision(`d-${index}`, index, "x".repeat(400)),
    ...{ alternatives, origin: "authored" as const, verifyUrl: `https://e/${"v".repeat(150)}` },
    rewordedAt: time(59),
  }));
  const canon = canonWith({ decisions });
  const dispatched = dispatchCanonFor({ id: "p-1", canon });
  expect(dispatched?.decisionCount).toBe(50);
  // The receiving side has limits of its own. An equal number of lines shows that it cuts nothing
  // from what was sent.
  expect(sanitizeContinuityCanon(dispatched)?.lines).toHaveLength(dispatched?.lines.length ?? 0);
  const rejected = dispatched?.lines.filter((line) => line.startsWith("  Rejected")) ?? [];
  expect(rejected.length).toBeGreaterThan(2);
  // Decisions are listed newest first, so a rejected line this near the top shows that the newest
  // ones get the room first.
  expect(dispatched?.lines[4]).toBe(rejected[0]);
});

test("a brief names the proposals that were rejected, and not how their work went", () => {
  const progress = "All 14 tests pass, ready for review";
  // Only the first is a proposal. The second reports progress and the third merely names whose
  // design it was, so neither would tell an agent what was rejected.
  const alternatives = ["Move the sessions to a queue", progress, "Claude Code's design"];
  const decisions = [{ ...decision("a", 1), alternatives, origin: "choose" as const }];
  expect(canonPromptLines(canonWith({ decisions })).at(-1)).toBe(
    "  Rejected alternatives: Move the sessions to a queue",
  );
});

test("includes the operator's own plan in a dispatch, but not a template", () => {
  const canon = canonWith({ decisions: [decision("a", 1)] });
  const first = (generatedRoadmap?: GeneratedRoadmap) =>
    dispatchCanonFor({
      ...newProjectRecord({ ask: "A shop", workflow: "build", generatedRoadmap }, "1"),
      canon,
    })?.lines[0];
  expect(first()).toBe("Recorded decisions (newest first):");
  expect(first(ROADMAP)).toMatch(/^Plan: A shop — next: First slice — Cart/);
});

test("counts the decisions in a dispatch, and sends none to a review if there are none", () => {
  // The first text equals a heading of the brief, so a count that relies on headings would go
  // wrong.
  const decisions = [decision("a", 1, "Open threads:"), decision("b", 2, "x")];
  const openThreads = [thread("t", 1, "open")];
  const canon = canonWith({ decisions, openThreads, droppedDecisionCount: 7 });
  const dispatched = dispatchCanonFor({ id: "p-1", canon });
  expect(dispatched).toMatchObject({ projectId: "p-1", decisionCount: 2 });
  // Two are held and seven were dropped earlier, which makes nine.
  expect(dispatched?.lines).toContain("Showing 2 of 9 recorded decisions (older entries elided).");
  expect(serializeCanonForReview({ id: "p-1", canon })).toBe(dispatched?.lines.join("\n"));
  expect(dispatchCanonFor({ id: "p-1", canon: canonWith({}) })).toBeUndefined();
  const undecided = canonWith({ openThreads });
  // Open threads alone are enough for a dispatch, but not for a review, which gets null below.
  expect(dispatchCanonFor({ id: "p-1", canon: undecided })?.decisionCount).toBe(0);
  expect(serializeCanonForReview({ id: "p-1", canon: undecided })).toBeNull();
});
