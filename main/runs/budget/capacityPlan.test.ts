/*
 * Checks the number of parallel runs planned for machines of different sizes, and the wording when
 * one more run is refused. Both tests feed made-up host snapshots to pure functions, so the
 * results don't depend on the machine that runs them.
 */
import { expect, test } from "vitest";
import type { HostSnapshot } from "../../../common/runs/capacity.js";
import { deriveCapacityPlan, evaluateAdmission } from "./capacityPlan.js";

const GIB = 1024 ** 3;

function host(totalGib: number, parallelism: number, freeGib: number): HostSnapshot {
  return {
    parallelism,
    totalMemBytes: totalGib * GIB,
    freeMemBytes: freeGib * GIB,
    freeMemRatio: freeGib / totalGib,
    platform: "linux",
    at: "2026-12-21T10:00:00.000Z",
  };
}

// For 16 GiB with 3 free, the floor is 1.6 GiB, and the 1.4 GiB above it hold two reserves of 512
// MiB, fewer than the 4 runs that 8 CPUs allow. With 32 CPUs, the absolute limit of 8 decides,
// which is still reported as cpu.
test.each([
  { on: host(4, 4, 4), floorBytes: 644245094, cap: 2, boundBy: "cpu" },
  { on: host(16, 8, 6), floorBytes: 1717986918, cap: 4, boundBy: "cpu" },
  { on: host(16, 8, 3), floorBytes: 1717986918, cap: 2, boundBy: "memory" },
  { on: host(64, 32, 40), floorBytes: 6871947673, cap: 8, boundBy: "cpu" },
  { on: host(256, 1, 200), floorBytes: 8 * GIB, cap: 1, boundBy: "cpu" },
  // With too little free memory, the plan still allows one run, which is then refused at its start.
  { on: host(16, 8, 1), floorBytes: 1717986918, cap: 1, boundBy: "memory" },
])("plans $cap runs, bound by $boundBy", ({ on, ...plan }) => {
  expect(deriveCapacityPlan(on)).toMatchObject(plan);
});

test.each([
  {
    on: host(16, 8, 1),
    active: 0,
    refusal:
      "holding: 1.0 GB free, floor is 1.6 GB (MemAvailable — what programs can get without swapping)",
  },
  {
    on: host(4, 4, 1),
    active: 0,
    refusal:
      "holding: 1.0 GB free, and one more run reserves 512 MB, which would cross the 614 MB floor",
  },
  {
    on: host(16, 8, 6),
    active: 4,
    refusal: "at capacity: 4 of 4 lanes busy (cap bound by cpu; 8 logical CPUs, 6.0 GB free)",
  },
  { on: host(16, 8, 6), active: 3, refusal: undefined },
])("answers $refusal", ({ on, active, refusal }) => {
  const decision = evaluateAdmission(on, active);
  expect(decision.admit ? undefined : decision.detail).toBe(refusal);
});
