/*
 * Tests the search of the settings, the start brake and the note on a board inside a repository.
 * The start brake gets small bridges with just the calls it makes, cast to the full type. The
 * board note instead reads a stubbed global and the board store, so both must be set before it
 * renders.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, it, vi } from "vitest";
import type { TavrinBridge } from "../../common/bridge.js";
import { boardClient } from "../board/useBoard.js";
import { BoardNote } from "./RepositoryPicker.js";
import { StartBrakeControl } from "./StartBrakeControl.js";
import { findSections, settingsNavGroups } from "./sections.js";

// Six is the number of items in both groups together. "ACC" matches "Account" in spite of its
// case.
it.each([
  ["  ", 6],
  ["ACC", 1],
  ["nothing", 0],
])("finds %j in %d sections", (search, count) => {
  const found = findSections(settingsNavGroups(), search).flatMap(({ items }) => items);
  expect(found).toHaveLength(count);
});

/** A number field of the browser would accept each of these texts as another number. */
it("accepts only digits for the start brake", async () => {
  // Records what reaches the bridge, so the test can tell a refused text from one that was sent.
  const saved: number[] = [];
  const bridge = {
    getBudgetCeiling: async () => ({ ceiling: 50_000 }),
    setBudgetCeiling: async (tokens: number) => {
      saved.push(tokens);
      return { ceiling: tokens };
    },
  } as unknown as TavrinBridge;
  render(<StartBrakeControl bridge={bridge} />);
  // Waits for the stored ceiling to load; before that the field is empty. The same element then
  // serves for all later changes.
  const field = await screen.findByDisplayValue("50000");
  const save = (text: string) => {
    fireEvent.change(field, { target: { value: text } });
    fireEvent.click(screen.getByRole("button", { name: "Set ceiling" }));
  };
  // The first four contain something other than a digit. The last is all digits, but too large to
  // be held exactly.
  for (const text of ["5e4", "50.000.000", "1-2", "12.9", "9".repeat(40)]) {
    save(text);
    await screen.findByText("Enter a whole number, digits only. Nothing was changed.");
  }
  // Checked before the valid entries, while an empty list still proves that no refused text was
  // sent.
  expect(saved).toEqual([]);
  save(" 60000 ");
  await screen.findByText(/Start brake set: .* reaches 60,000 tokens/);
  // An empty field is a valid entry and saves 0, the second number in the final check.
  save("");
  await screen.findByText(/Start brake off/);
  // The button exists only while the ceiling is above 0, so its absence shows that the answer was
  // applied.
  await waitFor(() => expect(screen.queryByRole("button", { name: "Turn off" })).toBeNull());
  expect(saved).toEqual([60_000, 0]);
});

// The first reason has no full stop but the expected sentence does, so this also checks that
// sentenceText adds it.
it.each([
  [
    { ceiling: 50_000, notStored: "EACCES: permission denied" },
    "In force until you quit. It could not be stored: EACCES: permission denied.",
  ],
  [
    { ceiling: 0, unreadable: "/home/a/budget-ceiling.json doesn't hold a start brake." },
    /^The stored start brake couldn't be read, so none is in force: \/home\/a\/budget-ceiling/,
  ],
])("says what is wrong with the start brake's file", async (brake, text) => {
  const bridge = { getBudgetCeiling: async () => brake } as unknown as TavrinBridge;
  render(<StartBrakeControl bridge={bridge} />);
  await screen.findByText(text);
});

it("says where a task is started that the board lies in its repository", async () => {
  // Answers "holds" for one path and null for others, so the second render must make the note
  // disappear.
  const boardInRepository = async ({ path }: { path: string }) =>
    path === "/shop" ? "holds" : null;
  vi.stubGlobal("tavrin", { boardInRepository });
  boardClient.setState({ folderPath: "/shop/board" });
  const { rerender } = render(<BoardNote own="/shop" />);
  await screen.findByText(/^Your board lies in this repository, so Ostrand can’t merge/);
  rerender(<BoardNote own="/other" />);
  await waitFor(() => expect(screen.queryByText(/^Your board lies/)).toBeNull());
  vi.unstubAllGlobals();
});
