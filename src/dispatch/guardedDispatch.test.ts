/*
 * Checks what stands between a request and the bridge: held lanes, the operator's rules and the
 * choice of repository, and then how evidence links follow a returned task. The dispatch tests
 * share one bridge whose snapshot comes from `ops`, so a test changes the board by changing that
 * variable before it dispatches. A refusal shows as a rejected promise, with dispatchPacket not
 * called. The last test uses a keeper of its own, with a replaced binding step, to control the
 * order of loading, binding and saving.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { HeldLane } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { createEvidenceKeeper } from "../board/evidenceLinks.js";
import { testPacket } from "../board/testing/packets.js";
import { registerBoundaryConfirmHost } from "../boundaries/boundaryConfirm.js";
import { addBoundaryRule } from "../boundaries/boundaryStore.js";
import { saveDefaultRepoPath } from "../lib/workSettings.js";
import { guardedDispatch } from "./guardedDispatch.js";

const TASK = "TASK-1";
const dispatchPacket = vi.fn();
let ops: Partial<OpsSnapshot>;

// The starting state lets a dispatch through: lane control is verified and no lane is held. Each
// test then changes just what it is about.
beforeEach(() => {
  localStorage.clear();
  const claude = { id: "claude", name: "Claude Code" };
  const reviewer = { id: "security-reviewer", name: "Security Reviewer" };
  ops = {
    laneControlIntegrity: "verified",
    heldLanes: [],
    agents: [claude, reviewer] as OpsSnapshot["agents"],
  };
});
// dispatchPacket is shared, so calls left from one test would be counted in the next.
afterEach(() => void vi.clearAllMocks());

/**
 * `ops` is read at each call, so assigning to it in a test affects the next dispatch.
 */
const bridge = { readOpsSnapshot: async () => ops, dispatchPacket } as unknown as TavrinBridge;
const evidence = createEvidenceKeeper(bridge, "/b", () => {});
/**
 * `more` is spread last, so it can add fields or replace the ones before it.
 */
const dispatch = (agent: string, more: object = {}) =>
  guardedDispatch(
    bridge,
    { folderPath: "/b", packetsById: new Map(), evidence },
    { taskId: TASK, filePath: "/p", agent, ...more },
  );

it("finds the hold of a lane by the agent's id, not by its name", async () => {
  // The lane's id joins agent id and task, here "claude::TASK-1". A lookup by the label "Claude
  // Code" would miss it and let the task go.
  const hold = { laneId: `claude::${TASK}`, level: "FULL_HUMAN", chainPosition: 7, reason: "wait" };
  ops.heldLanes = [hold as HeldLane];
  await expect(dispatch("Claude Code")).rejects.toThrow(
    "Dispatch refused: lane claude::TASK-1 is HELD at FULL_HUMAN, chain #7 — wait. RELEASE with a typed reason before dispatch.",
  );
  // Codex has no hold, but is refused too: when lane control can't be verified, an empty result
  // proves nothing.
  ops.laneControlIntegrity = "unverifiable";
  await expect(dispatch("Codex")).rejects.toThrow("lane-control state is UNVERIFIABLE");
  // Lane control is still unverifiable here. The more specific message about the record takes the
  // place of the general one.
  ops.eventChain = { status: "unreadable", reason: "x" };
  await expect(dispatch("Codex")).rejects.toThrow("the board's record couldn't be read");
  expect(dispatchPacket).not.toHaveBeenCalled();
});

it("applies the rules for the agent's id, and sends nothing if the operator declines", async () => {
  // The rule names the id while the dispatch below gives the label, so it applies only if the
  // label is resolved first.
  addBoundaryRule({ agent: "security-reviewer", kind: "*", projectId: "*", verb: "ask-first" });
  const ask = vi.fn(async () => false);
  const unregister = registerBoundaryConfirmHost(ask);
  await expect(dispatch("Security Reviewer")).rejects.toThrow("you declined");
  expect(ask).toHaveBeenCalledTimes(1);
  expect(dispatchPacket).not.toHaveBeenCalled();
  // Otherwise this host, which answers no, would stay registered for the tests after it.
  unregister();
});

it("gives the agent a copy of the default repository, unless another is named", async () => {
  saveDefaultRepoPath("/repo");
  await dispatch("Codex");
  await dispatch("Codex", { place: { sandboxRepoPath: "/other" } });
  expect(dispatchPacket.mock.calls).toMatchObject([
    [{ boardFolderPath: "/b", sandboxRepoPath: "/repo" }],
    [{ sandboxRepoPath: "/other" }],
  ]);
});

it("links each return once, and ignores one from before the dispatch", async () => {
  const bind = vi.fn(async ({ originalInjectionId }) => ({ originalInjectionId }) as never);
  const saveWendrelLinks = vi.fn(async () => ({ ok: true }) as const);
  // Links of another task, already stored for the board. They must survive the first save.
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
  // The return that the task already had when it was sent. returned("old") has the same content
  // and so isn't an answer to this dispatch.
  const before = JSON.stringify({ action: "", verdict: "old", next: "", report: "" });
  keeper.recordDispatch(TASK, link, before);
  keeper.bindReturns([returned("old")]);
  expect(bind).not.toHaveBeenCalled();
  keeper.bindReturns([returned("new")]);
  // The first binding is still under way here, since nothing was awaited, and the same return must
  // not start a second one.
  keeper.bindReturns([returned("new")]);
  await vi.waitFor(() => expect(keeper.links().signalLinks).toHaveProperty(TASK));
  // A dispatch is linked to one return, so a later verdict doesn't bind again.
  keeper.bindReturns([returned("newer")]);
  expect(bind).toHaveBeenCalledTimes(1);
  // Nothing is saved before the board's own links were read, because they would be overwritten.
  expect(saveWendrelLinks).not.toHaveBeenCalled();
  // Loading joins the stored links with the one made meanwhile, and then the waiting save can run.
  keeper.load();
  await vi.waitFor(() => expect(saveWendrelLinks).toHaveBeenCalledTimes(1));
  expect(Object.keys(keeper.links().signalLinks)).toEqual(["TASK-9", TASK]);
});
