/*
 * Saves one links document that mixes sound and broken entries, loads it back, and checks both
 * what survives and what is logged. Three complete samples are the base, and each broken entry
 * spoils one field of a sample, which shows the check that drops it. A version 1 document then
 * replaces the file to cover the older shape.
 */
import { writeFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import type { DispatchVerdict, WendrelSignalLink } from "../../common/board/evidenceLinks.js";
import { makeBoard } from "../record/testing/boards.js";
import { loadWendrelLinks, saveWendrelLinks, wendrelLinksPath } from "./wendrelLinks.js";

const injection = {
  injectionId: "inj-1",
  bundleHash: "b1",
  scope: "week",
  recordCount: 3,
  assembledAt: "2026-03-02T09:00:00Z",
};
const signal: WendrelSignalLink = {
  boundInjectionId: "inj-2",
  originalInjectionId: "inj-1",
  responseHash: "a".repeat(64),
  keyId: "key",
  boundAt: "2026-03-02T10:00:00Z",
  tenantId: "tenant",
  projectId: "board-1",
  bundleHash: "b1",
  agentName: "claude",
  injectedAt: "2026-03-02T09:00:00Z",
  responseRecordedAt: "2026-03-02T10:00:00Z",
  signature: "c2lnbmVk",
};
const verdict: DispatchVerdict = {
  action: "warn",
  blocked: false,
  reason: null,
  trustScore: 0.5,
  trustReasoning: null,
  modules: [{ module: "secrets", status: "ok", riskScore: 0 }],
  requestId: "",
  checkedAt: "2026-03-02T09:00:00Z",
  truncated: false,
};

test("links come back by their fields alone, without what doesn't hold", async () => {
  const warnings = vi.spyOn(console, "warn").mockImplementation(() => {});
  const board = await makeBoard();
  // Nothing has been saved yet, which gives null and not a document with empty maps.
  expect(await loadWendrelLinks(board)).toBeNull();
  // A null `reason` is valid but a missing one isn't, so the key itself has to go.
  const { reason: _reason, ...withoutReason } = verdict;
  const saved = await saveWendrelLinks(board, {
    version: 2,
    injectionLinks: {
      "TASK-1": { ...injection, more: 1 },
      "TASK-2": { ...injection, scope: "year" },
    },
    signalLinks: { "TASK-1": signal, "TASK-7": { ...signal, signature: "" } },
    dispatchVerdicts: {
      "TASK-1": { ...verdict, autonomyAdvisory: null },
      "TASK-2": withoutReason,
      "TASK-3": { ...verdict, modules: [{ module: "" }] },
    },
  });
  // Saving succeeds despite the four broken entries, because fields are checked on loading.
  expect(saved).toEqual({ ok: true });
  // The strict comparison also fails on keys that hold undefined, so `more` and `autonomyAdvisory`
  // must be gone altogether.
  expect(await loadWendrelLinks(board)).toStrictEqual({
    version: 2,
    injectionLinks: { "TASK-1": injection },
    signalLinks: { "TASK-1": signal },
    dispatchVerdicts: { "TASK-1": verdict },
  });
  expect(warnings.mock.calls).toEqual([
    [
      `[wendrel] links sidecar (${wendrelLinksPath(board)}) dropped 4 invalid entries: injectionLinks[TASK-2], signalLinks[TASK-7], dispatchVerdicts[TASK-2], dispatchVerdicts[TASK-3]`,
    ],
  ]);

  // Has no verdicts, and a list in place of a map: both come back as empty maps and add no
  // warning.
  const first = { version: 1, injectionLinks: { "TASK-1": injection }, signalLinks: [] };
  await writeFile(wendrelLinksPath(board), JSON.stringify(first));
  expect(await loadWendrelLinks(board)).toEqual({
    version: 2,
    injectionLinks: { "TASK-1": injection },
    signalLinks: {},
    dispatchVerdicts: {},
  });
  expect(warnings).toHaveBeenCalledTimes(1);
});
