/*
 * Checks that typed input outlives the mounted form, and that a requested name fills the name
 * field only when it is empty.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { AddAgentForm } from "./AddAgentForm.js";

const open = (prefillName: string | null = null) =>
  render(<AddAgentForm folder="/board" agents={[]} onSaved={() => {}} prefillName={prefillName} />);
const nameField = () => screen.getByLabelText<HTMLInputElement>("Agent name");

test("keeps what was typed when its page is left, also when another page asks for an agent", () => {
  open();
  fireEvent.click(screen.getByText("Add your agent"));
  fireEvent.change(nameField(), { target: { value: "My bot" } });
  // Unmounting discards the component's own state, so the next form can show the name only if it
  // was kept elsewhere.
  cleanup();
  open();
  expect(nameField().value).toBe("My bot");
  cleanup();
  open("Reviewer");
  expect(nameField().value).toBe("My bot");
  fireEvent.change(nameField(), { target: { value: "" } });
  cleanup();
  open("Reviewer");
  expect(nameField().value).toBe("Reviewer");
});
