/*
 * Checks the way from a workflow or a stored roadmap to a plan, and from facts about lanes and
 * tasks to the states of the plan's proof gates. Further tests cover how a source is normalized,
 * when its version causes a warning, and when an action belongs to a return. The tests pass
 * everything in as arguments, so they need no storage and can run in any order.
 */
import { expect, test } from "vitest";
import { sourceVersionWarning } from "../task/preview/sourceIntake.js";
import { returnAnchorMatches } from "../task/state/returnAnchor.js";
import { planFromRoadmap, readStoredRoadmap } from "./generatedRoadmap.js";
import { planTemplate } from "./planTemplates.js";
import { normalizeProjectSource } from "./projectSource.js";
import { type CrewProofFacts, deriveProofGates } from "./proofGates.js";
import { ROADMAP } from "./testing/roadmap.js";

const REPO = { kind: "repo", target: "/work/shop" } as const;

test("fills the source, the agents and the idea into a template", () => {
  // The idea contains `$&`, which `String.prototype.replace` would expand to the matched text if
  // the idea were used as a plain replacement string. The spaces around it must not reach the
  // summary.
  const plan = (workflow: "maintain" | "audit" | "build", source?: typeof REPO) =>
    planTemplate(workflow, "Title", " cost $& time ", ["claude", "my-agent"], source);
  expect(plan("maintain").roadmap[0]).toMatchObject({
    title: "Attach source when it is ready",
    state: "working",
  });
  expect(plan("maintain", REPO).roadmap[0]).toMatchObject({
    title: "Map the existing repository",
    detail: expect.stringContaining("/work/shop"),
    state: "done",
  });
  // The id `claude` is shown as a name, while `my-agent` stays as it was given.
  expect(plan("audit").roadmap[2]?.detail).toMatch(/^Claude, my-agent inspect the same source/);
  expect(plan("build").summary).toContain('convert "cost $& time" into');
});

test("makes a plan only from what a roadmap really contains", () => {
  const roadmap = readStoredRoadmap(ROADMAP);
  if (!roadmap) throw new Error("The roadmap wasn't read.");
  const plan = planFromRoadmap(roadmap);
  expect(plan).toMatchObject({
    headline: "A shop",
    summary: "A shop Success criterion: It sells.",
    nextMove: "First slice — Cart: add; remove.",
    clarifyingQuestions: ["Which country?"],
  });
  expect(plan.roadmap.map(({ owner, state }) => [owner, state])).toEqual([["Ostrand", "working"]]);
  // The gates for risks follow the first four, and exactly one is expected here.
  expect(plan.proofGates.slice(4).map(({ title }) => title)).toEqual(["High risk: Payments"]);
  expect(readStoredRoadmap({ ...ROADMAP, mvp: undefined })).toBeUndefined();
});

test("verifies a condition only by passed checks and merges", () => {
  const plan = planTemplate("build", "Title", "", [], undefined);
  const lane = { taskBacked: true, returned: true, checksPassed: true, reconciled: true };
  const task = { accepted: true, merged: false };
  // Keys each state by the gate's basis without `lane-`, so that `toEqual` also fails if a gate
  // appears that shouldn't be there.
  const statesOf = (facts: Partial<CrewProofFacts>) =>
    Object.fromEntries(
      deriveProofGates(plan, {
        lanes: [],
        tasks: [],
        promotionAvailable: false,
        ...facts,
      }).proofGates.map((gate) => [gate.basis?.replace("lane-", ""), gate.state]),
    );
  const pending = { verification: "pending", acceptance: "pending", reconciliation: "pending" };
  expect(statesOf({})).toEqual(pending);
  expect(statesOf({ promotionAvailable: true })).toEqual({ ...pending, promotion: "pending" });
  // Two lanes with passed checks are enough for `verified`, but a task that is accepted and not
  // yet merged brings acceptance only to `ready`.
  expect(statesOf({ lanes: [lane, lane], tasks: [task] })).toMatchObject({
    verification: "verified",
    acceptance: "ready",
  });
  const merged = [{ accepted: true, merged: true }];
  // One failed check among two lanes holds verification at `ready`. The promotion gate appears
  // although `promotionAvailable` is false, because a task was merged.
  expect(statesOf({ lanes: [lane, { ...lane, checksPassed: false }], tasks: merged })).toEqual({
    ...{ verification: "ready", acceptance: "ready", reconciliation: "ready" },
    promotion: "verified",
  });
  // For a lane that hasn't returned, such facts belong to an earlier return.
  expect(statesOf({ lanes: [{ ...lane, returned: false }] })).toEqual(pending);
});

test("requires a source to have a target, and warns about another version of Ostrand", () => {
  expect(normalizeProjectSource({ kind: "url", target: "  " })).toBeUndefined();
  expect(normalizeProjectSource({ ...REPO, target: " /work/shop ", notes: " " })).toEqual(REPO);
  const warn = (packageName: string, packageVersion: string | null) =>
    sourceVersionWarning({ packageName, packageVersion }, "1.0.0");
  expect(warn("@quellan/tavrin-desktop", "1.0.0")).toBeUndefined();
  expect(warn("@quellan/tavrin-desktop", "0.9.0")?.title).toContain("differs");
  // Without a version, the sentence must end right after the package name and not show `null`.
  expect(warn("@quellan/corvane", null)?.body).toContain("source is @quellan/corvane. The");
});

test("counts an action on a lane only for its latest return", () => {
  const entry = {
    returnAnchor: "signal-1",
    boardFolderPath: "/board",
    workspacePath: "/copy",
    packetPath: "/board/queue/TASK-1.md",
    dispatchId: "d-1",
    sourceIdentity: "none",
  };
  expect(returnAnchorMatches(entry, { ...entry })).toBe(true);
  expect(returnAnchorMatches(entry, { ...entry, returnAnchor: "signal-2" })).toBe(false);
  // Two empty dispatch ids are equal but identify no dispatch, so equality alone must not count as
  // a match.
  expect(returnAnchorMatches({ ...entry, dispatchId: "" }, { ...entry, dispatchId: "" })).toBe(
    false,
  );
});
