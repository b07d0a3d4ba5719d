import { type BridgeCapability, KNOWN_AGENTS, type KnownAgent } from "./agentPrograms.js";
import type { HeadlessExecDecl } from "./headlessExec.js";

export const AGENT_KINDS = [...KNOWN_AGENTS, "human", "custom"] as const;
export type AgentKind = (typeof AGENT_KINDS)[number];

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
  /** This system has the means to open its program. Whether that is installed is another question. */
  canOpen: boolean;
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
  /** The name under which the damaged list was kept, in the same folder. */
  damagedFile?: string;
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
