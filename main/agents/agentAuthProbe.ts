import type { AgentAuthState } from "../../common/agents.js";

/** How the probes read the machine. */
export interface ProbeIo {
  /** The user's home folder. */
  home(): string;
  env(name: string): string | undefined;
  exists(path: string): boolean;
  /** undefined: there is no such file. Other failures are thrown. */
  readText(path: string): string | undefined;
  platform(): NodeJS.Platform;
}

export interface ProbeOptions {
  /** The run's work folder, whose own settings can supply a sign-in. */
  projectDir?: string | null;
}

/**
 * Whether each agent program looks signed in, judged from files and the environment alone. It runs
 * no program, contacts no service, and its answers hold no credential. Never fails.
 */
export function probeAgentAuth(_io?: ProbeIo, _options: ProbeOptions = {}): AgentAuthState[] {
  throw new Error("Not built yet.");
}
