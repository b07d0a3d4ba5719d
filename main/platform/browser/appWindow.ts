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
import type { Browser } from "./browserProcess.js";
import type { DialogOwner } from "./dialogWindow.js";
import { evaluate } from "./evaluate.js";
import { trackFrames } from "./frames.js";
import { groundPage } from "./groundPage.js";
import type { MenuKey } from "./menuKeys.js";
import { createPageMessages, type Sender } from "./pageMessages.js";
import { type PageMessage, pageScript } from "./pageScript.js";
import type { ProtocolConnection } from "./protocol.js";
import { watchPulse } from "./pulse.js";
import { trackBounds } from "./windowBounds.js";

export interface WindowSurroundings {
  browser: Browser;
  pageId: number;
  registry: ChannelRegistry;
  keys: readonly MenuKey[];
  place: Rectangle;
  hearDarkPreference(dark: boolean): void;
}

export interface OpenWindow extends AppWindow {
  /** Asks the listeners, as if the user had closed the window. False when one held it. */
  askToClose(): Promise<boolean>;
  /** Whether the question was ever put. */
  wasAskedToClose(): boolean;
  /** The window is gone, whatever the reason. */
  end(): void;
  targetId: string;
  asDialogOwner: DialogOwner;
  showNotice(notice: Notice): void;
}

const FLASH_MS = 700;

export async function openAppWindow(
  options: WindowOptions,
  { browser, pageId, registry, keys, place, hearDarkPreference }: WindowSurroundings,
): Promise<OpenWindow> {
  const { connection } = browser;
  const { session, targetId } = await browser.openPage(groundPage(options));
  const events = createEvents<WindowEvents>();
  const minimum = { width: options.minimumWidth, height: options.minimumHeight };
  const bounds = await trackBounds(connection, targetId, minimum, events);
  const frames = trackFrames(session, targetId);
  const names = { binding: `layer${randomUUID()}`, mark: randomUUID() };

  let title = options.title;
  let home: string | undefined;
  let loaded = false;
  let shown = false;
  let focused = false;
  let destroyed = false;
  let asked = false;
  let navigating = false;
  let flashing: NodeJS.Timeout | undefined;
  const notices: Notice[] = [];
  let judge: (address: string) => boolean = () => true;
  let hearNewWindow: (address: string) => void = () => {};

  /** For whatever needs no answer: a window that is closing refuses everything. */
  const attempt = (work: Promise<unknown>) => void work.catch(() => {});

  // Requests

  const messages = createPageMessages(session, names, receive);

  function receive(message: PageMessage, sender: Sender): void {
    switch (message[0]) {
      case "request": {
        const [, id, channel, payloads] = message;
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
        keys[message[1]]?.run();
        break;
      case "newWindow":
        hearNewWindow(message[1]);
        break;
      case "noticeClicked":
        notices[message[1]]?.onClick();
        break;
      case "state": {
        const gained = message[1].focused && !focused;
        focused = message[1].focused;
        hearDarkPreference(message[1].dark);
        if (gained) events.emit("focused", undefined);
        attempt(bounds.refresh());
      }
    }
  }

  function requestFrom({ contextId }: Sender): ChannelRequest {
    return {
      frameAddress: frames.addressOf(contextId),
      pageAddress: frames.topAddress() || undefined,
      pageId,
      window,
    };
  }

  // Navigation

  function go(address: string): void {
    navigating = true;
    attempt(session.send("Page.navigate", { url: address }));
  }

  session.on("Fetch.requestPaused", ({ requestId, request }) => {
    const allowed = judge(request.url + (request.urlFragment ?? ""));
    attempt(
      allowed
        ? session.send("Fetch.continueRequest", { requestId })
        : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }),
    );
  });
  session.on("Page.frameRequestedNavigation", ({ frameId }) => {
    if (frameId === targetId) navigating = true;
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    navigating = false;
    loaded = false;
    events.emit("documentReplaced", undefined);
  });
  session.on("Page.loadEventFired", () => {
    if (home === undefined) return;
    // An empty page and a page made by a script never ask before they come.
    if (!judge(frames.topAddress())) return go(home);
    // The browser asks before closing only when somebody has touched the page.
    attempt(session.send("Runtime.evaluate", { expression: "0", userGesture: true }));
    writeTitle(title);
    loaded = true;
    events.emit("loaded", undefined);
    if (shown) return;
    shown = true;
    attempt(session.send("Page.resetNavigationHistory"));
    events.emit("readyToShow", undefined);
  });

  // Closing

  session.on("Page.javascriptDialogOpening", ({ type }) => {
    attempt(
      (async () => {
        const accept = type !== "beforeunload" || navigating || (await askToClose());
        navigating = false;
        await session.send("Page.handleJavaScriptDialog", { accept });
      })(),
    );
  });

  async function askToClose(): Promise<boolean> {
    if (destroyed) return true;
    asked = true;
    await bounds.refresh();
    return !wasHeld((detail) => events.emit("closing", detail));
  }

  function end(): void {
    if (destroyed) return;
    destroyed = true;
    focused = false;
    clearInterval(flashing);
    pulse.stop();
    events.emit("destroyed", undefined);
  }

  // Signs of life

  const pulse = watchPulse(session, () => events.emit("unresponsive", undefined));
  connection.on("Target.targetCrashed", (crash) => {
    if (crash.targetId !== targetId) return;
    events.emit("pageGone", { reason: crash.status, exitCode: crash.errorCode });
  });
  session.on("Runtime.consoleAPICalled", ({ args }) => {
    if (args[0]?.value === names.mark) return;
    const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(" ");
    events.emit("consoleLine", { text });
  });

  function writeTitle(text: string): void {
    const expression = `document.title = ${JSON.stringify(text)}`;
    attempt(session.send("Runtime.evaluate", { expression }));
  }

  const window: OpenWindow = {
    pageId,
    load(address) {
      home = address;
      attempt(grantPermissions(connection, address).then(() => go(address)));
    },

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
    setTitle(text) {
      title = text;
      writeTitle(title);
    },
    flash(on) {
      clearInterval(flashing);
      flashing = undefined;
      // The taskbar shows the title, and every system follows its changes.
      let marked = false;
      if (on) {
        flashing = setInterval(() => {
          marked = !marked;
          writeTitle(marked ? `● ${title}` : title);
        }, FLASH_MS);
      } else {
        writeTitle(title);
      }
    },
    setProgress() {
      throw new Error("This system's taskbar shows no progress.");
    },
    destroy() {
      if (destroyed) return;
      navigating = true;
      attempt(connection.send("Target.closeTarget", { targetId }));
      end();
    },

    isFocused: () => focused,
    isMinimized: bounds.isMinimized,
    isMaximized: bounds.isMaximized,
    isDestroyed: () => destroyed,
    normalBounds: bounds.normal,

    address: frames.topAddress,
    isLoaded: () => loaded,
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

    judgeNavigation(judgeAddress) {
      judge = judgeAddress;
    },
    onNewWindow(listener) {
      hearNewWindow = listener;
    },
    on: events.on,
    askToClose,
    wasAskedToClose: () => asked,
    end,
    targetId,
    showNotice(notice) {
      messages.push(["notice", notices.push(notice) - 1, notice.title, notice.body]);
    },
    asDialogOwner: {
      bounds: bounds.current,
      closed: new Promise((resolve) => events.on("destroyed", resolve)),
      block(turnTo) {
        const ignoreInput = (ignore: boolean) =>
          attempt(session.send("Input.setIgnoreInputEvents", { ignore }));
        ignoreInput(true);
        const stop = events.on("focused", turnTo);
        return () => {
          stop();
          ignoreInput(false);
        };
      },
    },
  };

  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: names.binding }),
    session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: pageScript({
        ...names,
        keys: keys.map(({ run, ...key }) => key),
        bridge: options.bridge ?? "",
      }),
    }),
    options.neverThrottle && session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
  ]);
  hearDarkPreference(
    (await evaluate(session, "matchMedia('(prefers-color-scheme: dark)').matches")) === true,
  );
  await bounds.place(place);
  return window;
}

/** What the application's page may do without asking. Everything else stays as the browser has it. */
async function grantPermissions(connection: ProtocolConnection, address: string): Promise<void> {
  const { protocol, origin } = new URL(address);
  for (const name of ["notifications", "clipboard-write"]) {
    await connection.send("Browser.setPermission", {
      permission: { name },
      setting: "granted",
      origin: protocol === "file:" ? "file://" : origin,
    });
  }
}
