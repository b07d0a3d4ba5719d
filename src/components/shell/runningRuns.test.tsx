/*
 * Tests how lists and pushed events about runs are merged, and how the list on the error screen
 * reports a stop. The first tests use `follow`, which holds back each answer until the test gives
 * it, so that an event can arrive while a list is still on its way. The last one renders the
 * component with a simple bridge.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { RunningRunsList } from "./RunningRunsList.js";
import { followRunningRuns, type RunningRuns } from "./runningRuns.js";

const run = (runId: string, status: string) => ({
  runId,
  taskId: "TASK-1",
  agent: "codex",
  status,
});

/** Follows a bridge whose answers and events are controlled by the test. */
function follow() {
  // Each request replaces this resolver, so `answer` always settles the latest one.
  let answer = (_runs: unknown) => {};
  let push = (_run: unknown) => {};
  let seen: RunningRuns = { runs: new Map(), state: "checking" };
  const following = followRunningRuns(
    {
      listAgentRuns: () =>
        new Promise((resolve) => {
          answer = resolve;
        }),
      onRunEvent(callback) {
        push = callback;
        // Returning a function counts as a working subscription. No timer starts, and lists are
        // requested only at the start and on `refresh`.
        return () => {};
      },
    },
    (runs) => {
      seen = runs;
    },
  );
  return {
    ...following,
    // Reads the variable at the time of the call, when the bridge has already set it to the real
    // callback.
    push: (value: unknown) => push(value),
    answer: async (value: unknown) => {
      answer(value);
      // Lets the follower finish handling the answer. Otherwise the next `refresh` would find it
      // still polling and be put off.
      await new Promise((resolve) => setTimeout(resolve));
    },
    statuses: () => Object.fromEntries([...seen.runs].map(([id, { status }]) => [id, status])),
    state: () => seen.state,
  };
}

// The first request counts as 1 and the push as 2, so "running" beats the list's "queued". The
// second request counts as 3, so the push is now older and "a" disappears with the list.
test("keeps newer data about a run when an older list arrives", async () => {
  const runs = follow();
  runs.push(run("a", "running"));
  await runs.answer([run("a", "queued"), run("b", "running")]);
  expect(runs.statuses()).toEqual({ a: "running", b: "running" });
  runs.refresh();
  await runs.answer([run("b", "exited")]);
  expect(runs.statuses()).toEqual({ b: "exited" });
});

// In the last case, the empty id and the unknown status are unreadable, so 2 of 3 fail. "b" is
// still added, which is why the runs are compared with `toMatchObject`.
test.each([
  ["no", "The run list came back as a string, not a list."],
  [undefined, "The run list came back as nothing, not a list."],
  [[{ status: "running" }], "The one run record in the list could not be read."],
  [
    [run("b", "running"), run("", "running"), run("c", "odd")],
    "2 of 3 run records in the list could not be read.",
  ],
])("keeps the last runs if the list can't be read: %j", async (answer, reason) => {
  const runs = follow();
  await runs.answer([run("a", "running")]);
  runs.refresh();
  await runs.answer(answer);
  expect(runs.state()).toEqual({ unreadable: reason });
  expect(runs.statuses()).toMatchObject({ a: "running" });
});

// The second list is empty, so the message about the stopped run must outlast its row. `false`
// from `stopAgentRun` means that there was nothing to stop.
test("shows the result of Stop, even if the run disappears from the list", async () => {
  const stopAgentRun = vi.fn(async () => false);
  const lists = [[run("a", "running")], []];
  const bridge = {
    listAgentRuns: async () => lists.shift() ?? [],
    onRunEvent: () => () => {},
    stopAgentRun,
  };
  render(<RunningRunsList bridge={bridge} />);
  fireEvent.click(await screen.findByRole("button", { name: "Stop TASK-1 → codex" }));
  await screen.findByText("TASK-1: nothing to stop — the run had already ended.");
  await waitFor(() => screen.getByText("No agent run is going."));
  expect(stopAgentRun).toHaveBeenCalledWith("a");
});
