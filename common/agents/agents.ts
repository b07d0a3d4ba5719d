import { type BridgeCapability, KNOWN_AGENTS, type KnownAgent } from "./agentPrograms.js";
import type { HeadlessExecDecl } from "./headlessExec.js";

export const AGENT_KINDS = [...KNOWN_AGENTS, "human", "custom"] as const;
export type AgentKind = (typeof AGENT_KINDS)[number];

/**
 * One agent in a board's list, `<board>/.tavrin/agents.json`. Members stand in the order of the
 * file.
 */
export interface AgentEntry {
  id: string;
  name: string;
  kind: AgentKind;
  role: string;
  description: string;
  capabilities: string[];
  /** Tells the agent what to read first. */
  launchHint: string;
  launchCommand?: string;
  launchCwd?: string;
  headlessExec?: HeadlessExecDecl;
  /** When absent, the default of the agent's kind applies. */
  bridgeCapability?: BridgeCapability;
  /** The companies whose models the agent runs on. Absent rather than empty. */
  modelVendors?: string[];
}

/** An agent as the board read model hands it to the page. */
export interface AgentProfile extends AgentEntry {
  status: "configured";
  inboxPath: string;
  handoffPath: string;
  bridgeCapability: BridgeCapability;
  /** Whether the console can run and supervise this agent itself. */
  hasManagedRun: boolean;
  /**
   * Whether this system has a way to open the agent's program. It doesn't say that the program is
   * installed.
   */
  canOpen: boolean;
  pendingDispatches: number;
  lastDispatchAt?: string;
  modelVendors: string[];
}

/** The members of a `dispatch` record that the profiles need. */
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
  /** As the operator typed them. The profile in the answer holds the company ids. */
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
  /** The name under which the damaged list was kept, in the same folder. */
  damagedFile?: string;
}

export interface AgentAuthState {
  id: KnownAgent;
  /** `needs_login` only when the program itself says so; without an answer it is `unknown`. */
  state: "ready" | "needs_login" | "unknown";
  /** One sentence that says what the state is based on. */
  evidence: string;
}

/**
 * Refers to the configured command by its agent. Only the main process reads the command itself.
 */
export interface LaunchCommandRequest {
  boardFolderPath: string;
  agentId: string;
}

export interface ApproveLaunchCommandRequest extends LaunchCommandRequest {
  /** Identifies the command that the operator was shown. */
  fingerprint: string;
}

export interface LaunchApprovalState {
  needsApproval: boolean;
  approved: boolean;
  commandPreview: string | null;
  /** The whole command, since the operator approves exactly what is shown. */
  command: string | null;
  /** Where the agent is opened. Null for the task's folder, or else the board's. */
  folder: string | null;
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
  /** The folder in which the agent was started. */
  cwd: string;
  eventPath: string;
}

/**
 * Shortens the generated ids of the operator's own agents in paths, branches and run names, because
 * they mean nothing to him.
 */
export function withoutOwnAgentId(name: string): string {
  return name.replace(/custom-[0-9a-f-]{36}/, "…");
}
