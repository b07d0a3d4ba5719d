/*
 * Checks what the task page says about a project's state and what its launch button offers.
 * `facts()` builds a quiet desktop project without a hosted service, and each test overrides only
 * what it is about. The expected texts are compared closely because several of them must agree
 * with other places, such as the label of the button that answers an agent.
 */
import { expect, test } from "vitest";
import { STARTED_WITHOUT_CHECKS } from "../../../common/verify/verifyPass.js";
import type { VerifyState } from "../../lanes/verifyState.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import type { LaneEvidence } from "./laneEvidence.js";
import { launchControl, missionStatus, missionSteps, prefersChecking } from "./missionStatus.js";
import { panelStatus, taskPrimaryAction } from "./taskHeaderTexts.js";

/**
 * `returnState` is left out entirely if it isn't given, as with a lane whose return has no such
 * state.
 */
const lane = (id: string, status: CrewLaneStatus["status"], returnState?: string) => ({
  id,
  status,
  taskId: "TASK-1",
  ...(returnState && { returnState }),
});
/**
 * Each id in `passed` gets a record under a key such as `codex::TASK-1`. That has to match what
 * `crewLaneKey` makes of the lanes above, or the lane wouldn't count as verified.
 */
const facts = (changes: Partial<ProjectRecord>, passed: readonly string[] = []) => ({
  project: { workflow: "build", crewStatus: [], ...changes } as unknown as ProjectRecord,
  lanes: Object.fromEntries(
    passed.map((id) => [`${id}::TASK-1`, { state: { kind: "passed" } } as LaneEvidence]),
  ),
  endedRuns: [],
  lostReturns: [],
  taken: null,
  nextAct: undefined,
  alsoToRun: [],
  setAside: null,
  judgedLanes: [],
  isLaunching: false,
  isReviewing: false,
  isSaved: true,
  web: false,
  hostedReview: null,
});
/**
 * Two complete returns. Tests add passed checks through `facts` to move between 0/2, 1/2 and 2/2
 * verified.
 */
const both = [lane("claude", "returned"), lane("codex", "returned", "REVIEW_READY")];

test.each([
  [facts({ workflow: "audit" }), "Source required before agent launch", "Attach source first"],
  [facts({}), "Ready to launch", "Start local agents"],
  [
    facts({ workflow: "audit", crewStatus: [lane("codex", "stale")] }),
    "Crew is working - waiting on returns",
    "Attach source first",
  ],
  [
    facts({ crewStatus: [lane("codex", "opened")] }),
    "Crew is working - waiting on returns",
    "Launch already sent",
  ],
  [
    facts({ crewStatus: [lane("codex", "sent"), lane("claude", "not-configured")] }),
    "Handed over - no agent is working",
    "Launch already sent",
  ],
  [
    facts({ crewStatus: [lane("codex", "opened"), lane("claude", "returned", "BLOCKED")] }),
    "1 of 2 returned without a clean completion",
    "Relaunch agents",
  ],
  [
    facts({ crewStatus: [lane("codex", "opened"), lane("claude", "returned")] }),
    "1 of 2 agents returned",
    "Relaunch agents",
  ],
  [
    facts({ crewStatus: both }, ["codex"]),
    "All selected agents returned · 1/2 verified",
    "Relaunch agents",
  ],
  [
    facts({ crewStatus: both }, ["codex", "claude"]),
    "All lanes returned and passed their checks",
    "Relaunch agents",
  ],
])("%#: says %j and offers %j", (given, headline, offer) => {
  // Headline and button are compared together because they follow different orders. For the audit
  // with a stale lane, the headline reports the launched crew, while the button still asks for the
  // missing source.
  expect([missionStatus(given).headline, launchControl(given).label]).toEqual([headline, offer]);
});

test("asks for no more checks once the work was accepted", () => {
  // Hides the `lane` helper within this test: here it is a lane of the board's standing, not one
  // of the crew.
  const lane = { agent: "codex", laneId: "codex::TASK-1", stage: "accepted" } as const;
  const lanes = [
    {
      ...lane,
      ...({ state: "AUDITED", acts: [], returned: undefined } as const),
      ...{ isSentBack: false, isCommitRefused: false, isAcceptOutdated: false },
    },
  ];
  const taken = {
    taskId: "TASK-1",
    standing: { stage: "accepted", lanes },
    withOverride: false,
  } as const;
  // Only one of the two lanes has passed checks, which would otherwise read "1/2 verified". The
  // acceptance is looked at first and replaces that.
  expect(missionStatus({ ...facts({ crewStatus: both }, ["codex"]), taken })).toMatchObject({
    headline: "The work on TASK-1 was accepted",
    explanation: "You took the work of Codex.",
    tone: "verified",
  });
  // No cause is given for the override, so the text falls back to saying that the checks had not
  // passed.
  const overridden = { ...facts({ crewStatus: both }), taken: { ...taken, withOverride: true } };
  expect(missionStatus(overridden)).toMatchObject({
    explanation: "You took the work of Codex, though its checks had not passed.",
    tone: "muted",
  });
  // The same facts with and without the override, to show that the mark in the panel depends on it
  // alone.
  expect([panelStatus({ ...overridden, taken }), panelStatus(overridden)]).toEqual([
    { label: "Accepted", mark: "done" },
    { label: "Accepted · override", mark: "override" },
  ]);
  // "checks" after an acceptance means that the agent went on working, so the earlier checks no
  // longer cover the result.
  const changed = { ...facts({ crewStatus: both }), taken, nextAct: "checks" } as const;
  expect(missionStatus(changed)).toMatchObject({
    explanation: "You took the work of Codex, but its agent has worked on it since the checks ran.",
    next: "Run its checks again in Crew status, and then merge it.",
  });
});

test.each([
  ["unpark", "Parked", /^Un-park it/],
  ["unblock", "All selected agents returned · 0/2 verified", /^Unblock it/],
  ["release", "All selected agents returned · 0/2 verified", /^Release its hold/],
  ["checks", "All selected agents returned · 0/2 verified", /^Run the committed checks/],
  ["requestChanges", "All selected agents returned · 0/2 verified", /^Request changes/],
] as const)("leads to the same next step as the other pages: %s", (nextAct, headline, next) => {
  // Only "unpark" replaces the headline. The other steps keep the one for two unverified returns
  // and change at most the next step and the tone. For "checks" the text comes from the crew's own
  // status, since `NEXT_STEPS` has no entry for it.
  const status = missionStatus({ ...facts({ crewStatus: both }), nextAct });
  expect(status).toMatchObject({ headline, next: expect.stringMatching(next) });
});

test("names the button that answers an agent, beside the one that makes a second task", () => {
  const crewStatus = [lane("codex", "returned", "BLOCKED")];
  const asked = { ...facts({ crewStatus }), nextAct: "unblock", isAsked: true } as const;
  // The label is read from the real button, so renaming it without changing the note in
  // `launchControl` fails this test.
  const { label } = taskPrimaryAction(asked);
  expect([asked, { ...asked, isAsked: false }].map((given) => launchControl(given).note)).toEqual([
    `This makes a second task. To answer, press “${label}” above.`,
    "This makes a second task.",
  ]);
});

test("asks for checks only where there are some", () => {
  const unchecked = { kind: "never_run" } as const;
  // This state says that the work began in a repo without checks, unlike `never_run`, where they
  // can still be run.
  const without = { kind: "no_exam", details: [], reason: STARTED_WITHOUT_CHECKS } as const;
  const told = (returnState: string, state: VerifyState) => {
    const crewStatus = [lane("codex", "returned", returnState)];
    const lanes = { "codex::TASK-1": { state } as LaneEvidence };
    return missionStatus({ ...facts({ crewStatus }), lanes }).explanation;
  };
  // Both lanes have returned cleanly, but advice to run checks may only appear in the first text.
  expect([told("DONE", unchecked), told("DONE", without)]).toEqual([
    "Every selected agent has returned a signal. A return is an arrival, not a result — run the committed checks on each lane before sealing or exporting.",
    "Every selected agent has returned a signal. A return is an arrival, not a result.",
  ]);
  // For a blocked return the sentence is rebuilt, not just shortened: "Run the committed checks
  // and accept" becomes "Accept".
  expect([told("BLOCKED", unchecked), told("BLOCKED", without)]).toEqual([
    expect.stringContaining("Run the committed checks and accept those lanes - or resolve"),
    expect.stringContaining("so this task is not ready to seal. Accept those lanes - or resolve"),
  ]);
});

test("doesn't wait for an agent that never received the task", () => {
  // Cuts off the opening "Ostrand opened 1 of 2 lanes. " of a waiting crew. Texts that don't
  // contain it stay whole, so one helper serves both situations.
  const told = (...crewStatus: CrewLaneStatus[]) =>
    missionStatus(facts({ crewStatus })).explanation.replace(/^.*lanes\. /, "");
  const [back, out] = [lane("codex", "returned"), lane("cursor", "opened")];
  // It has no `taskId`, because the agent hasn't been handed anything.
  const left = { id: "claude", status: "ready-to-brief" } as const;
  expect(told(back, left)).toBe("Codex has returned. Not sent to Claude yet.");
  expect(told(back, out, left)).toBe(
    "Codex has returned. Still waiting on Cursor before the proof record is complete. Not sent to Claude yet.",
  );
  expect(told(out, left)).toBe("Waiting on Cursor to return evidence. Not sent to Claude yet.");
  // Nothing can arrive from an agent that wasn't sent the task, so looking for returns would be
  // pointless.
  expect(prefersChecking(facts({ crewStatus: [back, left] }).project)).toBe(false);
});

test("mentions the hosted service once it is known whether the operator is signed in", () => {
  const headline = (isSignedIn: boolean | null) =>
    missionStatus({ ...facts({}), hostedReview: { isSignedIn } }).headline;
  // Null stands for a sign-in state that isn't known yet and must not be shown as signed out.
  expect([null, false, true].map(headline)).toEqual([
    "Checking service access",
    "Ready for review",
    "Ready to review or launch agents",
  ]);
});

test("prefers checking for returns while some are missing", () => {
  const out = [lane("claude", "returned"), lane("codex", "opened")];
  // One lane still out, both returned, and no crew at all: only the first leaves something to look
  // for.
  expect(
    [out, both, []].map((crewStatus) => prefersChecking(facts({ crewStatus }).project)),
  ).toEqual([true, false, false]);
  // Claude has returned and passed, Codex is still open. "Return received" is done with the first
  // return, whereas "Checks passed" needs all of them and stays open at 1/2.
  const steps = missionSteps(facts({ crewStatus: out }, ["claude"]));
  expect(steps.map(({ count, isDone }) => `${count} ${isDone}`)).toEqual([
    "2/2 true",
    "2/2 true",
    "2/2 true",
    "1/2 true",
    "1/2 false",
  ]);
});
