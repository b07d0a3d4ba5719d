import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Machine, openMachine, waitFor } from "./machine.js";

type WindowBounds = Protocol.Browser.Bounds;

let machine: Machine;
beforeEach(async () => {
  machine = await openMachine();
});
afterEach(() => machine.close());

test("opens one window, notices a second start, and leaves nothing behind", async () => {
  const app = await machine.start();
  expect(await app.ask("launchFacts")).toEqual({ windowRestored: false, osMajor: "linux" });
  await expect(app.ask("probeAgentAuth", "here")).rejects.toThrow(
    "Error invoking remote method 'board:probeAgentAuth': Error: probeAgentAuth: workFolderPath must be an absolute path",
  );

  const command = app.page.evaluate(
    () => new Promise((resolve) => window.tavrin?.onMenuCommand((...heard) => resolve(heard))),
  );
  const second = machine.launch(["--new-task"]);
  expect(await second.exited).toBe(0);
  expect(await command).toEqual(["new-task", "jump_list"]);

  await app.quit();
  expect(await machine.processes()).toEqual([]);
});

test("keeps other pages away from the main process, and returns to the app", async () => {
  const foreign = join(machine.home, "report.html");
  await writeFile(foreign, "<title>Foreign</title>");
  const app = await machine.start();

  // Any other page that opens tries to contact the main process immediately.
  await app.page.addInitScript(() => {
    if (location.protocol === "file:") return;
    setTimeout(() => window.tavrin?.watchBoardFolder("/", () => {}));
  });

  await app.page.evaluate((path) => {
    location.href = `file://${path}`;
  }, foreign);
  await waitFor("the refusal", () => app.output().includes("nav: blocked navigation") || undefined);
  expect(await app.ask("launchFacts")).toBeTruthy();

  for (const address of ["about:blank", "blob:"]) {
    const refusals = () => app.output().split("ipc: dropped 'board:watchFolder'").length;
    const before = refusals();
    await app.page.evaluate((to) => {
      const target = to === "blob:" ? URL.createObjectURL(new Blob(["<p>Hello"])) : to;
      // Delayed, because the page could otherwise be gone before this call returns.
      setTimeout(() => location.assign(target));
    }, address);
    await waitFor("the refusal", () => refusals() > before || undefined);
    await waitFor("the application's page", () => app.ask("launchFacts").catch(() => undefined));
  }
});

test("runs no script from another folder that markup refers to", async () => {
  const planted = join(machine.home, "planted.js");
  await writeFile(planted, "window.planted = true;");
  const app = await machine.start();
  const outcome = await app.page.evaluate(
    (source) =>
      new Promise<string>((resolve) => {
        const script = document.createElement("script");
        script.onload = () => resolve(`ran: ${"planted" in window}`);
        script.onerror = () => resolve("refused");
        script.src = source;
        document.body.append(script);
      }),
    `file://${planted}`,
  );
  expect(outcome).toBe("refused");
  await app.page.reload();
  await waitFor("the application's page", () => app.ask("launchFacts").catch(() => undefined));
  await app.quit();
});

test("disables the browser's own shortcuts, but not those for editing text", async () => {
  const expected = {
    "Control+t": "dead",
    "Control+r": "dead",
    "Control+Shift+C": "dead",
    "Shift+Escape": "dead",
    F12: "dead",
    "Control+c": "lives",
    "Control+Shift+Z": "lives",
    "Control+Shift+ArrowLeft": "lives",
    Escape: "lives",
  };
  const { page } = await machine.start();
  await page.evaluate(() => {
    addEventListener("keydown", ({ key, defaultPrevented }) => {
      if (key === "Control" || key === "Shift") return;
      document.body.dataset.keys = `${document.body.dataset.keys ?? ""} ${defaultPrevented ? "dead" : "lives"}`;
    });
  });
  for (const keys of Object.keys(expected)) await page.keyboard.press(keys);
  const seen = await page.evaluate(() => document.body.dataset.keys?.trim().split(" "));
  expect(seen).toEqual(Object.values(expected));
});

test("restores the window's position, its theme and the page's stored values", async () => {
  const first = await machine.start();
  const place = { left: 120, top: 80, width: 1100, height: 760 };
  await moveWindow(first.page, place);
  await first.ask("savePageValue", { key: "corvane-theme", text: "dark" });
  await first.ask("setThemePreference", "dark");
  const state = join(machine.home, ".config", "Ostrand", "window-state.json");
  await waitFor("the place to be noticed", async () =>
    (await readFile(state, "utf8")).includes(`"width": ${place.width}`),
  );
  await moveWindow(first.page, { windowState: "maximized" });
  await untilMaximized(first.page);
  await first.page.evaluate(
    () => void window.tavrin?.savePageValue({ key: "last word", text: "kept" }),
  );
  await first.quit();

  const second = await machine.start();
  expect((await second.ask("launchFacts")).windowRestored).toBe(true);
  await untilMaximized(second.page);
  await moveWindow(second.page, { windowState: "normal" });
  await waitFor("the old place", async () => {
    const { width, height } = await windowBounds(second.page);
    return (width === place.width && height === place.height) || undefined;
  });
  const ground = await second.page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  expect(ground).toBe("rgb(11, 14, 19)");
  expect((await second.ask("loadPageValues")).values).toContainEqual(["last word", "kept"]);
});

test("shows the error page if a page can't be rendered, and the first page after Reload", async () => {
  const { page } = await machine.start();
  // After this, the first screen is the one for a board.
  await page.getByText("Record kept at").waitFor();
  await page.evaluate(() => {
    const { replace } = String.prototype;
    // The router calls `replace` with its base path each time it renders.
    String.prototype.replace = function (this: string, ...args: unknown[]) {
      if (String(this) === "/") throw new Error("Broken on purpose");
      return Reflect.apply(replace, this, args);
    };
    location.hash = "#/nowhere";
  });
  await page.getByText("Ostrand hit an error and can't show this screen.").waitFor();
  await page.getByText("Broken on purpose").waitFor();
  await page.getByRole("button", { name: "Reload" }).click();
  await page.getByRole("heading", { name: "My work" }).waitFor();
  expect(new URL(page.url()).hash).toBe("#/ledger");
});

async function moveWindow(page: Page, bounds: WindowBounds): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds });
}

/** The window manager needs a moment. */
async function untilMaximized(page: Page): Promise<void> {
  await waitFor(
    "the maximized window",
    async () => (await windowBounds(page)).windowState === "maximized",
  );
}

async function windowBounds(page: Page): Promise<WindowBounds> {
  const session = await page.context().newCDPSession(page);
  return (await session.send("Browser.getWindowForTarget")).bounds;
}
