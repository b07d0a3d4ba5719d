import { readdir, readFile } from "node:fs/promises";
import { runProgram } from "./processes.js";

/** A running process. The system reuses ids, but never with the same start mark. */
export interface LiveProcess {
  pid: number;
  ppid: number;
  /** When the process started, on a clock that can't be set. */
  startMark: string;
  /** The program's name without its folder. */
  name: string;
}

export interface TableEntry extends LiveProcess {
  /** The process that leads its group. */
  groupId: number;
  /** The value of `START_LABEL`; empty without one. */
  label: string;
}

/**
 * A variable to set for a program that is started. Its descendants inherit it, so they can be
 * recognised even after they left the group or lost their parent.
 */
export const START_LABEL = "CORVANE_RUN_ID";

type ProcessTable = readonly TableEntry[] | null;

let lastReading = Promise.resolve();
/** Begins when the last one has ended. */
let nextReading: Promise<ProcessTable> | undefined;

/**
 * Every running process that may be examined. Null on Windows, which provides neither start marks
 * nor labels. Rejects when the system doesn't answer.
 *
 * Whoever asks during a reading shares the next one. On a busy computer, many programs are stopped
 * at the same time, and each stop asks again and again.
 */
export function readProcessTable(): Promise<ProcessTable> {
  nextReading ??= lastReading.then(() => {
    nextReading = undefined;
    const reading = readTable();
    lastReading = reading.then(
      () => {},
      () => {},
    );
    return reading;
  });
  return nextReading;
}

async function readTable(): Promise<ProcessTable> {
  if (process.platform === "linux") return await readLinuxTable();
  return process.platform === "darwin" ? await readMacTable() : null;
}

async function readLinuxTable(): Promise<TableEntry[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name)).map(Number);
  const entries = await Promise.all(pids.map(readLinuxEntry));
  return entries.filter((entry) => entry !== null);
}

/** Identifies this start of the computer. */
let bootId: Promise<string> | undefined;

/** Null when the process has ended, even if its parent hasn't noticed yet. */
async function readLinuxEntry(pid: number): Promise<TableEntry | null> {
  const read = (file: string) => readFile(`/proc/${file}`, "latin1").catch(() => "");
  bootId ??= read("sys/kernel/random/boot_id").then((text) => text.trim());
  // The environment of another user's process can't be read.
  const [facts, environment] = await Promise.all([read(`${pid}/stat`), read(`${pid}/environ`)]);
  // The name may contain brackets too.
  const nameEnd = facts.lastIndexOf(")");
  const [state, ppid, groupId, ...more] = facts.slice(nameEnd + 2).split(" ");
  const startTicks = more[16];
  if (nameEnd < 0 || !startTicks || state === "Z" || state === "X") return null;
  return {
    pid,
    ppid: Number(ppid),
    groupId: Number(groupId),
    name: facts.slice(facts.indexOf("(") + 1, nameEnd),
    startMark: `${await bootId}:${startTicks}`,
    label: labelIn(environment, "\0"),
  };
}

async function readMacTable(): Promise<TableEntry[]> {
  const { end, stdout } = await runProgram(
    "/bin/ps",
    // This prints the environment after the command.
    ["-A", "-E", "-ww", "-o", "pid=,ppid=,pgid=,state=,lstart=,command="],
    {
      environment: { ...process.env, LC_ALL: "C", TZ: "UTC0" },
      timeLimitMs: 10_000,
      stdout: { atMost: 64 * 1024 * 1024 },
    },
  );
  if (end.kind !== "exited" || end.code !== 0) {
    throw new Error("The computer's processes can't be read.");
  }
  return parseMacTable(stdout.text);
}

const MAC_LINE =
  /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(\w+\s+\w+\s+\d+\s+[\d:]+\s+\d+)\s+(\S+)(.*)$/;

export function parseMacTable(text: string): TableEntry[] {
  return text.split("\n").flatMap((line) => {
    const [, pid, ppid, groupId, state, startMark, program, more] = MAC_LINE.exec(line) ?? [];
    if (!startMark || !program || state?.startsWith("Z")) return [];
    return {
      pid: Number(pid),
      ppid: Number(ppid),
      groupId: Number(groupId),
      name: program.split("/").at(-1) ?? program,
      startMark,
      label: labelIn(more ?? "", " "),
    };
  });
}

function labelIn(environment: string, separator: string): string {
  const start = `${separator}${START_LABEL}=`;
  const [, value = ""] = `${separator}${environment}`.split(start);
  return value.split(separator, 1)[0] ?? "";
}

/**
 * The start mark of the process that has this id now. Undefined when there is none, or the system
 * doesn't provide it.
 */
export async function processStartMark(pid: number): Promise<string | undefined> {
  if (process.platform === "linux") return (await readLinuxEntry(pid))?.startMark;
  const table = await readProcessTable().catch(() => null);
  return table?.find((entry) => entry.pid === pid)?.startMark;
}

export function isSameProcess(
  one: Pick<LiveProcess, "pid" | "startMark">,
  other: Pick<LiveProcess, "pid" | "startMark">,
): boolean {
  return one.pid === other.pid && one.startMark === other.startMark;
}

/**
 * Finds all running processes that belong to a label: those with the label, those that `isKnown`
 * recognises, their descendants, and the groups that they lead. Never includes this process, its
 * ancestors, or what is related only through them: the operator may have started this application
 * from a terminal that an agent opened.
 */
export function findStarted(
  table: readonly TableEntry[],
  label: string,
  isKnown: (process: LiveProcess) => boolean,
): LiveProcess[] {
  const found = new Map<number, TableEntry>();
  const spared = ancestorPids(table, process.pid);
  const open = table.filter((entry) => entry.label === label || isKnown(entry));
  for (const entry of open) {
    const { pid } = entry;
    if (found.has(pid) || spared.has(pid)) continue;
    found.set(pid, entry);
    open.push(...table.filter(({ ppid, groupId }) => ppid === pid || groupId === pid));
  }
  return [...found.values()].map(({ pid, ppid, startMark, name }) => ({
    pid,
    ppid,
    startMark,
    name,
  }));
}

const ANCESTOR_STEPS_MAX = 256;

/** The process and all its ancestors. */
export function ancestorPids(
  table: readonly { pid: number; ppid: number | null }[],
  startPid: number,
): ReadonlySet<number> {
  const parents = new Map(table.map(({ pid, ppid }) => [pid, ppid]));
  const ancestors = new Set([startPid]);
  let pid = parents.get(startPid);
  // A damaged table may contain a loop.
  while (pid && !ancestors.has(pid) && ancestors.size <= ANCESTOR_STEPS_MAX) {
    ancestors.add(pid);
    pid = parents.get(pid);
  }
  return ancestors;
}
