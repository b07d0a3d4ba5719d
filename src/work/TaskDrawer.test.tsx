/*
 * Tests where the focus goes in the drawer of a task: to the button of the next step, into an open
 * form, or nowhere if the operator has turned to something else. `drawer` builds the element for a
 * step, task and agent, and each `rerender` plays the part of a new state of the board. `Verdict`
 * takes the place of the real actions, and its checks end only when a test calls `finish`.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { laneDrafts } from "../laneControls/acts/laneDraftForms.js";
import type { StepButton } from "../laneControls/nextStepPlace.js";
import { ReasonForm } from "../laneControls/ReasonForm.js";
import { TaskDrawer } from "./TaskDrawer.js";

/**
 * Assigned whenever `Verdict` renders, so a test has to render the drawer first. The call changes
 * React state and therefore belongs inside `act`.
 */
let finish: () => void;

/** Its checks finish without a new state of the board, and only then can the work be accepted. */
function Verdict() {
  // While this is true, Accept is disabled and can't take the focus.
  const [busy, setBusy] = useState(false);
  finish = () => setBusy(false);
  return (
    <div data-agent="codex">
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
    </div>
  );
}

/**
 * The element has the same type each time, so `rerender` updates the mounted drawer instead of
 * starting with a new one.
 */
const drawer = (
  button: StepButton,
  { taskId = "TASK-0001", agent = "codex", form = <></> } = {},
) => (
  <TaskDrawer
    taskId={taskId}
    title="Sort"
    story={[]}
    guidance={{ button, stands: "", steps: [], action: "review", actionLabel: "" }}
    agent={agent}
    watch={null}
    review={null}
    actions={
      <>
        <Verdict />
        {form}
      </>
    }
    onClose={() => {}}
    placeInList={() => null}
    onOpenNotes={undefined}
    onOpenBoard={() => {}}
  />
);

test("moves the focus to the next step as soon as its button can be pressed", async () => {
  const { rerender } = render(drawer("checks"));
  const checks = screen.getByRole("button", { name: "Run checks" });
  await waitFor(() => expect(document.activeElement).toBe(checks));
  fireEvent.click(checks);
  // The guidance already names Accept, but the checks are still busy. The focus has to wait for
  // `finish`, which comes without new guidance.
  rerender(drawer("accept"));
  expect(document.activeElement).toBe(checks);
  act(() => finish());
  const accept = screen.getByRole("button", { name: "Accept" });
  await waitFor(() => expect(document.activeElement).toBe(accept));

  // Nobody has pressed anything since he went back to the checks with the Tab key.
  fireEvent.keyDown(accept, { key: "Tab", shiftKey: true });
  // A synthetic Tab event doesn't move the focus, so the test moves it itself.
  checks.focus();
  // The step really changes to the checks and back to Accept, yet without a press in between this
  // must not pull the focus away.
  rerender(drawer("checks"));
  rerender(drawer("accept"));
  expect(document.activeElement).toBe(checks);
});

// Run checks is enabled and is the next step here, so it would get the focus if the drawer didn't
// look for an open form first.
test("begins in the form that the operator left open", async () => {
  const form = (
    <ReasonForm
      question="What must change?"
      form={laneDrafts.changes}
      place={{ boardFolderPath: "/board", taskId: "TASK-0001", lane: "TASK-0001::codex" }}
      maxLength={100}
      submit="Request changes"
      onSubmit={async () => true}
      onCancel={() => {}}
    />
  );
  render(drawer("checks", { form }));
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe("What must change?"));
});

test("leaves the focus on the text for whoever reads there with the space bar", () => {
  const { rerender } = render(drawer("checks"));
  fireEvent.click(screen.getByRole("button", { name: "Run checks" }));
  const text = screen.getByRole("region", { name: "Sort" });
  text.focus();
  // On a focused button the space bar would be a press. Here it goes to the text, so it must not
  // let the focus follow the next step.
  fireEvent.keyDown(text, { key: " " });
  act(() => finish());
  rerender(drawer("accept"));
  expect(document.activeElement).toBe(text);
});

test("follows the same agent's work alone, also in the second task of a drawer", () => {
  const { rerender } = render(drawer("checks"));
  const second = { taskId: "TASK-0002" };
  rerender(drawer("checks", second));
  // `fireEvent.click` doesn't focus the button as a real click does, hence the explicit `focus`.
  const press = (name: string) => {
    const button = screen.getByRole("button", { name });
    button.focus();
    fireEvent.click(button);
    return button;
  };
  press("Run checks");
  act(() => finish());
  rerender(drawer("accept", second));
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "Accept" }));

  // In this second round the guidance passes from codex to claude while the checks run. The press
  // belonged to codex's work, so the focus stays although Accept is enabled again.
  const checks = press("Run checks");
  rerender(drawer("checks", second));
  act(() => finish());
  rerender(drawer("accept", { ...second, agent: "claude" }));
  expect(document.activeElement).toBe(checks);
});
