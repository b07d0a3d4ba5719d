/*
 * Renders the button with a fake bridge whose answers the test releases by hand, so that the board
 * can change while a check is still running.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import { BridgeLogVerify } from "./BridgeLogVerify.js";

afterEach(() => {
  cleanup();
  // window outlives the test, so the fake bridge has to be removed from it.
  Reflect.deleteProperty(window, "tavrin");
});

it("shows a result only for the board that was checked", async () => {
  const answers: ((answer: object) => void)[] = [];
  const verifyEventChain = () => new Promise((resolve) => answers.push(resolve));
  Object.assign(window, { tavrin: { verifyEventChain } });
  const intact = (checked: number) => ({ recordsValid: true, valid: true, checked });

  const { rerender } = render(<BridgeLogVerify boardFolderPath="/a" />);
  fireEvent.click(screen.getByRole("button", { name: "Verify Bridge log" }));
  rerender(<BridgeLogVerify boardFolderPath="/b" />);
  // Answers the check of /a after the switch to /b, whose button must keep its starting label.
  answers[0]?.(intact(5));
  fireEvent.click(await screen.findByRole("button", { name: "Verify Bridge log" }));
  answers[1]?.(intact(1));
  await screen.findByRole("button", { name: "✓ 1 event intact" });

  rerender(<BridgeLogVerify boardFolderPath={null} />);
  // Without a board the button is disabled, so no third request is made.
  fireEvent.click(screen.getByRole("button", { name: "Verify Bridge log" }));
  expect(answers).toHaveLength(2);
});
