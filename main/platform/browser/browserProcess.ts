import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { readlinkSync, symlinkSync, unlinkSync } from "node:fs";
import { constants, hostname } from "node:os";
import { dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { isOwnFolder } from "../userFolders.js";
import { displayAnswers } from "./displayAnswers.js";
import { endProfileHolder, findProfileHolder } from "./profileHolder.js";
import { connectProtocol, type ProtocolConnection, type ProtocolSession } from "./protocol.js";
import type { StrangePage } from "./strangePages.js";
import { firstAddress, SYSTEM_NAME } from "./systemName.js";

export interface BrowserOptions {
  program: string;
  /** The browser's own folder, with its settings and what pages store. */
  profileFolder: string;
  /** The hosts that pages may reach. The browser can't resolve any other name. */
  reachableHosts: readonly string[];
  /**
   * Allows the browser's developer tools. Otherwise their window is closed like any other
   * unexpected one.
   */
  developerTools: boolean;
  /** The size in which each window is made, before it gets its own. */
  firstSize?: { width: number; height: number } | undefined;
  /** Opens an additional connection to the pages, for the test driver. */
  debuggingPort?: string;
  /** Called for each page that is closed because nobody here asked for it. */
  hearStrangePage(page: StrangePage): void;
}

/** The running browser. It has no window by itself and keeps running without any. */
export interface Browser {
  pid: number | undefined;
  developerTools: boolean;
  connection: ProtocolConnection;
  /** Opens a window without browser controls, shows `html` in it, and connects to its page. */
  openPage(html: string): Promise<BrowserPage>;
  /** Closes without asking anybody, but lets the browser finish writing. */
  close(): Promise<void>;
  ended: Promise<BrowserEnd>;
}

export interface BrowserEnd {
  /** False when the browser ended by itself. */
  asked: boolean;
  /** As in a shell: 128 plus the signal's number when the program was stopped by a signal. */
  exitCode: number;
  signal: NodeJS.Signals | null;
}

interface BrowserPage {
  targetId: string;
  session: ProtocolSession;
}

const START_TIME_MS = 30_000;
const CLOSE_TIME_MS = 5000;
const TAKEOVER_TIME_MS = 10_000;
const RETRY_MS = 100;

/**
 * Starts the browser. If the application was killed, the old browser may still be shutting down. It
 * then takes over the new start and ends with it, so the start is repeated. An old browser that
 * stays is ended, since no other instance of the application is running.
 */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const { profileFolder, program } = options;
  const deadline = performance.now() + TAKEOVER_TIME_MS;
  removeForeignLock(profileFolder);
  for (let isLate = false; !isLate; await delay(RETRY_MS)) {
    isLate = performance.now() >= deadline;
    const holder = await findProfileHolder(profileFolder);
    // If the application was killed while it opened a window, that became a browser of its own.
    if (holder && (isLate || !holder.isControlled)) await endProfileHolder(profileFolder);
    const launched = launch(options);
    if (await answers(launched)) {
      return { ...launched, openPage: await createPageOpener(launched, options) };
    }
    if (!(await displayAnswers())) {
      throw new Error(
        `The display ${process.env.DISPLAY} doesn't answer. Start Ostrand from a desktop session.`,
      );
    }
  }
  throw startError(program);
}

/** Some organisations forbid control of their browsers, which then end at once or refuse each page. */
function startError(program: string): Error {
  return new Error(
    `The browser that draws the windows doesn't start. Start ${program} by itself to see why. If it opens, your organisation may forbid other programs to control it. Then install another browser, such as Chromium.`,
  );
}

/** False when the browser ended, or was ended because it didn't respond. */
async function answers({ connection, close }: Omit<Browser, "openPage">): Promise<boolean> {
  const overdue = setTimeout(close, START_TIME_MS);
  try {
    await connection.send("Browser.getVersion");
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(overdue);
  }
}

/**
 * If the computer was renamed after a crash, the browser takes its own old lock for that of another
 * computer and waits forever. Only this application uses the folder, so the lock can be removed.
 */
function removeForeignLock(profileFolder: string): void {
  const lock = join(profileFolder, "SingletonLock");
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) unlinkSync(lock);
  } catch {
    // There is no lock.
  }
}

function launch(options: BrowserOptions): Omit<Browser, "openPage"> {
  const child = spawn(options.program, browserArguments(options), {
    // A separate process group keeps Ctrl+C in the terminal from ending the windows before the
    // operator is asked about quitting.
    detached: process.platform !== "win32",
    env: browserEnvironment(options),
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  let asked = false;
  const ended = new Promise<BrowserEnd>((resolve) => {
    child.on("exit", (code, signal) => {
      const exitCode = code ?? 128 + (signal ? constants.signals[signal] : 0);
      resolve({ asked, exitCode, signal });
    });
    child.on("error", () => resolve({ asked, exitCode: 127, signal: null }));
  });
  const connection = connectProtocol(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return {
    pid: child.pid,
    developerTools: options.developerTools,
    connection,
    ended,
    async close() {
      asked = true;
      connection.send("Browser.close").catch(() => {});
      const overdue = setTimeout(() => child.kill("SIGKILL"), CLOSE_TIME_MS);
      await ended;
      clearTimeout(overdue);
    },
  };
}

function browserArguments(options: BrowserOptions): string[] {
  const { firstSize } = options;
  const reachable = ["~NOTFOUND", ...options.reachableHosts.map((host) => `EXCLUDE ${host}`)];
  return [
    ...profileArguments(options),
    "--remote-debugging-pipe",
    ...(options.debuggingPort ? [`--remote-debugging-port=${options.debuggingPort}`] : []),
    "--no-startup-window",
    ...(firstSize ? [`--window-size=${firstSize.width},${firstSize.height}`] : []),
    `--class=${SYSTEM_NAME}`,
    "--disable-gpu",
    "--disable-gpu-compositing",
    // The desktop's key store may ask the operator for a password, and no page loads until he has
    // answered. The browser keeps no secrets, so it needs no key. The second is for Macs.
    "--password-store=basic",
    "--use-mock-keychain",
    // With a new profile, the browser would contact servers of its maker within seconds.
    `--host-resolver-rules=MAP * ${reachable.join(" , ")}`,
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-extensions",
    "--disable-sync",
    "--disable-features=Translate,AutofillServerCommunication,MediaRouter,GlobalMediaControls",
    "--hide-crash-restore-bubble",
  ];
}

/** The arguments with which a second start reaches the running browser. */
function profileArguments({ profileFolder }: BrowserOptions): string[] {
  return [
    `--user-data-dir=${profileFolder}`,
    "--no-first-run",
    "--no-default-browser-check",
    // Without this, the browser shows a warning about the rules for host names in every window.
    "--test-type",
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
}

/**
 * A start that only passes an address on draws no page, so it needn't prepare processes for pages.
 * The browser accepts the first of these options only together with the second.
 */
const PASSING_ON = ["--no-zygote", "--no-sandbox"];

/**
 * The browser makes a socket in its folder for temporary files, and ends at once if the socket's
 * path has more bytes than the system allows. So many are left for the folder.
 */
const TEMP_PATH_MAX = 58;

function browserEnvironment({ profileFolder }: BrowserOptions): NodeJS.ProcessEnv {
  const { TMPDIR = "" } = process.env;
  return {
    ...process.env,
    ...(Buffer.byteLength(TMPDIR) > TEMP_PATH_MAX && { TMPDIR: "/tmp" }),
    // Otherwise crash reports would go to the folder of the user's own browser.
    BREAKPAD_DUMP_LOCATION: join(profileFolder, "Crash Reports"),
  };
}

/**
 * Many systems delete what lay in `/tmp` unused for ten days. They spare the running browser's socket, but
 * not the link beside it, without which a second start doesn't trust the socket, and no dialog opens.
 */
function renewCookie({ profileFolder }: BrowserOptions): void {
  try {
    const folder = dirname(readlinkSync(join(profileFolder, "SingletonSocket")));
    // If the folder went too, another account can have made one of its name.
    if (!isOwnFolder(folder)) return;
    symlinkSync(
      readlinkSync(join(profileFolder, "SingletonCookie")),
      join(folder, "SingletonCookie"),
    );
  } catch {
    // It is still there, as it almost always is. On Windows there is none.
  }
}

/**
 * The only way to get a window without browser controls is to start the browser again, which passes
 * the address to the running one. Any unexpected page is closed immediately.
 */
async function createPageOpener(
  { connection, ended }: Pick<Browser, "connection" | "ended">,
  options: BrowserOptions,
): Promise<Browser["openPage"]> {
  const expected = new Map<string, (targetId: string) => void>();
  connection.on("Target.targetCreated", ({ targetInfo: { type, url, targetId, openerId } }) => {
    // When the developer tools appear, their type isn't "page" yet.
    const areDeveloperTools = url.startsWith("devtools://");
    if (areDeveloperTools ? options.developerTools : type !== "page") return;
    const token = [...expected.keys()].find((known) => url.includes(known));
    if (token) return expected.get(token)?.(targetId);
    connection.send("Target.closeTarget", { targetId }).catch(() => {});
    const hasOpener = openerId !== undefined;
    options.hearStrangePage({ browser: options.program, address: url, hasOpener });
  });
  await connection.send("Target.setDiscoverTargets", { discover: true });

  /** Resolves with the page's id when the window exists. */
  async function openWindow(token: string, address: string): Promise<string> {
    const created = new Promise<string>((resolve) => expected.set(token, resolve));
    renewCookie(options);
    const starter = spawn(
      options.program,
      [...profileArguments(options), ...PASSING_ON, `--app=${address}`],
      {
        env: browserEnvironment(options),
        stdio: "ignore",
      },
    );
    const failed = once(starter, "error").then(([error]) => Promise.reject(error));
    const patience = new AbortController();
    const giveUp = (why: string) => {
      // If no browser was running any more, the second start has become one.
      starter.kill();
      throw new Error(why);
    };
    const late = delay(START_TIME_MS, undefined, { signal: patience.signal }).then(() =>
      giveUp("The browser opened no window within 30 seconds."),
    );
    const lost = ended.then(() => giveUp("The browser ended before it opened a window."));
    try {
      return await Promise.race([created, failed, late, lost]);
    } finally {
      patience.abort();
      expected.delete(token);
    }
  }

  return async (html) => {
    const token = randomUUID();
    const targetId = await openWindow(token, firstAddress(html, token));
    const attached = connection.send("Target.attachToTarget", { targetId, flatten: true });
    const { sessionId } = await attached.catch((error: Error) => {
      throw error.message === "Not allowed" ? startError(options.program) : error;
    });
    const session = connection.session(sessionId);
    await untilShown(session, token);
    return { targetId, session };
  };
}

/**
 * A window begins with an empty document. Changes to that one are lost, and its events could be
 * mistaken for those of the real page.
 */
async function untilShown(session: ProtocolSession, token: string): Promise<void> {
  const expression = `document.readyState === "complete" && location.href.includes("${token}")`;
  for (
    const deadline = performance.now() + CLOSE_TIME_MS;
    performance.now() < deadline;
    await delay(10)
  ) {
    const { result } = await session
      .send("Runtime.evaluate", { expression })
      // The empty document may disappear while it is asked.
      .catch(() => ({ result: { value: false } }));
    if (result.value) return;
  }
}
