import path from "node:path";
import type { ThemePreference } from "../../../common/theme.js";
import type { AppWindow, Dialogs, FolderName } from "../desktop.js";
import { dialogGround } from "./dialogLook.js";
import {
  type DialogOwner,
  type DialogPage,
  type DialogWindow,
  openDialogWindow,
} from "./dialogWindow.js";
import { chosenButton, MESSAGE_BOX_WIDTH, messageBoxPage } from "./messageBox.js";
import { pickedPath, pickerPlaces } from "./picker.js";
import { PICKER_SIZE, pickerPage } from "./pickerPage.js";
import type { StartedBrowser } from "./startedBrowser.js";

export function createDialogs(
  browser: StartedBrowser,
  folder: (name: FolderName) => string,
  ownerOf: (window: AppWindow | undefined) => DialogOwner | undefined,
): Dialogs {
  let theme: ThemePreference = "system";
  let lastFolder: string | undefined;

  async function open(page: DialogPage, over: AppWindow | undefined): Promise<DialogWindow> {
    const running = await browser.get();
    return openDialogWindow(running, page, {
      owner: ownerOf(over),
      workAreas: browser.workAreas(),
    });
  }

  return {
    setTheme(preference) {
      theme = preference;
    },
    async showMessage(box, over) {
      const html = messageBoxPage(box, theme);
      const size = { width: MESSAGE_BOX_WIDTH, height: "fit" as const };
      const background = dialogGround(theme);
      const window = await open({ title: box.title, html, ...size, background }, over);
      return chosenButton(window, box);
    },
    async pickPath(picker, over) {
      const html = pickerPage(picker, await pickerPlaces(folder), theme);
      const background = dialogGround(theme);
      const window = await open({ title: picker.title, html, ...PICKER_SIZE, background }, over);
      const closed = window.closed.then(() => null);
      const picked = await Promise.race([
        pickedPath(window, picker, lastFolder ?? folder("home")).catch(() => closed),
        closed,
      ]);
      window.destroy();
      if (picked !== null) lastFolder = path.dirname(picked);
      return picked;
    },
    openPrompt: open,
  };
}
