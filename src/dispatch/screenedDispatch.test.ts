/*
 * Runs one evidence keeper, with stubs for binding, saving and loading, through a dispatch, four
 * batches of returns and a late load.
 */
import { expect, it, vi } from "vitest";
import { createEvidenceKeeper } from "../board/evidenceLinks.js";
import { testPacket } from "../board/testing/packets.js";

const TASK = "TASK-1";

it("links each return once, and ignores one from before the dispatch", async () => {
  const bind = vi.fn(async ({ originalInjectionId }) => ({ originalInjectionId }) as never);
  const saveWendrelLinks = vi.fn(async () => ({ ok: true }) as const);
  const stored = { signalLinks: { "TASK-9": {} }, injectionLinks: { "TASK-9": {} } };
  const loadWendrelLinks = async () => stored as never;
  const keeper = createEvidenceKeeper({ saveWendrelLinks, loadWendrelLinks }, "/b", () => {}, bind);
  const returned = (verdict: string) =>
    testPacket(TASK, "RETURNED", { state: "RETURNED", verdict });
  const link = {
    injectionId: "i",
    bundleHash: "h",
    scope: "week",
    recordCount: 1,
    assembledAt: "",
  } as const;
  // Marks the state at the dispatch, so a return with the verdict "old" matches it and isn't
  // bound, while "new" differs.
  const before = JSON.stringify({ action: "", verdict: "old", next: "", report: "" });
  keeper.recordDispatch(TASK, link, before);
  keeper.bindReturns([returned("old")]);
  expect(bind).not.toHaveBeenCalled();
  keeper.bindReturns([returned("new")]);
  // Comes before the first binding has resolved, so a binding that is still under way must already
  // count.
  keeper.bindReturns([returned("new")]);
  await vi.waitFor(() => expect(keeper.links().signalLinks).toHaveProperty(TASK));
  // The task has its link by now, so even a return with another verdict causes no second binding.
  keeper.bindReturns([returned("newer")]);
  expect(bind).toHaveBeenCalledTimes(1);
  // Nothing is saved before the board's own links were read, because they would be overwritten.
  expect(saveWendrelLinks).not.toHaveBeenCalled();
  keeper.load();
  await vi.waitFor(() => expect(saveWendrelLinks).toHaveBeenCalledTimes(1));
  // Loading merges: the stored TASK-9 stays beside the link made before it.
  expect(Object.keys(keeper.links().signalLinks)).toEqual(["TASK-9", TASK]);
});
