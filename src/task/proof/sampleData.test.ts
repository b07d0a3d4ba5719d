/*
 * Checks that preview data reaches the screen and the chain rows only when it passes its type
 * checks. Both tests share the `audit` fixture: the first puts it through `sampleScreenOf`, the
 * second through `buildProjectChainFeed` and then `walkRecordChain`.
 */
import { expect, it } from "vitest";
import { walkRecordChain } from "../../record/recordChainWalk.js";
import { sampleScreenOf } from "../preview/sampleScreens.js";
import { buildProjectChainFeed } from "./projectChainFeed.js";

const take = { agent: "Claude Code", latency: "2 s", stance: "disagree", body: "No." };
const finding = { severity: "P3", title: "Slow", agent: "Gemini", ref: "a.ts:1", score: 0.5 };
const audit = {
  ...{ commit: "abc", agentsActive: 2, tolvenaScore: 0.8, findings: [finding] },
  disagreement: { findingRef: "a.ts:1", takes: [take] },
};
const evidence = { format: "tar", packName: "pack", totalBytes: "1 KB", artifacts: [] };

it("shows the first complete part, and waits for the figures of the record", () => {
  const screenOf = (preview: Record<string, unknown>) =>
    sampleScreenOf({ id: "p-1", preview }, undefined);
  // An empty `build` lacks its required fields, so it is dropped and the audit becomes the first
  // part to show.
  const screen = screenOf({ build: {}, audit, evidence });
  expect(screen?.facts[1]).toBe("⌬ CHAIN: — RECORDS");
  expect(screen?.tiles.map(({ value }) => value)).toEqual(["0.80", "1", "1", "····"]);
  // The only finding is a P3, so these three counts stay at zero although there is one finding.
  expect(screen?.tiles[1]?.sub).toBe("0 P0 · 0 P1 · 0 P2");
  expect(screen?.cards[1]?.entries).toMatchObject([{ badge: { text: "DISAGREE" } }]);
  expect(screenOf({ evidence })?.title).toBe("EVIDENCE_PACK");
  // One finding without fields makes the whole audit invalid, which leaves nothing to show.
  expect(screenOf({ audit: { ...audit, findings: [{}] } })).toBeUndefined();
});

it("adds a sample's rows after its conversation", async () => {
  // `maintain: 3` isn't an object, so it must add no rows.
  const project = { id: "p-1", title: "Shop", chat: [], preview: { audit, maintain: 3 } };
  const records = await buildProjectChainFeed(project);
  // The finding is put in before the take but comes out after it, since the linked list runs
  // newest first.
  expect(records.map(({ id, agent }) => [id, agent])).toEqual([
    ["cr-take-p-1-claude code-a.ts:1", "claude-code"],
    ["cr-finding-p-1-a_ts_1", undefined],
  ]);
  expect(walkRecordChain(records)).toMatchObject({ verifiedCount: 2, tamperedCount: 0 });
});
