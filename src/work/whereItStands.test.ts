/*
 * Checks the wording of whereItStands through a table of task situations. Each row hands a stage,
 * changes to the standing and extra facts to told, which builds a ledger row, derives the facts
 * from it with standingFactsOf and boils the resulting guidance down to three strings. The test
 * then compares these with the sentence, the step and the button that the row expects. The told
 * calls run while the table is built, before the first test starts, so an exception in one of them
 * stops the whole table and not just its own case.
 */
import { expect, test } from "vitest";
import type { LaneStanding, Stage, TaskStanding } from "../../common/board/standing.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { ledgerRowOf, standingAt } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { type StandingFacts, standingFactsOf, whereItStands } from "./whereItStands.js";

/**
 * A complete lane, so that a case names only what it is about. The changes are spread last and win
 * over the defaults. There is no asksOperator among the defaults, so a blocked task counts as an
 * agent's question only if the case sets it, and returned is undefined until a case gives the lane
 * an unfinished return.
 */
const lane = (changes: Partial<LaneStanding> = {}): LaneStanding => ({
  ...{ agent: "codex", laneId: "codex::TASK-1", stage: "given", state: "IN_PROGRESS" },
  ...{
    acts: ["run"],
    returned: undefined,
    isSentBack: false,
    isCommitRefused: false,
    isAcceptOutdated: false,
  },
  ...changes,
});

/** What the operator reads, with the step that is now or so many later, and the button for his next one. */
function told(
  stage: Stage,
  changes: Partial<TaskStanding> = {},
  more: Partial<StandingFacts> = {},
  later = 0,
): string[] {
  // The facts go through standingFactsOf and aren't written by hand, so its mapping is tested as
  // well. The expected texts say “Codex” although the lanes hold "codex", because the name comes
  // from the row's ownerName.
  const row = ledgerRowOf("TASK-1", { standing: standingAt(stage, changes) });
  // The extra facts are spread over the derived ones and replace them, even with undefined: { run:
  // undefined } really removes the run, which is how the case of the unread runs is made. A
  // guidance without a button is told as an empty string, so a button that turns up unexpectedly
  // fails its case too.
  const { stands, steps, button = "" } = whereItStands({ ...standingFactsOf(row), ...more });
  // Steps that are done can come before the current one. Accepted work, for example, has three
  // done steps, so its merge step is found at index 3. If no step is current, the index is -1, and
  // with later at 0 the label becomes an empty string, as for merged work. A later above 0 makes
  // sense only where a current step exists.
  const now = steps.findIndex(({ state }) => state === "now");
  return [stands, steps[now + later]?.label ?? "", button];
}

/**
 * Gives the extra facts for a run that is over, ready to be the third argument of told. The run
 * has some output by default. The case of the run that never started overrides that with an empty
 * tail and a null exitCode, which works because the changes are spread after the default.
 */
const ended = (changes: Partial<RunRecord>) => ({ run: runRecord("r", { tail: "x", ...changes }) });

/**
 * The age lies just under a minute on purpose: 59.6 is rounded to 60 and still told in seconds, so
 * the sentence has to say “60s ago”. The status is left out, and the case that uses the report
 * adds it.
 */
const report = { at: "2026-03-02T10:00:00Z", ageSec: 59.6, agent: null } as const;

// The columns are the name of the case, what told returned, and then the sentence, the step and
// the button that are expected, in the order in which told returns them. The conflict before the
// checks passes 1 as later: its current step is “Run the checks” at index 0, and the case is about
// index 1, where the request for changes stands in place of the accept.
test.each<[what: string, said: string[], stands: string, now: string, button: string]>([
  [
    "a live run",
    told("working", {}, { run: runRecord("r", { status: "running" }) }),
    "An agent is working on this right now.",
    "Agent is working",
    "",
  ],
  [
    "a run that waits",
    told("working", {}, { run: runRecord("r", { status: "queued" }) }),
    "This was started — its run waits for its turn.",
    "The run begins",
    "",
  ],
  [
    "an agent's report",
    told("working", {}, { agentReport: { ...report, status: "working" } }),
    "The agent reports it is working on this. Its last report was 60s ago.",
    "Agent reports working",
    "",
  ],
  [
    "parked work",
    told("returned", { state: "DEFERRED" }),
    "Parked. Codex’s return waits for your review.",
    "Un-park it, and it goes on where it stood",
    "unpark",
  ],
  [
    "a blocked task",
    told("ended", { state: "BLOCKED" }),
    "This is blocked — it can’t move until the blocker is cleared.",
    "Clear the blocker",
    "unblock",
  ],
  [
    "an agent's question",
    told("ended", { state: "BLOCKED", lanes: [lane({ asksOperator: true })] }),
    "Codex returned this unfinished — it couldn’t go on.",
    "Answer Codex",
    "unblock",
  ],
  [
    "a return from a repository without checks",
    told("returned", { acts: ["accept"] }, { verify: { kind: "no_exam", details: [] } }),
    "An agent says this is done — but no checks ran.",
    "Accept it with your reason on the record, or request changes",
    "accept",
  ],
  [
    "a return that brings the first checks",
    told("returned", { acts: ["checks"] }, { verify: { kind: "never_run", areNew: true } }),
    "An agent says this is done, and it brings checks, which haven’t run yet.",
    "Run the checks",
    "checks",
  ],
  [
    "a return whose failed checks run again",
    told("returned", { acts: ["requestChanges", "accept"] }, { verify: { kind: "running" } }),
    "An agent says this is done, and its checks are running.",
    "Its checks are running",
    "checks",
  ],
  [
    "a return of which only the report isn't committed",
    told("returned", { acts: ["requestChanges", "accept"] }, { obstacle: "onlyReport" }),
    "An agent says this is done — only its report isn’t committed.",
    "Accept it with your reason on the record, or request changes",
    "accept",
  ],
  [
    "accepted work",
    told("accepted", { acts: ["merge"] }),
    "Accepted ✓ — checks passed and you accepted it, with a receipt.",
    "Land it: merge it into your branch",
    "merge",
  ],
  [
    "accepted work whose newest checks failed",
    told(
      "accepted",
      { acts: ["merge"] },
      { verify: { kind: "failed", summary: "", failCount: 1, checkCount: 2 } },
    ),
    "You accepted this — but its newest checks failed.",
    "Land it: merge it into your branch",
    "merge",
  ],
  [
    "work that was accepted although its checks had failed",
    told(
      "accepted",
      { acts: ["merge"] },
      {
        verify: { kind: "failed", summary: "", failCount: 1, checkCount: 2 },
        acceptedWithOverride: true,
      },
    ),
    "Accepted with an override — its checks had not passed.",
    "Land it: merge it into your branch",
    "merge",
  ],
  [
    "work that was accepted although it broke a path rule",
    told("merged", { acts: [] }, { acceptedWithOverride: true, overrideCause: "scope" }),
    "Accepted with an override — it changed files outside its scope.",
    "",
    "",
  ],
  [
    "accepted work with newer commits than its checks saw",
    told("accepted", { acts: ["checks", "merge"] }, { verify: { kind: "stale" } }),
    "You accepted this — but its agent has worked on it since the checks ran.",
    "Run the checks again",
    "checks",
  ],
  [
    "accepted work that conflicts",
    told("accepted", { acts: ["merge"] }, { hasConflict: true, acceptedWithOverride: true }),
    "Accepted with an override — its checks had not passed.",
    "Request changes: the agent merges the lines that both sides changed",
    "settle",
  ],
  [
    "a return that conflicts, before its checks",
    told("returned", { acts: ["checks"] }, { hasConflict: true }, 1),
    "An agent says this is done — but nothing has been verified yet.",
    "Request changes: the agent merges the lines that both sides changed",
    "checks",
  ],
  [
    "work that was merged without an accept",
    told("merged", { acts: [] }, { isOnlyMerged: true }),
    "You merged this into your branch, without accepting it first.",
    "",
    "",
  ],
  [
    "a return with failed checks",
    told(
      "returned",
      { acts: ["requestChanges"] },
      { verify: { kind: "failed", summary: "", failCount: 1, checkCount: 2 } },
    ),
    "An agent says this is done — but 1 of 2 checks failed.",
    "Request changes",
    "requestChanges",
  ],
  [
    "a return that isn't committed",
    told("returned", { acts: ["checks"] }, { obstacle: "uncommitted" }),
    "An agent says this is done — but some of its changes aren’t committed, so they can’t be merged.",
    "Request changes",
    "requestChanges",
  ],
  [
    "a return that only the operator can commit",
    told("returned", { acts: ["checks"] }, { obstacle: "commitRefused" }),
    "An agent says this is done — but some of its changes aren’t committed, so they can’t be merged.",
    "Commit its changes yourself",
    "checks",
  ],
  [
    "a run that brought nothing",
    told("ended", { acts: ["runAgain"] }, ended({ status: "failed", exitCode: 1 })),
    "This needs your eyes — its run ended, and nothing came back.",
    "Run it again, or look in its working notes at what it left",
    "runAgain",
  ],
  [
    "a return that the record doesn't show yet",
    told("ended", { acts: ["runAgain"] }, ended({ status: "exited", returnLane: "agent-direct" })),
    "Its agent has returned — the record doesn’t show the return yet.",
    "Run it again, or look in its working notes at what it left",
    "runAgain",
  ],
  [
    "a return that the disk doesn't take",
    told("ended", { acts: ["runAgain"] }, ended({ returnProblem: "the disk is full" })),
    "The agent’s return can’t be written into the task: the disk is full. Ostrand tries again until it can.",
    "Run it again, or look in its working notes at what it left",
    "runAgain",
  ],
  [
    "a run that never started",
    told(
      "ended",
      { acts: ["runAgain"] },
      ended({ status: "failed", exitCode: null, tail: "", failureReason: "codex isn't installed" }),
    ),
    "This needs your eyes — its run never started: codex isn't installed.",
    "Run it again, or look in its working notes at what it left",
    "runAgain",
  ],
  [
    "work that its agent couldn't finish",
    told("ended", { acts: ["runAgain"], lanes: [lane({ returned: "BLOCKED" })] }),
    "Codex returned this unfinished — it couldn’t go on.",
    "Run it again, or look in its working notes at what it left",
    "runAgain",
  ],
  [
    "work that was sent back",
    told("given", { acts: ["run"], lanes: [lane({ isSentBack: true })] }),
    "You sent this back — its agent hasn’t run again yet.",
    "Run its agent again, unless it is at work in a terminal",
    "run",
  ],
  [
    "an agent that wasn't seen at work",
    told("given", { acts: ["run"], lanes: [lane()] }),
    "This was started — no agent has been seen working on it yet.",
    "Run its agent, unless it is at work in a terminal",
    "run",
  ],
  [
    "an agent that Ostrand can't run",
    told("given", { acts: ["handOver"], lanes: [lane()] }),
    "This was started — no agent has been seen working on it yet.",
    "Hand it to Codex",
    "handOver",
  ],
  [
    "runs that weren't read",
    told("given", {}, { run: undefined }),
    "This was started.",
    "Run its agent, unless it is at work in a terminal",
    "",
  ],
  [
    "a new task",
    told("new", { acts: ["start"] }),
    "This is queued — no agent has started it yet.",
    "Put an agent on it",
    "start",
  ],
  [
    "a task that another agent had before",
    told("new", { acts: ["start"], formerAgents: ["claude"] }),
    "This is queued — Codex hasn’t started it yet.",
    "Put an agent on it",
    "start",
  ],
])("says where a task stands: %s", (_what, said, ...expected) => {
  // The rest parameter collects the last three columns, so this compares two arrays of three
  // strings. The match is exact, down to the curly apostrophes and long dashes. Some of the texts
  // are put together from imported helpers, so new wording there has to be carried over to the
  // table as well.
  expect(said).toEqual(expected);
});
