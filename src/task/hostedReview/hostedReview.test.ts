/*
 * Tests the way of a hosted review from project to prompt, and from the bridge's answer to the
 * text in the thread. The cases cover secrets near a cut, an over-long request, an empty project,
 * failures of the bridge and missing scores.
 */
import { afterEach, expect, it } from "vitest";
import { appendCanonDecisionRecord, emptyContinuityCanon } from "../../project/canonChanges.js";
import { newProjectRecord } from "../../project/newProject.js";
import { askFleetReview, fleetReviewResult } from "./fleetReview.js";
import { buildHostedReviewRequest } from "./reviewRequest.js";

afterEach(() => {
  // One test puts a bridge on `window`. Without this it would still be there for whatever test
  // runs next.
  Reflect.deleteProperty(window, "tavrin");
});

/**
 * Put together from a prefix and 36 letters, a shape that the redaction replaces with "[REDACTED
 * github_token]".
 */
const KEY = `ghp_${"k".repeat(36)}`;
const bare = { ...newProjectRecord({ ask: "Sort", workflow: "build" }, "1"), chat: [] };

it("leaves room for decisions and the task beside a long log, and sends no part of a key", () => {
  const { canon } = appendCanonDecisionRecord(emptyContinuityCanon(bare.id), {
    decisionText: `Sort downwards, with ${KEY}`,
    alternatives: [],
    origin: "authored",
  });
  // 47,000 + 1 + 40 + 1 + 13,000 = 60,042 characters, so the log alone is longer than the whole
  // prompt may be.
  const log = `${"x".repeat(47_000)} ${KEY} ${"y".repeat(13_000)}`;
  const said = (id: string, body: string) => ({ id, role: "crew", label: "Codex", body }) as const;
  const { prompt, ...source } = buildHostedReviewRequest(
    {
      ...bare,
      canon,
      // The text is cut in the middle of the key.
      chat: [
        said("first", "Forgotten."),
        ...Array.from({ length: 9 }, (_, at) => said(`${at}`, "-")),
      ].concat(said("last", `${"z".repeat(1180)} ${KEY}`)),
      source: { kind: "repo", target: "/work/shop", notes: KEY, context: KEY },
    },
    log,
  );
  // The limit of 48,000 plus the three dots that clipping may add.
  expect(prompt.length).toBeLessThanOrEqual(48_003);
  // The other fields are searched too, because the source's target and context travel outside the
  // prompt.
  expect(JSON.stringify([prompt, source])).not.toContain("ghp_");
  expect(prompt).toContain("Sort downwards, with [REDACTED github_token]");
  // The thread has 1 + 9 + 1 = 11 messages and the prompt takes the last ten, so the first one
  // drops out.
  expect(prompt).not.toContain("Forgotten.");
  // These are the last words of the reviewer's instructions, so the log was shortened and they
  // were not.
  expect(prompt).toMatch(/should run next\.$/);
});

it("builds a complete request for an empty project", () => {
  const { prompt } = buildHostedReviewRequest({ ...bare, plan: undefined }, " ");
  for (const part of [
    "Operator request:\nSort",
    "Source:\nNo source is attached.",
    "No roadmap has been generated for this project yet.",
    "Recent conversation:\nNo prior conversation.",
  ]) {
    expect(prompt).toContain(part);
  }
  expect(prompt).not.toContain("Recorded decisions");
});

it("returns every failure, and doesn't show a missing score as zero", async () => {
  const request = { missionId: "m", prompt: "p" };
  expect(await askFleetReview(request)).toMatchObject({ ok: false, error: "bridge_missing" });
  const fleetReview = async () => {
    throw new Error("Error invoking remote method 'fleet:review': Error: It broke");
  };
  Object.assign(window, { tavrin: { fleetReview } });
  expect(await askFleetReview(request)).toMatchObject({
    error: "network",
    message: "Unexpected review bridge failure: It broke",
  });
  const review = { synthesizedResponse: " Fine. ", providersQueried: ["a", "b"], requestId: "" };
  expect(fleetReviewResult(review)).toEqual({ body: "Fine.\n\nProviders: a, b" });
  // U+202E reverses the direction of the text after it. It has to vanish, while the line break
  // stays and the tab becomes two spaces.
  const disguised = { ...review, synthesizedResponse: "One\r\n\u202etwo\n\tthree" };
  expect(fleetReviewResult(disguised).body).toMatch(/^One\ntwo\n {2}three\n\nProviders/);
  expect(fleetReviewResult({ ...review, veldrumScore: 0 }).body).toContain("Veldrum score: 0.00\n");
});
