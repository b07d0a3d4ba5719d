/*
 * Opens a page in the browser and wraps its protocol session in an `OpenWindow`. What the page
 * sends arrives in `receive`, which passes it to the registry, the menu keys, the notices or the
 * window's events, while `messages.push` carries everything to the page. The closures share a few
 * variables, such as `focused`, `destroyed` and `turnToDialog`, so the order in which they change
 * matters. Listeners are attached before the protocol's events are enabled. Whoever owns the
 * window must call `end`, which stops the timers and reports `destroyed`.
 */
import { randomUUID } from "node:crypto";
import type { ChannelRegistry } from "../channelRegistry.js";
import type {
  AppWindow,
  ChannelRequest,
  Notice,
  Rectangle,
  WindowEvents,
  WindowOptions,
} from "../desktop.js";
import { createEvents, wasHeld } from "../events.js";
import { attempt } from "./attempt.js";
import type { Browser } from "./browserProcess.js";
import type { DialogOwner } from "./dialogWindow.js";
import { evaluate } from "./evaluate.js";
import { trackFrames } from "./frames.js";
import { groundPage, imageAddress, showIcon } from "./groundPage.js";
import type { MenuKey } from "./menuKeys.js";
import { guideNavigation } from "./navigation.js";
import { createPageMessages, type Sender } from "./pageMessages.js";
import { type PageMessage, pageScript } from "./pageScript.js";
import { watchPulse } from "./stuckPage.js";
import { writeDesktopFile } from "./systemName.js";
import type { Taskbar } from "./taskbar.js";
import { trackBounds } from "./windowBounds.js";
import { keepTitle } from "./windowTitle.js";

interface WindowSurroundings {
  browser: Browser;
  pageId: number;
  registry: ChannelRegistry;
  keys: readonly MenuKey[];
  place: Rectangle;
  taskbar: Taskbar;
  /**
   * Called once while the window opens and again with each state that the page reports.
   */
  hearDarkPreference(dark: boolean): void;
}

export interface OpenWindow extends AppWindow {
  /**
   * Asks the listeners whether the window may close, as if the user had closed it. False when one
   * refused.
   */
  askToClose(): Promise<boolean>;
  /** Whether the window was allowed to close when last asked. */
  hasAgreedToClose(): boolean;
  /** Call this when the window is gone for any reason. */
  end(): void;
  targetId: string;
  asDialogOwner: DialogOwner;
  showNotice(notice: Notice): void;
}

const BOUNDS_LOOK_MS = 1000;
/**
 * How long after a dialog's end the window checks whether it has the keyboard.
 */
const FOCUS_AGAIN_MS = 500;

/**
 * Resolves when the page script is registered and the window has its place, so the caller can load
 * its page right away. Rejects if one of the awaited steps fails.
 */
export async function openAppWindow(
  options: WindowOptions,
  { browser, pageId, registry, keys, place, taskbar, hearDarkPreference }: WindowSurroundings,
): Promise<OpenWindow> {
  const { connection } = browser;
  attempt(writeDesktopFile(options.icon));
  const icon = imageAddress(options.icon);
  const { session, targetId } = await browser.openPage(groundPage(options));
  const events = createEvents<WindowEvents>();
  const minimum = { width: options.minimumWidth, height: options.minimumHeight };
  const bounds = await trackBounds(connection, targetId, minimum, events);
  const frames = trackFrames(session, targetId);
  const navigation = await guideNavigation(connection, session, frames, events);
  // Random for each window. The page script gets both names: the binding is its way to call here,
  // and console lines that start with the mark aren't passed on.
  const names = { binding: `layer${randomUUID()}`, mark: randomUUID() };

  const title = keepTitle(session, options.title);
  // By the id under which the page knows them. A click leaves the entry here; only the page's
  // report that the notice was closed removes it.
  const notices = new Map<string, Notice>();
  // What the page last reported. Calling `focus` doesn't change it.
  let focused = false;
  let destroyed = false;
  let agreedToClose = false;
  /** Shows the dialog for which the window waits. */
  let turnToDialog: (() => void) | undefined;
  // Does nothing until `onNewWindow` sets a listener. There is one at a time, and a later one
  // replaces it.
  let hearNewWindow: (address: string) => void = () => {};

  // Requests

  const messages = createPageMessages(session, names, receive);

  function receive(message: PageMessage, sender: Sender): void {
    switch (message[0]) {
      case "request": {
        const [, id, channel, payloads] = message;
        // The id lets the page match the answer to its request. "send" below has no id, and
        // nothing goes back.
        registry.request(channel, requestFrom(sender), payloads).then(
          (answer) => sender.answer(id, channel, answer),
          (error) => sender.refuse(id, channel, error),
        );
        break;
      }
      case "send":
        registry.send(message[1], requestFrom(sender), message[2]);
        break;
      case "key":
        // The page sends a position in `keys`. It was given the same list in the same order, and a
        // position outside it does nothing.
        keys[message[1]]?.run();
        break;
      case "pressedInVain":
        turnToDialog?.();
        break;
      case "newWindow":
        hearNewWindow(message[1]);
        break;
      case "noticeClicked":
        notices.get(message[1])?.onClick();
        break;
      case "noticeClosed":
        notices.delete(message[1]);
        break;
      case "state": {
        // Compared before `focused` is overwritten, so that two reports of true in a row emit one
        // event. Listeners then already see `isFocused()` as true.
        const gained = message[1].focused && !focused;
        focused = message[1].focused;
        hearDarkPreference(message[1].dark);
        if (gained) events.emit("focused", undefined);
        attempt(bounds.refresh());
      }
    }
  }

  // `window` is assigned further down. That works because nothing is awaited between here and
  // there, so no message can arrive earlier.
  function requestFrom({ contextId }: Sender): ChannelRequest {
    return {
      frameAddress: frames.addressOf(contextId),
      pageAddress: frames.topAddress() || undefined,
      pageId,
      window,
    };
  }

  // Closing

  session.on("Page.javascriptDialogOpening", ({ type }) => {
    attempt(
      (async () => {
        // Alerts and other dialogs are accepted at once. Only a page that is about to unload leads
        // to the question, and not if the navigation is already leaving it. A refusal keeps the
        // page.
        const accept = type !== "beforeunload" || navigation.isLeaving() || (await askToClose());
        await session.send("Page.handleJavaScriptDialog", { accept });
        // The question about closing has brought the window before the dialog.
        turnToDialog?.();
      })(),
    );
  });

  async function askToClose(): Promise<boolean> {
    if (destroyed) return true;
    // If the position can't be read, the window may close nevertheless.
    await bounds.refresh().catch(() => {});
    // Each question overwrites the last answer, so a refusal also takes back an earlier consent.
    agreedToClose = !wasHeld((detail) => events.emit("closing", detail));
    return agreedToClose;
  }

  // May be called repeatedly, but `destroyed` is emitted once. The flag is set first, so that
  // listeners of that event can no longer push to the page, and `askToClose` returns true without
  // asking.
  function end(): void {
    if (destroyed) return;
    destroyed = true;
    focused = false;
    title.flash(false);
    pulse.stop();
    clearInterval(boundsLook);
    stopHearingCrashes();
    events.emit("destroyed", undefined);
  }

  // Notices

  function putUpNotice(id: string): void {
    const notice = notices.get(id);
    if (notice) messages.push(["notice", id, notice.title, notice.body]);
  }

  // Signs of life

  events.on("loaded", () => {
    // The new document has neither the title nor the icon. `showIcon` is sent as source text and
    // runs in the page, so it can use only its argument.
    title.write();
    attempt(evaluate(session, `(${showIcon})(${JSON.stringify(icon)})`));
    // Clicks on earlier notices went to the old page. They are shown again in the same place,
    // without a sound.
    for (const id of notices.keys()) putUpNotice(id);
  });
  const pulse = watchPulse(session, () => events.emit("unresponsive", undefined), {
    freeStuckPage: !browser.developerTools,
  });
  // No event reports that a window was moved, and once it is maximised its previous place can't be
  // read.
  const boundsLook = setInterval(() => {
    if (focused) attempt(bounds.refresh());
  }, BOUNDS_LOOK_MS);
  // The timer alone must not keep the process running.
  boundsLook.unref();
  // The connection reports crashes of all pages, hence the comparison. It also outlives this
  // window, so `end` has to remove the listener.
  const stopHearingCrashes = connection.on("Target.targetCrashed", (crash) => {
    if (crash.targetId !== targetId) return;
    events.emit("pageGone", { reason: crash.status, exitCode: crash.errorCode });
  });
  session.on("Runtime.consoleAPICalled", ({ args }) => {
    if (args[0]?.value === names.mark) return;
    // Objects usually come with a description instead of a value, and undefined has only its type.
    // An empty text or 0 is kept: "a", 0 and undefined become "a 0 undefined".
    const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(" ");
    events.emit("consoleLine", { text });
  });

  const window: OpenWindow = {
    pageId,
    load: navigation.load,

    show() {
      attempt(session.send("Page.bringToFront"));
    },
    focus() {
      attempt(session.send("Page.bringToFront"));
    },
    restore() {
      attempt(bounds.setState("normal"));
    },
    maximize() {
      attempt(bounds.setState("maximized"));
    },
    setTitle: title.set,
    flash: title.flash,
    setProgress: taskbar.setProgress,

    isFocused: () => focused,
    isMinimized: bounds.isMinimized,
    isMaximized: bounds.isMaximized,
    isDestroyed: () => destroyed,
    normalBounds: bounds.normal,

    address: frames.topAddress,
    isLoaded: navigation.isLoaded,
    push(channel, payload) {
      if (!destroyed) messages.push(["push", channel, payload]);
    },
    evaluate: (expression) => evaluate(session, expression),
    async capture() {
      const { data } = await session.send("Page.captureScreenshot", { format: "png" });
      return Buffer.from(data, "base64");
    },
    openDeveloperTools() {
      attempt(connection.send("Target.openDevTools", { targetId }));
    },

    judgeNavigation: navigation.judge,
    onNewWindow(listener) {
      hearNewWindow = listener;
    },
    on: events.on,
    askToClose,
    hasAgreedToClose: () => agreedToClose,
    end,
    targetId,
    showNotice(notice) {
      const id = randomUUID();
      notices.set(id, notice);
      putUpNotice(id);
    },
    asDialogOwner: {
      icon,
      bounds: bounds.current,
      closed: new Promise((resolve) => events.on("destroyed", resolve)),
      // Blocks the page while a dialog is open and returns the function that releases it. A newly
      // loaded page knows nothing of the block, so it is told again. Whenever the window gains the
      // focus, `turnTo` is called.
      block(turnTo) {
        const block = () => messages.push(["blocked", true]);
        block();
        turnToDialog = turnTo;
        const stops = [events.on("focused", turnTo), events.on("loaded", block)];
        return () => {
          // Must come before `window.focus()` below, or the regained focus would call `turnTo` for
          // the dialog that is closing.
          for (const stop of stops) stop();
          messages.push(["blocked", false]);
          turnToDialog = undefined;
          // Otherwise some window managers leave the keyboard with no page at all. The closing dialog
          // can still take it away again.
          window.focus();
          setTimeout(() => {
            // Another dialog may have opened in the meantime, and it should keep the keyboard.
            if (!focused && !turnToDialog) window.focus();
          }, FOCUS_AGAIN_MS).unref();
        };
      },
    },
  };

  // The script runs only in documents that are created after it was registered, so this must be
  // finished before the caller loads a page. `run` is left out of the keys because a function
  // can't be sent.
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: names.binding }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: pageScript({
        ...names,
        keys: keys.map(({ run, ...key }) => key),
        bridge: options.bridge ?? "",
      }),
    }),
    options.neverThrottle && session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
  ]);
  // The document already shown didn't get the script and reports no state, so it is asked
  // directly.
  hearDarkPreference(
    (await evaluate(session, "matchMedia('(prefers-color-scheme: dark)').matches")) === true,
  );
  await bounds.placeNew(place);
  taskbar.adoptWindow();
  return window;
}
