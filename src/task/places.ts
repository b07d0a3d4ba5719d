import type { ComponentType } from "react";
import { ArtifactCanvas } from "./artifacts/ArtifactCanvas.js";
import type { Artifact } from "./artifacts/artifact.js";
import { CompareCanvas } from "./artifacts/CompareCanvas.js";
import { DecisionReceipt } from "./artifacts/DecisionReceipt.js";
import { LaneDiffView } from "./code/LaneDiffView.js";
import { EvidencePackPanel } from "./evidence/EvidencePackPanel.js";
import { SampleProjectPanel } from "./preview/SampleProjectPanel.js";
import { TaskPreviewPane } from "./preview/TaskPreviewPane.js";
import type { DecisionProof, ProjectRecord } from "./projectRecord.js";
import { AuditChainView } from "./proof/AuditChainView.js";
import type { TaskTab } from "./taskTabs.js";

/**
 * What stands beside a project's conversation. Each piece gets what it is about; all else it takes
 * from the page's own state (`useTaskPage`). A piece that isn't here isn't shown.
 */
interface TaskPlaces {
  tabs: Readonly<Partial<Record<TaskTab, ComponentType<{ project: ProjectRecord }>>>>;
  /** One artifact in the tabs' place, while `openArtifactId` names it. */
  ArtifactCanvas?: ComponentType<{ project: ProjectRecord; artifact: Artifact }>;
  /** Several side by side, while `isComparing`. */
  CompareCanvas?: ComponentType<{ project: ProjectRecord; candidates: readonly Artifact[] }>;
  /** The newest decision that was written through to the hosted platform. */
  DecisionReceipt?: ComponentType<{ proof: DecisionProof }>;
}

export const taskPlaces: TaskPlaces = {
  tabs: {
    dashboard: SampleProjectPanel,
    preview: TaskPreviewPane,
    code: LaneDiffView,
    chain: AuditChainView,
    evidence: EvidencePackPanel,
  },
  ArtifactCanvas,
  CompareCanvas,
  DecisionReceipt,
};
