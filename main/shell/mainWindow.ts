import type { PushChannel, PushChannels } from "../../common/bridge.js";
import { DAY_OPS_GROUND, NIGHT_OPS_GROUND } from "../../common/lib/theme.js";
import { WINDOW_TITLE } from "../../common/product.js";
import type { MenuCommand, MenuCommandSource } from "../../common/shell/navigation.js";
import type { AppWindow } from "../platform/desktop.js";
import { captureWhenLoaded } from "./capture.js";
import { quitAfterSettle } from "./finishBeforeQuit.js";
import { guardWebContentsNavigation } from "./ipcSecurity.js";
import { lastWindowCloseAction } from "./quitSequence.js";
import type { Shell } from "./shell.js";
import { backgroundForTheme, windowPlacement } from "./windowState.js";

const DEFAULT_SIZE = { width: 1400, height: 900 };
const MINIMUM_SIZE = { minimumWidth: 900, minimumHeight: 700 };
const BOUNDS_SAVE_DELAY_MS = 300;

/** Opens the main window. Simultaneous callers get the same one. */
export function createMainWindow(shell: Shell): Promise<AppWindow> {
  shell.mainWindowOpening ??= openWhereLeft(shell).finally(() => {
    shell.mainWindowOpening = undefined;
  });
  return shell.mainWindowOpening;
}

/** Brings the main window to the front, and opens it if there is none. */
export async function focusMainWindow(shell: Shell): Promise<void> {
  const { windows, life } = shell.desktop;
  const window = windows.all()[0];
  if (window) {
    if (window.isMinimized()) window.restore();
    window.focus();
  } else if (life.isReady()) {
    await createMainWindow(shell);
  }
}

async function openWhereLeft(shell: Shell): Promise<AppWindow> {
  const { desktop, launch } = shell;
  const state = await shell.windowState.load();
  desktop.dialogs.setTheme(state.theme);
  const placement = windowPlacement(
    state,
    desktop.facts.workAreas(),
    DEFAULT_SIZE.width,
    DEFAULT_SIZE.height,
  );
  shell.windowWasRestored = placement.restored;

  const window = await desktop.windows.open({
    title: WINDOW_TITLE,
    ...(placement.place && { place: placement.place }),
    width: placement.width,
    height: placement.height,
    ...MINIMUM_SIZE,
    // The system's preference is known only once a window exists, so both colours are passed.
    background:
      state.theme === "system"
        ? { light: DAY_OPS_GROUND, dark: NIGHT_OPS_GROUND }
        : backgroundForTheme(state.theme, false),
    icon: launch.iconPath,
    bridge: launch.pageBridge,
    neverThrottle: launch.capture !== null,
  });
  if (placement.maximized) window.maximize();

  window.on("focused", () => window.flash(false));
  const { launchCommand } = shell;
  shell.launchCommand = undefined;
  if (launchCommand) sendMenuCommand(shell, launchCommand, "jump_list");
  if (placement.maximized && !state.maximized) {
    // Only this display is too small. On a larger one, the window opens as it was last there.
    const stop = window.on("restored", () => {
      stop();
      rememberBounds(shell, window);
    });
  } else {
    rememberBounds(shell, window);
  }
  guardWebContentsNavigation(window, launch.trust);
  window.onNewWindow((address) => {
    if (!/^https?:\/\//i.test(address)) return;
    desktop.system.openAddress(address).catch((error: unknown) => {
      console.warn(`The system's browser did not open ${address}:`, error);
    });
  });
  window.on("pageGone", ({ reason, exitCode }) =>
    shell.appendRuntimeCrashLog("render-process-gone", { reason, exitCode }),
  );
  window.on("unresponsive", () =>
    shell.appendRuntimeCrashLog("window.unresponsive", { url: window.address() }),
  );
  askBeforeLastClose(shell, window);

  if (launch.capture) captureWhenLoaded(desktop, window, launch.capture, shell.runs);

  window.load(launch.pageAddress);
  if (launch.trust.isDev) window.openDeveloperTools();
  return window;
}

/** Sends a command to the page of the first window. Without a window, it is dropped. */
export function sendMenuCommand(
  shell: Shell,
  command: MenuCommand,
  source: MenuCommandSource = "menu",
): void {
  const window = shell.desktop.windows.all()[0];
  if (window) pushWhenLoaded(window, "menu:command", { command, source });
}

/** Sends a message to a page, after it has finished loading if necessary. */
export function pushWhenLoaded<C extends PushChannel>(
  window: AppWindow,
  channel: C,
  payload: PushChannels[C],
): void {
  if (window.isLoaded()) {
    window.push(channel, payload);
    return;
  }
  const stop = window.on("loaded", () => {
    stop();
    window.push(channel, payload);
  });
}

function rememberBounds(shell: Shell, window: AppWindow): void {
  let pending: NodeJS.Timeout | undefined;
  const save = () => {
    clearTimeout(pending);
    if (window.isDestroyed()) return;
    shell.windowState.save({ bounds: window.normalBounds(), maximized: window.isMaximized() });
  };
  for (const change of ["resized", "moved", "maximized", "restored"] as const) {
    window.on(change, () => {
      clearTimeout(pending);
      pending = setTimeout(save, BOUNDS_SAVE_DELAY_MS);
    });
  }
  window.on("closing", save);
  window.on("destroyed", () => clearTimeout(pending));
}

/**
 * Asks about active runs, and tells of merges, while the window still exists, so that it stays open
 * if the operator cancels.
 */
function askBeforeLastClose(shell: Shell, window: AppWindow): void {
  window.on("closing", (close) => {
    const action = lastWindowCloseAction({
      platform: shell.desktop.facts.platform,
      windowCount: shell.desktop.windows.all().length,
      needsWindow: shell.quitSequence.needsWindow(),
    });
    if (action === "close") return;
    close.hold();
    void shell.quitSequence.settle().then((quit) => {
      if (quit) quitAfterSettle(shell);
    });
  });
}
