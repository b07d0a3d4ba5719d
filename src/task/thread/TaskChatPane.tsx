import { memo, useCallback, useLayoutEffect, useRef } from "react";
import type { Artifact } from "../artifacts/artifact.js";
import { launchControl, type MissionFacts } from "../page/missionStatus.js";
import { useTaskPageStore } from "../page/taskPageStore.js";
import type { ChatMessage } from "../project/projectRecord.js";
import { ThreadMessage } from "./ThreadMessage.js";
import { ThreadReply } from "./ThreadReply.js";
import { LAUNCH_CHIP, recordThreadAction } from "./threadInput.js";
import "./thread.css";

interface Props {
  facts: MissionFacts;
  /** Asks for a hosted review; undefined: there is no service. */
  onAsk: (() => void) | undefined;
}

/** The conversation of a project, and where the operator adds to it. */
export function TaskChatPane({ facts, onAsk }: Props) {
  const { project } = facts;
  return (
    <section className="thread" aria-label="Task thread">
      <Messages
        projectId={project.id}
        chat={project.chat}
        launchClosed={launchControl(facts).closed}
      />
      <ThreadReply facts={facts} onAsk={onAsk} />
    </section>
  );
}

interface MessagesProps {
  projectId: string;
  chat: readonly ChatMessage[];
  launchClosed: string | undefined;
}

const Messages = memo(function Messages({ projectId, chat, launchClosed }: MessagesProps) {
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
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls is scrolled by keys too
    <ol ref={list} tabIndex={0} aria-label="Messages">
      {chat.map((message) => (
        <ThreadMessage
          key={message.id}
          message={message}
          onOpenArtifact={openArtifact}
          onChip={onChip}
          launchClosed={message.chips ? launchClosed : undefined}
        />
      ))}
    </ol>
  );
});

const NEAR_END = 96;

/** New messages come into sight while the list is at its end. Whoever reads further up stays there. */
function useFollowedEnd(messages: number) {
  const list = useRef<HTMLOListElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return;
    const look = () => {
      const left = element.scrollHeight - element.scrollTop - element.clientHeight;
      isAtEnd.current = left < NEAR_END;
    };
    element.addEventListener("scroll", look, { passive: true });
    return () => element.removeEventListener("scroll", look);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: their number is what moves the end
  useLayoutEffect(() => {
    const element = list.current;
    if (element && isAtEnd.current) element.scrollTop = element.scrollHeight;
  }, [messages]);
  return list;
}
