/*
 * Checks the planner from end to end: which answers count as a roadmap, how a receipt and a task
 * draft read, and how the hook and its section behave on screen. The first tests call pure
 * functions on a shared sample roadmap. The later ones render a small form whose bridge collects
 * requests in `calls` and leaves them open until the test answers. That control over timing lets a
 * test look at the state between request and answer, or reset the planner in that gap.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { beforeEach, expect, test } from "vitest";
import { setWebBridge } from "../../lib/bridge.js";
import { PlanningSection } from "./PlanningSection.js";
import { validateGeneratedRoadmap } from "./plannedRoadmap.js";
import { roadmapTaskDraft, routingReceiptLine } from "./plannerTexts.js";
import { useRoadmapPlanner } from "./useRoadmapPlanner.js";

const CANDIDATE = {
  provider: "anthropic",
  model: "model-1",
  catalogVersion: "1",
  catalogHash: "c",
  eligible: true,
  reasons: [],
  qualityValidated: true,
  estimatedCostUsd: 0.1,
  adapterVersion: "1",
};
/**
 * The mode is not "byo", so the receipt line below must say "Ostrand credits".
 */
const DECISION = {
  requestId: "r",
  mode: "enforce",
  credentialMode: "platform",
  taskProfileHash: "p",
  catalogHash: "c",
  selected: CANDIDATE,
  candidates: [CANDIDATE],
  requiresHuman: true,
  permitted: true,
  reasons: ["First use of this model"],
  decidedAt: "2026-03-01T10:00:00Z",
};
/**
 * Has no `attestation`, which the receipt line reads as observed by Ostrand. The client-reported
 * case adds that field.
 */
const OUTCOME = {
  status: "completed",
  actualProvider: "anthropic",
  actualModel: "model-1",
  inputTokens: 1,
  outputTokens: 2,
  actualCostUsd: 0.0123,
  latencyMs: 5,
  modelIdentityVerified: true,
  completedAt: "2026-03-01T10:00:01Z",
};
/**
 * The line break and the spaces in `successCriteria` are deliberate: the draft test expects them
 * to shrink to one space.
 */
const ROADMAP = {
  id: "rm",
  ideaSummary: "Send invoices by mail",
  workflow: "build",
  product: {
    goal: "No paper",
    successCriteria: "One sent\n  mail",
    assumptions: [],
    constraints: ["EU"],
  },
  clarifyingQuestions: ["Which sender?"],
  risks: [{ id: "k", severity: "P1", title: "Spam", mitigation: "Sign the mails" }],
  milestones: [
    { id: "m", title: "Mail", detail: "One template", owner: "codex", state: "planned" },
  ],
  mvp: {
    scope: "One customer",
    firstSlice: { title: "Template", tasks: ["Write it"], owner: "codex" },
  },
  suggestedAgents: ["codex"],
  nextAction: "Begin",
  generatedAt: "2026-03-01T10:00:01Z",
  routingReceipt: { decision: DECISION, outcome: OUTCOME, contextBound: false },
};

/**
 * Passes the sample through the real validator, so the text functions get what they would get in
 * use. The spread is shallow: a change replaces a whole top-level field, so a caller that wants to
 * alter part of `product` must spread the rest of it. A refused roadmap throws, which fails the
 * test with the validator's reason.
 */
function planned(changes: object = {}) {
  const verdict = validateGeneratedRoadmap({ ...ROADMAP, ...changes });
  if (!verdict.ok) throw new Error(verdict.error);
  return verdict.roadmap;
}

test("accepts only complete roadmaps, and names the first problem", () => {
  const milestone = ROADMAP.milestones[0];
  // Each row breaks one field of a roadmap that is otherwise valid. In the third, two good
  // milestones come before the bad one, so the message must carry the index 2, counted from zero.
  const wrong: [changes: object, problem: string][] = [
    [{ nextAction: "" }, "roadmap.nextAction missing"],
    [
      { product: { ...ROADMAP.product, constraints: [1] } },
      "roadmap.product.constraints must be string[]",
    ],
    [
      { milestones: [milestone, milestone, { ...milestone, state: "blocked" }] },
      "roadmap.milestones[2].state must be one of planned/active/done",
    ],
    [{ mvp: { scope: "s" } }, "roadmap.mvp.firstSlice missing"],
  ];
  for (const [changes, error] of wrong) {
    expect(validateGeneratedRoadmap({ ...ROADMAP, ...changes })).toEqual({ ok: false, error });
  }
  // An array has the type "object" in JavaScript, so it needs its own refusal.
  expect(validateGeneratedRoadmap([])).toMatchObject({
    error: "roadmap response is not an object",
  });
});

test("shows which model planned, what it cost and who allowed it", () => {
  // The last row shows that a bad outcome does not spoil the plan: with a negative latency the
  // roadmap still validates, or `planned` would throw, but its receipt is treated as not recorded.
  const outcomes: [outcome: object, line: string][] = [
    [
      {},
      "Planned with anthropic/model-1 on Ostrand credits · $0.0123 · model verified · observed by Ostrand",
    ],
    [
      { attestation: "client_reported" },
      "Planned with anthropic/model-1 on Ostrand credits · $0.0123 · model matches the report · usage reported by this app",
    ],
    [{ latencyMs: -1 }, "Planned by a model; no routing receipt was recorded"],
  ];
  for (const [outcome, line] of outcomes) {
    const routingReceipt = { ...ROADMAP.routingReceipt, outcome: { ...OUTCOME, ...outcome } };
    expect(routingReceiptLine(planned({ routingReceipt }))).toBe(line);
  }
});

test("turns a plan into the fields of a task, within their limits", () => {
  // The title is only a space, so it counts as empty and the idea summary takes its place.
  const form = { title: " ", objective: "Invoices by mail" };
  const draft = roadmapTaskDraft(planned(), form);
  expect(draft).toMatchObject({ title: "Send invoices by mail", acceptance: "One sent mail" });
  expect(draft.objective).toContain(
    "Asked: Invoices by mail\n\nSend invoices by mail\n\nGoal: No paper",
  );
  expect(draft.objective).toContain(
    "\n\nMilestones:\n1. Mail — One template\n\nRisks:\n- [P1] Spam",
  );
  // The summary alone exceeds the limit. The result must be exactly 30,000 characters with the
  // ellipsis counted in, not added on top.
  const long = roadmapTaskDraft(planned({ ideaSummary: "x".repeat(40_000) }), form).objective;
  expect([long.length, long.at(-1)]).toEqual([30_000, "…"]);
});

// Renders the real component with a service that answers when the test lets it.
let calls: { request: object; answer: (answer: unknown) => void }[] = [];

beforeEach(() => {
  calls = [];
  // The promise stays pending until a test calls `answer`. Both bridge methods share this
  // function, so `calls` keeps generating and approving in one sequence.
  const call = (request: object) => new Promise((answer) => calls.push({ request, answer }));
  const bridge = { fleetGenerate: call, fleetApproveGenerate: call };
  setWebBridge(bridge as unknown as Parameters<typeof setWebBridge>[0], true);
});

/**
 * Stands in for the task form: it owns the fields, and a finished plan replaces all three at once
 * through `setFields`. The `output` element makes the objective readable for the tests.
 */
function Sheet() {
  const planner = useRoadmapPlanner();
  const [fields, setFields] = useState({ title: "Mail", objective: "", acceptance: "" });
  return (
    <>
      <output>{fields.objective}</output>
      <PlanningSection planner={planner} fields={fields} onPlanned={setFields} />
      <button type="button" onClick={planner.reset}>
        Reset
      </button>
    </>
  );
}

/**
 * `getByRole` throws unless exactly one button has this name, so each press also proves that the
 * button is there.
 */
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test("lets a model that needs approval plan only with the operator's reason", async () => {
  render(<Sheet />);
  press("Plan with a model");
  // The hook awaits a boundary check before it calls the bridge. Without this wait there might be
  // no `calls[0]` to answer yet.
  await screen.findByText("Planning…");
  const waiting = {
    ok: false,
    error: "approval_required",
    message: "",
    approvalRequestId: "ask-1",
  };
  calls[0]?.answer({ ...waiting, decision: DECISION });
  await screen.findByText(/^Approval needed: anthropic\/model-1, about \$0\.1000/);
  press("Approve and plan");
  // The first press came with an empty reason, so no second request may exist. The hook's
  // `approve` does not look at the reason, so it is the section that has to hold the press back.
  expect(calls).toHaveLength(1);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "It knows mail" } });
  press("Approve and plan");
  await screen.findByText("Planning…");
  // The approval repeats the first request and adds the id and the reason. The idea is "Mail", the
  // form's title, because the objective is empty.
  expect(calls[1]?.request).toMatchObject({
    idea: "Mail",
    dataClasses: ["internal"],
    approvalRequestId: "ask-1",
    reason: "It knows mail",
  });
  calls[1]?.answer({ ok: true, response: ROADMAP });
  await screen.findByText(/nothing is created until you click Create task/);
  // An `output` element has the role "status", and it comes first in `Sheet`, so index 0 is the
  // objective.
  await waitFor(() =>
    expect(screen.getAllByRole("status")[0]?.textContent).toContain("Goal: No paper"),
  );
});

test("ignores an answer that is no longer expected", async () => {
  render(<Sheet />);
  press("Plan with a model");
  await screen.findByText("Planning…");
  // The reset makes the pending request outdated, though its promise can still resolve. The
  // roadmap that arrives next must neither change the button nor fill the objective.
  press("Reset");
  calls[0]?.answer({ ok: true, response: ROADMAP });
  await Promise.resolve();
  expect(screen.getByRole("button", { name: "Plan with a model" })).toBeTruthy();
  expect(screen.getAllByRole("status")[0]?.textContent).toBe("");
});
