/*
 * Turns agents' returns into changes to a project's canon. For each returned crew lane it looks up
 * the one signal that lane came from, then derives a thread operation and, if the verdict has
 * text, a state entry. The function is pure: it reads no clock and stores nothing, so times and
 * ids come from its inputs alone.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import { namesAgent } from "../../agents/assignee.js";
import { truncateWithEllipsis } from "../../lib/shortTexts.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";

/** A change to a canon that follows from an agent's return. */
export type CanonOperation =
  | { kind: "open-thread"; id: string; text: string; openedAt: string }
  | { kind: "resolve-thread"; id: string; resolvedAt: string }
  | { kind: "state"; id: string; label: string; detail: string; at: string };

type ReturnSignal = Pick<
  OpsSnapshot["recentSignals"][number],
  "taskId" | "at" | "agent" | "state" | "verdict"
>;

const VERDICT_CHARS = 200;

/** The ids are derived from the return, so processing it twice changes nothing. */
export function canonOpsFromSignals(
  projectId: string,
  crew: readonly CrewLaneStatus[],
  signals: readonly ReturnSignal[],
): CanonOperation[] {
  // Passed whole to namesAgent, which matches a signal's agent name against one id in view of all
  // the crew's ids.
  const crewIds = crew.map(({ id }) => id);
  return crew.flatMap(({ id: agentId, status, taskId, lastEventAt }) => {
    // Without a task or an event time a return can't be matched to a signal, so such a lane yields
    // no operations.
    if (status !== "returned" || !taskId || !lastEventAt) return [];
    // The time must be equal to the character, so an older return on the same task is not taken
    // for this one.
    const signal = signals.find(
      ({ taskId: task, at, agent }) =>
        task === taskId && at === lastEventAt && namesAgent(agent, agentId, crewIds),
    );
    if (!signal) return [];
    const { at, state, verdict = "" } = signal;
    // Holds no time, so a later return that isn't blocked resolves the same thread that a blocked
    // one opened.
    const threadId = `ct-${projectId}-${agentId}-${taskId}`;
    const operations: CanonOperation[] = [
      state.trim().toUpperCase() === "BLOCKED"
        ? {
            kind: "open-thread",
            id: threadId,
            text: `agent ${nameOnOpenBoard(agentId)} blocked on ${taskId}: ${verdict || state}`,
            openedAt: at,
          }
        : { kind: "resolve-thread", id: threadId, resolvedAt: at },
    ];
    // A verdict of spaces alone adds no state entry. The id here includes the time, so each return
    // keeps its own entry.
    if (verdict.trim()) {
      operations.push({
        kind: "state",
        id: `cs-${projectId}-${agentId}-${at}`,
        label: `agent ${nameOnOpenBoard(agentId)} returned`,
        detail: truncateWithEllipsis(verdict, VERDICT_CHARS),
        at,
      });
    }
    return operations;
  });
}
