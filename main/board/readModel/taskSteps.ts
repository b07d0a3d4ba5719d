/*
 * Turns a board's record into the list of steps that one task went through. `readTaskSteps` checks
 * the request, walks the record and hands the chained entries to `taskStepsOf`, then removes the
 * merge details that point to a repository other than an own one. `taskStepsOf` goes through the
 * entries once and in order, because whether a return is told depends on the steps added before
 * it.
 */
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { isProgressNote, reportedState } from "../../../common/board/packet/returns.js";
import { returnWords } from "../../../common/board/packet/returnWords.js";
import type { TaskStep } from "../../../common/board/taskSteps.js";
import { membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { requireString, wordsOrAbsent } from "../../../common/lib/signalText.js";
import { requireBoardPath } from "../../record/boardPathSafety.js";
import { eventPathOf } from "../../record/headRecords.js";
import { mayLookAt } from "../../record/ownOrders.js";
import { judgeFolder } from "../../repository/knownRepositories.js";
import { overrideCause } from "../acceptance/acceptGate.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { authorsOfReturns } from "../returns/returnAuthors.js";
import { eventTimesOf } from "./taskTimes.js";

/** Reads a task's steps, in the order of the record. There are none if it doesn't verify. */
export async function readTaskSteps(request: unknown): Promise<TaskStep[]> {
  const { boardFolderPath, taskId } = membersOf(request);
  const board = requireBoardPath(boardFolderPath, "readTaskSteps");
  const asked = requireString(taskId, "taskId");
  const { anchorValid, chained } = await walkWithSecondLook(eventPathOf(board));
  if (!anchorValid) return [];
  // The repository's path comes from the record, so it is judged before it is handed out. A merge
  // that fails keeps its place in the list and only loses its details.
  const steps = taskStepsOf(chained, asked).map(async (step) =>
    step.kind === "merge" && !(await isOwnRepository(board, step.merge?.repository))
      ? { ...step, merge: undefined }
      : step,
  );
  return await Promise.all(steps);
}

/** In any other, git would start what its settings name, also in the operator's terminal. */
async function isOwnRepository(board: string, folder = ""): Promise<boolean> {
  // The order matters: `judgeFolder` runs only for an absolute path that `mayLookAt` has allowed.
  // A merge without details has the folder "", which isn't absolute and ends here.
  return (
    path.isAbsolute(folder) && mayLookAt(board, folder) && (await judgeFolder(folder)) === "own"
  );
}

/** `records` are the validated ones. */
export function taskStepsOf(records: readonly BoardEventRecord[], taskId: string): TaskStep[] {
  const authorsOf = authorsOfReturns();
  const timeOf = eventTimesOf(records);
  const steps: TaskStep[] = [];
  /** The newest step that concerns each agent that got the task. */
  const newest = new Map<string, TaskStep>();
  // A step without an agent, such as a note, leaves `newest` as it was, so it doesn't separate two
  // equal returns.
  const add = (step: TaskStep) => {
    steps.push(step);
    if (step.agent !== undefined) newest.set(step.agent, step);
  };
  for (const record of records) {
    if (record.taskId !== taskId) continue;
    // Asked for each entry of the task in order, also where the result isn't used. Moved into the
    // `agent_signal` case, it would no longer see the other entries.
    const authors = authorsOf(record);
    const at = timeOf.get(record) ?? "";
    const agent = textOrAbsent(record.agent) && agentSlug(record.agent);
    switch (record.type) {
      case "dispatch":
        add({
          kind: "dispatch",
          at,
          agent: dispatchedAgent(record),
          dispatchId: textOrEmpty(record.id),
        });
        break;
      case "agent_signal": {
        const said = textOrEmpty(record.originalState ?? record.state);
        const state = reportedState(said, record.agentAttribution);
        const [author, another] = authors;
        // A return is told only if exactly one author is known for it. Progress notes are left
        // out.
        if (author === undefined || another !== undefined || isProgressNote(state)) break;
        const last = newest.get(author);
        const isUnfinished = state === "BLOCKED";
        // Agents often write the same return in two places.
        const isTold = last?.kind === "return" && last.isUnfinished === isUnfinished;
        // An agent without a step is told only while no agent has one, as when the entries begin
        // with a return. After codex was started, a return by an agent that never got the task is
        // dropped. BLOCKED followed by a finished return gives two steps, since `isUnfinished`
        // differs.
        if (!isTold && (last || newest.size === 0)) {
          const question = isUnfinished ? returnWords(wordsOrAbsent(record.verdict)) : undefined;
          add({ kind: "return", at, agent: author, isUnfinished, question });
        }
        break;
      }
      case "request_changes":
        add({ kind: "changes", at, agent, reason: textOrAbsent(record.reason) });
        break;
      case "operator_lane_command":
        // The same type of entry serves two purposes: with `toAgent` it moves the task, without it
        // it's a note to the agent.
        if (record.toAgent !== undefined) {
          const move: TaskStep = { kind: "move", at, agent: agentSlug(record.toAgent) };
          add(move);
          // The move also becomes the newest step of the agent that lost the task. Otherwise a
          // return it sends afterwards would be taken for a repetition of the one before the move.
          newest.set(agentSlug(record.fromAgent), move);
        } else {
          add({ kind: "note", at, to: agentSlug(record.agent), text: textOrEmpty(record.note) });
        }
        break;
      case "accept":
      case "accept_override": {
        const cause = overrideCause(record.gateReason);
        add({ kind: "accept", at, agent, override: record.type === "accept_override", cause });
        break;
      }
      case "promotion":
        add({ kind: "merge", at, agent, merge: mergeIn(record) });
        break;
    }
  }
  return steps;
}

function mergeIn({ repoPath, mergeCommit }: BoardEventRecord) {
  const [repository, commit] = [textOrEmpty(repoPath), textOrEmpty(mergeCommit)];
  // Only a full hash in lowercase is passed on, from 40 digits (SHA-1) to 64 (SHA-256). With a
  // short one such as "1a2b3c4", the merge is still a step but has no details.
  return /^[0-9a-f]{40,64}$/.test(commit) ? { repository, commit } : undefined;
}

function agentSlug(agent: unknown): string {
  return safeAgentSlug(textOrEmpty(agent));
}
