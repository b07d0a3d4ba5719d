/*
 * Works out from one snapshot of the machine how many agents may run at once, and whether one more
 * may start now. The plan takes the smallest of a CPU limit, a memory limit and a fixed maximum;
 * admission derives that plan afresh and checks it against current free memory and the number of
 * active runs. Nothing is stored here, so the caller must count the runs and supply a recent
 * snapshot.
 */
import type { CapacityPlan, HostSnapshot } from "../../../common/runs/capacity.js";

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** The memory that one run is assumed to need, including the processes that it starts. */
const RESERVE_BYTES_PER_CHILD = 512 * MIB;
const FREE_MEMORY_FLOOR_RATIO = 0.1;
const FREE_MEMORY_FLOOR_MIN_BYTES = GIB;
/** Limits the memory that must stay free, so that a small machine can run anything at all. */
const FREE_MEMORY_FLOOR_SMALL_HOST_RATIO = 0.15;
const FREE_MEMORY_FLOOR_MAX_BYTES = 8 * GIB;
const CPU_CAP_DIVISOR = 2;
export const ABSOLUTE_MAX_CONCURRENCY = 8;

const FREE_MEMORY_SEMANTICS: Record<string, string> = {
  win32: "free physical memory",
  linux: "MemAvailable — what programs can get without swapping",
  darwin: "available memory, as memory_pressure shows it",
};

export type AdmissionDecision = { plan: CapacityPlan; snapshot: HostSnapshot } & (
  | { admit: true }
  | {
      admit: false;
      reason: "memory" | "concurrency";
      /** The numbers that led to the refusal. */
      detail: string;
    }
);

export function freeMemorySemantics(platform: string): string {
  return FREE_MEMORY_SEMANTICS[platform] ?? "free memory (unverified semantics on this platform)";
}

export function deriveCapacityPlan(snapshot: HostSnapshot): CapacityPlan {
  const { totalMemBytes, freeMemBytes, parallelism } = snapshot;
  const cpuCap = Math.max(1, Math.floor(parallelism / CPU_CAP_DIVISOR));
  // The minimum of 1 GiB gives way to 15% on machines below about 6.7 GiB: with 4 GiB in total,
  // the floor is 614 MiB.
  const leastFloor = Math.min(
    FREE_MEMORY_FLOOR_MIN_BYTES,
    Math.floor(totalMemBytes * FREE_MEMORY_FLOOR_SMALL_HOST_RATIO),
  );
  // With 8 GiB in total, the 1 GiB minimum exceeds the 10% share and wins; with 16 GiB, the share
  // of 1.6 GiB wins; with 256 GiB, the share of 25.6 GiB is cut to 8.
  const floorBytes = Math.min(
    FREE_MEMORY_FLOOR_MAX_BYTES,
    Math.max(leastFloor, Math.floor(totalMemBytes * FREE_MEMORY_FLOOR_RATIO)),
  );
  // Free memory below the floor counts as 0, so the limit can't become negative.
  const memCap = Math.floor(Math.max(0, freeMemBytes - floorBytes) / RESERVE_BYTES_PER_CHILD);
  // The cap is at least 1 even if memCap is 0, so the plan alone doesn't permit a start. The
  // memory checks in evaluateAdmission must come with it.
  return {
    cap: Math.max(1, Math.min(ABSOLUTE_MAX_CONCURRENCY, cpuCap, memCap)),
    cpuCap,
    memCap,
    floorBytes,
    boundBy: memCap < cpuCap ? "memory" : "cpu",
    reserveBytesPerChild: RESERVE_BYTES_PER_CHILD,
  };
}

/**
 * Checks memory before the number of runs, because a free slot doesn't mean that there is enough
 * memory.
 */
export function evaluateAdmission(snapshot: HostSnapshot, activeCount: number): AdmissionDecision {
  const plan = deriveCapacityPlan(snapshot);
  const free = formatBytes(snapshot.freeMemBytes);
  const floor = formatBytes(plan.floorBytes);
  const refuse = (reason: "memory" | "concurrency", detail: string): AdmissionDecision => ({
    admit: false,
    reason,
    detail,
    plan,
    snapshot,
  });

  if (snapshot.freeMemBytes < plan.floorBytes) {
    const meaning = freeMemorySemantics(snapshot.platform);
    return refuse("memory", `holding: ${free} free, floor is ${floor} (${meaning})`);
  }
  // Ending exactly at the floor is allowed. Once this check has passed, memCap is at least 1, so
  // the cap below rests on memory that is really free.
  if (snapshot.freeMemBytes - RESERVE_BYTES_PER_CHILD < plan.floorBytes) {
    const reserve = formatBytes(RESERVE_BYTES_PER_CHILD);
    return refuse(
      "memory",
      `holding: ${free} free, and one more run reserves ${reserve}, which would cross the ${floor} floor`,
    );
  }
  if (activeCount >= plan.cap) {
    return refuse(
      "concurrency",
      `at capacity: ${activeCount} of ${plan.cap} lanes busy (cap bound by ${plan.boundBy}; ${snapshot.parallelism} logical CPUs, ${free} free)`,
    );
  }
  return { admit: true, plan, snapshot };
}

function formatBytes(bytes: number): string {
  return bytes >= GIB ? `${(bytes / GIB).toFixed(1)} GB` : `${Math.round(bytes / MIB)} MB`;
}
