/*
 * Tests the run console in its default, rail and icon forms against a fake bridge. Each test
 * controls both ways in which runs arrive: push sends a single event, and answer settles the
 * oldest list request still waiting. Holding the requests open lets a test place an event between
 * a request and its answer.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { RunConsole } from "./RunConsole.js";
import { runRecord } from "./testing/runRecord.js";

/**
 * Set when the console subscribes, so it can be called only after a render.
 */
let push: (run: RunRecord) => void;
let answers: ((runs: unknown) => void)[];
const stopAgentRun = vi.fn(async () => true);

beforeEach(() => {
  answers = [];
  vi.stubGlobal("tavrin", {
    onRunEvent(callback: typeof push) {
      push = callback;
      return () => {};
    },
    // Leaves the promise open and queues its resolve function. Requests are answered in the order
    // they were made.
    listAgentRuns: () => new Promise((resolve) => answers.push(resolve)),
    stopAgentRun,
  });
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The async act lets React apply the updates that follow the resolved promise before the test goes
 * on.
 */
const answer = (runs: unknown) => act(async () => answers.shift()?.(runs));
const running = (runId: string) => runRecord(runId, { status: "running", exitCode: null, pid: 7 });

test("a run that is stopped while the list is read doesn't come back as running", async () => {
  const { container } = render(<RunConsole />);
  expect(container.innerHTML).toBe("");
  // The event arrives before the list, which still calls the run "running" because it was asked
  // for earlier. The event must win, or a dead run would offer Stop again.
  act(() => push(runRecord("a", { status: "killed", exitCode: null, pid: 7 })));
  await answer([running("a"), running("b")]);
  const entries = screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  expect(entries).toEqual([
    expect.stringMatching(/^killed.*Retry/),
    expect.stringMatching(/^running.*Stop/),
  ]);
  fireEvent.click(screen.getByRole("button", { name: "Stop" }));
  expect(stopAgentRun).toHaveBeenCalledWith("b");
});

test("a list that can't be read is told of, and read again on request", async () => {
  render(<RunConsole variant="rail" />);
  // A string in place of a list must show an error, not an empty console.
  await answer("no");
  screen.getByText("Couldn't list your agent runs.");
  screen.getAllByText("The run list came back as a string, not a list.");
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  // The second record has nothing but an id. It is left out of the count of runs, yet reported as
  // 1 of 2.
  await answer([running("a"), { runId: "b" }]);
  screen.getByText(/^1 run · codex/);
  screen.getAllByText("1 of 2 run records in the list could not be read.");
});

test("the icon names the live run that it can stop", async () => {
  const onOpen = vi.fn();
  render(<RunConsole variant="icon" onOpen={onOpen} />);
  await answer([running("a")]);
  // The button's name includes the task and the agent, since the icon form has little room to show
  // which run would stop.
  fireEvent.click(screen.getByRole("button", { name: "Stop the live run: TASK-0042 → codex" }));
  expect(stopAgentRun).toHaveBeenCalledWith("a");
  fireEvent.click(screen.getByRole("button", { name: /^1 run · codex/ }));
  expect(onOpen).toHaveBeenCalled();
});
