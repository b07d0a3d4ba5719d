/*
 * Checks which addresses count as the application's own page, first as a plain table and then
 * through the guards installed on a fake desktop. The tables cover the built page and the
 * development server separately, because each mode refuses what the other accepts.
 */
import { describe, expect, test, vi } from "vitest";
import { createFakeDesktop, openPlainWindow } from "../platform/testing/fakeDesktop.js";
import {
  guardWebContentsNavigation,
  installIpcSenderGuard,
  isTrustedSenderUrl,
} from "./ipcSecurity.js";

/**
 * The path contains a space, so the page's address has %20 there and matches only after decoding.
 */
const built = { isDev: false, appIndexPath: "/opt/my apps/ostrand/dist/index.html" };
const PAGE = "file:///opt/my%20apps/ostrand/dist/index.html";

describe("outside development only the built page is trusted", () => {
  // Query, fragment and host are ignored, since just the path is compared. The address ending in
  // %E0%A4%A has a broken escape, which makes the conversion to a path throw; that counts as
  // untrusted.
  test.each([
    [PAGE, true],
    [`${PAGE}?x=1#/agents`, true],
    [`file://elsewhere${PAGE.slice("file://".length)}`, true],
    ["file:///opt/my%20apps/ostrand/dist/other.html", false],
    ["file:///opt/My%20apps/ostrand/dist/index.html", false],
    ["file:///home/me/board/queue/index.html", false],
    ["file:///%E0%A4%A", false],
    ["about:blank", false],
    ["data:text/html,hi", false],
    ["blob:null/5b0c", false],
    ["http://localhost:5173/", false],
    ["http://example.org/opt/my%20apps/ostrand/dist/index.html", false],
    ["", false],
    [undefined, false],
  ])("%s: %s", (url, trusted) => {
    expect(isTrustedSenderUrl(url, built)).toBe(trusted);
  });
});

describe("in development only the local server is trusted", () => {
  // An address without a port is accepted as well as port 5173. The host must match as a whole, so
  // a longer name that begins with localhost fails.
  test.each([
    ["http://localhost:5173/#/ledger", true],
    ["ws://127.0.0.1/", true],
    ["https://localhost:5173/", false],
    ["http://localhost:3000/", false],
    ["http://localhost.example.org:5173/", false],
    [PAGE, false],
  ])("%s: %s", (url, trusted) => {
    expect(isTrustedSenderUrl(url, { ...built, isDev: true })).toBe(trusted);
  });
});

test("each request is judged by its own frame, else by its page, else refused", async () => {
  const desktop = createFakeDesktop();
  await openPlainWindow(desktop);
  // The guard wraps what is registered after it, so it has to be installed before the two
  // registrations below.
  installIpcSenderGuard(desktop.channels, built);
  const heard: unknown[] = [];
  desktop.channels.handle("a:ask", (_request, payload) => `answer to ${payload}`);
  desktop.channels.listen("a:tell", (_request, payload) => heard.push(payload));
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});

  const from = (frameAddress?: string, pageAddress?: string) => ({ frameAddress, pageAddress });
  await expect(desktop.request("a:ask", [1], from(PAGE))).resolves.toBe("answer to 1");
  await expect(desktop.request("a:ask", [1], from(undefined, PAGE))).resolves.toBe("answer to 1");
  // In the first case the page is the right one but the frame isn't, and the frame decides. In the
  // second no address is known at all.
  for (const sender of [from("about:blank", PAGE), from()]) {
    await expect(desktop.request("a:ask", [1], sender)).rejects.toThrow(
      "ipc: refused 'a:ask' from an untrusted sender frame",
    );
    // A one-way message has nobody to answer, so it is dropped with a warning and doesn't throw.
    desktop.send("a:tell", ["foreign"], sender);
  }
  desktop.send("a:tell", ["own"], from(PAGE));
  expect(heard).toEqual(["own"]);
  expect(warn).toHaveBeenCalledWith("ipc: dropped 'a:tell' from an untrusted sender frame");

  const [window] = desktop.opened;
  if (!window) throw new Error("no window");
  guardWebContentsNavigation(window, built);
  expect(window.mayNavigate(PAGE)).toBe(true);
  expect(window.mayNavigate("https://example.org/")).toBe(false);
  warn.mockRestore();
});

// The error comes at installation, before any channel is registered.
test("a build that doesn't know its own page refuses to start", () => {
  const { channels } = createFakeDesktop();
  expect(() => installIpcSenderGuard(channels, { isDev: false })).toThrow(
    /appIndexPath is required/,
  );
});
