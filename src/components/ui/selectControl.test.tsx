/*
 * Checks `SelectControl` in both its forms: the list it draws itself, driven by the keyboard, and
 * the browser's own list, used above `LONGEST_DRAWN_LIST` options. `Choosing` holds the value as a
 * real form would, so a choice shows up in the control.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { Field } from "./Field.js";
import { LONGEST_DRAWN_LIST, SelectControl, type SelectOption } from "./SelectControl.js";

/**
 * The empty value is an ordinary option here. Kimi is disabled and stands between Codex and
 * Cursor, so the arrow keys have to skip it.
 */
const AGENTS: SelectOption[] = [
  { value: "", name: "Nobody" },
  { value: "codex", name: "Codex", hint: "supervised run" },
  { value: "kimi", name: "Kimi", hint: "not installed", disabled: true },
  { value: "cursor", name: "Cursor" },
];

function Choosing({ first = "codex", options = AGENTS }) {
  const [value, setValue] = useState<string | null>(first);
  return (
    <Field label="Which agent?">
      <SelectControl value={value} options={options} onChange={setValue} />
    </Field>
  );
}

/**
 * Each key goes to whatever has the focus by then. Sending all at once would give the later keys
 * to the closed control instead of an option.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    fireEvent.keyDown(document.activeElement ?? document, { key });
    // The component library moves the focus in a later task.
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

test("screen readers say the hint of an option, which may be why it can't be chosen", async () => {
  render(<Choosing />);
  screen.getByRole("combobox", { name: "Which agent?" }).focus();
  await press("Enter");
  // The name and the hint must both be in the option's accessible name, with or without a space
  // between them.
  screen.getByRole("option", { name: /^Kimi ?not installed$/ });
});

// The first key opens the list at the chosen option and doesn't move yet. From Codex, one
// ArrowDown reaches Cursor, and a second ArrowUp stays at Nobody because the list doesn't wrap.
// Escape and Tab close it without choosing.
test.each([
  [["ArrowDown"], "open at Codex"],
  [["ArrowUp"], "open at Codex"],
  [["Home"], "closed: Codex"],
  [["Escape"], "closed: Codex"],
  [["Enter", "ArrowDown"], "open at Cursor"],
  [[" ", "ArrowUp"], "open at Nobody"],
  [["Enter", "ArrowUp", "ArrowUp"], "open at Nobody"],
  [["Enter", "Home"], "open at Nobody"],
  [["Enter", "End"], "open at Cursor"],
  [["Enter", "End", "Enter"], "closed: Cursor"],
  [["Enter", "Home", " "], "closed: Nobody"],
  [["Enter", "End", "Escape"], "closed: Codex"],
  [["Enter", "End", "Tab"], "closed: Codex"],
])("after %j, the list is %s", async (keys, outcome) => {
  render(<Choosing />);
  const control = screen.getByRole("combobox", { name: "Which agent?" });
  control.focus();
  await press(...keys);
  const active = document.activeElement;
  // The text of Codex includes its hint, which is removed so that the table can use plain names.
  const state = () =>
    active?.role === "option"
      ? `open at ${active.textContent?.replace("supervised run", "")}`
      : `closed: ${control.textContent?.replace("supervised run", "")}`;
  await waitFor(() => expect(state()).toBe(outcome));
  if (outcome.startsWith("closed")) {
    expect(screen.queryByRole("listbox")).toBeNull();
    expect(active).toBe(control);
  }
});

test("uses the browser's own list for many options, with the hint after the name", () => {
  // One option more than the limit is enough to change to the browser's list.
  const tasks = Array.from({ length: LONGEST_DRAWN_LIST + 1 }, (_, number) => ({
    value: `TASK-${number}`,
    name: `TASK-${number}`,
    hint: "Sort the list",
  }));
  render(<Choosing first="TASK-7" options={tasks} />);
  const control = screen.getByRole<HTMLSelectElement>("combobox", { name: "Which agent?" });
  expect(control.selectedOptions[0]?.text).toBe("TASK-7 · Sort the list");
  // The browser's list identifies options by position, not by their own value: "9" selects
  // `TASK-9`.
  fireEvent.change(control, { target: { value: "9" } });
  expect(control.selectedOptions[0]?.text).toBe("TASK-9 · Sort the list");
});
