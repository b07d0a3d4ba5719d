import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type {
  LatestLaneReturn,
  RecentDispatch,
  WithheldClaim,
} from "../../../common/board/opsSnapshot.js";
import {
  ASSIGNMENT_STATUSES,
  dispatchAnsweredBy,
  isProgressNote,
  reportedState,
  stateClaimedBy,
} from "../../../common/board/packet/returns.js";
import { agentsNextStep, returnWords } from "../../../common/board/packet/returnWords.js";
import { isPausedState, normalizeStateForRead } from "../../../common/board/packet/states.js";
import { addTo } from "../../../common/lib/groups.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { wordsOrAbsent } from "../../../common/lib/signalText.js";
import type { GuardRun } from "../../guard/guardActivity.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchLaneAgentId } from "../lanes/dispatchRecord.js";
import { authorsOfReturns } from "../returns/returnAuthors.js";

/**
 * The latest return of each open or recently dispatched lane, and when each recent run ended. Uses
 * the whole validated record: in a recent list, other lanes' returns could push one out, and an
 * outdated check would look up to date.
 */
export function laneReturnsOf(
  records: readonly BoardEventRecord[],
  dispatches: readonly RecentDispatch[],
  openLaneIds: Iterable<string> = [],
): { latestLaneReturns: LatestLaneReturn[]; runs: GuardRun[] } {
  const returns = returnsByLane(records);
  const dispatched = new Map<string, number[]>();
  for (const dispatch of dispatches) {
    if (dispatch.chainPosition !== undefined) {
      addTo(dispatched, laneIdOf(dispatch), dispatch.chainPosition);
    }
  }
  return {
    latestLaneReturns: [...new Set([...openLaneIds, ...dispatched.keys()])]
      .flatMap((laneId) => returns.get(laneId)?.at(-1) ?? [])
      .sort((a, b) => b.chainPosition - a.chainPosition),
    runs: dispatches.flatMap((dispatch) => {
      const laneId = laneIdOf(dispatch);
      return runOf(dispatch, dispatched.get(laneId) ?? [], returns.get(laneId) ?? []) ?? [];
    }),
  };
}

/** Each lane's returns, oldest first. */
const returnsByLane = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<string, LatestLaneReturn[]> => {
    const returns = new Map<string, LatestLaneReturn[]>();
    const dispatched = new Map<string, string>();
    /** What each agent has said since its dispatch, with the records that hold it, by their files. */
    const said = new Map<string, Map<unknown, string>>();
    const authorsOf = authorsOfReturns();
    records.forEach((record, index) => {
      const { type, taskId, id } = record;
      if (typeof taskId !== "string" || typeof id !== "string") return;
      if (type === "dispatch") {
        dispatched.set(laneControlId(taskId, dispatchLaneAgentId(record) ?? ""), id);
      }
      for (const agent of authorsOf(record)) {
        const laneId = laneControlId(taskId, agent);
        const withheld = withheldClaim(record);
        const state = reportedState(textOrAbsent(record.state), record.agentAttribution);
        const claimed = stateClaimedBy({ state, ...withheld }, dispatched.get(laneId));
        const isWork = claimed !== undefined && !isProgressNote(claimed);
        const words = {
          verdict: returnWords(wordsOrAbsent(record.verdict)),
          next: returnWords(agentsNextStep(wordsOrAbsent(record.next))),
          report: textOrAbsent(record.report),
        };
        const saying = JSON.stringify([laneId, dispatched.get(laneId), words]);
        const known = said.get(saying);
        // An agent that says the same again in the same file has returned once more.
        const copies = known && !known.has(record.sourcePath) ? known : new Map<unknown, string>();
        const earlierCopies = [...copies.values()];
        said.set(saying, copies.set(record.sourcePath, id));
        addTo(returns, laneId, {
          taskId,
          agent,
          eventId: id,
          ...(earlierCopies.length > 0 && { copies: earlierCopies }),
          chainPosition: index + 1,
          chainHash: record.chainHash,
          at: textOrAbsent(record.at),
          state,
          work: isWork
            ? { chainPosition: index + 1, chainHash: record.chainHash, state: claimed }
            : returns.get(laneId)?.at(-1)?.work,
          ...words,
          scopeNote: textOrAbsent(record.scopeNote),
          ...withheld,
        });
      }
    });
    return returns;
  },
);

/**
 * The place of the lane's newest return that says that the work is done, or 0. What came after `until`
 * doesn't count.
 */
export function finishedAt(
  records: readonly BoardEventRecord[],
  laneId: string,
  until = records.length,
): number {
  const finished = returnsByLane(records)
    .get(laneId)
    ?.findLast(
      ({ work }) =>
        work &&
        work.chainPosition <= until &&
        // What the operator pastes can begin with it and end with a question.
        records[work.chainPosition - 1]?.state !== "READY" &&
        !isPausedState(normalizeStateForRead(work.state)),
    );
  return finished?.work?.chainPosition ?? 0;
}

function withheldClaim(record: BoardEventRecord): Partial<WithheldClaim> {
  const assignmentStatus = ASSIGNMENT_STATUSES.find((known) => known === record.assignmentStatus);
  if (!assignmentStatus) return {};
  return {
    assignmentStatus,
    originalState: textOrAbsent(record.originalState),
    dispatchId: dispatchAnsweredBy({
      dispatchId: textOrAbsent(record.dispatchId),
      agent: textOrAbsent(record.agent),
      declaredAgent: textOrAbsent(record.declaredAgent),
      assignmentRecordId: textOrAbsent(record.assignmentRecordId),
    }),
  };
}

/** A run ends with the last return before the lane's next dispatch. */
function runOf(
  { id, chainPosition, pin }: RecentDispatch,
  dispatched: readonly number[],
  returns: readonly LatestLaneReturn[],
): GuardRun | undefined {
  const workspace = textOrAbsent(pin?.sandboxWorkspace);
  if (chainPosition === undefined || workspace === undefined) return undefined;
  const next = Math.min(...dispatched.filter((position) => position > chainPosition));
  const returned = returns.findLast((entry) => entry.chainPosition < next)?.chainPosition;
  return {
    dispatchId: id,
    dispatchPosition: chainPosition,
    workspace,
    ...(returned !== undefined && returned > chainPosition && { returnPosition: returned }),
  };
}

function laneIdOf({ taskId, agentId, agent }: RecentDispatch): string {
  return laneControlId(taskId, agentId ?? agent);
}
