import type { HeadlessExecDecl } from "./headlessExec.js";

export const AGENT_KINDS = ["codex", "claude", "kimi", "cursor", "human", "custom"] as const;
export type AgentKind = (typeof AGENT_KINDS)[number];

/** The kinds whose wake commands are the console's own and never come from the board. */
export const BUILT_IN_AGENT_KINDS = ["codex", "claude", "kimi", "cursor"] as const;
export type BuiltInAgentKind = (typeof BUILT_IN_AGENT_KINDS)[number];

export function isBuiltInAgentKind(kind: string): kind is BuiltInAgentKind {
  return BUILT_IN_AGENT_KINDS.some((builtIn) => builtIn === kind);
}

/**
 * How work comes back from an agent: by itself, by itself or by paste, by paste from a tool that
 * the console opens, or wholly by hand.
 */
export const BRIDGE_CAPABILITIES = [
  "cli-return",
  "cli-or-clipboard",
  "open-only",
  "manual",
] as const;
export type BridgeCapability = (typeof BRIDGE_CAPABILITIES)[number];

/** One agent of a board's list, `<board>/.tavrin/agents.json`. The file keeps this order. */
export interface AgentEntry {
  id: string;
  name: string;
  kind: AgentKind;
  role: string;
  description: string;
  capabilities: string[];
  /** What the agent should read first. */
  launchHint: string;
  launchCommand?: string;
  launchCwd?: string;
  headlessExec?: HeadlessExecDecl;
  /** Absent: the kind's own way applies. */
  bridgeCapability?: BridgeCapability;
  /** The companies whose models the agent runs on. Absent, never empty. */
  modelVendors?: string[];
}

/** An agent as the board read model hands it to the page. */
export interface AgentProfile extends AgentEntry {
  status: "configured";
  inboxPath: string;
  handoffPath: string;
  bridgeCapability: BridgeCapability;
  /** The console can run this agent itself and supervise it. */
  hasManagedRun: boolean;
  pendingDispatches: number;
  lastDispatchAt?: string;
  modelVendors: string[];
}

/** What the profiles need of a `dispatch` record. */
export interface AgentDispatchRecord {
  agentId?: string;
  agent?: string;
  at?: string;
}

export interface SaveAgentProfileRequest {
  boardFolderPath: string;
  agent: Partial<AgentEntry>;
}

export interface SetAgentDeclarationRequest {
  boardFolderPath: string;
  agentId: string;
  role?: string;
  /** As typed; the answer's profile holds the companies that they name. */
  modelVendors?: string[];
}

export interface AgentEditResult {
  agent: AgentProfile;
  registryPath: string;
  eventPath: string;
}

export interface AgentRegistryRepairResult {
  agents: AgentProfile[];
  registryPath: string;
  eventPath: string;
  repaired: number;
}

/** The agent programs that the console can drive, in the order of every list of them. */
export const KNOWN_AGENTS = ["claude", "codex", "cursor", "kimi"] as const;
export type KnownAgent = (typeof KNOWN_AGENTS)[number];

/** The agents that the console can run and supervise without a command of the board's own. */
export const managedRunAgents = [
  "claude",
  "codex",
  "kimi",
] as const satisfies readonly KnownAgent[];

export function isManagedRunAgent(idOrKind: string): boolean {
  return managedRunAgents.some((managed) => managed === idOrKind);
}

export interface AgentAuthState {
  id: KnownAgent;
  /** `needs_login` only when nothing points to a sign-in that can't be seen from here. */
  state: "ready" | "needs_login" | "unknown";
  /** One sentence: what the state rests on. */
  evidence: string;
}

/** Names the configured command; its text is read by the main process alone. */
export interface LaunchCommandRequest {
  boardFolderPath: string;
  agentId: string;
}

export interface ApproveLaunchCommandRequest extends LaunchCommandRequest {
  /** Of the command that the operator was shown. */
  fingerprint: string;
}

export interface LaunchApprovalState {
  needsApproval: boolean;
  approved: boolean;
  commandPreview: string | null;
  /** The whole command: what an approval covers must be what was shown. */
  command: string | null;
  fingerprint: string | null;
}

export type ApproveLaunchCommandResult =
  { approved: true; commandPreview: string } | { approved: false; reason: string };

export interface RevokeLaunchCommandResult {
  revoked: boolean;
}

export interface LaunchAgentRequest {
  boardFolderPath: string;
  agentId: string;
  taskId?: string;
  title?: string;
  packetPath?: string;
  inboxPath?: string;
  handoffPath?: string;
  mode?: string;
  prompt?: string;
  /** The repository or file that the task is about. */
  sourcePath?: string;
}

export interface LaunchAgentResult {
  agentId: string;
  agent: string;
  kind: AgentKind;
  bridgeCapability: BridgeCapability;
  launched: true;
  /** The work folder that was used. */
  cwd: string;
  eventPath: string;
}
