import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { isMissing } from "../platform/heldFiles.js";
import { computerInPath } from "../platform/paths.js";
import { type BoardEffects, realEffects } from "./effects.js";

/** What a lock file says about the process that created it. */
interface LockHolder {
  readable: boolean;
  pid?: number;
  acquiredAt?: string;
  leaseVersion?: number;
  host?: string;
  platform?: string;
}

export type LockReason =
  | "read_error"
  | "unreadable"
  | "unreadable_predates_boot"
  | "foreign_platform"
  | "foreign_host"
  | "predates_boot_pid_running"
  | "predates_boot"
  | "no_pid"
  | "probe_alive"
  | "probe_dead";

export interface JudgedLock {
  kind: "judged";
  /** The content of the file when it was judged. */
  raw: Buffer;
  holder: LockHolder;
  verdict: "alive" | "dead" | "unknown";
  reason: LockReason;
}

export type LockJudgement = { kind: "absent" } | JudgedLock;

/** Allows for rounding of the uptime, and for a clock that was set after the file was written. */
const BOOT_SLACK_MS = 60_000;

/**
 * Judges whether the owner of a lock file is still active. Acquiring, diagnosing and clearing a
 * lock all use this function, and the companion program follows the same rules.
 */
export async function judgeLockFile(
  lockPath: string,
  effects = realEffects,
): Promise<LockJudgement> {
  let raw: Buffer;
  try {
    raw = await effects.files.readFile(lockPath);
  } catch (error) {
    if (isMissing(error)) return { kind: "absent" };
    const holder = { readable: false };
    return {
      kind: "judged",
      raw: Buffer.alloc(0),
      holder,
      verdict: "unknown",
      reason: "read_error",
    };
  }
  const holder = parseLockHolder(raw.toString());
  if (holder.readable) return { kind: "judged", raw, holder, ...judgeLockHolder(holder, effects) };
  return (await wasWrittenBeforeBoot(lockPath, effects))
    ? { kind: "judged", raw, holder, verdict: "dead", reason: "unreadable_predates_boot" }
    : { kind: "judged", raw, holder, verdict: "unknown", reason: "unreadable" };
}

function parseLockHolder(raw: string): LockHolder {
  const lease = parseJson(raw);
  if (lease === undefined || lease === null) return { readable: false };
  if (!isJsonObject(lease)) return { readable: true };
  const { pid, acquiredAt, leaseVersion, host, platform } = lease;
  return {
    readable: true,
    pid: typeof pid === "number" && Number.isInteger(pid) && pid > 0 ? pid : undefined,
    acquiredAt: textOrNone(acquiredAt),
    leaseVersion: typeof leaseVersion === "number" ? leaseVersion : undefined,
    host: textOrNone(host),
    platform: textOrNone(platform),
  };
}

/**
 * A process id is valid only on the computer where the process runs. The companion program may run
 * in a Linux layer on Windows, or in a container that shares the folder.
 */
function judgeLockHolder(
  { pid, acquiredAt, host, platform }: LockHolder,
  effects: BoardEffects,
): Pick<JudgedLock, "verdict" | "reason"> {
  if (platform !== undefined && platform !== effects.platform) {
    return { verdict: "unknown", reason: "foreign_platform" };
  }
  if (host !== undefined && host !== effects.hostName()) {
    return { verdict: "unknown", reason: "foreign_host" };
  }
  const running = pid !== undefined && effects.isProcessAlive(pid);
  if (acquiredAt && Date.parse(acquiredAt) < effects.bootTime() - BOOT_SLACK_MS) {
    // If a process has this id now, it isn't the one that wrote the file.
    return { verdict: "dead", reason: running ? "predates_boot_pid_running" : "predates_boot" };
  }
  if (pid === undefined) return { verdict: "unknown", reason: "no_pid" };
  return running
    ? { verdict: "alive", reason: "probe_alive" }
    : { verdict: "dead", reason: "probe_dead" };
}

/**
 * Whether a lock of a dead owner is refused without waiting. That requires a lock file that says on
 * which computer it was made.
 */
export function fastPathEligible({ leaseVersion, host, platform }: LockHolder): boolean {
  return leaseVersion === 1 || (host !== undefined && platform !== undefined);
}

/**
 * Whether the judgement depends on a clock or on an unreadable file. Clearing such a lock needs the
 * operator's confirmation.
 */
export function restsOnClock(reason: LockReason): boolean {
  return reason === "unreadable_predates_boot" || reason === "predates_boot_pid_running";
}

/**
 * On a share, the file may belong to another computer, whose start time isn't known here. One that is
 * mapped to a drive letter isn't recognised.
 */
async function wasWrittenBeforeBoot(lockPath: string, effects: BoardEffects): Promise<boolean> {
  if (computerInPath(lockPath) !== undefined) return false;
  try {
    const { mtimeMs } = await effects.files.stat(lockPath);
    return mtimeMs < effects.bootTime() - BOOT_SLACK_MS;
  } catch {
    return false;
  }
}

function textOrNone(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}
