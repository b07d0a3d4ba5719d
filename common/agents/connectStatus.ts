/** What Connect did to the operator's coding tools, and what each tool's status proves. */

import { joinWithAnd } from "../lib/joinWithAnd.js";
import { agentPrograms, KNOWN_AGENTS } from "./agentPrograms.js";

/** Why no connection helper could be run. */
export interface ConnectorProblem {
  /** `absent`: this build never had one. */
  kind: "missing" | "blocked" | "unstartable" | "absent";
  /** File names without their folders. */
  files: string[];
}

/** The one answer of every Connect request; failures and refusals are reports too. */
export interface ProvisionReport {
  /** At least one tool is confirmed to be on this board. */
  ok: boolean;
  /**
   * Which helper ran: the installed one or a development install. Nothing ran when there was none,
   * when the request was refused, or without a connected board.
   */
  source: "bundled" | "dev" | "unavailable" | "refused" | "no_board";
  /** In the helper's order, each status as the helper wrote it. */
  perAgent: { agent: string; status: string }[];
  /** The helper's word on the board's record. */
  chainRecorded: string | null;
  /** The guard goes through the helper, because these parts of its own program are missing. */
  hookMissing?: string[];
  /** A test check of the new guard got no answer. */
  guardDidNotStart?: { program: string; detail: string };
  error?: string;
  /** The beginning of the helper's output, for diagnosis. */
  raw?: string;
  connectorProblem?: ConnectorProblem;
}

export interface ProvisionRequest {
  /** Tool ids; none means every tool. */
  targets?: string[];
  /** Overwrites the tools' existing entries. */
  force?: boolean;
}

export function provisionFailure(
  source: ProvisionReport["source"],
  error: string,
  more: Partial<ProvisionReport> = {},
): ProvisionReport {
  return { ok: false, source, perAgent: [], chainRecorded: null, error, ...more };
}

/** The tool is on this board's record: written now, or compared and found equal. */
export function isConfirmedConnection(status: string): boolean {
  return status === "connected" || status === "already-connected";
}

/** There is an entry, but nobody compared it: it may name another board. */
export function isUnconfirmedExistingConnection(status: string): boolean {
  return status.startsWith("already-connected (");
}

export function needsReplace(status: string): boolean {
  return status.startsWith("differs") || isUnconfirmedExistingConnection(status);
}

const REPLACEABLE_TOOL_IDS: readonly string[] = KNOWN_AGENTS;
/** One id, never a list: it becomes part of a comma-joined argument. */
const TARGET_ID = /^[a-z][a-z0-9-]{0,31}$/;

/**
 * Why a request may not run. A replace overwrites an entry, so it runs only for tools that a report
 * since the start of the application said need one.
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

/** Tools that the report doesn't cover keep their earlier answer. */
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
