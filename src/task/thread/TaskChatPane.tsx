import { memo, useCallback, useLayoutEffect, useRef } from "react";
import { boardClient } from "../../board/useBoard.js";
import { leadTo } from "../../components/ui/layerFocus.js";
import { OthersParts } from "../../dispatch/WhoseWords.js";
import { askForChanges } from "../../laneControls/acts/askForChanges.js";
import { isWebShell } from "../../lib/bridge.js";
import type { Artifact } from "../../project/artifact.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { latestTaskOf, tasksOfProject } from "../../project/tasksOfProject.js";
import { launchControl, type MissionFacts } from "../state/missionStatus.js";
import { newestAwaited } from "../state/runningReview.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { ThreadMessage } from "./ThreadMessage.js";
import { ThreadReply } from "./ThreadReply.js";
import { LAUNCH_CHIP, recordThreadAction } from "./threadInput.js";
import "./thread.css";

interface Props {
  facts: MissionFacts;
  /** Requests a hosted review. Undefined if there is no service. */
  onAsk: (() => void) | undefined;
}

/** Shows a project's conversation, with a field to add to it. */
export function TaskChatPane({ facts, onAsk }: Props) {
  const { project, judgedLanes, isReviewing } = facts;
  const launch = launchControl(facts);
  return (
    <section className="thread" aria-label="Task thread">
      <Messages
        projectId={project.id}
        taskIds={tasksOfProject(project).join()}
        chat={project.chat}
        reviewId={isReviewing ? newestAwaited(project.chat)?.id : undefined}
        launchClosed={launch.closed}
        relaunchNote={launch.note}
        canSendBack={judgedLanes.length > 0}
        // Where several agents returned, the operator chooses in the panel.
        judgedLane={judgedLanes.length === 1 ? judgedLanes[0] : undefined}
      />
      <ThreadReply facts={facts} onAsk={onAsk} />
    </section>
  );
}

interface MessagesProps {
  projectId: string;
  /** The ids, separated by commas, so that an unchanged list isn't drawn again. */
  taskIds: string;
  chat: readonly ChatMessage[];
  /** The message that waits for the running review. */
  reviewId: string | undefined;
  launchClosed: string | undefined;
  relaunchNote: string | undefined;
  canSendBack: boolean;
  judgedLane: string | undefined;
}

const Messages = memo(function Messages(props: MessagesProps) {
  const {
    projectId,
    taskIds,
    chat,
    reviewId,
    launchClosed,
    relaunchNote,
    canSendBack,
    judgedLane,
  } = props;
  const list = useFollowedEnd(chat.length);
  const page = useTaskPageStore();
  const openArtifact = useCallback(
    ({ id }: Artifact) => page.setState({ openArtifactId: id, isComparing: false }),
    [page],
  );
  const onChip = useCallback(
    (chip: string) => {
      if (chip === LAUNCH_CHIP) page.setState({ isResumePrimed: false });
      void recordThreadAction(projectId, chip);
    },
    [page, projectId],
  );
  const sendBack = useCallback(() => {
    const project = projectsStore.getState().get(projectId);
    const taskId = project && latestTaskOf(project);
    const { folderPath } = boardClient.getState();
    if (judgedLane && taskId && folderPath) {
      askForChanges({ boardFolderPath: folderPath, taskId, lane: judgedLane });
    }
    page.setState({ isPanelOpen: true });
    requestAnimationFrame(() => {
      const changes = ".task-panel [data-testid=lane-changes] :is(textarea, button)";
      const control = document.querySelector<HTMLElement>(changes);
      if (control) leadTo(control);
    });
  }, [page, projectId, judgedLane]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
    <section ref={list} role="log" className="messages" tabIndex={0} aria-label="Messages">
      <ol>
        <OthersParts taskIds={taskIds.split(",")} />
        {chat.map((message) => (
          <ThreadMessage
            key={message.id}
            message={message}
            isAwaited={message.id === reviewId || isAwaitedHere(message)}
            onOpenArtifact={openArtifact}
            onChip={onChip}
            launchClosed={message.chips ? launchClosed : undefined}
            relaunchNote={message.chips ? relaunchNote : undefined}
            onSendBack={message.chips && canSendBack ? sendBack : undefined}
          />
        ))}
      </ol>
    </section>
  );
});

/** The desktop has one page, so it waits for every answer that was asked for since it loaded. */
function isAwaitedHere({ at = "" }: ChatMessage): boolean {
  return !isWebShell() && Date.parse(at) > performance.timeOrigin;
}

const NEAR_END = 96;

/**
 * Scrolls to new messages if the list is near its end. Somebody reading further up isn't disturbed.
 * The list is laid out in reverse, so a scroll position of 0 is always its end, whatever the height
 * of the messages above.
 */
function useFollowedEnd(messages: number) {
  const list = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the number of messages changes
  useLayoutEffect(() => {
    if (list.current && list.current.scrollTop > -NEAR_END) list.current.scrollTop = 0;
  }, [messages]);
  return list;
}
