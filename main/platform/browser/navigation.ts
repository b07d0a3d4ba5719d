import type { WindowEvents } from "../desktop.js";
import type { EventSource } from "../events.js";
import { attempt } from "./attempt.js";
import type { Frames } from "./frames.js";
import type { ProtocolConnection, ProtocolSession } from "./protocol.js";

export interface Navigation {
  load(address: string): void;
  isLoaded(): boolean;
  /** The page is being left for another address. */
  isLeaving(): boolean;
  judge(judge: (address: string) => boolean): void;
}

/** How soon after a page asks to go elsewhere the browser asks whether it may be left. */
const LEAVING_MS = 2000;
const RETRY_MS = 1000;

/** Keeps a window on the pages it may show, and tells when another document takes the place. */
export async function guideNavigation(
  connection: ProtocolConnection,
  session: ProtocolSession,
  frames: Frames,
  events: Pick<EventSource<WindowEvents>, "emit">,
): Promise<Navigation> {
  let home: string | undefined;
  let loaded = false;
  let shown = false;
  let leavingSince = 0;
  let judge: (address: string) => boolean = () => true;

  function go(address: string): void {
    leavingSince = Date.now();
    attempt(session.send("Page.navigate", { url: address }));
  }

  session.on("Fetch.requestPaused", ({ requestId, request }) => {
    if (judge(request.url + (request.urlFragment ?? ""))) {
      attempt(session.send("Fetch.continueRequest", { requestId }));
    } else {
      leavingSince = 0;
      attempt(session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    }
  });
  session.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
    if (frames.isTop(frameId) && disposition === "currentTab") leavingSince = Date.now();
  });
  session.on("Page.navigatedWithinDocument", () => {
    leavingSince = 0;
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!frames.isTop(frame.id)) return;
    leavingSince = 0;
    loaded = false;
    events.emit("documentReplaced", undefined);
  });
  session.on("Page.loadEventFired", () => {
    if (home === undefined) return;
    // An empty page and one that a script made come without a request that could be refused.
    if (!judge(frames.topAddress())) {
      // A page that couldn't be reached is tried again, but not without a pause.
      const unreachable = frames.topAddress().startsWith("chrome-error:");
      setTimeout(go, unreachable ? RETRY_MS : 0, home);
      return;
    }
    // Only for a page that somebody has touched does the browser ask before it closes the window.
    attempt(session.send("Runtime.evaluate", { expression: "0", userGesture: true }));
    loaded = true;
    events.emit("loaded", undefined);
    if (shown) return;
    shown = true;
    // "Back" would lead to the empty page that the window began with.
    attempt(session.send("Page.resetNavigationHistory"));
    events.emit("readyToShow", undefined);
  });
  await session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });

  return {
    load(address) {
      home = address;
      attempt(grantPermissions(connection, address));
      go(address);
    },
    isLoaded: () => loaded,
    isLeaving: () => Date.now() - leavingSince < LEAVING_MS,
    judge(judgeAddress) {
      judge = judgeAddress;
    },
  };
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
