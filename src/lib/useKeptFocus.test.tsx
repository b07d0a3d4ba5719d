/*
 * Renders two small components that use the hook, replaces their children by rerendering, and
 * looks at which element has the focus afterwards. Both put the ref on their outermost element,
 * because the hook watches mutations only inside it. Each rerender runs in an async `act`, since
 * mutation observers report in a microtask and the focus moves only then.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useRef } from "react";
import { expect, test } from "vitest";
import { useKeptFocus } from "./useKeptFocus.js";

type Shown = "Set up" | "Looking" | "Write";

/** An action that takes a moment, between two others. */
function Setup({ shown }: { shown: Shown }) {
  // The section is keyed by `shown`, so each change removes the old button from the document and
  // inserts a new one.
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return (
    <div ref={place}>
      <button type="button">Change</button>
      <section key={shown}>
        {shown === "Looking" ? <p>Looking…</p> : <button type="button">{shown}</button>}
      </section>
      <button type="button">Hold</button>
    </div>
  );
}

const focused = () => document.activeElement?.textContent;

test("gives the focus to what takes a button's place, and never to its neighbours", async () => {
  const { rerender } = render(<Setup shown="Set up" />);
  const show = (shown: Shown) => act(async () => rerender(<Setup shown={shown} />));
  screen.getByText("Set up").focus();
  await show("Looking");
  // The paragraph can't take the focus and nothing around it has a `tabindex`, so the focus waits
  // on the body, not on Change or Hold.
  expect(document.activeElement).toBe(document.body);
  await show("Write");
  expect(focused()).toBe("Write");

  // The operator has clicked elsewhere meanwhile.
  await show("Looking");
  // With the focus on the body, this makes the hook forget the removed button, so the next one
  // arrives without being focused.
  fireEvent.pointerUp(document.body);
  await show("Set up");
  expect(document.activeElement).toBe(document.body);
});

function Rules({ names }: { names: readonly string[] }) {
  const place = useRef<HTMLUListElement>(null);
  useKeptFocus(place);
  return (
    <ul ref={place}>
      {names.map((name) => (
        <li key={name}>
          <button type="button">{name}</button>
        </li>
      ))}
    </ul>
  );
}

test("goes to the next row when one is removed from a list", async () => {
  const { rerender } = render(<Rules names={["First", "Second", "Third"]} />);
  const show = (...names: string[]) => act(async () => rerender(<Rules names={names} />));
  screen.getByText("Second").focus();
  await show("First", "Third");
  expect(focused()).toBe("Third");
  // The last row has no successor, so the list's last remaining child gets the focus.
  await show("First");
  expect(focused()).toBe("First");
});
