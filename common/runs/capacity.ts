/** The state of the machine, measured again before every decision. */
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
  /** How many runs may be active at once. */
  cap: number;
  cpuCap: number;
  memCap: number;
  /** Memory that must stay free. */
  floorBytes: number;
  boundBy: "memory" | "cpu";
  reserveBytesPerChild: number;
}

export interface GovernorDescription {
  snapshot: HostSnapshot;
  plan: CapacityPlan;
  activeCount: number;
  queuedCount: number;
  /** What `freeMemBytes` measures on this platform. */
  freeMemorySemantics: string;
}
