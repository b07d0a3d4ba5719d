/*
 * Checks F6 by real focus moves in a small window whose drawer and dialog can be switched on.
 * `pressF6` sends the key from the focused element, lets it bubble to the listener on the
 * document, and returns the name of whatever has the focus afterwards.
 */
import { fireEvent, render } from "@testing-library/react";
import { expect, test } from "vitest";
import { useFocusRegionCycling } from "./focusRegions.js";

/**
 * The content area has nothing focusable inside, so it takes the focus itself, which needs its
 * `tabIndex`.
 */
function Window({ drawer = false, dialog = false }) {
  useFocusRegionCycling();
  return (
    <>
      <aside data-focus-region="rail">
        <button type="button">rail</button>
      </aside>
      <main data-focus-region="content" tabIndex={-1} aria-label="content" />
      {drawer && (
        <div data-focus-region="drawer">
          <button type="button">drawer</button>
        </div>
      )}
      {dialog && (
        <div role="dialog" aria-modal="true">
          <button type="button">first</button>
          <button type="button">second</button>
        </div>
      )}
    </>
  );
}

function pressF6(shiftKey = false): string | null | undefined {
  const key = new KeyboardEvent("keydown", {
    key: "F6",
    shiftKey,
    bubbles: true,
    cancelable: true,
  });
  // The window does this to the browser's own shortcuts.
  key.preventDefault();
  fireEvent(document.activeElement ?? document.body, key);
  return document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
}

test("moves through the visible regions with F6, and backwards with Shift+F6", () => {
  const { rerender } = render(<Window />);
  // The focus starts outside the regions, so F6 begins at the rail; after the content, (1 + 1 + 2)
  // % 2 = 0 wraps to the rail.
  expect([pressF6(), pressF6(), pressF6()]).toEqual(["rail", "content", "rail"]);
  rerender(<Window drawer />);
  // From the rail, (0 - 1 + 3) % 3 = 2 is the drawer.
  expect([pressF6(true), pressF6(true), pressF6(true)]).toEqual(["drawer", "content", "rail"]);
});

test("moves into an open dialog with F6, and never out of it", () => {
  const { getByText } = render(<Window drawer dialog />);
  expect(pressF6()).toBe("first");
  // Focus that is already inside the dialog stays where it is and doesn't jump back to the first
  // button.
  getByText("second").focus();
  expect(pressF6()).toBe("second");
});
