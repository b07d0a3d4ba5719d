import type { ModelCompany } from "./vendorNames.js";

/**
 * How work comes back from an agent: automatically; automatically or by paste; by paste from a tool
 * that the console opens; or entirely by hand.
 */
export const BRIDGE_CAPABILITIES = [
  "cli-return",
  "cli-or-clipboard",
  "open-only",
  "manual",
] as const;
export type BridgeCapability = (typeof BRIDGE_CAPABILITIES)[number];

interface AgentProgram {
  /** The full name of the product. */
  label: string;
  /** The name in running text. */
  shortName: string;
  /**
   * The company whose models it runs. Null when the operator chooses the model, so the company is
   * unknown.
   */
  company: ModelCompany | null;
  signIn: {
    /** What the operator types in a terminal. */
    commands: readonly string[];
    /** The instructions, worded so that they can follow "To sign in," or stand alone. */
    steps: string;
    /** The environment variable for an API key, if the operator should be told of it. */
    apiKey: string | null;
  };
  bridge: BridgeCapability;
  /** The console can run and supervise it without a command declared on the board. */
  managedRun: boolean;
  /** Its runs report how many tokens they used. */
  reportsUsage: boolean;
  /**
   * It changes files without asking, so it is never started in a folder from which it could reach
   * the board.
   */
  writesWithoutAsking: boolean;
  /**
   * Projects, chats and boundary rules offer it on every board, even if the board's agent list
   * lacks it.
   */
  builtIn: boolean;
  /** Its entry in the agent list of a new board. */
  boardEntry: {
    role: string;
    description: string;
    capabilities: readonly string[];
    launchHint: string;
  };
}

/**
 * The agent programs that the console can drive, in the order of every list of them. A row's key is
 * the agent's id and kind, and the name of the program that is looked for on the machine.
 *
 * A new program needs its row, and then what the compiler asks for:
 * - in `main/agents/wakeCommands.ts` the statements that open it on the desktop;
 * - in `main/runs/command/headlessCommand.ts` the command of a supervised run, if it has `managedRun`;
 * - in `main/agents/settingsFolders.ts` where it keeps its settings;
 * - in `main/agents/agentAuthProbe.ts` how it is asked whether it is signed in;
 * - in `companions/connect/main.ts` the settings file to which the tool server is added.
 */
const PROGRAMS = {
  claude: {
    label: "Claude Code",
    shortName: "Claude",
    company: "anthropic",
    signIn: {
      commands: ["claude", "/login"],
      steps: "open a terminal, run claude, then type /login and finish the sign-in it opens",
      apiKey: "ANTHROPIC_API_KEY",
    },
    bridge: "cli-or-clipboard",
    managedRun: true,
    reportsUsage: true,
    writesWithoutAsking: false,
    builtIn: true,
    boardEntry: {
      role: "Implementation agent",
      description:
        "Runs Claude Code against scoped packets, prepares branches, updates board state, and hands work back for review.",
      capabilities: ["implementation", "refactor", "documentation", "branch preparation"],
      launchHint:
        "Open Claude Code in the target repo, read FOR-CLAUDE-NOW.md or the newest inbox packet, then execute from disk.",
    },
  },
  codex: {
    label: "Codex",
    shortName: "Codex",
    company: "openai",
    signIn: {
      commands: ["codex login"],
      steps: "open a terminal, run codex login, and finish the sign-in it opens",
      apiKey: "CODEX_API_KEY",
    },
    bridge: "cli-return",
    managedRun: true,
    reportsUsage: true,
    writesWithoutAsking: true,
    builtIn: true,
    boardEntry: {
      role: "Reviewer / audit executor",
      description:
        "Reads packets from disk, verifies code and runtime evidence, and returns TAVRIN_SIGNAL verdicts.",
      capabilities: ["code review", "runtime audit", "test verification", "evidence reports"],
      launchHint:
        "Open Codex in the target repo, read FOR-CODEX-NOW.md or the newest inbox packet, then write the requested report.",
    },
  },
  cursor: {
    label: "Cursor",
    shortName: "Cursor",
    company: null,
    signIn: {
      commands: [],
      steps: "open the Cursor app and sign in there — Cursor has no terminal login",
      apiKey: null,
    },
    bridge: "open-only",
    managedRun: false,
    reportsUsage: false,
    writesWithoutAsking: false,
    builtIn: true,
    boardEntry: {
      role: "IDE coding lane",
      description:
        "Interactive IDE lane for focused edits, visual checks, and local debugging against the same packet contract.",
      capabilities: ["interactive editing", "local debugging", "UI iteration"],
      launchHint:
        "Open Cursor on the repo, read FOR-CURSOR-NOW.md or the newest inbox packet, and keep outputs tied to the task file.",
    },
  },
  kimi: {
    label: "Kimi",
    shortName: "Kimi",
    company: "moonshot",
    signIn: {
      commands: ["kimi"],
      steps: "open a terminal, run kimi, and follow its sign-in prompt",
      apiKey: null,
    },
    bridge: "cli-return",
    managedRun: true,
    reportsUsage: false,
    writesWithoutAsking: true,
    builtIn: false,
    boardEntry: {
      role: "Reviewer / adversarial auditor",
      description:
        "Runs kimi -p against scoped packets for adversarial review and second-opinion verification, returning TAVRIN_SIGNAL verdicts.",
      capabilities: [
        "adversarial review",
        "code audit",
        "second-opinion verification",
        "evidence reports",
      ],
      launchHint:
        "Open Kimi in the target repo, read FOR-KIMI-NOW.md or the newest inbox packet, then write the requested report.",
    },
  },
} as const satisfies Record<string, AgentProgram>;

export type KnownAgent = keyof typeof PROGRAMS;

export const agentPrograms: Readonly<Record<KnownAgent, AgentProgram>> = PROGRAMS;

export function isKnownAgent(idOrKind: string): idOrKind is KnownAgent {
  return Object.hasOwn(PROGRAMS, idOrKind);
}

export const KNOWN_AGENTS: readonly KnownAgent[] = Object.keys(PROGRAMS).filter(isKnownAgent);

export type ManagedRunAgent = {
  [Id in KnownAgent]: (typeof PROGRAMS)[Id]["managedRun"] extends true ? Id : never;
}[KnownAgent];

export function isManagedRunAgent(idOrKind: string): idOrKind is ManagedRunAgent {
  return isKnownAgent(idOrKind) && agentPrograms[idOrKind].managedRun;
}

export const managedRunAgents = KNOWN_AGENTS.filter(isManagedRunAgent);

export const builtInPrograms = KNOWN_AGENTS.filter((id) => agentPrograms[id].builtIn);

/** The program that a slug names, by its id or its label: "claude" or "claude-code". */
export function programOfSlug(slug: string): KnownAgent | undefined {
  return KNOWN_AGENTS.find(
    (id) => slug === id || slug === agentPrograms[id].label.toLowerCase().replaceAll(" ", "-"),
  );
}

/** The first program whose id occurs in the text, so that "claude-review" counts as Claude. */
export function programNamedIn(text: string): KnownAgent | undefined {
  const lower = text.toLowerCase();
  return KNOWN_AGENTS.find((id) => lower.includes(id));
}
