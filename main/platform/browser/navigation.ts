import path from "node:path";
import { fileURLToPath } from "node:url";
import type { WindowEvents } from "../desktop.js";
import type { EventSource } from "../events.js";
import { isPathInside } from "../paths.js";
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
 * For a page that is a file, its content policy's "self" means every file of the computer, also those
 * that agents write. Only what lies in the page's own folder is the application's.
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
