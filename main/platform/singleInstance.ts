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

/** How long a second start tries to reach the running application. */
const HAND_OVER_MS = 5000;
const RETRY_MS = 50;
const HEARD = "heard";
/** Starts that come at the same moment. Others try again. */
const CONNECTIONS_MAX = 10;
/** The ending of a file that is complete. */
const WHOLE = ".json";
/** Added to the name of a file that the owner didn't take, because it is ending. */
const LATER = ".later";
const LOOK_AGAIN_MS = 250;

/**
 * True for the one process that owns the folder. Its `onSecondStart` receives the arguments of
 * every later start, and returns false if this process is ending; the other one then waits for its
 * end. The system itself keeps the claim and releases it when the process ends, so nothing outdated
 * can remain. The arguments are passed through files in the folder, so that only programs which may
 * write there can pose as a second start.
 */
export async function claimInstance(
  dataFolder: string,
  ownArguments: readonly string[],
  onSecondStart: (theirArguments: readonly string[]) => boolean,
): Promise<boolean> {
  const letters = makeDataFolder(dataFolder, "second-starts");
  const address = instanceAddress(realpathSync(dataFolder));
  const readLetters = () => {
    const whole = readdirSync(letters).filter((name) => name.endsWith(WHOLE));
    // Any account can knock. Without a letter it is another start only if the disk has no space.
    if (whole.length === 0 && !hasSpace(letters)) onSecondStart([]);
    for (const name of whole) {
      const letter = join(letters, name);
      const theirArguments = parseLetter(readFileSync(letter, "utf8"));
      if (!theirArguments || onSecondStart(theirArguments)) rmSync(letter, { force: true });
      else renameSync(letter, letter + LATER);
    }
  };

  let letter: string | undefined;
  let waits = false;
  let deadline = performance.now() + HAND_OVER_MS;
  while (performance.now() < deadline) {
    if (await hold(dataFolder, address, readLetters)) {
      // The owner ended before it read this process's arguments.
      if (letter) rmSync(letter, { force: true });
      return true;
    }
    letter ??= writeLetter(letters, ownArguments);
    // Only the real owner can delete or rename this file, while any program could answer at the
    // address.
    if ((await knock(address)) && !existsSync(letter)) {
      if (!existsSync(letter + LATER)) return false;
      rmSync(letter + LATER, { force: true });
      letter = undefined;
      if (!waits)
        console.log(
          "Ostrand was quit and is still finishing its work. It opens as soon as that is done.",
        );
      waits = true;
      deadline = performance.now() + HAND_OVER_MS;
    }
    await pause(waits ? LOOK_AGAIN_MS : RETRY_MS);
  }
  throw new Error(
    "Ostrand is running already, but doesn't answer. End it, then start again. If it isn't running, another account on this computer may have taken its place, and only an administrator can end that program.",
  );
}

/** More bytes don't fit into the address of a socket on macOS. */
const SOCKET_PATH_MAX = 103;

/**
 * What Linux has room for. Node.js 20 fills up shorter names with zeros, and later versions don't. Some
 * refuse a zero in a name, so it is filled up with another character.
 */
const LINUX_NAME_LENGTH = 107;

/** On Linux and Windows the address vanishes with its process; on macOS it is a socket file. */
export function instanceAddress(dataFolder: string, platform = process.platform): string {
  const name = `ostrand-${createHash("sha256").update(dataFolder).digest("hex").slice(0, 32)}`;
  if (platform === "linux") return `\0${name.padEnd(LINUX_NAME_LENGTH, "-")}`;
  if (platform === "win32") return `\\\\.\\pipe\\${name}`;
  // macOS removes what lies in the temporary folder unused for three days.
  const socket = join(dataFolder, "instance.sock");
  return Buffer.byteLength(socket) <= SOCKET_PATH_MAX ? socket : join(tmpdir(), `${name}.sock`);
}

async function hold(dataFolder: string, address: string, onKnock: () => void): Promise<boolean> {
  if (process.platform === "darwin") {
    if (!lockFile(join(dataFolder, "instance.lock"))) return false;
    rmSync(address, { force: true });
  }
  const server = createServer((socket) => {
    socket.on("error", () => {});
    onKnock();
    // Whoever never hangs up would otherwise keep a handle of this process, which has few.
    socket.end(HEARD, () => socket.destroy());
  });
  server.maxConnections = CONNECTIONS_MAX;
  server.unref();
  return new Promise((resolve, reject) => {
    server.once("error", (error) =>
      errorCodeOf(error) === "EADDRINUSE" ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
}

/** macOS can lock a file while opening it, and unlocks it when the process ends. */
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

/**
 * If the disk is full, no file is written, and the owner learns of the start without its arguments.
 */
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

function hasSpace(letters: string): boolean {
  const trial = writeLetter(letters, []);
  const isWritten = existsSync(trial);
  rmSync(trial, { force: true });
  return isWritten;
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
