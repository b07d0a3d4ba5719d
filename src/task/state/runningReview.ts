/**
 * Whether a hosted review of a project is running. In a browser, any tab may be waiting for it. The
 * tab holds two locks of the browser meanwhile, which end with it.
 */
import { useEffect, useState } from "react";
import { MODEL_TIMEOUT_MS } from "../../../common/hosted/callHosted.js";
import { isWebShell } from "../../lib/bridge.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";
import { useProjectWork } from "../../project/projectWork.js";

type Project = Pick<ProjectRecord, "id" | "chat">;

const lockOf = (projectId: string) => `ostrand.hostedReview.${projectId}`;
/**
 * Other tabs wait for this lock, to learn that the review has ended. In the background they may be
 * slow to give it back, which must not delay the next review.
 */
const endLockOf = (projectId: string) => `${lockOf(projectId)}.end`;

/** Returns false, without running it, if another tab is waiting for a review of the project. */
export async function reviewInOneTab(
  projectId: string,
  review: () => Promise<void>,
): Promise<boolean> {
  const locks = isWebShell() ? navigator.locks : undefined;
  let isElsewhere = false;
  let running: Promise<void> | undefined;
  const run = () => {
    running ??= review();
    return running;
  };
  try {
    await locks?.request(lockOf(projectId), { ifAvailable: true }, async (lock) => {
      isElsewhere = lock === null;
      if (isElsewhere) return;
      locks.request(endLockOf(projectId), () => running).catch(() => {});
      await run();
    });
  } catch {
    // A browser that stores nothing has no locks either, and shares no tasks between its tabs.
  }
  if (isElsewhere) return false;
  await run();
  return true;
}

export function useIsReviewing({ id, chat }: Project): boolean {
  const isHere = useProjectWork(id, "hostedReview");
  const sent = newestAwaited(chat);
  const isAwaited = useIsAwaitedInTab(id, isWebShell() && !isHere ? sent : undefined);
  return isHere || isAwaited;
}

/** Of several messages that await an answer, only the newest can still get one. */
export function newestAwaited(chat: readonly ChatMessage[]): ChatMessage | undefined {
  return chat.findLast(({ awaitsAnswer }) => awaitsAnswer);
}

function useIsAwaitedInTab(projectId: string, sent: ChatMessage | undefined): boolean {
  const [lostId, setLostId] = useState<string>();
  const { id, at = "" } = sent ?? {};
  useEffect(() => {
    if (!id) return;
    const stop = new AbortController();
    const lose = () => {
      if (!stop.signal.aborted) setLostId(id);
    };
    if (navigator.locks) {
      const options = { mode: "shared", signal: stop.signal } as const;
      navigator.locks.request(endLockOf(projectId), options, lose).catch(lose);
      return () => stop.abort();
    }
    const timer = setTimeout(lose, Date.parse(at) + MODEL_TIMEOUT_MS - Date.now());
    return () => clearTimeout(timer);
  }, [projectId, id, at]);
  return id !== undefined && id !== lostId;
}
