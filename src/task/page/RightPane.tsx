/*
 * Fills the right side of a project's page according to the page store. A comparison comes before
 * an open artifact, and both come before the tabs, so openTab has to clear the first two for a
 * chosen tab to be seen. Artifacts are gathered from the project's chat, and the store's discarded
 * ids are taken off to get the candidates for comparing. The pane's element id links the rendered
 * aside to paneBelowThread, which openTab uses to decide about scrolling.
 */
import { Columns2 } from "lucide-react";
import { type ComponentType, useMemo } from "react";
import { Button } from "../../components/ui/Button.js";
import { TabPanel } from "../../components/ui/Tabs.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { ArtifactCanvas } from "../artifacts/ArtifactCanvas.js";
import { CompareCanvas } from "../artifacts/CompareCanvas.js";
import { DecisionReceipt } from "../artifacts/DecisionReceipt.js";
import { LaneDiffView } from "../code/LaneDiffView.js";
import { RecordedDecisionsPanel } from "../decisions/RecordedDecisionsPanel.js";
import { EvidencePackPanel } from "../evidence/EvidencePackPanel.js";
import { SampleProjectPanel } from "../preview/SampleProjectPanel.js";
import { TaskPreviewPane } from "../preview/TaskPreviewPane.js";
import { AuditChainView } from "../proof/AuditChainView.js";
import { type TaskPageStore, useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { TASK_TABS, type TaskTab } from "../state/taskTabs.js";

/**
 * The Record type demands a view for each TaskTab, so a new tab doesn't compile until it has one
 * here.
 */
const TAB_VIEWS: Readonly<Record<TaskTab, ComponentType<{ project: ProjectRecord }>>> = {
  dashboard: SampleProjectPanel,
  preview: TaskPreviewPane,
  code: LaneDiffView,
  chain: AuditChainView,
  evidence: EvidencePackPanel,
};

const PANE_ID = "task-pane";

/** Also closes an artifact that is shown instead of the tabs. */
export function openTab(page: TaskPageStore, tab: TaskTab): void {
  // All three change together, because PaneContent looks at isComparing and openArtifactId before
  // it gets to the tabs.
  page.setState({ tab, openArtifactId: null, isComparing: false });
  // Waits for the next frame, so that the search finds the panel of the new tab and not that of
  // the old one.
  requestAnimationFrame(() => {
    paneBelowThread()?.querySelector("[role=tabpanel]:not([hidden])")?.scrollIntoView();
  });
}

/** In a narrow window, the pane isn't beside the thread, and the task panel covers both. */
export function paneBelowThread(): HTMLElement | null {
  const pane = document.getElementById(PANE_ID);
  // An offsetLeft of 0 means that the pane starts at the left edge, so it isn't beside the thread.
  // At 600 the result is null, as it is when the pane isn't in the document, and openTab doesn't
  // scroll.
  return pane?.offsetLeft === 0 ? pane : null;
}

/** The right side of the page: an artifact, a comparison of several, or the selected tab. */
export function RightPane({ project }: { project: ProjectRecord }) {
  return (
    <aside id={PANE_ID} className="task-pane" aria-label="Right pane">
      <PaneContent project={project} />
    </aside>
  );
}

function PaneContent({ project }: { project: ProjectRecord }) {
  const page = useTaskPageStore();
  const openArtifactId = useTaskPage((state) => state.openArtifactId);
  const tab = useTaskPage((state) => state.tab);
  const isComparing = useTaskPage((state) => state.isComparing);
  const discarded = useTaskPage((state) => state.discarded);
  // Messages without an artifact add an empty list, which flatMap drops.
  const artifacts = useMemo(
    () => project.chat.flatMap(({ artifact }) => artifact ?? []),
    [project.chat],
  );
  // A discard has to put a new set into the store. If the old set were changed in place, this memo
  // would keep the old candidates.
  const candidates = useMemo(
    () => artifacts.filter(({ id }) => !discarded.has(id)),
    [artifacts, discarded],
  );
  // Searched among all artifacts, so a discarded one can still be open. An id that isn't found
  // leads to the tabs.
  const artifact = artifacts.find(({ id }) => id === openArtifactId);
  // The last proof in the list, or undefined if the list is empty or missing.
  const proof = project.decisionProofs?.at(-1);

  if (isComparing) {
    return <CompareCanvas project={project} candidates={candidates} />;
  }
  if (artifact) {
    // The key makes React build a new canvas for another artifact, so no local state carries over.
    return <ArtifactCanvas key={artifact.id} project={project} artifact={artifact} />;
  }
  return (
    <>
      {/* Only hidden, so that a rule being written isn't lost. */}
      <div className="directions" hidden={tab !== "preview"}>
        {candidates.length > 1 && (
          <Button icon={Columns2} onClick={() => page.setState({ isComparing: true })}>
            Compare {candidates.length} candidates →
          </Button>
        )}
        <RecordedDecisionsPanel project={project} />
        {proof && <DecisionReceipt key={proof.taskId} proof={proof} />}
      </div>
      {TASK_TABS.map(({ id }) => {
        const View = TAB_VIEWS[id];
        return (
          <TabPanel key={id} value={id}>
            <View project={project} />
          </TabPanel>
        );
      })}
    </>
  );
}
