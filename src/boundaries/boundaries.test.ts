/*
 * Exercises the rule store, its sync to the main process and the confirmation texts without
 * rendering a component. The store works on the real localStorage of the test page, while the
 * bridge and the confirm hosts are small fakes. The sync can start only once per loaded module, so
 * a single test covers its whole life.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { BoundaryRule } from "../../common/guard/boundaryRules.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { boundaryAgentLabel } from "./boundaryCard.js";
import {
  boundaryNeverText,
  confirmUnreadableBoundary,
  registerBoundaryConfirmHost,
} from "./boundaryConfirm.js";
import {
  addBoundaryRule,
  clearBoundaryRules,
  BOUNDARY_RULES_STORAGE_KEY as KEY,
  readBoundaryRules,
  removeBoundaryRule,
  setBoundaryRuleVerb,
} from "./boundaryStore.js";
import { startBoundaryRuleSync } from "./boundarySync.js";

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
  // A started sync keeps its listener after its test; without the bridge, later changes are sent
  // nowhere.
  delete window.tavrin;
});

const never = { agent: "codex", kind: "local-dispatch", projectId: "*", verb: "never" } as const;
/**
 * A refused change gives an empty list, so the ids taken from it fall back to empty strings and
 * the assertions fail.
 */
const idsOf = (change: ReturnType<typeof addBoundaryRule>) =>
  change.ok ? change.rules.map(({ id }) => id) : [];

test("stores rules in order, and nothing if there are none", () => {
  expect(readBoundaryRules()).toEqual({ state: "absent" });
  addBoundaryRule(never);
  // The result of a change holds the whole new list, so the second addition yields both ids in
  // stored order.
  const [first = "", second = ""] = idsOf(addBoundaryRule({ ...never, agent: "*" }));
  setBoundaryRuleVerb(first, "free");
  // Changing the verb keeps the rule's id and place. The id is the time in base 36 followed by six
  // random characters, padded with zeros if the random part is shorter.
  expect(readBoundaryRules()).toMatchObject({
    state: "valid",
    rules: [
      { id: expect.stringMatching(/^abr-[0-9a-z]+-[0-9a-z]{6}$/), agent: "codex", verb: "free" },
      { id: second, agent: "*", verb: "never" },
    ],
  });
  removeBoundaryRule(first);
  removeBoundaryRule(second);
  expect(localStorage.getItem(KEY)).toBeNull();
});

test.each([
  ["{", /^corrupt JSON: /],
  ["[]", "stored value is not an object"],
  ['{"version":2,"rules":[]}', "unsupported version or missing rules array"],
  [
    JSON.stringify({ version: 1, rules: [{ ...never, id: "a", createdAt: "", agent: "Codex!" }] }),
    "a stored rule failed shape validation",
  ],
])("rules stored as %s can't be read, and only clearing replaces them", (text, error) => {
  localStorage.setItem(KEY, text);
  const stored = readBoundaryRules();
  // Narrows the type so that `error` can be read, and names the actual state if the test fails
  // here.
  if (stored.state !== "unreadable") throw new Error(stored.state);
  expect(stored.error).toMatch(error);
  expect(addBoundaryRule(never)).toEqual({
    ok: false,
    error: `stored rules are unreadable (${stored.error}); clear them explicitly first`,
  });
  // The refused addition must leave the text as it was, since overwriting it would silently drop
  // rules that may forbid something.
  expect(localStorage.getItem(KEY)).toBe(text);
  expect([clearBoundaryRules(), readBoundaryRules()]).toEqual([{ ok: true }, { state: "absent" }]);
});

test("doesn't treat a storage failure as having no rules", () => {
  // An ordinary error leaves open whether rules exist, so it counts as unreadable and leads to a
  // question; only a closed storage counts as absent.
  const read = vi.spyOn(Storage.prototype, "getItem").mockImplementation(() => {
    throw new Error("denied");
  });
  expect(readBoundaryRules()).toEqual({ state: "unreadable", error: "storage read threw: denied" });
  // A browser that keeps nothing for this page can't hold rules.
  read.mockImplementation(() => {
    throw new DOMException("denied", "SecurityError");
  });
  expect(readBoundaryRules()).toEqual({ state: "absent" });
});

test("sends the main process every valid change, and nothing else", async () => {
  // Without a bridge this returns before setting the started flag, so the call below can still
  // start the sync.
  startBoundaryRuleSync();
  const sent: BoundaryRule[][] = [];
  window.tavrin = {
    syncBoundaryRules: async (rules) => {
      sent.push(rules);
      // A failed push must not stop later ones, because the next change carries the whole list
      // again.
      return { ok: false, error: "disk full" };
    },
  } as Window["tavrin"];
  startBoundaryRuleSync();
  // The second call finds the flag set. Otherwise the first list would be sent twice and each
  // change would be heard twice.
  startBoundaryRuleSync();
  addBoundaryRule(never);
  // Version 2 is unreadable, so the event below sends nothing and the main process keeps the
  // previous list.
  localStorage.setItem(KEY, '{"version":2}');
  window.dispatchEvent(new StorageEvent("storage", { key: KEY }));
  window.dispatchEvent(new StorageEvent("storage", { key: "other" }));
  localStorage.clear();
  window.dispatchEvent(new StorageEvent("storage", { key: null }));
  // The lengths stand for the start without rules, the added rule and the cleared storage. No wait
  // is needed, because a push reaches the bridge before its first pause.
  expect(sent.map((rules) => rules.length)).toEqual([0, 1, 0]);
});

test("stops an action if the operator can't be asked", async () => {
  // The warnings belong to the first, second and fourth question; the third is approved and logs
  // nothing.
  expectMessages("no confirm host mounted", "confirm host threw", "no confirm host mounted");
  const ask = () => confirmUnreadableBoundary("fleet-call", null, "corrupt");
  const held = { allowed: false, reason: "held-unreadable" };
  expect(await ask()).toMatchObject(held);
  const leaveFirst = registerBoundaryConfirmHost(() => Promise.reject(new Error("gone")));
  expect(await ask()).toMatchObject(held);
  const leaveSecond = registerBoundaryConfirmHost(async ({ variant }) => variant === "unreadable");
  // The first host leaves after the second has registered, and that must not remove the second.
  leaveFirst();
  expect(await ask()).toEqual({ allowed: true, proceededUnreadable: true });
  leaveSecond();
  expect(await ask()).toMatchObject(held);
});

test("a refusal names the rule", () => {
  const rule: BoundaryRule = { ...never, id: "a", createdAt: "" };
  expect(boundaryNeverText("local-dispatch", "Codex", rule)).toBe(
    "Held by your boundary: Ostrand did not dispatch a local agent handoff to Codex. Rule: never — agent: codex, lane: local-dispatch, project: all projects.",
  );
  expect(["*", "claude", "my-agent"].map(boundaryAgentLabel)).toEqual([
    "any agent",
    "Claude",
    "my-agent",
  ]);
});
