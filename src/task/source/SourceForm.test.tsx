/*
 * Follows one draft of the source form through leaving, cancelling and saving, by way of what the
 * target field shows each time the form is opened again.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { SourceForm } from "./SourceForm.js";

test("keeps what was typed when its page is left, until it is saved or cancelled", () => {
  const onSave = vi.fn();
  const source = { kind: "folder", target: "/shop" } as const;
  // Unmounts the form before rendering it anew, so only what is kept outside the component can
  // come back.
  const open = () => {
    cleanup();
    render(<SourceForm projectId="p-1" source={source} onCancel={() => {}} onSave={onSave} />);
  };
  const target = () => screen.getByLabelText<HTMLInputElement>("Path, URL, or export name");
  const write = (value: string) => fireEvent.change(target(), { target: { value } });
  const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

  open();
  write("/shop/list");
  open();
  expect(target().value).toBe("/shop/list");
  press("Cancel");
  open();
  expect(target().value).toBe("/shop");

  write("/cart");
  press("Save source");
  expect(onSave).toHaveBeenCalledWith({ kind: "folder", target: "/cart" });
  open();
  // The `source` prop is still the old one, so seeing "/shop" and not "/cart" proves that saving
  // emptied the draft.
  expect(target().value).toBe("/shop");
});
