/*
 * Checks how the reason form joins a proposal with a stored draft across redraws and reopenings.
 * The proposed words are swapped or dropped, while the operator's own stay.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { laneDrafts } from "./acts/laneDraftForms.js";
import { ReasonForm } from "./ReasonForm.js";

afterEach(cleanup);

test("what was proposed for one return is gone at the next, and what the operator typed is not", () => {
  const form = (proposal?: string) => (
    <ReasonForm
      question="Why?"
      form={laneDrafts.changes}
      place={{ boardFolderPath: "/board", taskId: "TASK-1", lane: "codex::TASK-1" }}
      proposal={proposal}
      maxLength={500}
      submit="Send"
      onSubmit={async () => true}
      onCancel={() => {}}
    />
  );
  const text = () => screen.getByLabelText<HTMLTextAreaElement>("Why?").value;
  const type = (value: string) =>
    fireEvent.change(screen.getByLabelText("Why?"), { target: { value } });
  const { rerender, unmount } = render(form("Commit it."));
  rerender(form("The tests failed."));
  expect(text()).toBe("The tests failed. ");

  type("The tests failed. Also rename it.");
  // The edit above switched the field to the stored draft, so losing the proposal no longer
  // changes the text.
  rerender(form());
  expect(text()).toBe("The tests failed. Also rename it.");
  unmount();
  // A fresh mount merges again: "The tests failed. " is cut from the draft, which leaves "Also
  // rename it."
  render(form());
  expect(text()).toBe("Also rename it.");
  cleanup();
  render(form("Commit it."));
  expect(text()).toBe("Commit it. Also rename it.");
  // Emptying the field must not bring the proposal back.
  type("");
  expect(text()).toBe("");
});
