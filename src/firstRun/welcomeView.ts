/** Texts for the first screen about the agent programs on this computer. */
import type { AgentAuthState } from "../../common/agents/agents.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import { authFoundCaveat, authFoundLabel, findAgentAccount } from "../agents/agentSignIn.js";
import { ADD_AGENT } from "../agents/customAgent.js";
import { CONNECT_AGENTS } from "../connect/antivirusAdvice.js";
import { countNoun } from "../lib/shortTexts.js";
import { agentConnectionBadges } from "./firstRunView.js";

/**
 * One agent program as the first screen lists it. `needsLogin` can be true only together with
 * `found`, because the sign-in is looked up for programs that were detected.
 */
export interface WelcomeAgentRow {
  id: string;
  label: string;
  glyph: "✓" | "○";
  status: string;
  /**
   * Set only for a found program whose sign-in state is "ready"; null in every other row.
   */
  statusCaveat: string | null;
  found: boolean;
  needsLogin: boolean;
}

export function welcomeAgentRows(look: {
  /** Null until the first search has finished. */
  detected: readonly string[] | null;
  /** The ids and kinds of the board's agents. */
  onBoard: readonly string[];
  probes: readonly AgentAuthState[] | null;
}): WelcomeAgentRow[] {
  // `detectedAgentIds` is left out while the search is unfinished. An empty list is truthy in
  // JavaScript and is passed on, which keeps "found nothing" apart from "not looked yet".
  const badges = agentConnectionBadges({
    connectedAgentIds: look.onBoard,
    ...(look.detected && { detectedAgentIds: look.detected }),
  });
  return badges.map(({ id, label, connected, detected }) => {
    const row = { id, label, statusCaveat: null, found: false, needsLogin: false } as const;
    // Being on the board counts only here. After a search, a connected agent that wasn't detected
    // still reads "not installed".
    if (detected === null) {
      return connected
        ? { ...row, glyph: "✓", status: "on the board" }
        : { ...row, glyph: "○", status: "not checked" };
    }
    if (!detected) return { ...row, glyph: "○", status: "not installed" };
    const signIn = findAgentAccount(look.probes, id)?.state;
    // Without a probe, or with a state that has no suffix, the row says just "found".
    const suffix = signIn && SIGN_IN_SUFFIXES[signIn];
    return {
      ...row,
      glyph: "✓",
      status: suffix ? `found · ${suffix}` : "found",
      statusCaveat: signIn === "ready" ? authFoundCaveat : null,
      found: true,
      needsLogin: signIn === "needs_login",
    };
  });
}

const SIGN_IN_SUFFIXES: Readonly<Partial<Record<AgentAuthState["state"], string>>> = {
  ready: authFoundLabel,
  needs_login: "needs login",
};

/**
 * With no ids given, the badges serve only as the list of known programs, so the names in the
 * texts below stay in step with the rows.
 */
const PROGRAM_NAMES = joinWithAnd(agentConnectionBadges({}).map(({ label }) => label));

const noAgentsFoundText = `No coding agents were found on this machine yet. Ostrand works with any agent you use: install one — ${PROGRAM_NAMES} are found automatically — or declare your own under "${ADD_AGENT}" on the Agent runs page, then check again.`;

/** The main button of the first screen. It always leads to the next step. */
interface WayOn {
  label: string;
  act: "connect" | "add-agent";
  note: string | null;
}

/**
 * Finds count first: one found program gives "Connect 1 agent", even if the others are missing.
 */
export function wayOn(rows: readonly WelcomeAgentRow[]): WayOn {
  const found = rows.filter((row) => row.found).length;
  if (found > 0) {
    return { label: `Connect ${countNoun(found, "agent")}`, act: "connect", note: null };
  }
  // This compares the status text that `welcomeAgentRows` writes, so both have to change together.
  // Rows that are all unchecked or on the board, and an empty list too, fall through to the
  // general connect button.
  return rows.some(({ status }) => status === "not installed")
    ? { label: ADD_AGENT, act: "add-agent", note: noAgentsFoundText }
    : { label: CONNECT_AGENTS, act: "connect", note: null };
}

export function lookedAgainText(found: number): string {
  return found === 0
    ? `Looked again — ${PROGRAM_NAMES} still aren't on this machine. An agent you declared yourself won't show up here; start a task with it instead.`
    : `Looked again — found ${countNoun(found, "coding agent")}.`;
}

export const LOOK_FAILED_TEXT =
  "That look didn't finish — what you see is from the last one that did.";
