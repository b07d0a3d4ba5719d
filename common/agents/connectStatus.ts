/** What Connect did to the operator's coding tools, and what each reported status proves. */

import { joinWithAnd } from "../lib/joinWithAnd.js";
import { agentPrograms, KNOWN_AGENTS } from "./agentPrograms.js";

/** Why no connection helper could be run. */
export interface ConnectorProblem {
  /** `absent` means that this build comes without a helper. */
  kind: "missing" | "blocked" | "unstartable" | "absent";
  /** File names without their folders. */
  files: string[];
}

/** The answer of every Connect request, also of a failed or refused one. */
export interface ProvisionReport {
  /** At least one tool is confirmed to be connected to this board. */
  ok: boolean;
  /**
   * Which helper ran: the installed one or a development build. The other values say why none ran.
   */
  source: "bundled" | "dev" | "unavailable" | "refused" | "no_board";
  /** In the order of the helper's output, with its statuses unchanged. */
  perAgent: { agent: string; status: string }[];
  /** What the helper reported about writing to the board's record. */
  chainRecorded: string | null;
  /**
   * Files of the guard's own program that are missing, so that the guard runs through the helper
   * instead.
   */
  hookMissing?: string[];
  /** The newly installed guard didn't answer a test call. */
  guardDidNotStart?: { program: string; detail: string };
  error?: string;
  /** The first part of the helper's output, for diagnosis. */
  raw?: string;
  connectorProblem?: ConnectorProblem;
}

/** Files that Connect changes besides each tool's own list of servers, with `~` for the home folder. */
export interface ConnectedFiles {
  /** Gets the hooks of Claude Code. */
  claude: string;
  /** Gets the marked block for Codex. */
  codex: string;
}

export interface ProvisionRequest {
  /** Tool ids; when absent, every tool. */
  targets?: string[];
  /** Overwrite the entries that the tools already have. */
  force?: boolean;
}

export function provisionFailure(
  source: ProvisionReport["source"],
  error: string,
  more: Partial<ProvisionReport> = {},
): ProvisionReport {
  return { ok: false, source, perAgent: [], chainRecorded: null, error, ...more };
}

/**
 * Whether the tool's entry is known to name this board: it was just written, or compared and found
 * equal.
 */
export function isConfirmedConnection(status: string): boolean {
  return status === "connected" || status === "already-connected";
}

/** Whether the tool has an entry that wasn't compared, so that it may name another board. */
export function isUnconfirmedExistingConnection(status: string): boolean {
  return status.startsWith("already-connected (");
}

export function needsReplace(status: string): boolean {
  return status.startsWith("differs") || isUnconfirmedExistingConnection(status);
}

const REPLACEABLE_TOOL_IDS: readonly string[] = KNOWN_AGENTS;
/** Exactly one id: it becomes part of a comma-separated argument. */
const TARGET_ID = /^[a-z][a-z0-9-]{0,31}$/;

/**
 * Why a request is refused, or undefined. Replacing overwrites an existing entry, so it is allowed
 * only for tools that an earlier report in this session said need it.
 */
export function provisionRequestProblem(
  { targets = [], force }: ProvisionRequest,
  needingReplace: ReadonlySet<string>,
): string | undefined {
  if (!targets.every((target) => TARGET_ID.test(target))) {
    return "Name each tool on its own, like claude or codex.";
  }
  if (force !== true) return undefined;
  if (targets.length === 0) return "Replacing a connection needs the tools to replace named.";
  const foreign = targets.filter((target) => !REPLACEABLE_TOOL_IDS.includes(target));
  if (foreign.length > 0) {
    return `Ostrand only replaces connections for ${joinWithAnd(KNOWN_AGENTS.map((id) => agentPrograms[id].label))} (not ${foreign.join(", ")}).`;
  }
  const sound = targets.filter((target) => !needingReplace.has(target));
  if (sound.length > 0) {
    const verb = sound.length === 1 ? "doesn’t" : "don’t";
    return `${sound.join(", ")} ${verb} currently need a replace — connect normally instead.`;
  }
  return undefined;
}

export function provisionRefusal(
  request: ProvisionRequest,
  needingReplace: ReadonlySet<string>,
): ProvisionReport | undefined {
  const problem = provisionRequestProblem(request, needingReplace);
  return problem === undefined ? undefined : provisionFailure("refused", problem);
}

/**
 * Updates the set of tools that need a replace. Tools that the report doesn't mention keep their
 * earlier value.
 */
export function nextNeedingReplace(
  previous: ReadonlySet<string>,
  perAgent: ProvisionReport["perAgent"],
): Set<string> {
  const next = new Set(previous);
  for (const { agent, status } of perAgent) {
    if (needsReplace(status)) next.add(agent);
    else next.delete(agent);
  }
  return next;
}
