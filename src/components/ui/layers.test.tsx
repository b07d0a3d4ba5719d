/*
 * Checks where the focus goes when drawers, dialogs and menus open and close, alone and on top of
 * each other. Three small components supply the situations: stacked layers, a list whose row
 * disappears, and a dialog opened from a menu. The tests send single events by hand, so each has
 * to set the focus and send the presses that a browser would produce by itself. Focus may move
 * after an event has returned, which is why most expectations wait for it.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { Button } from "./Button.js";
import { Dialog } from "./Dialog.js";
import { Drawer } from "./Drawer.js";
import { Menu, MenuItem } from "./Menu.js";
import { TextInput } from "./TextInput.js";

/**
 * An input has no text content, so it gives its tag name instead.
 */
const focused = () => document.activeElement?.textContent || document.activeElement?.tagName;

/**
 * The number says how many layers are open: 0 none, 1 the drawer, 2 the dialog as well. Closing
 * the dialog goes back to 1, so the drawer stays. In the dialog a button stands before the field,
 * so the focus on "First field" shows that a field is preferred to an earlier control.
 */
function Layers() {
  const [layers, setLayers] = useState(0);
  return (
    <>
      <Button onClick={() => setLayers(1)}>Open the drawer</Button>
      <Drawer open={layers > 0} onClose={() => setLayers(0)} title="Drawer">
        <Button onClick={() => setLayers(2)}>Open the dialog</Button>
      </Drawer>
      <Dialog open={layers > 1} onClose={() => setLayers(1)} title="Dialog">
        <Button>First control</Button>
        <TextInput aria-label="First field" />
      </Dialog>
    </>
  );
}

/**
 * "Elsewhere" is the first control of the page. If the focus merely fell back to the start of the
 * page, it would land there and not on the neighbouring row.
 */
function List() {
  const [tasks, setTasks] = useState(["first", "second"]);
  const [asking, setAsking] = useState(false);
  return (
    <>
      <Button>Elsewhere</Button>
      <ul>
        {tasks.map((task) => (
          <li key={task}>
            <Button onClick={() => setAsking(true)}>{task}</Button>
          </li>
        ))}
      </ul>
      <Dialog open={asking} onClose={() => setAsking(false)} title="Remove it?">
        <Button
          onClick={() => {
            // The row goes in the same update that closes the dialog, so the button that opened it
            // no longer exists when the focus is to return.
            setTasks(["second"]);
            setAsking(false);
          }}
        >
          Remove
        </Button>
      </Dialog>
    </>
  );
}

function Page() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Menu trigger={<Button>More</Button>}>
        <MenuItem onSelect={() => setOpen(true)}>Rename</MenuItem>
      </Menu>
      <Dialog open={open} onClose={() => setOpen(false)} title="Rename it">
        <TextInput aria-label="Name" />
      </Dialog>
    </>
  );
}

test("marks only modal layers as modal, and others as regions", () => {
  render(
    <>
      <Drawer open onClose={() => {}} title="Story" modal={false}>
        x
      </Drawer>
      <Dialog open onClose={() => {}} title="Question" />
    </>,
  );
  // `hidden` also finds elements that are kept from screen readers, as a drawer may be while a
  // modal dialog is open.
  const [drawer, dialog] = screen.getAllByRole("dialog", { hidden: true });
  expect([drawer?.ariaModal, drawer?.dataset.focusRegion]).toEqual([null, "drawer"]);
  expect([dialog?.ariaModal, dialog?.dataset.focusRegion]).toEqual(["true", undefined]);
});

test("closes one layer at a time with Escape, and restores the focus", async () => {
  render(<Layers />);
  for (const name of ["Open the drawer", "Open the dialog"]) {
    const button = screen.getByRole("button", { name });
    // A click sent by `fireEvent` doesn't move the focus. Without this line, the button wouldn't
    // be among the remembered elements, and the focus couldn't return to it.
    button.focus();
    fireEvent.click(button);
  }
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe("First field"));
  // The key goes to the focused element, inside the top layer. Only the dialog may close: the next
  // expectation finds the focus on a button within the drawer.
  fireEvent.keyDown(document.activeElement ?? document, { key: "Escape" });
  await waitFor(() => expect(focused()).toBe("Open the dialog"));
  fireEvent.keyDown(document.activeElement ?? document, { key: "Escape" });
  await waitFor(() => expect(focused()).toBe("Open the drawer"));
});

test("begins on a drawer's text after a click, and stays there when a button in it is clicked", async () => {
  render(<Layers />);
  const opener = screen.getByRole("button", { name: "Open the drawer" });
  // Together with `detail: 1`, this stands for a press with the mouse. After one, a drawer without
  // a field begins on its text.
  fireEvent.pointerDown(opener);
  fireEvent.click(opener, { detail: 1 });
  const text = await screen.findByRole("region", { name: "Drawer" });
  await waitFor(() => expect(document.activeElement).toBe(text));

  const button = screen.getByRole("button", { name: "Open the dialog" });
  fireEvent.mouseDown(button, { detail: 1 });
  // Already true before the click is sent, so it is the press that moves the focus, not the
  // opening of the dialog.
  expect(document.activeElement).toBe(text);
  fireEvent.click(button, { detail: 1 });
  // This press came from the mouse too, but a text field gets the focus even then.
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe("First field"));
});

// The second column completes the test's name and also decides the expectation in the last line.
// Both keys follow a press with the mouse: the space bar still leads to the text, Enter to the
// first control.
test.each([
  [" ", "the text, for whoever reads on"],
  ["Enter", "the first control"],
])("begins after a click and the key %j on %s", async (key, place) => {
  render(<Layers />);
  const opener = screen.getByRole("button", { name: "Open the drawer" });
  fireEvent.pointerDown(opener);
  // He has closed the drawer with the mouse, and the focus is back on this button.
  opener.focus();
  fireEvent.keyDown(opener, { key });
  // The key event above causes no click here, so it is sent separately. A `detail` of 0 marks it
  // as coming from the keyboard.
  fireEvent.click(opener, { detail: 0 });
  const text = await screen.findByRole("region", { name: "Drawer" });
  await waitFor(() => expect(document.activeElement).not.toBe(opener));
  // For Enter this only says that the focus isn't on the text. The line before has made sure that
  // it left the opener.
  expect(document.activeElement === text).toBe(place !== "the first control");
});

test("keeps the focus nearby if the button that opened the dialog is gone", async () => {
  render(<List />);
  // Records the button together with its ancestors. The list among them still exists after the row
  // is gone, and leads to "second".
  screen.getByRole("button", { name: "first" }).focus();
  fireEvent.click(screen.getByRole("button", { name: "first" }));
  fireEvent.click(await screen.findByRole("button", { name: "Remove" }));
  await waitFor(() => expect(focused()).toBe("second"));
});

test("returns the focus to the menu's button from a dialog that the menu opened", async () => {
  render(<Page />);
  fireEvent.keyDown(screen.getByRole("button", { name: "More" }), { key: "Enter" });
  const item = await screen.findByRole("menuitem", { name: "Rename" });
  // Makes the menu item the newest remembered element. It is gone when the dialog closes, so the
  // focus has to go further back, to "More".
  item.focus();
  fireEvent.click(item);
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe("Name"));
  fireEvent.keyDown(document.activeElement ?? document, { key: "Escape" });
  await waitFor(() => expect(focused()).toBe("More"));
});

test("keeps the focus on a busy button, and ignores further clicks", () => {
  const send = vi.fn();
  // Both renderings differ only in `busy`, so React keeps the same button element, and with it the
  // focus.
  const form = (busy: boolean) => (
    <Drawer open onClose={() => {}} title="New task" onSubmit={send}>
      <Button type="submit" busy={busy}>
        Create
      </Button>
    </Drawer>
  );
  const { rerender } = render(form(false));
  const button = screen.getByRole("button", { name: "Create" });
  button.focus();
  fireEvent.click(button);
  rerender(form(true));
  // The button is of type submit, so this click would send the form a second time if it weren't
  // ignored.
  fireEvent.click(button);
  expect(send).toHaveBeenCalledOnce();
  expect([document.activeElement, button.ariaDisabled, button.ariaBusy]).toEqual([
    button,
    "true",
    "true",
  ]);
});
