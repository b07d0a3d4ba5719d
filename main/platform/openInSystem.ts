import { spawn } from "node:child_process";
import { stat } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { findProgramToStart } from "./processes.js";
import { windowsFolder, windowsSystemProgram } from "./processFacts.js";

/**
 * Opens addresses and paths with the system's own programs. Each is passed as a single argument and
 * never through a shell, so it can't start anything else.
 */

interface OpenerCommand {
  program: string;
  arguments: string[];
  /** Some Windows programs interpret the rest of their command line themselves. */
  verbatimArguments?: boolean;
}

/** How long to wait for an error. Some of these programs run for as long as what they opened. */
const FAILURE_TIME_MS = 5000;

/** Opens a web address in the system's browser. Rejects when that fails. */
export async function openAddress(address: string): Promise<void> {
  const { protocol, href } = new URL(address);
  if (protocol !== "http:" && protocol !== "https:") {
    throw new Error(`Only web addresses can be opened in the browser, not ${protocol}`);
  }
  const failure = await run(openCommand(href, process.platform));
  if (failure) throw new Error(`The system's browser could not be opened: ${failure}`);
}

/**
 * Opens a web address on a Mac in another instance of the browser that also draws the windows. The
 * system would hand it to the running one. Rejects when that fails.
 */
export async function openBesideWindows(address: string, browser: string): Promise<void> {
  const failure = await run(besideCommand(new URL(address).href, browser));
  if (failure) throw new Error(`The operator's browser could not be opened: ${failure}`);
}

/** Opens a file or folder with the system's program for it. Returns the error message, or "". */
export async function openPath(target: string): Promise<string> {
  const exists = await stat(target).then(
    () => true,
    () => false,
  );
  if (!exists) return `There is no ${target}.`;
  return run(openCommand(path.resolve(target), process.platform));
}

/** Shows an item in the file manager, selected if the file manager supports that. */
export async function showInFolder(target: string): Promise<void> {
  const failure = await run(showCommand(target, process.platform));
  if (failure && process.platform === "linux") await openPath(path.dirname(target));
}

export function openCommand(target: string, platform: NodeJS.Platform): OpenerCommand {
  if (platform === "darwin") return { program: "/usr/bin/open", arguments: [target] };
  if (platform !== "win32") return { program: "xdg-open", arguments: [target] };
  return {
    program: windowsSystemProgram("rundll32.exe"),
    arguments: ["url.dll,FileProtocolHandler", target],
    verbatimArguments: true,
  };
}

export function besideCommand(address: string, browser: string): OpenerCommand {
  // The program lies in Contents/MacOS of its application.
  const application = path.posix.resolve(browser, "../../..");
  return { program: "/usr/bin/open", arguments: ["-n", "-a", application, "--args", address] };
}

export function showCommand(target: string, platform: NodeJS.Platform): OpenerCommand {
  if (platform === "darwin") return { program: "/usr/bin/open", arguments: ["-R", target] };
  if (platform === "win32") {
    return {
      program: path.win32.join(windowsFolder(), "explorer.exe"),
      arguments: [`/select,"${target}"`],
      verbatimArguments: true,
    };
  }
  // A comma would separate two items.
  const address = pathToFileURL(target).href.replaceAll(",", "%2C");
  return {
    program: "dbus-send",
    arguments: [
      "--session",
      "--print-reply",
      "--dest=org.freedesktop.FileManager1",
      "/org/freedesktop/FileManager1",
      "org.freedesktop.FileManager1.ShowItems",
      `array:string:${address}`,
      "string:",
    ],
  };
}

/** Returns the error message, or "". What was opened keeps running after this process has ended. */
function run(command: OpenerCommand): Promise<string> {
  return new Promise((resolve) => {
    const program = findProgramToStart(command.program);
    if (program === null) return resolve(`${command.program} could not be started.`);
    const child = spawn(program, command.arguments, {
      stdio: "ignore",
      detached: process.platform !== "win32",
      windowsVerbatimArguments: command.verbatimArguments ?? false,
    });
    const settle = (failure: string) => {
      clearTimeout(patience);
      resolve(failure);
    };
    const patience = setTimeout(() => settle(""), FAILURE_TIME_MS);
    child.unref();
    child.on("error", () => settle(`${command.program} could not be started.`));
    child.on("exit", (code) => settle(code === 0 ? "" : openerFailure(command.program, code)));
  });
}

/** `xdg-open` reports the reason only through its exit code. */
function openerFailure(program: string, code: number | null): string {
  if (program === "xdg-open" && code === 3) return "No program on this system opens it.";
  return `${program} failed (${code ?? "stopped"}).`;
}
