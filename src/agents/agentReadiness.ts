import { isKnownAgent, type KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentAuthState, AgentProfile } from "../../common/agents/agents.js";
import { authFoundLabel, findAgentAccount } from "./agentSignIn.js";

/** An agent as offered for a new task. */
export interface AgentReadiness {
  id: string;
  name: string;
  auth: AgentAuthState["state"] | "not_checked";
  /** Shown below the name. */
  hint: string;
  hasManagedRun: boolean;
  /** Null when this wasn't checked or can't be. */
  installed: boolean | null;
  /** The console can run it on this machine. */
  runnable: boolean;
}

const AUTH_LABELS: Readonly<Record<AgentReadiness["auth"], string>> = {
  ready: authFoundLabel,
  unknown: "login not confirmed",
  not_checked: "not checked",
  needs_login: "needs login",
};

const AUTH_ORDER: Readonly<Record<AgentReadiness["auth"], number>> = {
  ready: 0,
  unknown: 1,
  not_checked: 1,
  needs_login: 2,
};
const HANDOFF_ONLY = 3;
const NOT_INSTALLED = 4;

/** The board's agents. Those that are ready come first. */
export function agentReadinessRows(
  agents: readonly AgentProfile[],
  probes: readonly AgentAuthState[] | null,
  installedKinds: readonly KnownAgent[] | null,
): AgentReadiness[] {
  return agents
    .filter(({ kind }) => kind !== "human")
    .map((agent) => readinessOf(agent, probes, installedKinds))
    .sort((a, b) => placeOf(a) - placeOf(b));
}

/**
 * The agent for a new task unless the operator chooses another. Never one that has to sign in
 * first.
 */
export function defaultAgentChoice(rows: readonly AgentReadiness[]): AgentReadiness | undefined {
  const runnable = rows.filter((row) => row.runnable);
  return (
    runnable.find(({ auth }) => auth === "ready") ??
    runnable.find(({ auth }) => auth !== "needs_login")
  );
}

/** Whether the agent's program is installed. Null when this wasn't checked or can't be. */
export function isInstalled(
  { kind }: Pick<AgentProfile, "kind">,
  installedKinds: readonly KnownAgent[] | null,
): boolean | null {
  return installedKinds && isKnownAgent(kind) ? installedKinds.includes(kind) : null;
}

function readinessOf(
  agent: AgentProfile,
  probes: readonly AgentAuthState[] | null,
  installedKinds: readonly KnownAgent[] | null,
): AgentReadiness {
  const { id, name, kind, hasManagedRun } = agent;
  const account = findAgentAccount(probes, id) ?? findAgentAccount(probes, kind);
  const auth = account?.state ?? "not_checked";
  const installed = isInstalled(agent, installedKinds);
  return {
    id,
    name: name.trim() || id,
    auth,
    hint: hintFor(installed, hasManagedRun, auth),
    hasManagedRun,
    installed,
    runnable: hasManagedRun && installed !== false,
  };
}

function hintFor(
  installed: boolean | null,
  hasManagedRun: boolean,
  auth: AgentReadiness["auth"],
): string {
  if (installed === false) return "not installed on this machine";
  return hasManagedRun
    ? `${AUTH_LABELS[auth]} · supervised run`
    : "handoff only · Ostrand can't run it";
}

function placeOf({ installed, hasManagedRun, auth }: AgentReadiness): number {
  if (installed === false) return NOT_INSTALLED;
  return hasManagedRun ? AUTH_ORDER[auth] : HANDOFF_ONLY;
}
