/*
 * Tests the preview panes and the review lanes behind them. The rendering tests look for visible
 * text, with a page store in context where a pane needs it and a fake bridge on `window` where a
 * scan has to be controlled. The last test calls `reviewLanes` directly and compares its numbers.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import { saveDefaultRepoPath } from "../../lib/workSettings.js";
import { newProjectRecord } from "../../project/newProject.js";
import type { ProjectPlan, ProjectRecord } from "../../project/projectRecord.js";
import { ROADMAP } from "../../project/testing/roadmap.js";
import { createTaskPageStore, TaskPageContext } from "../state/taskPageStore.js";
import { PlanReviewPane } from "./PlanReviewPane.js";
import { reviewLanes } from "./reviewLanes.js";
import { SampleProjectPanel } from "./SampleProjectPanel.js";
import { SourceWorkbench } from "./SourceWorkbench.js";

// Unmounts first, then removes the fake bridge that a test may have put on `window`, so the next
// test starts without it.
afterEach(() => {
  cleanup();
  Reflect.deleteProperty(window, "tavrin");
});

/**
 * Shared base record. Tests spread it into a new object with their changes instead of altering it.
 */
const project = newProjectRecord({ ask: "Sort", workflow: "build", agents: ["codex"] }, "1");

it("never shows the scan of one folder for another, or waits for it", async () => {
  // Collects the resolve function of each scan in call order, so the test decides when each one
  // finishes.
  const scans: ((scan: object) => void)[] = [];
  const inspectSource = async () => ({ ok: true, message: "", signals: [] });
  const scanSource = () => new Promise((resolve) => scans.push(resolve));
  Object.assign(window, { tavrin: { inspectSource, scanSource } });
  // One store serves both renders, so the target folder is the only thing that changes between
  // them.
  const store = createTaskPageStore();
  const workbench = (target: string) => (
    <TaskPageContext value={store}>
      <SourceWorkbench project={{ ...project, source: { kind: "folder", target } }} />
    </TaskPageContext>
  );
  const { rerender } = render(workbench("/a"));
  const check = () => fireEvent.click(screen.getByRole("button", { name: "Check source" }));
  // Starts a scan of /a, switches to /b while it is still pending, and starts a second. The button
  // must be available again for /b, although the first scan hasn't ended.
  check();
  rerender(workbench("/b"));
  check();
  const scan = { scripts: {}, importantFiles: [], git: {}, frameworks: [], nextChecks: [] };
  // Finishes the scan of /a while /b is on screen, so its message must not appear.
  await act(async () => scans[0]?.({ ...scan, message: "Scanned a." }));
  expect(screen.queryByText("Scanned a.")).toBeNull();
  // The second resolver exists only if /b was really scanned. Without it the optional call does
  // nothing, and the lookup on the next line fails.
  await act(async () => scans[1]?.({ ...scan, message: "Scanned b." }));
  screen.getByText("Scanned b.");
});

it("shows the project's current state, not the one from its creation", () => {
  // Clears the previous render first, because the text is read from the whole body and would
  // otherwise include earlier panes.
  const shown = (changes: Partial<ProjectRecord>) => {
    cleanup();
    render(
      <TaskPageContext value={createTaskPageStore()}>
        <SampleProjectPanel project={{ ...project, ...changes }} />
      </TaskPageContext>,
    );
    return document.body.textContent;
  };
  const first = shown({});
  expect(first).toContain("Ready for an agent");
  expect(first).toContain("Attach source when the work needs one");
  expect(first).not.toContain("Roadmap generation needs review");
  const source = { kind: "repo", target: "/work/shop" } as const;
  expect(shown({ source })).toContain("Task source attached");
  expect(shown({ isDogfood: true, state: "working" })).toContain("Ostrand is working on");
});

it("names the repository in which a project without a source of its own is worked on", () => {
  saveDefaultRepoPath("/shop");
  const plan = { headline: "", summary: "", nextMove: "", roadmap: [], proofGates: [] };
  const shown = { project: { ...project, taskId: "TASK-1" }, plan, wasInspecting: false };
  render(<PlanReviewPane {...shown} onInspectSource={() => {}} />);
  // The whitespace after the path makes sure that the name ends there, so "/shopping" wouldn't
  // match.
  screen.getByText(/^Source: \/shop\s/);
});

it("counts only the plan's conditions that can verify something", () => {
  const gate = { id: "g", title: "Gate", detail: "Detail", state: "verified" } as const;
  const step = { id: "s", title: "", detail: "", owner: "", state: "working" } as const;
  // Three gates, of which the one based on lane acceptance doesn't count as verifiable: one of the
  // remaining two is verified, hence "1/2". Four of the five steps are working.
  const plan: ProjectPlan = {
    ...{ headline: "", summary: "", nextMove: "Go" },
    roadmap: [step, { ...step, state: "ready" }, step, step, step],
    proofGates: [gate, { ...gate, basis: "lane-acceptance" }, { ...gate, state: "pending" }],
  };
  // The generated roadmap makes the plan count as the project's own, so its step states are kept.
  const planned = { ...project, generatedRoadmap: ROADMAP, plan };
  const [roadmap, proof, crew] = reviewLanes(planned, plan);
  // Bars cover the first three steps: working gives 50, and ready is lifted from 6 to the minimum
  // of 12.
  expect(roadmap).toMatchObject({ meta: "5 phases", bars: [50, 12, 50] });
  expect(proof).toMatchObject({ meta: "1/2 verifiable gates verified", bars: [100, 100, 12] });
  expect(crew?.body).toContain("Status: 4 of 5 roadmap steps in progress.");
  // The steps of a template never count as started.
  expect(reviewLanes({ ...project, plan }, plan)[0]?.bars).toEqual([12, 12, 12]);
});
