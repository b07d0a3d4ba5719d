import { agentPrograms, programNamedIn } from "../../common/agents/agentPrograms.js";
import type { AgentAuthState } from "../../common/agents/agents.js";
import type { Tone } from "../components/ui/tone.js";
import { agentDisplayName } from "./agentNames.js";

/**
 * Interprets the search for stored sign-ins. It shows only that credentials exist, not that they
 * work, and the texts here must not claim more.
 */

type Probes = readonly AgentAuthState[] | null;

export const authFoundLabel = "sign-in or API key found";
export const authFoundCaveat =
  "“Sign-in or API key found” means Ostrand found a stored sign-in, or an API key or token in your environment. It checks only that the credential is there, not that it still works.";

/** Searches by an agent's id or kind; "claude-review" finds the result for "claude". */
export function findAgentAccount(probes: Probes, agent: string): AgentAuthState | undefined {
  const key = normalizeId(agent);
  if (!probes || key === "") return undefined;
  return (
    probes.find(({ id }) => normalizeId(id) === key) ??
    probes.find(({ id }) => isKindred(normalizeId(id), key))
  );
}

/** Whether one id contains the other. */
export function isKindred(id: string, other: string): boolean {
  return id !== "" && other !== "" && (id.includes(other) || other.includes(id));
}

export function normalizeId(id: string): string {
  return id.trim().toLowerCase();
}

interface AccountBadge {
  state: AgentAuthState["state"];
  label: string;
  tone: Tone;
  title: string;
}

export function agentAccountBadge(account: AgentAuthState | null | undefined): AccountBadge | null {
  if (!account) return null;
  const { state, evidence: title } = account;
  if (state === "ready") {
    const caveat = "This local check does not validate the credential with the provider.";
    return { state, label: "Account found", tone: "neutral", title: `${title} ${caveat}` };
  }
  return state === "needs_login"
    ? { state, label: "Needs login", tone: "pending", title }
    : { state: "unknown", label: "Unknown", tone: "neutral", title };
}

interface LoginInstructions {
  /** What to type in a terminal. */
  commands: readonly string[];
  instruction: string;
  envKeyHint: string | null;
}

/** For an agent's id or kind. */
export function agentLoginInstructions(agent: string): LoginInstructions {
  const program = programNamedIn(agent);
  if (!program) {
    return {
      commands: [],
      instruction: "Open this agent in a terminal and complete its sign-in.",
      envKeyHint: null,
    };
  }
  const { commands, steps, apiKey } = agentPrograms[program].signIn;
  return {
    commands,
    instruction: `${steps.charAt(0).toUpperCase()}${steps.slice(1)}.`,
    envKeyHint:
      apiKey &&
      `Using your own API key instead? Set ${apiKey} in your environment and restart Ostrand.`,
  };
}

type SignInGate = { allow: true; warning?: string } | { allow: false; refusal: string };

/** Called before a supervised run. If an agent's sign-in can't be checked, it may start. */
export function checkRunSignIn(agentId: string, probes: Probes): SignInGate {
  const account = findAgentAccount(probes, agentId);
  if (!account || account.state === "ready") return { allow: true };
  const name = agentDisplayName(account.id);
  if (account.state === "needs_login") {
    const { instruction } = agentLoginInstructions(account.id);
    return {
      allow: false,
      refusal: `${name} isn’t signed in on this machine, so the run wasn’t started and nothing was spent. ${instruction} Then click Run again.`,
    };
  }
  return {
    allow: true,
    warning: `Ostrand couldn’t confirm ${name} is signed in on this machine. If the run fails, the last lines of its log will show here.`,
  };
}

/** The same before a dispatch that will be followed by a run. */
export function laneSignInGate(agentId: string, probes: Probes): SignInGate {
  const state = findAgentAccount(probes, agentId)?.state ?? "ready";
  const name = agentDisplayName(agentId);
  if (state === "needs_login") {
    return { allow: false, refusal: needsLoginRefusal(name) };
  }
  if (state === "ready") return { allow: true };
  return {
    allow: true,
    warning: `Ostrand couldn't confirm ${name} is signed in — if this lane returns nothing, check Settings → Connected apps.`,
  };
}

function needsLoginRefusal(name: string): string {
  return `${name} needs a login first — open Settings → Connected apps → Fix login.`;
}
