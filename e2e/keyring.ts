import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { endProcess } from "../tools/testFolders.js";
import { type Machine, waitFor } from "./machine.js";

/** The key store of a desktop session, controlled like by its operator. */
export interface Keyring {
  lock(): Promise<void>;
  unlock(): Promise<void>;
  /** Waits for the system's unlock dialog and closes it without an answer. */
  dismissDialog(): Promise<void>;
  isAsking(): Promise<boolean>;
}

const run = promisify(execFile);
const LOGIN_KEYRING = "/org/freedesktop/secrets/collection/login";

const PROMPTER = "org.gnome.keyring.SystemPrompter.service";
/**
 * The only program that this session bus starts is the key store's dialog. The machine's own bus
 * would also start the desktop's portals, which are slow here and mount a folder in the home.
 */
const BUS = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <servicedir>.</servicedir>
  <policy context="default">
    <allow send_destination="*"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`;

/** Gives the machine a session bus with an unlocked keyring. Both end with the machine. */
export async function openKeyring(machine: Machine): Promise<Keyring> {
  const { environment, home } = machine;
  const folder = join(home, "bus");
  const settings = join(folder, "session.conf");
  await mkdir(folder);
  await symlink(join("/usr/share/dbus-1/services", PROMPTER), join(folder, PROMPTER));
  await writeFile(settings, BUS);
  const bus = spawn("dbus-daemon", [`--config-file=${settings}`, "--nofork", "--print-address=3"], {
    env: environment,
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const [address] = await once(bus.stdio[3] ?? bus, "data");
  environment.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  let daemon: ChildProcess | undefined;

  async function unlock(): Promise<void> {
    if (daemon) {
      daemon.kill();
      await once(daemon, "exit");
    }
    daemon = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
      env: environment,
      stdio: ["pipe", "ignore", "ignore"],
    });
    daemon.stdin?.end("password");
    const isThere = ["org.freedesktop.DBus.NameHasOwner", "string:org.freedesktop.secrets"];
    await waitFor("the key store", async () => {
      const answer = await askBus("org.freedesktop.DBus", "/", isThere);
      return answer.includes("true") || undefined;
    });
  }

  async function askBus(service: string, path: string, call: string[]): Promise<string> {
    const target = ["--session", "--print-reply", `--dest=${service}`, path];
    return (await run("dbus-send", [...target, ...call], { env: environment })).stdout;
  }

  const dialogs = async () =>
    (await machine.processes()).filter((line) => line.includes("gcr-prompter"));

  await unlock();
  return {
    unlock,
    async lock() {
      const lock = ["org.freedesktop.Secret.Service.Lock", `array:objpath:${LOGIN_KEYRING}`];
      await askBus("org.freedesktop.secrets", "/org/freedesktop/secrets", lock);
    },
    async dismissDialog() {
      const [line = ""] = await waitFor("the unlock dialog", async () => {
        const open = await dialogs();
        return open.length > 0 ? open : undefined;
      });
      endProcess(Number.parseInt(line, 10));
    },
    isAsking: async () => (await dialogs()).length > 0,
  };
}
