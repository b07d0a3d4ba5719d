/*
 * Finds the project named in the address and connects everything that works on it. TaskPage turns
 * away an unknown project and, outside the web shell, one of another board. OpenProject then
 * creates the page store, and ProjectFrame, which has to be below the provider to read that store,
 * runs the hooks and lays out the panes. Resuming, reviewing and launching are set up once in
 * ProjectFrame and handed down, so that the header, the thread, the panel and the palette share
 * them.
 */
import { useCallback, useState } from "react";
import { useParams } from "react-router";
import { BoardWriteBlockedBanner } from "../../board/BoardWriteBlockedBanner.js";
import { useBoard } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { EmptyState } from "../../components/ui/EmptyState.js";
import { Page } from "../../components/ui/Page.js";
import { Tabs } from "../../components/ui/Tabs.js";
import { useActsWhileOpen } from "../../laneControls/acts/laneActs.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import { useWindowTitle } from "../../lib/useWindowTitle.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useProject } from "../../project/projectsStore.js";
import { isOfBoard, latestTaskOf, otherBoardText } from "../../project/tasksOfProject.js";
import { LaneWitness } from "../crew/LaneWitness.js";
import { PasteReturnDialog } from "../crew/PasteReturnDialog.js";
import { ReturnSync } from "../crew/ReturnSync.js";
import { useReturnCheck } from "../crew/useReturnCheck.js";
import { launchLocalAgents } from "../launch/launchLocalAgents.js";
import { RelaunchQuestionHost } from "../launch/RelaunchQuestionHost.js";
import { runHostedReview } from "../launch/runHostedReview.js";
import {
  createTaskPageStore,
  TaskPageContext,
  useTaskPage,
  useTaskPageStore,
} from "../state/taskPageStore.js";
import { useMissionFacts } from "../state/useMissionFacts.js";
import { TaskChatPane } from "../thread/TaskChatPane.js";
import { sendThreadDraft } from "../thread/threadDraft.js";
import { TowerPanel } from "../tower/TowerPanel.js";
import { openTab, RightPane } from "./RightPane.js";
import { resumeTask } from "./resumeTask.js";
import { TaskHeader } from "./TaskHeader.js";
import { TaskPanel } from "./TaskPanel.js";
import { UnsavedWork } from "./UnsavedWork.js";
import { usePaletteActions } from "./usePaletteActions.js";
import { useResumeRequest } from "./useResumeRequest.js";
import "./taskPage.css";

/** Shows everything about one project: its conversation, its agents and what they returned. */
export function TaskPage() {
  // A missing parameter becomes an empty string, because the hook below runs in any case and needs
  // a string.
  const { projectId = "" } = useParams();
  const project = useProject(projectId);
  // Read before the early returns, since React needs the same hooks in the same order on each
  // render.
  const folderPath = useBoard((board) => board.folderPath);
  if (!project) {
    return (
      <ProjectElsewhere title="Project not found">
        No project with that id is saved on this machine. It may have been deleted or the link is
        stale.
      </ProjectElsewhere>
    );
  }
  // In the web shell the board's folder isn't compared at all.
  if (!isWebShell() && !isOfBoard(project, folderPath)) {
    return <ProjectElsewhere title={project.title}>{otherBoardText(project)}</ProjectElsewhere>;
  }
  // Without the key, going from one project straight to another would keep the component, and with
  // it the store of the first project.
  return <OpenProject key={project.id} project={project} />;
}

function ProjectElsewhere({ title, children }: { title: string; children: React.ReactNode }) {
  const goTo = useGoTo();
  const web = isWebShell();
  return (
    <Page>
      <EmptyState
        title={title}
        action={
          <Button onClick={() => goTo(web ? "/build" : "/ledger")}>
            {web ? "Back to New task →" : "Back to My work →"}
          </Button>
        }
      >
        {children}
      </EmptyState>
    </Page>
  );
}

/**
 * Each project has a store of its own, so that nothing opened in one project stays open in another.
 */
function OpenProject({ project }: { project: ProjectRecord }) {
  // The function is passed, not called, so React uses it for the first render only. The store then
  // stays the same for as long as this project is open.
  const [store] = useState(createTaskPageStore);
  useWindowTitle(project.title);
  return (
    <TaskPageContext value={store}>
      <ProjectFrame project={project} />
    </TaskPageContext>
  );
}

function ProjectFrame({ project }: { project: ProjectRecord }) {
  const page = useTaskPageStore();
  const tab = useTaskPage((state) => state.tab);
  // State instead of a ref, because the panel needs a new render once the element exists. It gets
  // null on the first render and the element on the next.
  const [body, setBody] = useState<HTMLElement | null>(null);
  const returns = useReturnCheck(project.id);
  const facts = useMissionFacts(project);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const opsError = useBoard((board) => board.opsError);
  const refresh = useBoard((board) => board.refresh);
  // A hook can't be skipped, so a missing folder or task is passed as an empty string.
  useActsWhileOpen(boardFolderPath ?? "", latestTaskOf(project) ?? "");

  // Used by the header's button and by useResumeRequest alike, so the check for a sample project
  // is here and not with the callers.
  const resume = () => {
    if (!project.isDogfood) void resumeTask(page, project, returns.check);
  };
  useResumeRequest(resume);
  // The review is about everything that the operator wrote, also if he hasn't sent it yet.
  const review = useCallback(async () => {
    // The order matters: the draft is sent first, and the review starts only if that succeeded.
    // Otherwise it would miss the operator's latest words.
    if (await sendThreadDraft(project.id)) await runHostedReview(project.id, page);
  }, [project.id, page]);
  // Undefined tells the components below that no review can be asked for, either because there is
  // no service or because this is a sample project.
  const onAsk = facts.hostedReview && !project.isDogfood ? review : undefined;
  // The palette loses the action while a review runs. The header keeps it, since it works out from
  // the facts what its button may do.
  usePaletteActions(project, facts.isReviewing ? undefined : onAsk);

  // Tabs encloses the whole page, because the tab strip is in the header and its panels are in the
  // right pane. The selected tab lives in the store, and a change goes through openTab, so that it
  // also closes an artifact or a comparison.
  return (
    <Tabs className="task-page" value={tab} onChange={(next) => openTab(page, next)}>
      <ReturnSync project={project} />
      <TaskHeader facts={facts} onResume={resume} onAsk={onAsk} />
      <TowerPanel project={project} />
      <div ref={setBody} className="task-body">
        <div className="notices">
          <UnsavedWork />
          <BoardWriteBlockedBanner
            folderPath={boardFolderPath}
            trigger={opsError}
            onCleared={() => void refresh()}
          />
        </div>
        <div className="columns">
          <TaskChatPane facts={facts} onAsk={onAsk} />
          <RightPane project={project} />
        </div>
      </div>
      <TaskPanel
        facts={facts}
        within={body}
        onLaunch={() => {
          // Cleared at once and not when the agents have started, since the launch isn't awaited.
          page.setState({ isResumePrimed: false });
          void launchLocalAgents(project.id);
        }}
        onCheck={returns.check}
        isChecking={returns.isChecking}
        onAsk={onAsk}
      />
      <RelaunchQuestionHost />
      <PasteReturnDialog project={project} />
      <LaneWitness project={project} />
    </Tabs>
  );
}
