/*
 * Checks how a `single` button treats clicks by their `detail`, the browser's count of clicks in a
 * row: 2 is ignored, while 0 and 1 each run the handler.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { Button } from "./Button.js";

afterEach(cleanup);

test("a double click on what stood there before doesn't press a button that costs something", () => {
  const run = vi.fn();
  render(
    <Button single onClick={run}>
      Run
    </Button>,
  );
  const button = screen.getByRole("button");
  fireEvent.click(button, { detail: 2 });
  expect(run).not.toHaveBeenCalled();
  // The keyboard gives 0.
  for (const detail of [0, 1]) fireEvent.click(button, { detail });
  expect(run).toHaveBeenCalledTimes(2);
});
