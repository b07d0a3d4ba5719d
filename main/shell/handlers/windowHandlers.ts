import { WINDOW_TITLE } from "../../../common/product.js";
import { createDriftNotifier } from "../driftNotification.js";
import { osMajorToken } from "../launchFacts.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

export function windowHandlers(shell: Shell) {
  const { facts } = shell.desktop;
  return {
    "values:load": () => shell.pageValues.load(),
    "values:save": (_request, change) => shell.pageValues.save(change),
    async "ui:setTheme"(_request, { theme }) {
      // Load the state first. Otherwise saving a theme before the window exists would erase its
      // stored position.
      await shell.windowState.load();
      shell.windowState.save({ theme });
      shell.desktop.dialogs.setTheme(theme);
      return { ok: true };
    },
    "window:setTitle"({ window }, { title }) {
      if (window.isDestroyed()) return { ok: false };
      window.setTitle(title.replace(/[\r\n]+/g, " ").trim() || WINDOW_TITLE);
      return { ok: true };
    },
    "window:requestAttention"({ window }) {
      if (window.isDestroyed()) return { ok: false, flashed: false };
      // If the operator is already looking at the window, it needn't flash.
      const flashed = !window.isFocused();
      if (flashed) window.flash(true);
      return { ok: true, flashed };
    },
    "window:launchFacts": () => ({
      windowRestored: shell.windowWasRestored,
      osMajor: osMajorToken(facts.platform, facts.systemVersion),
    }),
    "desktop:notifyDrift": createDriftNotifier(shell),
  } satisfies RequestHandlers;
}
