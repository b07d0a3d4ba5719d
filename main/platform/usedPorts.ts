import { readdir, readFile, readlink } from "node:fs/promises";
import { linuxFolders } from "./processFolders.js";

/** Linux lists a connection for a minute after its end. A server can be gone sooner. */
const LOOK_EVERY_MS = 10_000;

/**
 * From here on, Linux gives ports to servers that name none, such as those that tests start for
 * themselves.
 */
const GIVEN_FROM = 32768;

type IsMeant = (folder: string) => boolean;

/**
 * Runs something, and finds the ports that anybody used meanwhile, where a program listens whose current
 * folder is meant. Only Linux tells this cheaply, and not of other users' programs.
 */
export async function withUsedPorts<T>(
  isMeant: IsMeant,
  run: () => Promise<T>,
): Promise<{ result: T; ports: number[] }> {
  if (process.platform !== "linux") return { result: await run(), ports: [] };
  const before = await readSockets(isMeant);
  const sockets = [...before];
  const lookAgain = async () => void sockets.push(...(await readSockets(isMeant)));
  const timer = setInterval(lookAgain, LOOK_EVERY_MS);
  try {
    const result = await run();
    await lookAgain();
    const known = new Set(before.map(({ ends }) => ends));
    const ended = sockets.filter(({ state, ends }) => !LASTING.has(state) && !known.has(ends));
    const used = new Set(ended.flatMap(({ ports }) => ports));
    const served = new Set(
      sockets.filter(({ isServer }) => isServer).flatMap(({ ports }) => ports),
    );
    return { result, ports: [...served].filter((port) => port < GIVEN_FROM && used.has(port)) };
  } finally {
    clearInterval(timer);
  }
}

interface Socket {
  /** Both addresses with their ports. */
  ends: string;
  /** Those of this computer. */
  ports: number[];
  state: string;
  /** A program that is meant listens here. */
  isServer: boolean;
}

const LISTENING = "0A";
/** An open connection isn't the check's, but for example that of a page that waits for changes. */
const LASTING: ReadonlySet<string> = new Set([LISTENING, "01"]);

async function readSockets(isMeant: IsMeant): Promise<Socket[]> {
  const files = ["/proc/net/tcp", "/proc/net/tcp6"];
  const tables = await Promise.all(files.map((file) => readFile(file, "latin1").catch(() => "")));
  const meant = await openFilesOf(isMeant).catch(() => new Set<string>());
  const lines = tables.flatMap((table) => table.trim().split("\n").slice(1));
  return lines.map((line) => {
    const [, local = "", remote = "", state = "", , , , , , id] = line.trim().split(/\s+/);
    const [[address, port = ""], [other, otherPort = ""]] = [local.split(":"), remote.split(":")];
    // Of a connection within this computer, only the end stays listed that closed first.
    const ports = (address === other ? [port, otherPort] : [port]).map((hex) => parseInt(hex, 16));
    const isServer = state === LISTENING && meant.has(`socket:[${id}]`);
    return { ends: `${local} ${remote}`, ports, state, isServer };
  });
}

/** What the programs have open whose current folder is meant. */
async function openFilesOf(isMeant: IsMeant): Promise<Set<string>> {
  const programs = [...(await linuxFolders())].filter(([, folder]) => isMeant(folder));
  const lists = programs.map(async ([pid]) => {
    const names = await readdir(`/proc/${pid}/fd`).catch(() => []);
    return names.map((name) => readlink(`/proc/${pid}/fd/${name}`).catch(() => ""));
  });
  return new Set(await Promise.all((await Promise.all(lists)).flat()));
}
