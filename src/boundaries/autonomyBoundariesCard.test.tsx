/*
 * Drives the rules card through its visible buttons and checks the outcome in localStorage as well
 * as on the page. Storage is emptied after a test, so the next one starts without rules.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { AutonomyBoundariesCard } from "./AutonomyBoundariesCard.js";
import { BOUNDARY_RULES_STORAGE_KEY as KEY, readBoundaryRules } from "./boundaryStore.js";

afterEach(() => {
  cleanup();
  localStorage.clear();
});

const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

test("requires unreadable rules to be discarded before new ones can be made", () => {
  // The text isn't JSON, so the store reports the rules as unreadable and refuses additions until
  // they are cleared.
  localStorage.setItem(KEY, "{ torn");
  render(<AutonomyBoundariesCard projectId="p-7" projectTitle="Shop" />);
  expect(screen.queryByRole("button", { name: "Add rule" })).toBeNull();
  press(/^Clear stored rules/);
  screen.getByText(/^No boundaries set\./);
  press("Add rule");
  screen.getByText("any agent · any lane · all projects");
  expect(readBoundaryRules()).toMatchObject({ rules: [{ verb: "ask-first", projectId: "*" }] });
  press("Remove");
  // Removing the last rule deletes the key instead of storing an empty list.
  expect(localStorage.getItem(KEY)).toBeNull();
});

test("shows changes from another window", () => {
  render(<AutonomyBoundariesCard />);
  const rule = { id: "abr-1", agent: "codex", kind: "supervised-run", projectId: "p-7" };
  const rules = [{ ...rule, verb: "never", createdAt: "2026-03-02T10:00:00.000Z" }];
  localStorage.setItem(KEY, JSON.stringify({ version: 1, rules }));
  // Browsers raise `storage` only in other windows, so the test raises it itself; `act` lets React
  // render the change before the query below.
  act(() => void window.dispatchEvent(new StorageEvent("storage", { key: KEY })));
  screen.getByText("Codex · supervised run · project p-7");
});

test("a double click removes one rule, not also the one that takes its place", () => {
  render(<AutonomyBoundariesCard />);
  press("Add rule");
  press("Add rule");
  for (const detail of [1, 2]) {
    // The button is looked up again on the second pass, because after the first removal the other
    // rule's button stands there. Its click has `detail` 2, the second of a double click, and must
    // leave that rule alone.
    const [remove] = screen.getAllByRole("button", { name: "Remove" });
    fireEvent.mouseDown(remove as HTMLElement, { detail });
    fireEvent.click(remove as HTMLElement, { detail });
  }
  expect(readBoundaryRules()).toMatchObject({ rules: [{ verb: "ask-first" }] });
});
