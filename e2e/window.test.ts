/*
 * Drives the desktop application on one machine that all tests of the file share, and checks its
 * window, folder picker, notifications, settings and the limits on foreign pages. Many tests start
 * with openWindow, which puts the running application on a new board; they then act on its page or
 * send requests to the main process with ask. The home folder, the process and the window outlive
 * a test, so later tests depend on what earlier ones leave behind. Windows and files change with a
 * delay, so waitFor repeats a check while it yields false or undefined.
 */
import { mkdir, mkdtemp, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  clickToClose,
  type Machine,
  openMachine,
  openOnBoard,
  type RunningApp,
  waitFor,
} from "./machine.js";
import { pressKeys, pressWhileComposing } from "./pressKeys.js";
import { createTask, openTaskForm } from "./workshop.js";

/**
 * All fields are optional in the protocol, so a call can give just a place or just a state.
 */
type WindowBounds = Protocol.Browser.Bounds;

let machine: Machine;
beforeAll(async () => {
  machine = await openMachine();
});
// A function, because machine is still unassigned when this line runs.
afterAll(() => machine.close());

/** Opens the window on an empty board. */
async function openWindow(): Promise<RunningApp> {
  const app = await machine.running();
  // mkdtemp adds random letters to the name, so no test meets the tasks of another.
  await openOnBoard(app, await mkdtemp(join(machine.home, "board-")));
  return app;
}

test("leaves nothing behind, and restores its place, theme, stored values and board", async () => {
  const first = await openWindow();
  // The home folder is new, so there is no earlier window to restore. This holds only while no
  // other test has run before.
  expect(await first.ask("launchFacts")).toEqual({ windowRestored: false, osMajor: "linux" });
  const place = { left: 120, top: 80, width: 1100, height: 760 };
  await moveWindow(first.page, place);
  await first.ask("savePageValue", { key: "corvane-theme", text: "dark" });
  await first.ask("setThemePreference", "dark");
  const state = join(machine.home, ".config", "Ostrand", "window-state.json");
  // The normal place has to be on disk before the window is maximized, or the test couldn't tell
  // whether it is kept beside the maximized state.
  await waitFor("the place to be noticed", async () =>
    (await readFile(state, "utf8")).includes(`"width": ${place.width}`),
  );
  await moveWindow(first.page, { windowState: "maximized" });
  await untilMaximized(first.page);
  // void drops the promise, so the application is told to quit while this value may still be on
  // its way. Quitting has to wait for it.
  await first.page.evaluate(
    () => void window.tavrin?.savePageValue({ key: "last word", text: "kept" }),
  );
  await first.quit();
  expect(await machine.processes()).toEqual([]);

  // The form has to wait until the board is restored.
  const second = await machine.start(["--new-task"]);
  await second.page.getByRole("dialog", { name: "New task" }).waitFor();
  expect((await second.ask("launchFacts")).windowRestored).toBe(true);
  await untilMaximized(second.page);
  // Leaving the maximized state must bring back the size from before, not a default one.
  await moveWindow(second.page, { windowState: "normal" });
  // Compares the size and not the position. The window manager applies it with a delay.
  await waitFor("the old place", async () => {
    const { width, height } = await windowBounds(second.page);
    return (width === place.width && height === place.height) || undefined;
  });
  const ground = await second.page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  expect(ground).toBe("rgb(11, 14, 19)");
  expect((await second.ask("loadPageValues")).values).toContainEqual(["last word", "kept"]);
});

test("passes on the command of a second start", async () => {
  const { page } = await openWindow();
  // Not awaited yet: the listener has to be in place before the second start sends its command.
  // All its arguments are collected in one list.
  const command = page.evaluate(
    () => new Promise((resolve) => window.tavrin?.onMenuCommand((...heard) => resolve(heard))),
  );
  const second = machine.launch(["--new-task"]);
  // The second process ends by itself and without an error, after handing its arguments to the
  // first.
  expect(await second.exited).toBe(0);
  expect(await command).toEqual(["new-task", "jump_list"]);
});

test("keeps other pages and invalid requests away from the main process, and returns to the app", async () => {
  const app = await openWindow();
  // A relative path is refused in the main process, and the reason gets back to the page that
  // asked.
  await expect(app.ask("probeAgentAuth", "here")).rejects.toThrow(
    "Error invoking remote method 'board:probeAgentAuth': Error: probeAgentAuth: workFolderPath must be an absolute path",
  );

  // Any other page that opens tries to contact the main process immediately.
  const foreignCall = await app.page.addInitScript(() => {
    // The application's own page comes from a file, so the script stays idle there and acts on the
    // two addresses tried below.
    if (location.protocol === "file:") return;
    setTimeout(() => window.tavrin?.watchBoardFolder("/", () => {}));
  });

  const foreign = join(machine.home, "report.html");
  await writeFile(foreign, "<title>Foreign</title>");
  await app.page.evaluate((path) => {
    location.href = `file://${path}`;
  }, foreign);
  // Another file is already refused as a navigation, so the page stays and can still ask the main
  // process.
  await waitFor("the refusal", () => app.output().includes("nav: blocked navigation") || undefined);
  expect(await app.ask("launchFacts")).toBeTruthy();

  // These two addresses do open. Here the request itself has to be dropped, and the application
  // has to come back.
  for (const address of ["about:blank", "blob:"]) {
    // The number of pieces is one more than the number of refusals: one refusal gives 2. Only the
    // growth matters.
    const refusals = () => app.output().split("ipc: dropped 'board:watchFolder'").length;
    const before = refusals();
    // The application may return before the other page has sent anything, so this is repeated.
    await waitFor("the refusal", async () => {
      await app.page.evaluate((to) => {
        const target = to === "blob:" ? URL.createObjectURL(new Blob(["<p>Hello"])) : to;
        // Delayed, because the page could otherwise be gone before this call returns.
        setTimeout(() => location.assign(target));
      }, address);
      const isRefused = () => refusals() > before || undefined;
      // A round without a refusal ends after three seconds as undefined instead of an error, which
      // makes the outer waitFor navigate again.
      return waitFor("the refusal", isRefused, 3000).catch(() => undefined);
    });
    // Asking fails while the other page is shown. The next address may be tried only once the
    // application answers again.
    await waitFor("the application's page", () => app.ask("launchFacts").catch(() => undefined));
  }
  // The page serves later tests too, and would otherwise keep running the script.
  await foreignCall.dispose();
});

test("runs no script from another folder that markup refers to", async () => {
  const planted = join(machine.home, "planted.js");
  await writeFile(planted, "window.planted = true;");
  const { page } = await openWindow();
  // Settles on either event. If the script did load, the result also tells whether it ran.
  const outcome = await page.evaluate(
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
});

test("disables the browser's own shortcuts, but not those for editing text", async () => {
  // Both the list of keys to press and the expected result, so a new row is all that another
  // shortcut needs.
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
  const { page } = await openWindow();
  expect(await pressKeys(page, Object.keys(expected))).toEqual(expected);
});

test("shows the error page if a page can't be rendered, and the first page after Reload", async () => {
  const { page } = await openWindow();
  await page.evaluate(() => {
    // The original is needed for the calls with other strings, which must still work for the error
    // page to appear.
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
  // Reloading discards the changed prototype. It must also leave the address that failed, or the
  // same screen would be tried again.
  expect(new URL(page.url()).hash).toBe("#/ledger");
});

test("opens one picker after a double click, completely on the screen", async () => {
  const app = await openWindow();
  // The state is left out, because the protocol refuses a maximized state together with a place.
  const { windowState: _, ...before } = await windowBounds(app.page);
  // The window reaches to 2400 and 1600, far beyond the screen of 1600 by 1000. A picker centred
  // on it would be out of sight.
  await moveWindow(app.page, { left: 1500, top: 900, width: 900, height: 700 });
  const [first, second] = [app.ask("pickBoardFolder"), app.ask("pickBoardFolder")];
  // One of the two requests is turned down at once with null, while the other waits for the
  // picker.
  expect(await Promise.race([first, second])).toBeNull();
  const picker = await app.otherPage("Connect Ostrand board folder");
  await picker.getByRole("button", { name: "Connect" }).waitFor();
  const [right, bottom] = await picker.evaluate(() => [
    window.screenX + window.outerWidth,
    window.screenY + window.outerHeight,
  ]);
  expect(right).toBeLessThanOrEqual(1600);
  expect(bottom).toBeLessThanOrEqual(1000);
  // Behind a dialog, the window takes no keys.
  await app.page.keyboard.press("Control+n");
  await clickToClose(picker, "Cancel");
  expect(await Promise.all([first, second])).toEqual([null, null]);
  // The shortcut would have opened the form for a new task. Its absence shows that the key had no
  // effect.
  expect(await app.page.getByRole("dialog").count()).toBe(0);
  // Later tests use the same window and need it on the screen.
  await moveWindow(app.page, before);
});

test("creates and chooses a folder in the picker with only the keyboard", async () => {
  await mkdir(join(machine.home, "existing"));
  const app = await openWindow();
  const picked = app.ask("pickBoardFolder");
  const picker = await app.otherPage("Connect Ostrand board folder");

  await picker.getByRole("option", { name: "existing" }).waitFor();
  const places = picker.getByRole("navigation", { name: "Places" });
  expect((await places.getByRole("button").allTextContents()).at(0)).toBe("Home");
  await places.getByRole("button", { name: "Computer" }).waitFor();
  const press = (key: string) => picker.keyboard.press(key);
  // The loops below compare this id, and press a key until the focus arrives, so they don't depend
  // on the number of controls in between.
  const focused = () => picker.evaluate(() => document.activeElement?.id);
  // Moves backwards from the list to "New folder…".
  while ((await focused()) !== "new") await press("Shift+Tab");
  await press("Enter");
  // During composition, Escape belongs to the input method. It must close neither the field nor
  // the picker.
  await pressWhileComposing(picker, "Escape");
  // The angle brackets would vanish if the picker inserted the name as markup.
  await picker.keyboard.type("my <board>");
  await press("Enter");
  await picker.getByRole("option", { name: "my <board>", selected: true }).waitFor();
  // The new folder is already selected, so moving on to the button is enough to choose it.
  while ((await focused()) !== "choose") await press("Tab");
  // The window may close before the key is released.
  await press("Enter").catch(() => {});

  expect(await picked).toBe(join(machine.home, "my <board>"));
  expect(await readdir(machine.home)).toContain("my <board>");
});

test("opens folders in the picker with double-clicks, and chooses one with the mouse alone", async () => {
  const shop = join(machine.home, "code", "shop");
  await mkdir(join(shop, "src"), { recursive: true });
  // Forty more folders make the list long enough for a scroll bar. Their names sort after "shop",
  // which stays near the top.
  for (let n = 10; n < 50; n++) await mkdir(join(machine.home, "code", `t${n}`));
  const app = await openWindow();
  const picked = app.ask("pickBoardFolder");
  const picker = await app.otherPage("Connect Ostrand board folder");
  await picker.getByRole("option", { name: "code" }).dblclick();
  await picker.getByRole("option", { name: "shop" }).waitFor();
  // The scroll bar opens nothing.
  const x = await picker.locator("#entries").evaluate((list) => list.clientWidth + 5);
  // clientWidth leaves out the scroll bar, so five pixels further lies on it. Had this opened a
  // folder, "shop" would be gone from the list.
  await picker.locator("#entries").dblclick({ position: { x, y: 20 } });
  await picker.getByRole("option", { name: "shop" }).dblclick();
  await picker.getByRole("option", { name: "src" }).waitFor();
  // Nothing lies below the last row that could be opened.
  await picker.locator("#entries").dblclick({ position: { x: 200, y: 200 } });
  // With no row selected, the button takes the folder that is open. The result is "shop" itself
  // and not "src" inside it.
  await clickToClose(picker, "Connect");
  expect(await picked).toBe(shop);
});

test("opens the task of a notification with each click, even over the form for a new task", async () => {
  const app = await machine.running();
  const board = await mkdtemp(join(machine.home, "board-"));
  const { taskId } = await createTask(app, board, "codex");
  await openOnBoard(app, board);
  // Leaves the ledger, so that the click on the notice has to lead back to it.
  await app.page.keyboard.press("Control+2");
  await openTaskForm(app.page);
  await app.page.keyboard.type("Sort the list");
  // Collects the notices instead of showing them, so the test can click them itself. The code is a
  // string because TypeScript doesn't know these globals.
  await app.page.evaluate("Notification = function () { notices.push(this); }; notices = [];");
  const seen: { focusTaskId: string; focusNonce: number }[] = [];
  for (const kind of ["first-drift", "escalation"] as const) {
    await app.ask("notifyDrift", { title: "Drift", body: "", taskId, kind });
    await waitFor("the notice", () => app.page.evaluate("notices.length > 0"));
    // Moves the focus away, so that each click has to put it into the opened task again.
    await app.page.keyboard.press("Tab");
    // Taking the notice out empties the list, and the next wait can't end on an old one.
    await app.page.evaluate("notices.pop().onclick()");
    const state = await waitFor("the task", () =>
      app.page.evaluate((last) => {
        const told = history.state.usr;
        return told?.focusNonce > last ? told : undefined;
      }, seen.at(-1)?.focusNonce ?? 0),
    );
    expect(await app.page.evaluate(() => location.hash)).toBe("#/ledger");
    seen.push(state);
  }
  expect(seen.map(({ focusTaskId }) => focusTaskId)).toEqual([taskId, taskId]);
  // With the focus on a button, the space bar would decide on what he is about to read.
  await app.page.locator(".drawer .body:focus").waitFor();
  await app.page.getByLabel("Task title").waitFor({ state: "detached" });
  await openTaskForm(app.page);
  // The notice closed the form, but what was typed there is kept for the next time.
  expect(await app.page.getByLabel("Task title").inputValue()).toBe("Sort the list");
});

test("opens a section of the settings by its address, and copies the logged events", async () => {
  const { page } = await openWindow();
  await page.evaluate(() => {
    // The first hash leads to the settings, the second names the section within them.
    location.hash = "#/settings#settings-advanced";
  });
  const advanced = page.getByRole("region", { name: "Advanced" });
  // The section counts as reached once its upper edge is above the lower edge of the window.
  await waitFor("the section", () =>
    advanced.evaluate((section) => section.getBoundingClientRect().top < innerHeight || undefined),
  );
  await advanced.getByRole("heading", { name: "Advanced" }).click();
  await advanced.getByText(/^route\.change · .*\{\s*"pathname": "\/settings"/s).waitFor();
  await advanced.getByRole("button", { name: "Copy" }).click();
  const search = page.getByPlaceholder("Search settings");
  // The page may still be writing to the clipboard.
  await waitFor("the events", async () => {
    // Each round pastes again, possibly after older text. Searching for a part of the text
    // tolerates both this and the line breaks that the field removes.
    await search.press("Control+v");
    return (await search.inputValue()).includes("route.change");
  });
});

test("takes pictures of another board, and leaves the settings as they were", async () => {
  const board = join(machine.home, "captured");
  await mkdir(join(board, "queue"), { recursive: true });
  const out = join(machine.home, "pictures");
  // Beside the application that other tests use.
  const settings = join(machine.home, "capture");
  // Pictures are taken of another board and in two themes, so both the stored board and the stored
  // themes are at risk.
  const own = {
    "page/settings.json": { "corvane-theme": "dark", "tavrin-desktop.boardFolderPath": "/own" },
    "window-state.json": { bounds: null, maximized: true, theme: "dark" },
  };
  // Compact JSON, compared as text at the end. Writing the same values back with other spacing
  // would be noticed too.
  const kept = Object.entries(own).map(([name, value]) => ({
    file: join(settings, "Ostrand", name),
    text: JSON.stringify(value),
  }));
  for (const { file, text } of kept) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
  }
  const app = machine.launch([], {
    XDG_CONFIG_HOME: settings,
    CV_CAPTURE_BOARD: board,
    CV_CAPTURE_OUT: out,
    CV_CAPTURE_ROUTE: "#/agents",
  });
  // The run ends by itself. Its output becomes the message if the exit code is wrong.
  expect(await app.exited, app.output()).toBe(0);
  expect(await readdir(out)).toEqual(["agents-day-ops.png", "agents-night-ops.png"]);
  for (const { file, text } of kept) expect(await readFile(file, "utf8")).toBe(text);
});

/**
 * Returns when the request is accepted, which may be before the window has moved. Callers that
 * need the result have to wait for it.
 */
async function moveWindow(page: Page, bounds: WindowBounds): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds });
}

/** The window manager needs a moment. */
async function untilMaximized(page: Page): Promise<void> {
  // Reads the state afresh each time and yields false until the window manager has followed.
  await waitFor(
    "the maximized window",
    async () => (await windowBounds(page)).windowState === "maximized",
  );
}

/**
 * Gives the state along with the place, as the browser sees them at this moment.
 */
async function windowBounds(page: Page): Promise<WindowBounds> {
  const session = await page.context().newCDPSession(page);
  return (await session.send("Browser.getWindowForTarget")).bounds;
}
