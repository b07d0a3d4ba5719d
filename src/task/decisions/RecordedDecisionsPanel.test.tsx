/*
 * Checks that an edit in progress survives the panel being unmounted, and that it ends only by
 * saving or cancelling. Two rules are stored through the real projects store, and the panel is
 * rendered anew from it each time. The steps build on each other: the cancelled edit at the end
 * must leave the rule as the first half saved it.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { RecordedDecisionsPanel } from "./RecordedDecisionsPanel.js";

test("keeps a half-edited rule when the page is left, and saves or drops it on request", () => {
  const { create, get, appendCanonDecision } = projectsStore.getState();
  const { id } = create({ ask: "Store deliveries", workflow: "build" });
  for (const decisionText of ["Never push", "Never skip tests"]) {
    appendCanonDecision(id, { decisionText, alternatives: [], origin: "authored" });
  }
  // Leaving the page is played by unmounting everything, which loses component state, so a text
  // that is still there must have been kept elsewhere.
  const open = () => {
    cleanup();
    render(<RecordedDecisionsPanel project={get(id) as ProjectRecord} />);
  };
  // Both cards have an Edit button. The first belongs to the rule added last, because the list is
  // shown in reverse.
  const press = (name: string) => {
    const [button] = screen.getAllByRole("button", { name });
    if (button) fireEvent.click(button);
  };
  const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Rule" });
  const rules = () => get(id)?.canon?.decisions.map((decision) => decision.decisionText);

  open();
  press("Edit");
  // The operator goes on where the text ends.
  expect(field().selectionStart).toBe(field().value.length);
  fireEvent.change(field(), { target: { value: "Never skip a test" } });
  open();
  expect(field().value).toBe("Never skip a test");
  press("Save rule");
  expect(rules()).toEqual(["Never push", "Never skip a test"]);

  open();
  press("Edit");
  // A cleared field must come back cleared: an empty text is an edit too, not the end of one.
  fireEvent.change(field(), { target: { value: "" } });
  open();
  expect(field().value).toBe("");
  press("Cancel");
  open();
  expect(screen.queryByRole("textbox", { name: "Rule" })).toBeNull();
  expect(rules()).toEqual(["Never push", "Never skip a test"]);
});
