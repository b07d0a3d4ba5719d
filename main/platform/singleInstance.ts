import { createHash, randomUUID } from "node:crypto";
import {
  constants,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorCodeOf, pause } from "./heldFiles.js";
import { makeDataFolder } from "./userFolders.js";

/** How long a second start tries to reach the holder. */
const HAND_OVER_MS = 5000;
const RETRY_MS = 50;
const HEARD = "heard";
/** Ends the name of a letter that is completely written. */
const WHOLE = ".json";

/**
 * True for the one process that holds the folder; its `onSecondStart` hears the arguments of every
 * later one. The hold is the system's own and ends with the process, however that ends, so there is
 * nothing stale to clear up. The arguments pass through files in the folder: whoever may not write
 * there can't pass for a second start.
 */
export async function claimInstance(
  dataFolder: string,
  ownArguments: readonly string[],
  onSecondStart: (theirArguments: readonly string[]) => void,
): Promise<boolean> {
  const letters = makeDataFolder(dataFolder, "second-starts");
  const address = instanceAddress(realpathSync(dataFolder));
  const readLetters = () => {
    const whole = readdirSync(letters).filter((name) => name.endsWith(WHOLE));
    // Whoever knocks without a letter found no room on the disk for one.
    if (whole.length === 0) onSecondStart([]);
    for (const name of whole) {
      const letter = join(letters, name);
      const theirArguments = parseLetter(readFileSync(letter, "utf8"));
      rmSync(letter, { force: true });
      if (theirArguments) onSecondStart(theirArguments);
    }
  };

  let letter: string | undefined;
  for (
    const deadline = performance.now() + HAND_OVER_MS;
    performance.now() < deadline;
    await pause(RETRY_MS)
  ) {
    if (await hold(dataFolder, address, readLetters)) {
      // The holder ended before it read this process's own letter.
      if (letter) rmSync(letter, { force: true });
      return true;
    }
    letter ??= writeLetter(letters, ownArguments);
    // Only the true holder can take the letter away; any program may answer under its name.
    if ((await knock(address)) && !existsSync(letter)) return false;
  }
  throw new Error("Ostrand is running already, but doesn't answer. End it, then start again.");
}

/** Linux and Windows know names that vanish with their process; macOS gets a socket file. */
function instanceAddress(dataFolder: string): string {
  const name = `ostrand-${createHash("sha256").update(dataFolder).digest("hex").slice(0, 32)}`;
  if (process.platform === "linux") return `\0${name}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  return join(tmpdir(), `${name}.sock`);
}

async function hold(dataFolder: string, address: string, onKnock: () => void): Promise<boolean> {
  if (process.platform === "darwin") {
    if (!lockFile(join(dataFolder, "instance.lock"))) return false;
    rmSync(address, { force: true });
  }
  const server = createServer((socket) => {
    socket.on("error", () => {});
    onKnock();
    socket.end(HEARD);
  });
  server.unref();
  return new Promise((resolve, reject) => {
    server.once("error", (error) =>
      errorCodeOf(error) === "EADDRINUSE" ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
}

/** macOS locks a file while opening it, and unlocks it with the end of the process. */
function lockFile(file: string): boolean {
  const openLocked = 0x20;
  try {
    openSync(file, constants.O_CREAT | constants.O_RDWR | constants.O_NONBLOCK | openLocked, 0o600);
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EAGAIN") return false;
    throw error;
  }
}

function knock(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = "";
    const socket = connect(address);
    socket.setTimeout(HAND_OVER_MS, () => socket.destroy());
    socket.on("data", (data) => {
      answer += data;
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(answer === HEARD));
  });
}

/** On a full disk there is none: the holder then hears of the start without its arguments. */
function writeLetter(letters: string, ownArguments: readonly string[]): string {
  const draft = join(letters, randomUUID());
  try {
    writeFileSync(draft, JSON.stringify(ownArguments), { mode: 0o600 });
    renameSync(draft, draft + WHOLE);
  } catch {
    rmSync(draft, { force: true });
  }
  return draft + WHOLE;
}

function parseLetter(text: string): string[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    const isList = Array.isArray(value) && value.every((item) => typeof item === "string");
    return isList ? value : undefined;
  } catch {
    return undefined;
  }
}
