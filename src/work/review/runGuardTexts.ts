/** Texts about what the command guard did during a run that has returned. */
import { AGENT_KINDS } from "../../../common/agents/agents.js";
import type { Tone } from "../../components/ui/tone.js";

export const runGuardDecisionTexts = {
  notRead: "The board’s record wasn’t read, so this run’s guard decisions aren’t known.",
  unreadable: "The board’s record couldn’t be read, so this run’s guard decisions aren’t known.",
  changed:
    "An entry on the board’s record doesn’t match what was written, so this run’s guard decisions aren’t counted.",
  unchecked:
    "The board’s record can’t be checked right now, so this run’s guard decisions aren’t counted.",
  unavailable:
    "Not available in this build: counting a run’s guard decisions needs a newer Ostrand.",
  noAgent:
    "Ostrand couldn’t tell which agent’s run this return answers, so no guard decisions can be matched to it.",
  startNotRecent:
    "This run’s start isn’t in the board’s recent record, so no guard decisions can be matched to it.",
  noWorkspace:
    "No isolated copy is pinned for this run, so no guard decisions can be matched to it.",
  unmatched: "Ostrand couldn’t match the board’s guard decisions to this run.",
  none: "No guard decisions recorded for this run.",
  noneMatched: "No guard decisions could be matched to this run.",
  emptyMeans:
    "The guard records only the commands it asked about or denied, from coding tools with its hook, so an empty record doesn’t show what ran.",
  notClaude:
    "Guard decisions can be matched to Claude Code runs only, and this run’s agent isn’t Claude Code.",
  unknownAgent:
    "Guard decisions can be matched to Claude Code runs only, and Ostrand doesn’t know which coding tool this run’s agent is.",
  matchedBy:
    "Matched by the folder each command was asked from (inside this run’s isolated copy) and its place on the record (after the run started, up to its return).",
} as const;

/** "2 denied · 1 asked for approval". Empty if there were none. */
export function guardDecisionCountText({ asks, denies }: { asks: number; denies: number }): string {
  return [denies > 0 && `${denies} denied`, asks > 0 && `${asks} asked for approval`]
    .filter(Boolean)
    .join(" · ");
}

export interface RunGuardBlock {
  kind:
    | "record-not-read"
    | "record-unreadable"
    | "record-changed"
    | "record-unchecked"
    | "no-agent"
    | "start-not-recent"
    | "no-workspace"
    | "unavailable"
    | "unmatched"
    | "decisions"
    | "none";
  tone: Extract<Tone, "deny" | "ask"> | "none";
  headline: string;
  rows: readonly { key: string; decision: "deny" | "ask"; text: string; meta: string }[];
  /** The number of further decisions that aren't listed. */
  more: number;
  notes: readonly string[];
  /** Nothing is known that the guard did around this run. */
  isQuiet: boolean;
  /**
   * The guard's setup should be checked too, because an empty record means little if the guard may
   * not be installed.
   */
  wantsInstall: boolean;
}

export function emptyGuardBlock(kind: RunGuardBlock["kind"], headline: string): RunGuardBlock {
  const nothing = { tone: "none", rows: [], more: 0, notes: [], isQuiet: true } as const;
  return { ...nothing, kind, headline, wantsInstall: false };
}

/** Kinds of agents that are certainly not Claude Code. */
export const nonClaudeAgentKinds: ReadonlySet<string> = new Set(
  AGENT_KINDS.filter((kind) => kind !== "claude" && kind !== "custom"),
);
