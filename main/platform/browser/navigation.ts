import path from "node:path";
import { fileURLToPath } from "node:url";
import type { WindowEvents } from "../desktop.js";
import type { EventSource } from "../events.js";
import { isPathInside } from "../paths.js";
import { attempt } from "./attempt.js";
import type { Frames } from "./frames.js";
import type { ProtocolConnection, ProtocolSession } from "./protocol.js";

interface Navigation {
  load(address: string): void;
  isLoaded(): boolean;
  /** The page is about to be replaced by another address. */
  isLeaving(): boolean;
  judge(judge: (address: string) => boolean): void;
}

/** How long after a page requests a navigation the browser may ask whether to leave. */
const LEAVING_MS = 2000;
const RETRY_MS = 1000;

/** Restricts a window to the pages that it may show, and reports when a new document is loaded. */
export async function guideNavigation(
  connection: ProtocolConnection,
  session: ProtocolSession,
  frames: Frames,
  events: Pick<EventSource<WindowEvents>, "emit">,
): Promise<Navigation> {
  let home: string | undefined;
  let loaded = false;
  let shown = false;
  let leavingSince = Number.NEGATIVE_INFINITY;
  let judge: (address: string) => boolean = () => true;

  function go(address: string): void {
    leavingSince = performance.now();
    attempt(session.send("Page.navigate", { url: address }));
  }

  session.on("Fetch.requestPaused", ({ requestId, request, resourceType }) => {
    if (resourceType === "Script") {
      if (home !== undefined && isOwnScript(request.url, home)) {
        attempt(session.send("Fetch.continueRequest", { requestId }));
      } else {
        console.warn(`nav: blocked a script that is not the page's own (${request.url})`);
        attempt(session.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" }));
      }
    } else if (judge(request.url + (request.urlFragment ?? ""))) {
      attempt(session.send("Fetch.continueRequest", { requestId }));
    } else {
      leavingSince = Number.NEGATIVE_INFINITY;
      attempt(session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    }
  });
  session.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
    if (frames.isTop(frameId) && disposition === "currentTab") leavingSince = performance.now();
  });
  session.on("Page.navigatedWithinDocument", () => {
    leavingSince = Number.NEGATIVE_INFINITY;
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!frames.isTop(frame.id)) return;
    leavingSince = Number.NEGATIVE_INFINITY;
    loaded = false;
    events.emit("documentReplaced", undefined);
  });
  session.on("Page.loadEventFired", () => {
    if (home === undefined) return;
    // Empty pages and pages created by a script load without a request that could be refused.
    if (!judge(frames.topAddress())) {
      // A page that couldn't be reached is loaded again after a pause.
      const unreachable = frames.topAddress().startsWith("chrome-error:");
      setTimeout(go, unreachable ? RETRY_MS : 0, home);
      return;
    }
    // The browser asks before closing a window only if the user has interacted with the page, so an
    // interaction is simulated.
    attempt(session.send("Runtime.evaluate", { expression: "0", userGesture: true }));
    loaded = true;
    events.emit("loaded", undefined);
    if (shown) return;
    shown = true;
    // Otherwise "Back" would lead to the window's initial empty page.
    attempt(session.send("Page.resetNavigationHistory"));
    events.emit("readyToShow", undefined);
  });
  await session.send("Fetch.enable", {
    patterns: [{ resourceType: "Document" }, { resourceType: "Script" }],
  });

  return {
    load(address) {
      home = address;
      attempt(grantPermissions(connection, address));
      go(address);
    },
    isLoaded: () => loaded,
    isLeaving: () => performance.now() - leavingSince < LEAVING_MS,
    judge(judgeAddress) {
      judge = judgeAddress;
    },
  };
}

/**
 * If the page is a file, "self" in its content policy allows every file on the computer, including
 * those that agents write. Only files in the page's own folder belong to the application.
 */
function isOwnScript(address: string, page: string): boolean {
  const [script, home] = [new URL(address), new URL(page)];
  if (home.protocol !== "file:") return script.origin === home.origin;
  try {
    const folder = path.dirname(fileURLToPath(home));
    return isPathInside(fileURLToPath(script), folder, { self: false });
  } catch {
    return false;
  }
}

/**
 * Permissions that the application's page has without asking. All others keep the browser's
 * defaults.
 */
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
