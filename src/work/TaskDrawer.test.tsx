import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import type { StepButton } from "../laneControls/nextStepPlace.js";
import { TaskDrawer } from "./TaskDrawer.js";

let finish: () => void;

/** Its checks finish without a new state of the board, and only then can the work be accepted. */
function Verdict() {
  const [busy, setBusy] = useState(false);
  finish = () => setBusy(false);
  return (
    <>
      <div data-testid="verify-strip">
        <button type="button" className="button primary" onClick={() => setBusy(true)}>
          Run checks
        </button>
      </div>
      <div data-testid="lane-accept">
        <button type="button" className="button primary" disabled={busy}>
          Accept
        </button>
      </div>
    </>
  );
}

test("moves the focus to the next step as soon as its button can be pressed", async () => {
  const drawer = (button: StepButton) => (
    <TaskDrawer
      taskId="TASK-0001"
      title="Sort"
      story={[]}
      guidance={{ button, stands: "", steps: [], action: "review", actionLabel: "" }}
      watch={null}
      review={null}
      actions={<Verdict />}
      onClose={() => {}}
      placeInList={() => null}
      onOpenNotes={undefined}
      onOpenBoard={() => {}}
    />
  );
  const { rerender } = render(drawer("checks"));
  const checks = screen.getByRole("button", { name: "Run checks" });
  await waitFor(() => expect(document.activeElement).toBe(checks));
  fireEvent.click(checks);
  rerender(drawer("accept"));
  expect(document.activeElement).toBe(checks);
  act(() => finish());
  const accept = screen.getByRole("button", { name: "Accept" });
  await waitFor(() => expect(document.activeElement).toBe(accept));

  // Nobody has pressed anything since he went back to the checks with the Tab key.
  fireEvent.keyDown(accept, { key: "Tab", shiftKey: true });
  checks.focus();
  rerender(drawer("checks"));
  rerender(drawer("accept"));
  expect(document.activeElement).toBe(checks);
});
