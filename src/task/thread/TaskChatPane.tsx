import { memo, useLayoutEffect, useRef } from "react";
import type { Artifact } from "../artifacts/artifact.js";
import { useTaskPageStore } from "../page/taskPageStore.js";
import { taskPlaces } from "../places.js";
import type { ChatMessage, ProjectRecord } from "../projectRecord.js";
import { ThreadMessage } from "./ThreadMessage.js";
import { ThreadReply } from "./ThreadReply.js";
import "./thread.css";

/** The conversation of a project, and where the operator adds to it. */
export function TaskChatPane({ project }: { project: ProjectRecord }) {
  return (
    <section className="thread" aria-label="Task thread">
      <Messages chat={project.chat} />
      <ThreadReply projectId={project.id} />
    </section>
  );
}

const Messages = memo(function Messages({ chat }: { chat: readonly ChatMessage[] }) {
  const list = useFollowedEnd(chat.length);
  const page = useTaskPageStore();
  const openArtifact = useRef(({ id }: Artifact) =>
    page.setState({ openArtifactId: id, isComparing: false }),
  ).current;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls is scrolled by keys too
    <ol ref={list} tabIndex={0} aria-label="Messages">
      {chat.map((message) => (
        <ThreadMessage
          key={message.id}
          message={message}
          onOpenArtifact={taskPlaces.ArtifactCanvas && openArtifact}
          onChip={() => {}}
          chipsClosed={undefined}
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
