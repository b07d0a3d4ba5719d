/*
 * Renders the panel over a board snapshot that is read from a real test board and then filled with
 * made-up wakes. `showWakes` puts that snapshot into the shared `boardClient`, where the panel
 * finds it, so it has to run before `render`. The tests cover the closed strip, the opened strip,
 * the full page and a board that couldn't be read.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { RecentWake } from "../../../common/board/opsSnapshot.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { boardClient } from "../../board/useBoard.js";
import { newProjectRecord } from "../../project/newProject.js";
import { TowerPanel } from "./TowerPanel.js";

/**
 * Makes wakes one second apart, oldest first. Starting at second 10 keeps two digits: a count of
 * 20 gives seconds 10 to 29, which is why the first test expects 10:00:29 as the newest. Counts
 * above 50 would pass second 59.
 */
async function showWakes(count: number) {
  const { boardFolderPath } = await makeActBoard();
  const wake = (at: number): RecentWake => ({
    ...{ id: `w-${at}`, type: "agent_wake", agentId: "codex", agent: "Codex", kind: "codex" },
    ...{ cwd: "/work", at: `2026-03-02T10:00:${10 + at}Z` },
  });
  const recentWakes = Array.from({ length: count }, (_, at) => wake(at));
  const ops = await readOpsSnapshot(boardFolderPath);
  boardClient.setState({ opsSnapshot: { ...ops, recentWakes }, opsError: null });
}

test("shows the newest event, and opens to a list and a summary", async () => {
  await showWakes(20);
  render(<TowerPanel />);
  expect(screen.getByTitle("Codex woke (codex)").textContent).toContain("2026-03-02 10:00:29Z");
  fireEvent.click(screen.getByRole("button", { name: "Expand the Davuz ticker" }));
  // The strip stops at 12 rows, and the hint below it counts the rest: 20 - 12 = 8.
  expect(screen.getAllByRole("listitem")).toHaveLength(12);
  screen.getByText("8 more on the Davuz surface →");
  fireEvent.click(screen.getByRole("button", { name: "How's it going?" }));
  screen.getByText(/^Nothing needs you right now/);
});

test("shows the task's events when closed, and the board's when open", async () => {
  await showWakes(2);
  const { opsSnapshot } = boardClient.getState();
  const [other, own] = opsSnapshot?.recentWakes ?? [];
  if (!opsSnapshot || !own || !other) throw new Error("There are no wakes.");
  // The other task's wake is given the later date, so a closed panel that ignored the project
  // would show that one instead.
  const recentWakes = [
    { ...other, taskId: "TASK-0002", at: "2026-03-03" },
    { ...own, taskId: TASK },
  ];
  boardClient.setState({ opsSnapshot: { ...opsSnapshot, recentWakes } });
  const asked = { ask: "Sort the list", workflow: "build", taskId: TASK } as const;
  render(<TowerPanel project={newProjectRecord(asked, "1")} />);
  screen.getByTitle(`Codex woke (codex) on ${TASK}`);
  fireEvent.click(screen.getByRole("button", { name: "Expand the Davuz ticker" }));
  expect(screen.getAllByRole("listitem")).toHaveLength(2);
});

test("shows everything on its own page, and doesn't show a failed read as an idle board", async () => {
  await showWakes(20);
  render(<TowerPanel variant="full" />);
  expect(screen.getAllByRole("listitem")).toHaveLength(20);
  screen.getByText("Nothing checked yet");
  // Unmounts the full page, so that the queries below can't find its texts.
  cleanup();

  // With no snapshot, the strip must stay empty while the full page explains the failure and
  // quotes the error.
  boardClient.setState({ opsSnapshot: null, opsError: "The disk is gone." });
  expect(render(<TowerPanel />).container.textContent).toBe("");
  render(<TowerPanel variant="full" />);
  screen.getByRole("heading", { name: "Board not read" });
  screen.getByText(/The disk is gone\.$/);
});
