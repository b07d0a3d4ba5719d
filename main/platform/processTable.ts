import { readdir, readFile } from "node:fs/promises";
import { runProgram } from "./processes.js";

/** A live process, named for good: the system uses ids again, and no id with the same mark. */
export interface LiveProcess {
  pid: number;
  ppid: number;
  /** When it began, as the system counts it; no change of the clock moves it. */
  startMark: string;
  /** Of its program, without the folder. */
  name: string;
}

export interface TableEntry extends LiveProcess {
  /** The process that leads its group. */
  groupId: number;
  /** See `START_LABEL`; empty without one. */
  label: string;
}

/**
 * Give a program this variable, and everything that it starts is known again by its value: the
 * environment is handed down also to what leaves the group or has lost its parent.
 */
export const START_LABEL = "CORVANE_RUN_ID";

/**
 * Every live process that may be looked into. Null on Windows, which tells neither marks nor labels;
 * rejects when the system gives no answer.
 */
export async function readProcessTable(): Promise<TableEntry[] | null> {
  if (process.platform === "linux") return await readLinuxTable();
  return process.platform === "darwin" ? await readMacTable() : null;
}

async function readLinuxTable(): Promise<TableEntry[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name)).map(Number);
  const entries = await Promise.all(pids.map(readLinuxEntry));
  return entries.filter((entry) => entry !== null);
}

/** It tells this start of the computer from every other. */
let bootId: Promise<string> | undefined;

/** Null: it has ended, also when its parent hasn't noticed yet. */
async function readLinuxEntry(pid: number): Promise<TableEntry | null> {
  const read = (file: string) => readFile(`/proc/${file}`, "latin1").catch(() => "");
  bootId ??= read("sys/kernel/random/boot_id").then((text) => text.trim());
  // Another user's environment can't be read.
  const [facts, environment] = await Promise.all([read(`${pid}/stat`), read(`${pid}/environ`)]);
  // The name may itself hold brackets.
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
    // With the environment behind the command.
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

/** Of the process that has this id now. undefined: there is none, or the system doesn't tell. */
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
 * What lives of everything that was started with a label: whatever has the label, and the processes
 * that the caller knows; then all below them, and the groups that they lead. Never this process and
 * those above it.
 */
export function findStarted(
  table: readonly TableEntry[],
  label: string,
  isKnown: (process: LiveProcess) => boolean,
): LiveProcess[] {
  const found = new Map<number, TableEntry>();
  const open = table.filter((entry) => entry.label === label || isKnown(entry));
  for (const entry of open) {
    const { pid } = entry;
    if (found.has(pid)) continue;
    found.set(pid, entry);
    open.push(...table.filter(({ ppid, groupId }) => ppid === pid || groupId === pid));
  }
  const spared = ancestorPids(table, process.pid);
  return [...found.values()]
    .filter(({ pid }) => !spared.has(pid))
    .map(({ pid, ppid, startMark, name }) => ({ pid, ppid, startMark, name }));
}

const ANCESTOR_STEPS_MAX = 256;

/** The process and every one above it. */
export function ancestorPids(
  table: readonly { pid: number; ppid: number | null }[],
  startPid: number,
): ReadonlySet<number> {
  const parents = new Map(table.map(({ pid, ppid }) => [pid, ppid]));
  const ancestors = new Set([startPid]);
  let pid = parents.get(startPid);
  // A damaged table can hold a circle.
  while (pid && !ancestors.has(pid) && ancestors.size <= ANCESTOR_STEPS_MAX) {
    ancestors.add(pid);
    pid = parents.get(pid);
  }
  return ancestors;
}
