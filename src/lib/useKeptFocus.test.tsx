import { act, fireEvent, render, screen } from "@testing-library/react";
import { useRef } from "react";
import { expect, test } from "vitest";
import { useKeptFocus } from "./useKeptFocus.js";

function Steps({ step }: { step: number }) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return (
    <div ref={place}>
      <button type="button">Before</button>
      <p>
        <button key={step} type="button">
          Step {step}
        </button>
      </p>
    </div>
  );
}

test("moves the focus to the next step, unless the operator has moved it elsewhere", async () => {
  const { rerender } = render(<Steps step={1} />);
  screen.getByText("Step 1").focus();
  await act(async () => rerender(<Steps step={2} />));
  expect(document.activeElement).toBe(screen.getByText("Step 2"));

  screen.getByText("Step 2").blur();
  fireEvent.pointerUp(document.body);
  await act(async () => rerender(<Steps step={3} />));
  expect(document.activeElement).toBe(document.body);
});
