/*
 * Takes a snapshot of the running processes with PowerShell on Windows and `ps` on Linux and
 * macOS, and brings both to the same sample format. The platform selects a probe, which names the
 * program, its arguments and the parser for its output. The runner's text goes through that parser
 * into a table, which is then completed with the time, the platform and the limits of the reading.
 * A value that can't be read becomes null rather than 0, because later judgements treat 0 as a
 * fact. Failures while probing end up in the result, so callers have to check `ok` before they
 * rely on the samples.
 */
import path from "node:path";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  isJsonObject,
  nonEmptyTextOrNull,
  parseJson,
  textOrEmpty,
} from "../../../common/lib/json.js";
import type { ProcessSample } from "../../../common/runs/leftovers.js";
import { type ProgramResult, runProgram } from "../../platform/processes.js";
import { isProcessAlive, windowsFolder } from "../../platform/processFacts.js";

/** The process table at one moment. It contains no judgement. */
export interface ProcessInventory {
  /**
   * The moment from which the `ps` ages are counted back, taken before the program runs.
   */
  at: string;
  platform: string;
  samples: ProcessSample[];
  /** The values that this system doesn't provide. */
  unavailableFields: (keyof ProcessSample)[];
  /** The number of processes whose start time couldn't be read. */
  deniedCount: number;
  /**
   * When false, `samples` is empty and `error` has the reason. An empty list must not be read as a
   * computer without processes.
   */
  ok: boolean;
  error?: string;
  /** One sentence for the operator about what can't be determined on this system. */
  limits: string;
}

interface ParsedTable {
  samples: ProcessSample[];
  deniedCount: number;
}

/** Returns the program's output, and rejects on any failure. */
type ProbeRunner = (program: string, args: readonly string[]) => Promise<string>;

/**
 * What differs between platforms. `parse` also gets the current time, because `ps` reports ages
 * and not start times.
 */
interface Probe {
  limits: string;
  unavailableFields: (keyof ProcessSample)[];
  program(): string;
  args: readonly string[];
  parse(output: string, now: number): ParsedTable;
}

/**
 * The limits are also returned when the probe fails, so the texts have to make sense without any
 * samples.
 */
const WINDOWS_LIMITS =
  "Windows: full inventory. CPU seconds and start time are unreadable for processes owned by another user or running elevated; those are reported as null (unknown), never as zero.";
const LINUX_LIMITS =
  "Linux: pid/ppid/start/CPU/RSS from ps. Handle counts are NOT available (/proc/<pid>/fd is readable only for your own processes), so no handle-based judgement is offered. Command lines are not collected.";
const DARWIN_LIMITS =
  "macOS: pid/ppid/start/CPU/RSS from ps. Handle counts are NOT available. macOS additionally restricts inspection of processes owned by other users, so this reading may be incomplete in ways it cannot detect.";

/**
 * This text is fixed and never contains outside values. A property that can't be read must give
 * null, which a conversion to a number would turn into 0.
 */
const WIN_PROBE = `
$ErrorActionPreference = 'Stop'
try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}
$entries = @{}
foreach ($entry in Get-CimInstance -ClassName Win32_Process) { $entries[[int]$entry.ProcessId] = $entry }
$rows = foreach ($process in Get-Process -ErrorAction SilentlyContinue) {
  $entry = $entries[[int]$process.Id]
  $ppid = $null; $cmd = $null; $started = $null; $cpu = $null; $handles = $null; $rss = $null
  if ($null -ne $entry) { $ppid = [int]$entry.ParentProcessId; $cmd = $entry.CommandLine }
  try { if ($null -ne $process.StartTime) { $started = $process.StartTime.ToUniversalTime().ToString('o') } } catch {}
  try { if ($null -ne $process.CPU) { $cpu = [double]$process.CPU } } catch {}
  try { if ($null -ne $process.Handles) { $handles = [int]$process.Handles } } catch {}
  try { if ($null -ne $process.WorkingSet64) { $rss = [long]$process.WorkingSet64 } } catch {}
  [pscustomobject]@{
    pid = $process.Id; name = $process.Name; ppid = $ppid; startedAt = $started
    cpuSeconds = $cpu; handles = $handles; rssBytes = $rss; cmd = $cmd
  }
}
ConvertTo-Json -InputObject @($rows) -Compress -Depth 3
`;

/**
 * Linux and macOS share the command and the parser and differ only in the text about their limits.
 */
function psProbe(limits: string): Probe {
  return {
    limits,
    unavailableFields: ["handles", "commandLine"],
    // In the arguments, the equals sign after each column name suppresses the heading. The name
    // comes last because it may contain spaces, and the order must match PS_LINE.
    program: () => "ps",
    args: ["-A", "-o", "pid=,ppid=,etime=,time=,rss=,comm="],
    // No memory isn't enough to drop a process, because living kernel threads on Linux show 0 as
    // well. The table is built again after filtering, so that `deniedCount` covers only the
    // processes that remain.
    parse(output, now) {
      const { samples } = parsePosixInventory(output, now);
      // A process that has ended but still waits for its parent uses no memory. Not every `ps`
      // marks it.
      return tableOf(samples.filter(({ pid, rssBytes }) => rssBytes !== 0 || isProcessAlive(pid)));
    },
  };
}

const PROBES: ReadonlyMap<string, Probe> = new Map([
  [
    "win32",
    {
      limits: WINDOWS_LIMITS,
      unavailableFields: [],
      // A function, so that the Windows folder is looked up only when this probe is used, although
      // the map is built on every platform. `path.win32` gives backslashes on other systems too,
      // where the tests use this probe.
      program: () =>
        path.win32.join(windowsFolder(), "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
      args: ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", WIN_PROBE],
      parse: parseWindowsInventory,
    },
  ],
  ["linux", psProbe(LINUX_LIMITS)],
  ["darwin", psProbe(DARWIN_LIMITS)],
]);

/** Never rejects: if the table can't be read, the result says so. */
export async function readProcessInventory({
  runner = runProbe,
  platform = process.platform,
  now = Date.now(),
}: {
  runner?: ProbeRunner;
  platform?: string;
  now?: number;
} = {}): Promise<ProcessInventory> {
  const at = new Date(now).toISOString();
  const probe = PROBES.get(platform);
  // Every failure has the same shape and keeps the time and platform of the attempt.
  const failed = (error: string, limits: string): ProcessInventory => ({
    at,
    platform,
    samples: [],
    unavailableFields: ["pid", "ppid", "startedAt", "cpuSeconds", "handles", "rssBytes"],
    deniedCount: 0,
    ok: false,
    error,
    limits,
  });
  if (!probe) {
    return failed(
      `process introspection is not implemented for platform ${platform}`,
      `Unknown platform ${platform}: no process inventory is attempted, and no reclaim verdict is offered. This is a stated gap, not a silent pass.`,
    );
  }
  const { limits, unavailableFields } = probe;
  // Finding the program, running it and parsing its output all happen inside the try, so an error
  // in any of them becomes a failed result.
  try {
    const table = probe.parse(await runner(probe.program(), probe.args), now);
    // At least this application is running, so a table without processes means that the output
    // couldn't be understood.
    if (table.samples.length === 0)
      return failed("the process probe returned no processes", limits);
    return { at, platform, ...table, unavailableFields, ok: true, limits };
  } catch (error) {
    const reason = errorMessageOf(error);
    return failed(`process probe failed: ${reason}`, limits);
  }
}

/**
 * Expects the property names that WIN_PROBE writes, so a change to one needs the same change in
 * the other.
 */
export function parseWindowsInventory(text: string): ParsedTable {
  // Text that isn't JSON, such as an error message, leads to an empty list here and so to a failed
  // inventory.
  const parsed = parseJson(text) ?? [];
  const samples: ProcessSample[] = [];
  for (const entry of Array.isArray(parsed) ? parsed : [parsed]) {
    if (!isJsonObject(entry)) continue;
    const { pid, name, startedAt, cmd } = entry;
    // The id is what later steps use to find a process, so an entry without a whole number of 0 or
    // more is of no use.
    if (typeof pid !== "number" || !Number.isInteger(pid) || pid < 0) continue;
    samples.push({
      pid,
      ppid: numberOrNull(entry.ppid),
      name: textOrEmpty(name),
      startedAt: nonEmptyTextOrNull(startedAt),
      cpuSeconds: numberOrNull(entry.cpuSeconds),
      handles: numberOrNull(entry.handles),
      rssBytes: numberOrNull(entry.rssBytes),
      commandLine: nonEmptyTextOrNull(cmd),
    });
  }
  return tableOf(samples);
}

/**
 * Five columns without spaces, then the rest of the line as the command. The ids and the memory
 * must be digits, which rejects cut or foreign lines.
 */
const PS_LINE = /^(\d+)\s+(\d+)\s+(\S+)\s+(\S+)\s+(\d+)\s+(.+)$/;

/**
 * Lines that don't fit are skipped without being counted. An unreadable time costs only that
 * value, not the process.
 */
export function parsePosixInventory(text: string, nowMs: number): ParsedTable {
  const samples: ProcessSample[] = [];
  for (const line of text.split(/\r?\n/)) {
    const columns = PS_LINE.exec(line.trim());
    if (!columns) continue;
    const [, pid, ppid, elapsed = "", cpu = "", rssKib, command = ""] = columns;
    // Only the last part of a path becomes the name, so "/usr/sbin/my daemon" gives "my daemon".
    // `ps` reports memory in KiB.
    samples.push({
      pid: Number(pid),
      ppid: Number(ppid),
      name: command.trim().split("/").at(-1) ?? "",
      startedAt: startOf(parsePosixDuration(elapsed), nowMs),
      cpuSeconds: parsePosixDuration(cpu),
      handles: null,
      rssBytes: Number(rssKib) * 1024,
      commandLine: null,
    });
  }
  return tableOf(samples);
}

/** For a process that has just started, `ps` sometimes reports an age of billions of years. */
function startOf(ageSeconds: number | null, nowMs: number): string | null {
  // An unknown age, or one that leads outside the range of a date, gives an invalid date. That has
  // to be tested first, because `toISOString` throws on it.
  const start = new Date(ageSeconds === null ? Number.NaN : nowMs - ageSeconds * 1000);
  return Number.isNaN(start.getTime()) ? null : start.toISOString();
}

/** Parses `[days-][hours:]minutes:seconds` to seconds. */
export function parsePosixDuration(text: string): number | null {
  // Minutes have no upper limit, so "75:10" is read as 75 * 60 + 10 = 4510 seconds.
  const parts = /^(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+(?:\.\d+)?)$/.exec(text.trim());
  if (!parts) return null;
  // Days and hours that are absent count as 0. The order of the names follows the groups of the
  // expression.
  const [days = 0, hours = 0, minutes = 0, seconds = 0] = parts
    .slice(1)
    .map((part) => Number(part ?? 0));
  return days * 86_400 + hours * 3600 + minutes * 60 + seconds;
}

function tableOf(samples: ProcessSample[]): ParsedTable {
  return { samples, deniedCount: samples.filter(({ startedAt }) => startedAt === null).length };
}

/**
 * Text isn't converted, so "5" becomes null, while a real 0 stays 0.
 */
function numberOrNull(value: unknown): number | null {
  return typeof value === "number" ? value : null;
}

/**
 * LC_ALL comes after the copied environment so that it replaces the operator's own setting.
 */
async function runProbe(program: string, args: readonly string[]): Promise<string> {
  const result = await runProgram(program, args, {
    // With other settings, `ps` may write times with a comma.
    environment: { ...process.env, LC_ALL: "C" },
    timeLimitMs: 20_000,
    stdout: { atMost: 32 * 1024 * 1024 },
  });
  // Output of a program that failed is discarded, even if there is some. In a partial table,
  // living parents would seem to be gone.
  if (result.end.kind === "exited" && result.end.code === 0) return result.stdout.text;
  throw new Error(failureText(result));
}

/**
 * The limits of 20 s and 32 MiB are written out in these texts and have to change together with
 * those in `runProbe`.
 */
function failureText({ end, stderr }: ProgramResult): string {
  switch (end.kind) {
    case "not-started":
      return end.error.message;
    case "exited":
      // Without error output the text ends after the code. With "denied" it reads "exit code 1:
      // denied".
      return `exit code ${end.code}${stderr.text.trim() && `: ${stderr.text.trim()}`}`;
    case "signal":
      return `ended by ${end.signal}`;
    case "time-limit":
      return "no answer within 20 s";
    case "too-long":
      return "more than 32 MiB of output";
  }
}
