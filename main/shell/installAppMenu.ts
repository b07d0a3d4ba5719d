/*
 * Builds the application menu and hands it to the desktop. Menu commands are forwarded to the
 * window, whereas the documentation and about items are handled here, both ending in a message box
 * when there is text to show.
 */
import { DOCS_URL, isSet, PUBLISHER, WINDOW_TITLE } from "../../common/product.js";
import { buildAppMenuTemplate } from "./appMenu.js";
import { sendMenuCommand } from "./mainWindow.js";
import type { Shell } from "./shell.js";

export function installAppMenu(shell: Shell): void {
  const { facts, windows } = shell.desktop;
  windows.setMenu(
    buildAppMenuTemplate({
      isDev: shell.launch.isDev,
      platform: facts.platform,
      onCommand: (command) => sendMenuCommand(shell, command),
      onDocs: () => openDocumentation(shell),
      onAbout: () =>
        inform(shell, "About Ostrand", WINDOW_TITLE, [
          `Version ${facts.version}`,
          ...(PUBLISHER ? [PUBLISHER] : []),
        ]),
    }),
  );
}

function openDocumentation(shell: Shell): void {
  if (isSet(DOCS_URL)) {
    // The result isn't awaited, so a failure is swallowed here; otherwise it would surface as an
    // unhandled rejection.
    shell.desktop.system.openAddress(DOCS_URL).catch(() => {});
  } else {
    inform(shell, "Documentation", "This build has no address for its documentation.", []);
  }
}

/**
 * Doesn't wait for the box to close. Its one button is both default and cancel, so each way of
 * closing it gives the same answer.
 */
function inform({ desktop }: Shell, title: string, message: string, details: string[]): void {
  void desktop.dialogs.showMessage({
    kind: "information",
    title,
    message,
    detail: details.join("\n"),
    buttons: ["OK"],
    defaultButton: 0,
    cancelButton: 0,
  });
}
