/**
 * A machine of its own for one journey: a home folder, a screen with a window manager, and the
 * real application on it.
 *
 *     const machine = await openMachine();
 *     const app = await machine.start();
 *     await app.ask("launchFacts");
 *     await app.page.screenshot({ path: "/tmp/first.png" });
 *     await app.quit();
 *     expect(await machine.processes()).toEqual([]);
 *     await machine.close();
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { delimiter, join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import { expect, inject, onTestFailed, onTestFinished } from "vitest";
import type { TavrinBridge } from "../common/bridge.js";
import { findBrowser } from "../main/platform/browser/findBrowser.js";
import { settingsFolder } from "../main/platform/userFolders.js";
import { endProcess, findProcesses } from "../tools/testFolders.js";

export interface Machine {
  home: string;
  /** The environment of every program on this machine. Change it before a start. */
  environment: NodeJS.ProcessEnv;
  /** Starts the application and waits for its page. */
  start(args?: readonly string[]): Promise<RunningApp>;
  /**
   * Returns the running application, or starts it. This is for tests that share one application,
   * each with its own board. The page finds nothing that earlier tests stored, and after a failed
   * test everything is started again.
   */
  running(): Promise<RunningApp>;
  /**
   * Starts the application without waiting for a page, for a second start or one that should fail.
   * `extra` is added to its environment.
   */
  launch(args?: readonly string[], extra?: NodeJS.ProcessEnv): StartedProgram;
  /** Adds a program to the beginning of the search path. `script` is run by the shell. */
  installProgram(name: string, script: string): Promise<void>;
  /** The command lines of the application's running processes, including its browser. */
  processes(): Promise<string[]>;
  close(): Promise<void>;
}

interface StartedProgram {
  pid: number;
  /** Everything that it has printed so far. */
  output(): string;
  exited: Promise<number | null>;
}

export interface RunningApp extends StartedProgram {
  page: Page;
  /** Finds a page that opened later, such as a dialog, by a part of its address or title. */
  otherPage(title: string): Promise<Page>;
  /** The same for a page that opened after the browser, or the connection to it, had ended. */
  laterPage(title: string): Promise<Page>;
  /** Calls an operation of the page's bridge, like the page itself. */
  ask<Operation extends keyof TavrinBridge>(
    operation: Operation,
    ...args: Parameters<TavrinBridge[Operation]>
  ): Promise<Awaited<ReturnType<TavrinBridge[Operation]>>>;
  /** Quits with the keyboard shortcut and waits until the application has ended. */
  quit(): Promise<void>;
}

/** The limit for each step. Only a failure or a busy computer takes that long. */
const PATIENCE_MS = 60_000;
const BROWSER = "chromium";
/**
 * Debian's `chromium` is a script that starts twenty programs to find its settings, at each start
 * and for each window.
 */
const DEBIANS_BROWSER = "/usr/lib/chromium/chromium";
/** The application counts its processors before it starts several agents. Some tests need two. */
const FOUR_PROCESSORS = `--import=data:text/javascript,import os from "node:os"; os.availableParallelism = () => 4;`;
/** The size of the window when it first opens. */
const WINDOW = { width: 1400, height: 900 };

/** With `darwin` given, the application takes the machine for a Mac. */
export async function openMachine(platform: "linux" | "darwin" = "linux"): Promise<Machine> {
  const home = await mkdtemp(join(inject("machineFolder"), "home-"));
  const screen = await openScreen({ HOME: home });
  const environment: NodeJS.ProcessEnv = {
    PATH: `${join(home, "bin")}${delimiter}${process.env.PATH}`,
    LANG: "C.UTF-8",
    TMPDIR: process.env.TMPDIR,
    HOME: home,
    DISPLAY: screen.display,
    NODE_ENV: "production",
  };
  const windowManager = spawn("openbox", [], { env: environment, stdio: "ignore" });
  const main = resolve(inject("applicationFolder"), "main", "main.js");
  const browser = existsSync(DEBIANS_BROWSER) ? DEBIANS_BROWSER : findBrowser();
  await installProgram(BROWSER, `exec "${browser}" "$@"`);
  if (platform === "darwin") {
    const application = join(home, "Applications", "Chromium.app", "Contents", "MacOS");
    await mkdir(application, { recursive: true });
    await symlink(join(home, "bin", BROWSER), join(application, "Chromium"));
    // As an address, the path needs no quotes.
    environment.NODE_OPTIONS = `--import=${pathToFileURL("e2e/likeMac.mjs")}`;
  }
  const launched: StartedProgram[] = [];
  let current: RunningApp | undefined;
  /** Whether the page's stored values come from an earlier test. */
  let isLeftOver = false;

  function launch(args: readonly string[] = [], extra: NodeJS.ProcessEnv = {}): StartedProgram {
    const program = spawn(process.execPath, [FOUR_PROCESSORS, main, ...args], {
      env: { ...environment, ...extra },
      cwd: home,
      stdio: ["ignore", "pipe", "pipe"],
    });
    let output = "";
    for (const stream of [program.stdout, program.stderr]) {
      stream.setEncoding("utf8").on("data", (text: string) => {
        output += text;
      });
    }
    const started = {
      pid: program.pid ?? 0,
      output: () => output,
      exited: once(program, "exit").then(([code]) => code),
    };
    launched.push(started);
    return started;
  }

  async function installProgram(name: string, script: string): Promise<void> {
    const file = join(home, "bin", name);
    await mkdir(join(home, "bin"), { recursive: true });
    await writeFile(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }

  async function processes(): Promise<string[]> {
    const own = [screen.process.pid, windowManager.pid];
    const pids = findProcesses(home);
    const commands = pids
      .filter((pid) => !own.includes(pid))
      .map(async (pid) => {
        const command = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
        return command && `${pid} ${command.split("\0").join(" ").slice(0, 200)}`;
      });
    return (await Promise.all(commands)).filter(Boolean);
  }

  async function start(args?: readonly string[]): Promise<RunningApp> {
    // The browser chooses its port and writes it to this file. A port chosen here could be taken
    // before the browser starts.
    const settings = settingsFolder(platform, environment, home);
    const portFile = join(settings, "Ostrand", "Browser", "DevToolsActivePort");
    await rm(portFile, { force: true });
    const program = launch(args, { CORVANE_E2E_PORT: "0" });
    const app = await attach(program, portFile);
    current = app;
    void program.exited.then(() => {
      if (current === app) current = undefined;
    });
    return app;
  }

  async function endAll(): Promise<void> {
    for (const line of await processes()) endProcess(Number.parseInt(line, 10));
  }

  return {
    home,
    environment,
    launch,
    processes,
    start,
    async running() {
      const app = current ?? (await start());
      if (isLeftOver) await forgetPage(app);
      isLeftOver = false;
      // Not `onTestFailed`, which comes after a test has closed its own machine.
      onTestFinished(async ({ task }) => {
        isLeftOver = true;
        const warning = warningOf(app);
        if (task.result?.state !== "fail" && !warning) return;
        current = undefined;
        // Often the only trace of what went wrong.
        const shown = await app.page.innerText("body", { timeout: 5000 }).catch(String);
        console.error(`The page showed:\n${shown}`);
        await endAll();
        expect(warning).toBeUndefined();
      });
      return app;
    },
    installProgram,
    async close() {
      await endAll();
      windowManager.kill();
      screen.process.kill();
      await rm(home, { recursive: true, force: true, maxRetries: 5 });
      expect(launched.flatMap((program) => warningOf(program) ?? [])).toEqual([]);
    },
  };
}

/**
 * What Node.js warned of, such as listeners that pile up. Journeys fail by it, because nobody would
 * read it.
 */
function warningOf(program: StartedProgram): string | undefined {
  return /^\(node:\d+\) .*Warning: .*/m.exec(program.output())?.[0];
}

declare global {
  /** Survives the end of a test file, because a worker process runs one after the other. */
  var machineOfWorker: Machine | undefined;
}

/**
 * The machine that all test files of this worker share. Claude and Codex are signed in, and no
 * agent program is installed. Its application keeps running, so each test calls this, asks for
 * `running()` and opens a board of its own. After a failed test, the next one gets a new machine.
 */
export async function sharedMachine(): Promise<Machine> {
  if (!globalThis.machineOfWorker) {
    globalThis.machineOfWorker = await openMachine();
    prepareRuns(globalThis.machineOfWorker);
    globalThis.machineOfWorker.environment.ANTHROPIC_API_KEY = "none";
  }
  const machine = globalThis.machineOfWorker;
  onTestFailed(async () => {
    globalThis.machineOfWorker = undefined;
    await machine.close();
  });
  const programs = join(machine.home, "bin");
  for (const name of await readdir(programs)) {
    if (name !== BROWSER) await rm(join(programs, name));
  }
  return machine;
}

/** Makes a script that replaces Codex count as signed in. */
export function prepareRuns({ environment }: Machine): void {
  environment.CODEX_API_KEY = "none";
}

async function attach(program: StartedProgram, portFile: string): Promise<RunningApp> {
  const browser = await connect(program, portFile);
  const pages = () => pagesOf(browser);
  const page = await waitFor("the application's page", () =>
    pages().find((candidate) => candidate.url().includes("/dist/index.html")),
  );
  page.context().setDefaultTimeout(PATIENCE_MS);
  // Disables animations, because here the processor has to draw each of their frames.
  await page.emulateMedia({ reducedMotion: "reduce" });
  // Without a listener, Playwright would answer the question about closing itself.
  page.on("dialog", () => {});
  await page.waitForFunction(() => document.getElementById("root")?.hasChildNodes());
  return {
    ...program,
    page,
    otherPage: (title) => findPage(browser, title),
    laterPage: async (title) => findPage(await connect(program, portFile), title),
    ask: (operation, ...args) =>
      page.evaluate(
        ([name, payloads]) => Reflect.apply(Reflect.get(window.tavrin ?? {}, name), null, payloads),
        // With exact types, the compiler would need longer for this line than for all other files.
        [operation, args] as [string, unknown[]],
      ),
    async quit() {
      await page.keyboard.press("Control+q").catch(() => {});
      await program.exited;
    },
  };
}

function pagesOf(browser: Browser): Page[] {
  return browser.contexts().flatMap((context) => context.pages());
}

function findPage(browser: Browser, title: string): Promise<Page> {
  return waitFor(`a window called "${title}"`, async () => {
    for (const candidate of pagesOf(browser)) {
      if ((await candidate.title().catch(() => "")).includes(title)) return candidate;
    }
    return undefined;
  });
}

async function connect(program: StartedProgram, portFile: string): Promise<Browser> {
  let ended = false;
  void program.exited.then(() => {
    ended = true;
  });
  return waitFor(`the application's browser`, async () => {
    if (ended) throw new Error(`The application ended at once:\n${program.output()}`);
    const [port] = (await readFile(portFile, "utf8").catch(() => "")).split("\n");
    if (!port) return undefined;
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
  });
}

/**
 * Opens the board as if it had been open before. The stored values are written just before the page
 * starts, because the previous page may still store a board that it created itself.
 */
export async function openOnBoard(
  { ask, page }: RunningApp,
  boardFolderPath: string,
  { address = "#/", stored = {} }: { address?: string; stored?: Record<string, string> } = {},
): Promise<void> {
  await ask("scanBoardFolder", boardFolderPath, { connect: true });
  const script = await page.addInitScript(
    (values) => {
      // At this point the bridge exists and the page's own script hasn't run yet.
      document.addEventListener(
        "readystatechange",
        () => {
          for (const [key, text] of Object.entries(values)) {
            void window.tavrin?.savePageValue({ key, text });
          }
        },
        { once: true },
      );
    },
    { "tavrin-desktop.boardFolderPath": boardFolderPath, ...stored },
  );
  const loaded = page.waitForEvent("load");
  await page.evaluate((hash) => {
    // Also forgets which task the previous page was asked to open.
    history.replaceState(null, "", hash);
    location.reload();
  }, address);
  await loaded;
  await script.dispose();
  await page.getByTestId(/-surface$/).waitFor({ state: "attached" });
}

/**
 * Stops what agents still do, restores the window's size, and removes all stored values before the
 * next page starts.
 */
async function forgetPage({ ask, page }: RunningApp): Promise<void> {
  // Otherwise the next test that quits would be asked about runs that it doesn't know.
  const runs = await ask("listAgentRuns");
  await Promise.all(runs.map(({ runId }) => ask("stopAgentRun", runId)));
  if (page.viewportSize()) await page.setViewportSize(WINDOW);
  const { values } = await ask("loadPageValues");
  const script = await page.addInitScript(
    (keys) => {
      // In this phase, it runs before the values that the test itself wants to store.
      document.addEventListener(
        "readystatechange",
        () => {
          sessionStorage.clear();
          for (const key of keys) void window.tavrin?.savePageValue({ key, text: null });
        },
        { once: true, capture: true },
      );
    },
    values.map(([key]) => key),
  );
  page.once("load", () => void script.dispose());
}

/**
 * Chooses an option from a list. The list closes when its window moves or loses the focus, so this
 * may take several attempts.
 */
export async function choose(list: Locator, option: string | RegExp): Promise<void> {
  const wanted = list.page().getByRole("option", { name: option });
  await waitFor(`the option ${option}`, async () => {
    if (!(await wanted.isVisible())) await list.click({ timeout: 5000 }).catch(() => {});
    return wanted.click({ timeout: 5000 }).then(
      () => true,
      () => undefined,
    );
  });
}

/**
 * Clicks a button that closes a dialog. The window may be gone before the click has finished, so
 * only its closing counts.
 */
export async function clickToClose(dialog: Page, button: string): Promise<void> {
  const closed = dialog.waitForEvent("close");
  const click = dialog.getByRole("button", { name: button }).click();
  await Promise.all([closed, click.catch(() => {})]);
}

/** Chooses a folder in the dialog that asks for a repository. */
export async function pickRepository(app: RunningApp, folder: string): Promise<void> {
  const picker = await app.otherPage("Choose source repository");
  const choice = picker.locator("#choice");
  // The picker moves the focus when it shows its first folder, so typing must wait for that.
  await choice.filter({ hasText: "/" }).waitFor();
  await picker.getByLabel("Folder", { exact: true }).fill(folder);
  await picker.keyboard.press("Enter");
  await choice.filter({ hasText: folder }).waitFor();
  await clickToClose(picker, "Use folder");
}

/** Calls `look` repeatedly until it returns something. */
export async function waitFor<T>(
  what: string,
  look: () => T | undefined | Promise<T | undefined>,
  limitMs = PATIENCE_MS,
): Promise<T> {
  const deadline = Date.now() + limitMs;
  for (;;) {
    const found = await look();
    if (found) return found;
    if (Date.now() > deadline) throw new Error(`Waited ${limitMs / 1000} s for ${what}.`);
    await delay(50);
  }
}

export async function openScreen(
  environment: NodeJS.ProcessEnv = {},
): Promise<{ display: string; process: ChildProcess }> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x1000x24"], {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const [number] = await once(server.stdio[3] ?? server, "data");
  return { display: `:${String(number).trim()}`, process: server };
}
