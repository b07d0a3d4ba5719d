/*
 * Drives the desktop layer in a real browser, without the rest of the application. The tests share
 * one machine, one desktop and one main window, opened once in `beforeAll`, so each has to leave
 * that window usable for the next. Requests go from the page through `layer` to a handler in this
 * process and back, while pushes, notices and dialogs start here. The browser acts with a delay,
 * so the tests wait for a state with `waitFor` and for a new page with `newPage`.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { RefusalError } from "../common/lib/refusals.js";
import { createDesktop } from "../main/platform/browser/createDesktop.js";
import { findBrowser } from "../main/platform/browser/findBrowser.js";
import { messageBoxPage } from "../main/platform/browser/messageBox.js";
import { PICKER_SIZE, pickerPage } from "../main/platform/browser/pickerPage.js";
import type { AppWindow, Desktop, Holdable } from "../main/platform/desktop.js";
import { type Machine, openMachine, waitFor } from "./machine.js";

/** Tests the desktop layer alone, with a page that only sends requests. */
let machine: Machine;
let desktop: Desktop;
let window: AppWindow;

beforeAll(async () => {
  machine = await openMachine();
  // The browser reads both from this process's environment.
  process.env.HOME = machine.home;
  process.env.DISPLAY = machine.environment.DISPLAY;
  const options = { productName: "Ostrand", version: "0", packaged: false, resourcesFolder: "/" };
  desktop = createDesktop(options);
  await desktop.life.ready();
  // The bridge script puts `transport` on `window.layer`, through which the page sends requests
  // and hears pushes in the tests below.
  window = await desktop.windows.open({
    title: "Layer",
    width: 1000,
    height: 700,
    minimumWidth: 900,
    minimumHeight: 600,
    background: "#000000",
    bridge: "window.layer = transport;",
  });
  const page = join(machine.home, "page.html");
  await writeFile(page, "<!doctype html><title>Page</title>");
  await newPage(() => window.load(`file://${page}`));
});
afterAll(() => machine.close());

async function newPage(change: () => unknown): Promise<void> {
  // Listens before `change` runs, or a quick load could be over before anyone waits for it. `stop`
  // ends the listening at the first load, so later reloads don't reach this handler.
  const loaded = new Promise<void>((resolve) => {
    const stop = window.on("loaded", () => {
      stop();
      resolve();
    });
  });
  change();
  await loaded;
}

test("drops an answer to a page that has reloaded", async () => {
  // Keeps the resolver of each request, so the test decides when and in which order the answers go
  // out.
  const answers: ((answer: string) => void)[] = [];
  desktop.channels.handle("slow", () => new Promise((resolve) => answers.push(resolve)));
  await window.evaluate(`void layer.request("slow")`);
  await newPage(() => window.evaluate("location.reload()"));
  const second = window.evaluate(`layer.request("slow")`);
  await waitFor("the second request", () => answers[1]);

  // Both pages gave their first request the number 1.
  answers[0]?.("for the old page");
  // Gives the old answer time to arrive first, when it could be taken for the answer to the new
  // request.
  await delay(100);
  answers[1]?.("for the new page");
  expect(await second).toBe("for the new page");
});

test("sends a refusal to the page with its code, and any other error with only its message", async () => {
  const errors = [
    new RefusalError("ILLEGAL_TRANSITION", "Not from here.", "READY"),
    Object.assign(new Error("No such file."), { code: "ENOENT" }),
  ];
  desktop.channels.handle("refuse", () => Promise.reject(errors.shift()));
  // `message` isn't enumerable on an error, so it is taken by name, while `rest` collects own
  // properties such as `code`. The result is a plain object that shows them all.
  const ask = `layer.request("refuse").catch(({ message, ...rest }) => ({ message, ...rest }))`;
  expect(await window.evaluate(ask)).toEqual({
    message: "Error invoking remote method 'refuse': Error: Not from here.",
    code: "ILLEGAL_TRANSITION",
    detail: "READY",
  });
  expect(await window.evaluate(ask)).toEqual({
    message: "Error invoking remote method 'refuse': Error: No such file.",
  });
});

test("doesn't block short answers behind a long one, and keeps the order of events", async () => {
  desktop.channels.handle("long", () => "long ".repeat(1_000_000));
  desktop.channels.handle("short", () => "short");
  const order = window.evaluate(`(async () => {
    const order = [];
    const long = layer.request("long").then((text) => order.push(text.length));
    await layer.request("short").then((text) => order.push(text));
    await long;
    return order;
  })()`);
  // The long answer was requested first and has 5 × 1,000,000 characters, yet the short one must
  // overtake it.
  expect(await order).toEqual(["short", 5_000_000]);

  await window.evaluate(`heard = []; void layer.on("push", (text) => heard.push(text.length))`);
  // Events, unlike answers, must not overtake each other. If the third passed the long second one,
  // `heard` would be 1, 2, 1,000,000.
  for (const length of [1, 1_000_000, 2]) window.push("push", "x".repeat(length));
  await waitFor("the last push", () => window.evaluate("heard.length === 3"));
  expect(await window.evaluate("heard")).toEqual([1, 1_000_000, 2]);
});

test("handles a click on a notification after the page has reloaded", async () => {
  // Keeps the latest notification in the global `notice`, where the test can reach its handlers.
  // The final `0` makes the result a number instead of a function.
  const standIn = `Notification = function () { notice = this; }; 0`;
  const onClick = vi.fn();
  await window.evaluate(standIn);
  desktop.system.showNotice({ title: "Drift", body: "", onClick });
  await waitFor("the notice", () => window.evaluate(`typeof notice === "object"`));
  // A reload throws away the page's globals, so the replacement has to go into the new document
  // before the notice is shown there again.
  const stop = window.on("documentReplaced", () => void window.evaluate(standIn));
  await newPage(() => window.evaluate("location.reload()"));
  stop();
  await waitFor("the notice again", () => window.evaluate(`typeof notice === "object"`));
  await window.evaluate("notice.onclick()");
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledTimes(1));
  await window.evaluate("notice.onclose()");
});

test("closes a page that another program opens in the running browser", async () => {
  const page = join(machine.home, "foreign.html");
  // Writes "undefined" and the time while the page runs, or "object" and the time if the page has
  // got the bridge.
  const beat = `localStorage.beat = typeof layer + Date.now()`;
  await writeFile(page, `<script>setInterval(() => { ${beat} }, 10);</script>`);
  const profile = join(desktop.facts.folder("data"), "Browser");
  // This profile is already in use, so the new process hands the address to the running browser
  // and exits.
  const stranger = spawn(
    findBrowser() ?? "",
    ["--no-sandbox", `--user-data-dir=${profile}`, `file://${page}`],
    { stdio: "ignore" },
  );
  await once(stranger, "exit");
  await delay(500);
  const lastBeat = await window.evaluate("localStorage.beat ?? ''");
  await delay(200);
  // In 200 ms, a running page would write about 20 times, so an unchanged value shows that it no
  // longer runs.
  expect(await window.evaluate("localStorage.beat ?? ''")).toBe(lastBeat);
  expect(lastBeat).not.toContain("object");
});

test("opens a dialog again while the answered one before it is still closing, and over the window", async () => {
  const ask = (over: Promise<void>) =>
    desktop.dialogs.showMessage({
      ...{ kind: "information", title: "Choose", message: "Which one?", over },
      ...{ buttons: ["This one", "Cancel"], defaultButton: 0, cancelButton: 1 },
    });
  await ask(Promise.resolve());
  let end = () => {};
  const second = ask(new Promise((resolve) => (end = resolve)));
  const isOpen = delay(1000).then(() => "open");
  // If the first dialog took the second along while closing, `second` would win this race with its
  // answer.
  expect(await Promise.race([second, isOpen])).toBe("open");
  // Between the two dialogs, the window didn't have the focus. It still waits for the second.
  const click = `dispatchEvent(new MouseEvent("click", { cancelable: true }))`;
  // `dispatchEvent` returns false once a listener has prevented the default, so false means that
  // the window refuses the click.
  await waitFor("the window to take no clicks", async () => !(await window.evaluate(click)));
  // The same question at the same time, as after a double click, isn't asked twice.
  expect(await ask(new Promise(() => {}))).toBe(1);
  // A dialog that ends through `over` answers with the number of its cancel button, here 1.
  end();
  expect(await second).toBe(1);
});

// On a busy machine, a closing dialog now and then takes the focus away with it.
test("brings an open dialog back when its window gets the focus, which returns there in the end", {
  retry: 1,
}, async () => {
  await waitFor("the window", () => {
    window.focus();
    return window.isFocused();
  });
  let turned = false;
  onTestFinished(window.on("focused", () => (turned = true)));
  const { end, answer } = openDialog();
  await waitFor("the dialog", () => !window.isFocused());
  await waitFor("the dialog again", () => {
    // While the dialog is still opening, it can take the focus first.
    if (!turned) window.focus();
    // `turned` is needed because the window is already without the focus at the start. That alone
    // would pass before the window had got it back even once.
    return turned && !window.isFocused();
  });
  end();
  await answer;
  await waitFor("the window again", () => window.isFocused());
});

test("shows the dialog again when its window's X is pressed", async () => {
  let presses = 0;
  // Holding the event keeps the window open, so the next round can try to close it again.
  const hold = (close: Holdable) => {
    presses += 1;
    close.hold();
  };
  onTestFinished(window.on("closing", hold));
  const { end, answer } = openDialog();
  await waitFor("the dialog", () => !window.isFocused());
  for (const press of [1, 2, 3]) {
    window.focus();
    await window.evaluate("close()");
    await waitFor("the question about closing", () => presses === press);
    await delay(500);
    await waitFor("the dialog again", () => !window.isFocused());
  }
  end();
  await answer;
});

/** Opens a dialog that stays until `end`, or until the test has finished. */
function openDialog(): { end(): void; answer: Promise<number> } {
  let end = () => {};
  const over = new Promise<void>((resolve) => (end = resolve));
  // Comes after the promise, whose function runs at once and sets `end` to the resolver. A second
  // call of `end` has no effect, since the promise is already settled.
  onTestFinished(end);
  const box = { kind: "information", title: "Wait", message: "Not yet", buttons: ["OK"] } as const;
  return { end, answer: desktop.dialogs.showMessage({ ...box, cancelButton: 0, over }) };
}

test("remembers the size of a window from before it was maximized", async () => {
  const before = window.normalBounds();
  window.maximize();
  await waitFor("the maximized window", () => window.isMaximized());
  // While the window is maximized, `normalBounds` must still give the earlier bounds, not the
  // current ones.
  expect(window.normalBounds()).toEqual(before);
  window.restore();
  await waitFor("the restored window", () => !window.isMaximized());
});

// These dialogs belong to no window, so none gets the focus back from them.
test("chooses no folder before the picker shows its first list", async () => {
  const title = "Choose a folder";
  const html = pickerPage({ title, button: "Use folder", allow: "folders" }, [], "light");
  const picker = { title, html, ...PICKER_SIZE, background: "#ffffff" };
  const dialog = await desktop.dialogs.openPrompt(picker);
  // The click and the Enter before `show` must count for nothing. Only the click after it has a
  // path to choose, so the first wish has to be "/shop".
  await dialog.evaluate(`choose.click();
    entries.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
    show({ path: "/shop", parent: "/", entries: [], problem: "" }, null);
    choose.click();`);
  expect(await dialog.evaluate("nextWish()")).toEqual({ kind: "choose", path: "/shop" });
  dialog.destroy();
  await dialog.closed;
});

test("shows a whole message in a window that a tiling desktop has made narrow", async () => {
  const box = { kind: "information", title: "Quit", message: "Quit?", buttons: ["OK"] } as const;
  const html = messageBoxPage({ ...box, cancelButton: 0 }, "light");
  const narrow = { title: box.title, html, width: 400, height: 300, background: "#ffffff" };
  const dialog = await desktop.dialogs.openPrompt(narrow);
  // A body wider than the window would reach beyond its edge and put part of the message out of
  // sight.
  expect(await dialog.evaluate("document.body.offsetWidth <= innerWidth")).toBe(true);
  dialog.destroy();
  await dialog.closed;
});
