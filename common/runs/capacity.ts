/** What the machine can take now, read afresh before every decision. */
export interface HostSnapshot {
  /** Logical processors available to this process; at least 1. */
  parallelism: number;
  totalMemBytes: number;
  freeMemBytes: number;
  freeMemRatio: number;
  platform: string;
  at: string;
}

export interface CapacityPlan {
  /** Runs allowed at once. */
  cap: number;
  cpuCap: number;
  memCap: number;
  /** Memory that has to stay free. */
  floorBytes: number;
  boundBy: "memory" | "cpu";
  reserveBytesPerChild: number;
}

export interface GovernorDescription {
  snapshot: HostSnapshot;
  plan: CapacityPlan;
  activeCount: number;
  queuedCount: number;
  /** What `freeMemBytes` means on this platform. */
  freeMemorySemantics: string;
}
