/*
 * Tests the drift check page by doing what an operator does: picking a task or a project, typing
 * into the two text fields and starting a check. Each test begins with two returned tasks that are
 * put straight into the board's store. What is entered on the page outlives an unmount, and the
 * last two tests depend on that when they call cleanup and open again. For the same reason, the
 * drafts are forgotten after each test.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testPacket } from "../board/testing/packets.js";
import { boardClient } from "../board/useBoard.js";
import { addBoundaryRule, clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { forgetDrafts } from "../lib/drafts.js";
import { projectsStore } from "../project/projectsStore.js";
import { DriftCheckPage } from "./DriftCheckPage.js";

const returned = (id: string, agent: string, verdict: string) =>
  testPacket(id, "RETURNED", { state: "RETURNED", agent, verdict, at: "2026-03-02T10:00:00Z" });

beforeEach(() => {
  const packets = [
    returned("TASK-1", "codex", "Login has JWT bearer tokens."),
    returned("TASK-2", "claude", "Sorted."),
  ];
  boardClient.setState({ folderPath: "/board", packets });
});
afterEach(() => {
  cleanup();
  forgetDrafts();
});

const open = () =>
  render(
    <MemoryRouter>
      <DriftCheckPage />
    </MemoryRouter>,
  );
const text = () =>
  screen.getByRole<HTMLTextAreaElement>("textbox", { name: /^The agent's return/ });

/**
 * Works the list by keyboard: the arrow key opens it, and Enter takes the option. The options
 * appear only after opening, so the option is awaited.
 */
async function pick(field: string, option: RegExp): Promise<void> {
  fireEvent.keyDown(screen.getByRole("combobox", { name: field }), { key: "ArrowDown" });
  fireEvent.keyDown(await screen.findByRole("option", { name: option }), { key: "Enter" });
}

test("replaces a pulled return by the next one, but never what the operator typed", async () => {
  open();
  await pick("Task with a return", /^TASK-1/);
  expect(text().value).toContain("JWT bearer tokens");
  await pick("Task with a return", /^TASK-2/);
  // The exact match shows that nothing of TASK-1's return is left.
  expect(text().value).toBe("verdict: Sorted.");
  expect(screen.getByText(/^Pulled the latest return from claude/)).toBeDefined();
  // From here on, the text is the operator's own, so the next pick must leave it alone and say
  // that nothing was pulled.
  fireEvent.change(text(), { target: { value: "Sorted, and more." } });
  await pick("Task with a return", /^TASK-1/);
  expect(text().value).toBe("Sorted, and more.");
  expect(screen.getByText(/^Nothing was pulled/)).toBeDefined();
});

test("judges a return by its own task's criteria, not by those of the task picked before", async () => {
  const criteria = "\n## Acceptance\n\n- Server sessions\n- No new packages\n";
  const { packets } = boardClient.getState();
  // Only TASK-1 gets criteria, so any that are still there after the switch to TASK-2 must be left
  // over from it.
  boardClient.setState({
    packets: packets.map((packet) =>
      packet.id === "TASK-1" ? { ...packet, rawMarkdown: packet.rawMarkdown + criteria } : packet,
    ),
  });
  open();
  const decisions = () =>
    screen.getByRole<HTMLTextAreaElement>("textbox", { name: /^The decisions/ });
  fireEvent.change(decisions(), { target: { value: "Whole cents" } });
  await pick("Task with a return", /^TASK-1/);
  // The task's lines go below what was typed, and the typed line stays.
  expect(decisions().value).toBe("Whole cents\nServer sessions\nNo new packages");
  screen.getByText(/2 lines of TASK-1 were added to the decisions\.$/);
  // What the operator has changed is his.
  const edited = decisions().value.replace("No new packages", "No new packages at all");
  fireEvent.change(decisions(), { target: { value: edited } });
  await pick("Task with a return", /^TASK-2/);
  // "Server sessions" came from TASK-1 unchanged and leaves with it. The edited line stays,
  // although it came from there too.
  expect(decisions().value).toBe("Whole cents\nNo new packages at all");
  expect(screen.queryByText(/added to the decisions/)).toBeNull();
});

test("holds a project's return back after a look at another page too, if a rule says so", async () => {
  const driftCompare = vi.fn();
  const authStatus = async () => ({ signedIn: true });
  // Stands in for the desktop bridge and has to be in place before the page opens.
  Object.assign(window, { tavrin: { hasHostedService: true, authStatus, driftCompare } });
  const { create, updateCrewStatus } = projectsStore.getState();
  const { id: projectId } = create({ ask: "Sort", workflow: "build", agents: ["claude"] });
  // Ties TASK-2 to the project. The rule below holds for this project only, so the page has to
  // know where the return comes from.
  updateCrewStatus(projectId, [{ id: "claude", status: "returned", taskId: "TASK-2" }]);
  addBoundaryRule({ agent: "*", kind: "drift-compare", projectId, verb: "never" });
  // Runs even if an assertion fails, so that neither the bridge nor the rule reaches the next
  // test.
  onTestFinished(() => {
    Reflect.deleteProperty(window, "tavrin");
    clearBoundaryRules();
  });
  open();
  fireEvent.change(screen.getByRole("textbox", { name: /^The decisions/ }), {
    target: { value: "by name, not by size" },
  });
  await pick("Task with a return", /^TASK-2/);
  // Unmounts the page but keeps its drafts. The task isn't picked again, so its project has to be
  // remembered along with the text.
  cleanup();
  // Also waits until the page knows that the operator is signed in.
  await act(async () => open());
  fireEvent.click(screen.getByRole("button", { name: "Run referee check" }));
  await screen.findByText(/^Held by your boundary:/);
  // The message alone wouldn't prove that the return stayed here.
  expect(driftCompare).not.toHaveBeenCalled();
});

test("gives the same result after a look at another page", async () => {
  const { create, appendCanonDecision } = projectsStore.getState();
  const { id } = create({ ask: "Log in", title: "Login", workflow: "build" });
  const alternatives = ["JWT bearer tokens"];
  // The return contains the rejected alternative but not the decision's own words, so it is the
  // alternative that the check has to find.
  appendCanonDecision(id, { decisionText: "server sessions", alternatives });
  open();
  fireEvent.change(text(), { target: { value: "Login has JWT bearer tokens." } });
  await pick("Recorded decisions from a project (optional)", /^Login/);
  const check = () => {
    fireEvent.click(screen.getByRole("button", { name: "Run local check" }));
    return screen.getByText(/^1 of 1 decision/).textContent;
  };
  const before = check();
  cleanup();
  open();
  // Nothing is typed or picked after the second open, so the same result needs both the return and
  // the chosen project to have been kept.
  expect(check()).toBe(before);
});
