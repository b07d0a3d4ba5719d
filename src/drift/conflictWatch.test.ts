/*
 * Tests the path from returned packets to notifications and automatic referee checks. Packets go
 * through `detectFileConflicts`; the result feeds either `watchEventStep`, which reports news, or
 * `runAutomaticChecks`, which calls a mocked `driftCompare`. Permission, verdicts and the daily
 * count live in stores outside the tests, so they are reset before each one, and a test that adds
 * boundary rules clears them itself.
 */
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { observed, testPacket } from "../board/testing/packets.js";
import { registerBoundaryConfirmHost } from "../boundaries/boundaryConfirm.js";
import { addBoundaryRule, clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { runAutomaticChecks, type WatchState, watchEventStep } from "./conflictWatch.js";
import { detectFileConflicts } from "./fileConflicts.js";
import { answerRefereePermission, autoRefereeConsent } from "./referee/autoRefereeConsent.js";
import { authorOf, conflictRefereeRequest } from "./referee/conflictReferee.js";
import { checkConflict, conflictVerdicts } from "./referee/conflictVerdicts.js";
import { refereeDayBook, refereeToday } from "./referee/refereeDailyLimit.js";

const now = Date.now();

/**
 * Builds a return of the given age. `changes` is spread last, so it can replace any field, such as
 * the changed files or the verdict.
 */
function returned(id: string, agent: string, minutesAgo: number, changes = {}) {
  const at = new Date(now - minutesAgo * 60_000).toISOString();
  const said = { agent, verdict: "Done.", workspace: "/shop", files_changed: "src/app.ts", at };
  return testPacket(id, "RETURNED", { task: id, state: "RETURNED", ...said, ...changes });
}

const first = returned("TASK-1", "claude", 9);
const second = returned("TASK-2", "codex", 8);

// The stores outlive a single test. Without this reset, attempted pairs, spent checks or a granted
// permission would change what the next test may send.
beforeEach(() => {
  localStorage.clear();
  refereeDayBook.book(refereeToday(), 0);
  const none = new Set<string>();
  conflictVerdicts.setState({
    verdicts: new Map(),
    running: none,
    attempted: none,
    completed: none,
  });
  autoRefereeConsent.setState({ permission: "unasked", isAsking: false, paused: null });
});

it("finds no shared file in two returns that say they changed none", () => {
  const none = { files_changed: "none" };
  const returns = [returned("TASK-1", "claude", 9, none), returned("TASK-2", "codex", 8, none)];
  // Compared with the result for no packets at all, so the test doesn't depend on the form of an
  // empty result.
  expect(detectFileConflicts(returns)).toEqual(detectFileConflicts([]));
});

it("reports only what is new since the first look, and only once", () => {
  let state: WatchState = {};
  // With `isReady` false the conflicts are null, as they are before the repositories are known.
  const look = (packets: ReturnType<typeof returned>[], isReady = true) => {
    const step = watchEventStep(state, packets, isReady ? detectFileConflicts(packets) : null, now);
    state = step.state;
    return step.news.map(({ title }) => title);
  };
  // The first look only records the existing conflict between TASK-1 and TASK-2.
  expect(look([first, second])).toEqual([]);
  const scopeNote = "VIOLATION — 1 observed file(s) hit forbidden rules: db.sql";
  const third = observed(returned("TASK-3", "codex", 7, { files_changed: "db.sql" }), {
    scopeNote,
  });
  // Scope news doesn't wait for the conflicts. This look leaves `conflictSeen` as it was, so no
  // conflict is lost or taken as already reported.
  expect(look([first, second, third], false)).toEqual(["Codex changed a file TASK-3 rules out"]);
  const fourth = returned("TASK-4", "codex", 6, { files_changed: "db.sql" });
  // TASK-3 and TASK-4 share db.sql. The older pair is known from the first look, and the scope
  // event from the second.
  expect(look([first, second, third, fourth])).toEqual([
    "Two agents changed the same file — db.sql",
  ]);
  expect(look([first, second, third, fourth])).toEqual([]);
});

const answer = {
  ok: true,
  contradictions: [],
  refereeVendor: "google",
  refereeModel: "m",
  seals: null,
  passagesRemoved: 0,
};

/**
 * Four returns that change the same file make six pairs (4 × 3 / 2).
 */
const FOUR = [first, second, returned("TASK-3", "codex", 7), returned("TASK-4", "codex", 6)];

/**
 * Each `run` gets the same conflicts, so what a later pass skips is decided by the stores and not
 * by a shorter list.
 */
function checks(
  closed: string | null,
  driftCompare = vi.fn().mockResolvedValue(answer),
  packets = FOUR,
) {
  const conflicts = detectFileConflicts(packets, new Map(), { now });
  const bridge = { driftCompare };
  return {
    run: () => runAutomaticChecks({ conflicts, closed, bridge, profiles: [] }),
    driftCompare,
  };
}

it("does nothing while the referee isn't available", async () => {
  const { run, driftCompare } = checks("Sign in to Ostrand to run a check.");
  answerRefereePermission(true);
  await run();
  // Even unasked, the operator isn't bothered for a permission that couldn't be used while the
  // referee is closed.
  autoRefereeConsent.setState({ permission: "unasked" });
  await run();
  expect(driftCompare).not.toHaveBeenCalled();
  expect(autoRefereeConsent.getState().isAsking).toBe(false);
  expect(conflictVerdicts.getState().attempted.size).toBe(0);
});

it("asks for permission first, then checks three pairs at a time, each once", async () => {
  const { run, driftCompare } = checks(null);
  // The first pass only asks. It sends nothing, so all six pairs are still open once permission is
  // given.
  await run();
  expect(autoRefereeConsent.getState().isAsking).toBe(true);
  expect(driftCompare).not.toHaveBeenCalled();
  answerRefereePermission(true);
  const counts = [];
  for (let pass = 0; pass < 3; pass += 1) {
    await run();
    counts.push(driftCompare.mock.calls.length);
  }
  // Three per pass, then the other three; the last pass finds every pair attempted already.
  expect(counts).toEqual([3, 6, 6]);
  expect(driftCompare.mock.calls[0]?.[0]).toMatchObject({ origin: "auto" });
  expect(JSON.parse(localStorage.getItem("cv-conflict-completed") ?? "")).toHaveLength(6);
});

it("pays for ten checks a day at most, however many returns there are", async () => {
  // Twelve returns make 66 pairs, and six passes could start 18 checks, so it is the daily limit
  // that stops them at ten: 3 + 3 + 3 + 1.
  const many = Array.from({ length: 12 }, (_, at) => returned(`TASK-${at}`, "codex", at + 1));
  const { run, driftCompare } = checks(null, undefined, many);
  answerRefereePermission(true);
  for (let pass = 0; pass < 6; pass += 1) await run();
  expect(driftCompare).toHaveBeenCalledTimes(10);
  expect(conflictVerdicts.getState().attempted.size).toBe(10);
});

it("sends nothing while a boundary forbids it, and catches up later", async () => {
  onTestFinished(() => void clearBoundaryRules());
  addBoundaryRule({ agent: "*", kind: "*", projectId: "*", verb: "ask-first" });
  const { run, driftCompare } = checks(null);
  await run();
  // A pair held by a boundary can't begin, and permission is requested only if at least one pair
  // could.
  expect(autoRefereeConsent.getState().isAsking).toBe(false);
  answerRefereePermission(true);
  await run();
  expect(driftCompare).not.toHaveBeenCalled();
  clearBoundaryRules();
  await run();
  // Held pairs were never marked as attempted, so the next pass picks them up, again three at
  // most.
  expect(driftCompare).toHaveBeenCalledTimes(3);
});

it("a press asks the operator first if a boundary says so, and leaves no trace if he declines", async () => {
  onTestFinished(() => void clearBoundaryRules());
  addBoundaryRule({ agent: "*", kind: "drift-compare", projectId: "*", verb: "ask-first" });
  // The operator declines the first time and agrees the second.
  const ask = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  onTestFinished(registerBoundaryConfirmHost(ask));
  const [conflict] = detectFileConflicts([first, second], new Map(), { now });
  if (!conflict) throw new Error("The returns changed no file in common.");
  const driftCompare = vi.fn().mockResolvedValue(answer);
  const press = () =>
    checkConflict({ conflict, origin: "manual", bridge: { driftCompare }, profiles: [] });
  expect(await press()).toMatchObject({ code: "held_by_boundary" });
  expect(driftCompare).not.toHaveBeenCalled();
  // If the declined press had marked the pair as attempted, it would count as checked although
  // nothing was sent.
  expect(conflictVerdicts.getState()).toMatchObject({ attempted: new Set(), verdicts: new Map() });
  expect(await press()).toMatchObject({ ok: true });
});

it.each([
  ["in the middle", 500],
  ["at the limit of what is sent", 960],
])("never sends parts of a credential to a referee, even %s", (_where, place) => {
  // The token is 40 characters long. With 960 characters before the space it fills positions 962
  // to 1001, so a cut near there could leave a fragment that no longer looks like a whole token.
  const verdict = `${"x".repeat(place)} ghp_${"k1".repeat(18)} ${"y".repeat(600)}`;
  const leaky = returned("TASK-1", "claude", 9, { verdict });
  const [conflict] = detectFileConflicts([leaky, second], new Map(), { now });
  const request = conflict && conflictRefereeRequest(conflict, []);
  // Checked first, because a refused request wouldn't contain the token either and the next line
  // would prove nothing.
  expect(request).toMatchObject({ ok: true });
  // Looks for the prefix alone, so that a shortened token fails the test too.
  expect(JSON.stringify(request)).not.toContain("ghp_");
});

it("stops until the next start when the service refuses automatic checks", async () => {
  const message = "Automatic referee checks are paused.";
  const refusal = vi.fn().mockResolvedValue({ ok: false, error: "could_not_check", message });
  const { run } = checks(null, refusal);
  answerRefereePermission(true);
  await run();
  await run();
  // The first refusal ends the pass before the other five pairs, and the stored pause stops the
  // second pass.
  expect(refusal).toHaveBeenCalledTimes(1);
  expect(autoRefereeConsent.getState().paused).toBe(message);
});

it("names the agent that wrote what a referee quotes, and no agent for anybody else's words", () => {
  const [conflict] = detectFileConflicts([
    returned("TASK-1", "claude", 9, { verdict: "I kept sessions. No test was removed." }),
    returned("TASK-2", "codex", 8, { verdict: "I moved the login to tokens." }),
  ]);
  const said = (words: string) => {
    const author = authorOf(words, conflict?.sides ?? []);
    return author && [author.side.agent, author.quote];
  };
  // A fragment is traced to its author and widened to the full sentence around it.
  expect(said("kept sessions")).toEqual(["claude", "I kept sessions."]);
  expect(said("test was removed")).toEqual(["claude", "No test was removed."]);
  expect(said("moved the login")).toEqual(["codex", "I moved the login to tokens."]);
  // The console adds such lines to what it sends.
  expect(said("Files both changed: src/app.ts")).toBeNull();
  // Words found in neither return get no author, so no agent is blamed for them.
  expect(said("I deleted the database.")).toBeNull();
});
