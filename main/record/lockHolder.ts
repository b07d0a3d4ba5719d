import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { isMissing } from "../platform/heldFiles.js";
import { type BoardEffects, realEffects } from "./effects.js";

/** What a lock file claims about the process that holds it. */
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
  /** The bytes that were judged. */
  raw: Buffer;
  holder: LockHolder;
  verdict: "alive" | "dead" | "unknown";
  reason: LockReason;
}

export type LockJudgement = { kind: "absent" } | JudgedLock;

/** For the rounding of the uptime, and a clock that was set since the lease was written. */
const BOOT_SLACK_MS = 60_000;

/**
 * The one judgement of a lock file. The acquire, the diagnosis and the Clear share it, and the
 * companion program judges by the same rules.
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
 * A process id means something only on the computer that gave it out: the companion may run in a
 * Linux layer on Windows, or in a container on the same folder.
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
    // Whatever process has that id today, it isn't the one that wrote the lease.
    return { verdict: "dead", reason: running ? "predates_boot_pid_running" : "predates_boot" };
  }
  if (pid === undefined) return { verdict: "unknown", reason: "no_pid" };
  return running
    ? { verdict: "alive", reason: "probe_alive" }
    : { verdict: "dead", reason: "probe_dead" };
}

/** Whether a dead holder is refused at once: its lease says where it comes from. */
export function fastPathEligible({ leaseVersion, host, platform }: LockHolder): boolean {
  return leaseVersion === 1 || (host !== undefined && platform !== undefined);
}

/** Dead by a clock or by a file that can't be read: a Clear asks the operator to confirm. */
export function restsOnClock(reason: LockReason): boolean {
  return reason === "unreadable_predates_boot" || reason === "predates_boot_pid_running";
}

/** A drive letter that is mapped to a share isn't recognised. */
export function isNetworkPath(target: string): boolean {
  const path = target.replaceAll("/", "\\");
  if (/^\\\\\?\\UNC\\/i.test(path)) return true;
  return path.startsWith("\\\\") && !/^\\\\[?.]\\/.test(path);
}

/** On a share the file may belong to another computer, whose start this one can't see. */
async function wasWrittenBeforeBoot(lockPath: string, effects: BoardEffects): Promise<boolean> {
  if (isNetworkPath(lockPath)) return false;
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
