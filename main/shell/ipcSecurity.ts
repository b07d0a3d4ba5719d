/**
 * Allows only the application's own page to send requests to the main process. An agent could write
 * a page to the board and have it opened. Such a page, like any other foreign document, is refused
 * here.
 */
import { fileURLToPath } from "node:url";
import type { AppWindow, ChannelRequest, Channels } from "../platform/desktop.js";
import { samePath } from "../platform/paths.js";

export interface TrustOptions {
  /** The page comes from the local development server. */
  isDev: boolean;
  /** The HTML file of the built page, the only trusted file outside of development. */
  appIndexPath?: string;
}

const DEVELOPMENT_HOSTS = ["localhost", "127.0.0.1"];
const DEVELOPMENT_PORTS = ["", "5173"];

export function isTrustedSenderUrl(url: unknown, options: TrustOptions): boolean {
  if (typeof url !== "string" || !URL.canParse(url)) return false;
  const { protocol, hostname, port, pathname } = new URL(url);
  if (options.isDev) {
    return (
      (protocol === "http:" || protocol === "ws:") &&
      DEVELOPMENT_HOSTS.includes(hostname) &&
      DEVELOPMENT_PORTS.includes(port)
    );
  }
  if (protocol !== "file:" || !options.appIndexPath) return false;
  try {
    return samePath(fileURLToPath(`file://${pathname}`), options.appIndexPath);
  } catch {
    return false;
  }
}

/**
 * The address of the frame that sent the request. If the frame no longer exists, the page's address
 * is used.
 */
function senderUrl(request: ChannelRequest): string | undefined {
  return request.frameAddress || request.pageAddress || undefined;
}

/**
 * Adds the check to every handler and listener that is registered from now on. Every request is
 * checked, because a page's address can change at any time.
 */
export function installIpcSenderGuard(channels: Channels, options: TrustOptions): void {
  if (!options.isDev && !options.appIndexPath) {
    throw new Error(
      "installIpcSenderGuard: appIndexPath is required in packaged mode — without it every privileged IPC channel fails closed. Pass APP_INDEX_PATH (the same value given to guardWebContentsNavigation).",
    );
  }
  const { handle, listen } = channels;
  const isTrusted = (request: ChannelRequest) => isTrustedSenderUrl(senderUrl(request), options);

  channels.handle = (channel, handler) =>
    handle(channel, (request, ...payloads) => {
      if (!isTrusted(request)) {
        throw new Error(`ipc: refused '${channel}' from an untrusted sender frame`);
      }
      return handler(request, ...payloads);
    });
  channels.listen = (channel, listener) =>
    listen(channel, (request, ...payloads) => {
      if (isTrusted(request)) listener(request, ...payloads);
      else console.warn(`ipc: dropped '${channel}' from an untrusted sender frame`);
    });
}

/** Keeps every frame of the window on the application's own page. */
export function guardWebContentsNavigation(window: AppWindow, options: TrustOptions): void {
  window.judgeNavigation((address) => {
    const trusted = isTrustedSenderUrl(address, options);
    if (!trusted) console.warn(`nav: blocked navigation to a non-app origin (${address})`);
    return trusted;
  });
}
