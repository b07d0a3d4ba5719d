import type { ContinuityCanon } from "../../../common/board/canon.js";
import type { Workflow } from "../../../common/hosted/workflows.js";
import type { Artifact } from "../artifacts/artifact.js";

export { WORKFLOWS, type Workflow } from "../../../common/hosted/workflows.js";

/** One piece of work that the operator gives to his agents. The page alone keeps it. */
export interface ProjectRecord {
  id: string;
  /** Names the project's log on the board. */
  missionId: string;
  /** The task for which it was made, and the board of that task. */
  taskId?: string;
  boardFolderPath?: string;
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
  /** A sample, which is never stored. */
  isDogfood: boolean;
  agents?: readonly string[];
  crewStatus?: readonly CrewLaneStatus[];
  source?: ProjectSource;
  generatedRoadmap?: GeneratedRoadmap;
  generatedRoadmapSchemaVersion?: 1;
  decisionProofs?: readonly DecisionProof[];
  canon?: ContinuityCanon;
  /** What was ever taken over from tasks as decisions, in lower case: nothing comes twice. */
  seededDecisions?: readonly string[];
}

export type ProjectsById = Readonly<Record<string, ProjectRecord>>;

export interface ChatMessage {
  id: string;
  role: "operator" | "corvane" | "system" | "crew";
  /** Shown above the message. */
  label: string;
  body: string;
  /** When it was written. Messages of earlier days don't say so. */
  at?: string;
  /** What of the body an agent says, word for word. */
  claim?: string;
  pill?: { variant: "active" | "alert" | "done"; text: string };
  /** What came with the message. The thread shows it as a card. */
  artifact?: Artifact;
  chips?: readonly string[];
  /** A request that was sent and that its answer replaces. It may cost something. */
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

/** How far an agent's lane in the project is. */
export interface CrewLaneStatus {
  id: string;
  status: (typeof CREW_LANE_STATUSES)[number];
  bridgeCapability?: string;
  taskId?: string;
  handoffPath?: string;
  inboxPath?: string;
  /** Where the lane's newest trace is: a report, a packet or the agent's copy, as its status goes. */
  sourcePath?: string;
  /** The report that its latest return names. */
  reportPath?: string;
  lastEventAt?: string;
  /** Where what it says stands on the board's record. */
  recordPosition?: number;
  note?: string;
  /** What the lane's latest return says. */
  returnState?: string;
  returnVerdict?: string;
  returnNext?: string;
}

/** The receipt of a decision that was written through to the hosted platform. */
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

/** What the work points at. */
export interface ProjectSource {
  kind: "repo" | "folder" | "url" | "app-export" | "automation" | "docs" | "none";
  /** A path or an address. */
  target: string;
  notes?: string;
  context?: string;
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

/** A condition under which the project's work counts as proven. */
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

/** A roadmap that a model planned. Risks and milestones are checked where they are shown. */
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
