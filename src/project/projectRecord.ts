import type { ContinuityCanon } from "../../common/board/canon.js";
import type { Workflow } from "../../common/hosted/workflows.js";
import type { Artifact } from "./artifact.js";

export { WORKFLOWS, type Workflow } from "../../common/hosted/workflows.js";

/** A project: work that the operator gives to his agents. It is stored only by the page. */
export interface ProjectRecord {
  id: string;
  /** The name of the project's log on the board. */
  missionId: string;
  /** The task that the project was made for, and the board with that task. */
  taskId?: string;
  boardFolderPath?: string;
  /**
   * Where the project's board was before another one took its place. Set instead of
   * `boardFolderPath` until the board is opened in its new folder.
   */
  formerBoardFolderPath?: string;
  title: string;
  subtitle: string;
  workflow: Workflow;
  state: string;
  /** Oldest first. */
  chat: readonly ChatMessage[];
  dashboard: readonly DashboardItem[];
  preview: Readonly<Record<string, unknown>>;
  plan?: ProjectPlan;
  cost: { label: string };
  /** A sample project, which is never stored. */
  isDogfood: boolean;
  agents?: readonly string[];
  crewStatus?: readonly CrewLaneStatus[];
  source?: ProjectSource;
  generatedRoadmap?: GeneratedRoadmap;
  generatedRoadmapSchemaVersion?: 1;
  decisionProofs?: readonly DecisionProof[];
  canon?: ContinuityCanon;
  /** When the operator last removed, reworded or sorted decisions. */
  curatedAt?: string;
  /**
   * Everything that was ever added from tasks to the decisions, in lower case, so that nothing is
   * added twice.
   */
  seededDecisions?: readonly string[];
}

export type ProjectsById = Readonly<Record<string, ProjectRecord>>;

export interface ChatMessage {
  id: string;
  role: "operator" | "corvane" | "system" | "crew";
  /** Shown above the message. */
  label: string;
  body: string;
  /** When the message was written. Older messages don't have this. */
  at?: string;
  /** The part of the body that is an agent's own statement. */
  claim?: string;
  pill?: { variant: "active" | "alert" | "done"; text: string };
  /** Something attached to the message. The thread shows it as a card. */
  artifact?: Artifact;
  chips?: readonly string[];
  /**
   * The message stands for a request that was sent and may cost something. The answer will replace
   * it.
   */
  awaitsAnswer?: true;
}

export interface DashboardItem {
  done: boolean;
  active?: boolean;
  label: string;
}

export const CREW_LANE_STATUSES = [
  "selected",
  "ready-to-brief",
  "sent",
  "opened",
  "returned",
  "stale",
  "not-configured",
] as const;

/** The progress of an agent in the project. */
export interface CrewLaneStatus {
  id: string;
  status: (typeof CREW_LANE_STATUSES)[number];
  bridgeCapability?: string;
  taskId?: string;
  handoffPath?: string;
  inboxPath?: string;
  /**
   * The newest file of the lane: a report, a packet or the agent's copy, depending on the status.
   */
  sourcePath?: string;
  /** The report named by the latest return. */
  reportPath?: string;
  lastEventAt?: string;
  /** The position in the board's record that this status comes from. */
  recordPosition?: number;
  note?: string;
  /** The State claimed by the latest return. */
  returnState?: string;
  returnVerdict?: string;
  returnNext?: string;
}

/** The receipt for a decision that was also recorded by the hosted service. */
export interface DecisionProof {
  decisionText: string;
  recordedAt: string;
  tavrinProjectId: string;
  taskId: string;
  artifactId?: string;
  taskNumber?: string;
  verifyUrl?: string;
  policy: {
    allowed: boolean;
    decisionId: string | null;
    policyName: string | null;
    ruleId: string | null;
    rationale: string | null;
    eventId: string | null;
  };
}

/** What the project is about. */
export interface ProjectSource {
  kind: "repo" | "folder" | "url" | "app-export" | "automation" | "docs" | "none";
  /** A path or a web address. */
  target: string;
  notes?: string;
  /** The texts that the operator attached, and when he last did. */
  context?: string;
  attachedAt?: string;
}

export interface ProjectPlan {
  headline: string;
  summary: string;
  roadmap: readonly PlanStep[];
  proofGates: readonly ProofGate[];
  nextMove: string;
  clarifyingQuestions?: readonly string[];
}

export interface PlanStep {
  id: string;
  title: string;
  detail: string;
  owner: string;
  state: "working" | "ready" | "done";
}

/** A condition that must be met for the work to count as proven. */
export interface ProofGate {
  id: string;
  basis?:
    | "lane-verification"
    | "lane-acceptance"
    | "lane-promotion"
    | "lane-reconciliation"
    | "roadmap-risk";
  title: string;
  detail: string;
  state: "pending" | "ready" | "verified";
}

/** A roadmap made by a model. Risks and milestones are validated where they are shown. */
export interface GeneratedRoadmap {
  id: string;
  ideaSummary: string;
  workflow: string;
  nextAction: string;
  generatedAt: string;
  clarifyingQuestions: readonly string[];
  suggestedAgents: readonly string[];
  risks: readonly unknown[];
  milestones: readonly unknown[];
  product: {
    goal: string;
    successCriteria: string;
    assumptions: readonly string[];
    constraints: readonly string[];
  };
  mvp: {
    scope: string;
    firstSlice: { title: string; tasks: readonly string[]; owner: string };
  };
}
