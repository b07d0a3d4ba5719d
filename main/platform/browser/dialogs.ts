/*
 * Shows message boxes, path pickers and prompts in browser windows and returns what the user
 * chose. They all go through `open`, which shows one dialog at a time and lets the others wait in
 * the order of their requests. The theme and the folder of the last pick are kept in memory for
 * the dialogs that follow.
 */
import path from "node:path";
import type { ThemePreference } from "../../../common/lib/theme.js";
import type { Dialogs, FolderName } from "../desktop.js";
import { attempt } from "./attempt.js";
import { dialogGround } from "./dialogLook.js";
import {
  type DialogOwner,
  type DialogPage,
  type DialogWindow,
  openDialogWindow,
} from "./dialogWindow.js";
import { chosenButton, MESSAGE_BOX_WIDTH, messageBoxPage } from "./messageBox.js";
import { addRoots, pickedPath, pickerPlaces } from "./picker.js";
import { PICKER_SIZE, pickerPage } from "./pickerPage.js";
import type { StartedBrowser } from "./startedBrowser.js";

export function createDialogs(
  browser: StartedBrowser,
  folder: (name: FolderName) => string,
  owner: () => DialogOwner | undefined,
): Dialogs {
  let theme: ThemePreference = "system";
  let lastFolder: string | undefined;

  // An entry stays from the request until its window has closed or failed to open. If A is open
  // and B waits, C waits for both.
  const dialogs = new Set<{ title: string; ended: Promise<void>; isAnswered: boolean }>();

  /**
   * Opens one dialog at a time; further ones wait. Null when the same dialog is already open or
   * waiting, for example after a double click. One that was answered may still be closing, and
   * doesn't keep the next question with its title from the operator.
   */
  async function open(page: DialogPage): Promise<DialogWindow | null> {
    // Copied before the new entry is added, or the dialog would wait for its own end. Nothing is
    // awaited until the entry is in the set, so two calls in quick succession see each other.
    const earlier = [...dialogs];
    if (earlier.some(({ title, isAnswered }) => title === page.title && !isAnswered)) return null;
    let end = () => {};
    const ended = new Promise<void>((resolve) => (end = resolve));
    const dialog = { title: page.title, ended, isAnswered: false };
    dialogs.add(dialog);
    const leave = () => {
      dialogs.delete(dialog);
      end();
    };
    try {
      // `ended` never rejects, so a dialog that failed to open doesn't stop the ones behind it.
      await Promise.all(earlier.map((each) => each.ended));
      const window = await browser.open(async (running) =>
        openDialogWindow(running, page, {
          owner: owner(),
          workAreas: await browser.readWorkAreas(),
        }),
      );
      void window.closed.then(leave);
      const destroy = () => {
        dialog.isAnswered = true;
        window.destroy();
      };
      return { ...window, destroy };
    } catch (error) {
      leave();
      throw error;
    }
  }

  return {
    setTheme(preference) {
      theme = preference;
    },
    async showMessage(box) {
      const html = messageBoxPage(box, theme);
      const size = { width: MESSAGE_BOX_WIDTH, height: "fit" as const };
      const background = dialogGround(theme);
      const window = await open({ title: box.title, html, ...size, background });
      // A duplicate gets the answer of the cancel button without being shown.
      return window ? chosenButton(window, box) : box.cancelButton;
    },
    async pickPath(picker) {
      const html = pickerPage(picker, pickerPlaces(folder), theme);
      const background = dialogGround(theme);
      const window = await open({ title: picker.title, html, ...PICKER_SIZE, background });
      if (!window) return null;
      attempt(addRoots(window));
      // Closing the window counts as picking nothing. If reading the pick fails, for example
      // because the page is gone, the result waits for this too.
      const closed = window.closed.then(() => null);
      const picked = await Promise.race([
        pickedPath(window, picker, lastFolder ?? folder("home")).catch(() => closed),
        closed,
      ]);
      window.destroy();
      // Picking `/work/a/plan.txt` passes `/work/a` to the next picker. Cancelling keeps the
      // earlier folder.
      if (picked !== null) lastFolder = path.dirname(picked);
      return picked;
    },
    async openPrompt(prompt) {
      const window = await open(prompt);
      if (!window) throw new Error(`"${prompt.title}" is open already.`);
      return window;
    },
  };
}
