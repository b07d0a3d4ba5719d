/*
 * Runs the checks of checkBoundary.ts against stored rules, with the real prompt host answering
 * through its buttons. A check that needs an answer stays pending until a button is pressed or the
 * host is unmounted, so the tests start it first, press, and only then await the result. Where no
 * host is rendered, a question would be refused at once.
 */
import { fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, it } from "vitest";
import type { BoundaryRule } from "../../common/guard/boundaryRules.js";
import { BoundaryPromptHost } from "./BoundaryPromptHost.js";
import { useIsAskedFirst } from "./boundaryConfirm.js";
import { addBoundaryRule, BOUNDARY_RULES_STORAGE_KEY } from "./boundaryStore.js";
import { checkBoundary, checkDispatchBoundaries } from "./checkBoundary.js";

beforeEach(() => localStorage.clear());

/**
 * A bare call makes the widest rule: ask first for any agent, lane and project. The changes narrow
 * it or alter its verb.
 */
const rule = (changes: Partial<BoundaryRule>) =>
  addBoundaryRule({ agent: "*", kind: "*", projectId: "*", verb: "ask-first", ...changes });
const dispatch = { kind: "local-dispatch", agentLabel: "Security Reviewer" } as const;
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));

it("asks one question at a time, with the focus on the refusing button", async () => {
  rule({ agent: "security-reviewer" });
  render(<BoundaryPromptHost />);
  const agent = "security-reviewer";
  // The three checks start together without being awaited, so their questions have to queue.
  const answers = [1, 2, 3].map(() => checkBoundary({ ...dispatch, agent }));
  for (const name of ["Decline", "Approve this dispatch", "Decline"]) {
    const dialog = await screen.findByRole("alertdialog", { name: "Your boundary asks first" });
    expect(dialog.textContent).toContain(
      "dispatch a local agent handoff to Security Reviewer outside any project scope",
    );
    expect(document.activeElement?.textContent).toBe("Decline");
    // Escape must not answer. If it did, it would use up a question and the answers below would no
    // longer match.
    fireEvent.keyDown(dialog, { key: "Escape" });
    await press(name);
  }
  const decisions = await Promise.all(answers);
  expect(decisions.map(({ allowed }) => allowed)).toEqual([false, true, false]);
  expect(decisions[1]).toHaveProperty(
    "consent.ruleText",
    "ask-first — agent: security-reviewer, lane: any lane, project: all projects",
  );
  // The rule names another agent, so this is allowed without a question and without a consent.
  expect(await checkBoundary({ ...dispatch, agent: "claude" })).toEqual({ allowed: true });
});

it("tells the page that an action hasn't begun while its question is open", async () => {
  rule({ kind: "hosted-review" });
  render(<BoundaryPromptHost />);
  const isAsked = (kind: "hosted-review" | "local-dispatch") =>
    renderHook(() => useIsAskedFirst(kind)).result;
  // Both hooks run outside the host and read the same open questions; `current` follows them as
  // they change.
  const [review, handoff] = [isAsked("hosted-review"), isAsked("local-dispatch")];
  const answer = checkBoundary({ kind: "hosted-review" });
  await waitFor(() => expect([review.current, handoff.current]).toEqual([true, false]));
  await press("Approve this dispatch");
  expect(await answer).toMatchObject({ allowed: true });
  await waitFor(() => expect(review.current).toBe(false));
});

it("refuses forbidden actions without asking, and stops those that nobody can be asked about", async () => {
  rule({ agent: "claude" });
  // Both rules match, and the strictest wins although the other was stored first. No agent id is
  // passed below, so it is derived from the label "Claude Code".
  rule({ agent: "claude", verb: "never" });
  expect(await checkBoundary({ kind: "fleet-call", agentLabel: "Claude Code" })).toMatchObject({
    reason: "never",
    message:
      "Held by your boundary: Ostrand did not dispatch a fleet call to Claude Code. Rule: never — agent: claude, lane: any lane, project: all projects.",
  });
  localStorage.setItem(BOUNDARY_RULES_STORAGE_KEY, '{"version":2}');
  const { unmount } = render(<BoundaryPromptHost />);
  const answers = [checkBoundary(dispatch), checkBoundary(dispatch)];
  await press("Proceed this once");
  // Waits for the second question to open before unmounting, so that it is refused while on screen
  // and not while queued.
  await screen.findByRole("alertdialog");
  unmount();
  expect(await Promise.all(answers)).toMatchObject([
    { allowed: true, proceededUnreadable: true },
    { reason: "held-unreadable" },
  ]);
});

it("checks the dispatch to each agent, and its run separately", async () => {
  const agents = ["claude", "cursor", "codex"];
  const check = (some = agents) =>
    checkDispatchBoundaries({ projectId: "p", projectTitle: "Shop", agents: some });
  expect(await check()).toMatchObject({ proceed: true, allowedAgents: agents });
  // With no agents there is nothing to dispatch, but nothing was held either, so there is no
  // message.
  expect(await check([])).toMatchObject({ proceed: false, holdMessage: null });
  rule({ kind: "supervised-run" });
  rule({ agent: "codex", verb: "never", projectId: "p" });
  render(<BoundaryPromptHost />);
  // Claude's handoff matches no rule, but its run asks and is declined: it stays allowed with the
  // run held. Cursor passes without a question, as it has no managed run. Codex is refused at the
  // handoff, so its run is never checked. One press therefore settles the whole dispatch.
  const result = check();
  await press("Decline");
  expect(await result).toMatchObject({
    allowedAgents: ["claude", "cursor"],
    supervisedRunHeld: ["claude"],
    refusals: [{ agentId: "codex" }],
  });
});
