import { readFile, readlink } from "node:fs/promises";
import { join } from "node:path";
import { runProgram } from "../processes.js";
import { stopProcesses } from "../processStops.js";

/** The running browser that uses a profile, so that no other one can. */
interface ProfileHolder {
  pid: number;
  /** An application controls it, or did until a moment ago. It ends together with that one. */
  isControlled: boolean;
}

/** Undefined on Windows, where the profile doesn't name its browser. */
export async function findProfileHolder(profileFolder: string): Promise<ProfileHolder | undefined> {
  // The link's target is the computer's name and the process.
  const mark = await readlink(join(profileFolder, "SingletonLock")).catch(() => "");
  const pid = Number(/-(\d+)$/.exec(mark)?.[1]);
  if (!pid) return undefined;
  const commandLine = await commandLineOf(pid);
  // Another program may have got the id since.
  if (!commandLine.includes(`--user-data-dir=${profileFolder}`)) return undefined;
  return { pid, isControlled: commandLine.includes("--remote-debugging-pipe") };
}

export async function endProfileHolder(profileFolder: string): Promise<void> {
  await stopProcesses(async () => {
    const holder = await findProfileHolder(profileFolder);
    return holder ? [{ pid: holder.pid, ppid: 0, startMark: "", name: "browser" }] : [];
  });
}

async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === "linux") {
    return await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
  }
  const list = ["-ww", "-o", "command=", "-p", String(pid)];
  return (await runProgram("/bin/ps", list, { timeLimitMs: 5000 })).stdout.text;
}
