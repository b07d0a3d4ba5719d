/*
 * Tests the run console as a panel, in the rail and as an icon, with made-up run records and a
 * mock in place of the real stop. Each test sets the runs before it renders, then checks the
 * visible texts or the run id that reaches the mock.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { runRecord } from "../runs/testing/runRecord.js";
import { showRuns, stubRuns } from "../runs/testing/stubRuns.js";
import { RunConsole } from "./RunConsole.js";

/**
 * Nothing here resets it, so its calls add up over the tests. The ids "b" and "a" differ so that
 * each assertion finds its own call.
 */
const stopAgentRun = vi.fn(async () => true);

beforeAll(() => void stubRuns({ stopAgentRun }));
afterEach(cleanup);

const running = (runId: string) => runRecord(runId, { status: "running", exitCode: null, pid: 7 });

test("shows each run with its state and its button", () => {
  showRuns([]);
  const { container } = render(<RunConsole />);
  expect(container.innerHTML).toBe("");
  // The runs change after the first render, so this happens inside act, which lets React apply the
  // update before the list is read.
  act(() => showRuns([runRecord("c", { status: "killed", exitCode: null, pid: 7 }), running("b")]));
  const entries = screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  expect(entries).toEqual([
    expect.stringMatching(/^Stopped.*stopped before it finished/),
    expect.stringMatching(/^Running.*Stop/),
  ]);
  // getByRole fails on more than one match, so this also proves that the stopped run has no Stop
  // button.
  fireEvent.click(screen.getByRole("button", { name: "Stop" }));
  expect(stopAgentRun).toHaveBeenCalledWith("b");
});

test("shows the known runs and the problem if the list can't be read", () => {
  showRuns([running("a")], { error: "The disk is gone." });
  render(<RunConsole variant="rail" />);
  screen.getByText("Couldn't list your agent runs.");
  screen.getAllByText("The disk is gone.");
  screen.getByText(/^1 run · codex/);
});

test("names the live run that its icon stops, also to those who see it", async () => {
  const onOpen = vi.fn();
  showRuns([running("a")]);
  render(<RunConsole variant="icon" onOpen={onOpen} />);
  const name = "Stop the live run: TASK-0042 → codex";
  const stop = screen.getByRole("button", { name });
  // Focus opens the tooltip without a pointer. It may appear late, hence the awaited query.
  fireEvent.focus(stop);
  await screen.findByRole("tooltip", { name });
  fireEvent.click(stop);
  expect(stopAgentRun).toHaveBeenCalledWith("a");
  fireEvent.click(screen.getByRole("button", { name: /^1 run · codex/ }));
  expect(onOpen).toHaveBeenCalled();
});
