/*
 * Breaks off the loading of a dialog on a faked browser connection, and expects the dialog to
 * count as closed instead of failed. The navigation either returns an error or stops without a
 * load event. The fake reports the target as destroyed as soon as it is told to close it.
 */
import { expect, test } from "vitest";
import { createEvents } from "../events.js";
import type { Browser } from "./browserProcess.js";
import { openDialogWindow } from "./dialogWindow.js";

interface ProtocolEvents {
  "Page.frameStoppedLoading": object;
  "Target.targetDestroyed": { targetId: string };
}

test.each([
  ["before the page answers", { errorText: "net::ERR_ABORTED" }],
  ["while its text is read", {}],
])("Escape %s closes a dialog that still loads", async (_case, answer) => {
  const events = createEvents<ProtocolEvents>();
  const connection = {
    on: events.on,
    async send(method: string) {
      if (method === "Page.navigate") {
        if (!("errorText" in answer)) events.emit("Page.frameStoppedLoading", {});
        return answer;
      }
      // By now the dialog is closed, so `openDialogWindow` has to swallow this error.
      if (method === "Runtime.evaluate") throw new Error("The page is gone.");
      if (method === "Target.closeTarget") events.emit("Target.targetDestroyed", { targetId: "1" });
      return {};
    },
  };
  const browser = {
    connection,
    ended: new Promise(() => {}),
    // The same object serves as connection and session, so page and target events share one
    // emitter.
    openPage: async () => ({ session: connection, targetId: "1" }),
  } as unknown as Browser;
  const page = { title: "Quit?", html: "", width: 1, height: 1, background: "" };
  const dialog = await openDialogWindow(browser, page, { owner: undefined, workAreas: [] });
  await expect(dialog.closed).resolves.toBeUndefined();
});
