/*
 * Gathers, in one hook, the facts from which a project's page picks its status and next step. The
 * board's last read and the packet's state give the standing of the project's latest task. From
 * that standing follow the lane to act on, the next act and whether the work is accepted. Local
 * activity, such as a launch or a hosted review, is added from other hooks. When no current read
 * exists, the standing is still worked out, with null for the record and the runs.
 */
import { useMemo } from "react";
import { lanesWithNext, nextLane } from "../../../common/board/nextActs.js";
import { isAcceptedStage } from "../../../common/board/standing.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { useIsAskedFirst } from "../../boundaries/boundaryConfirm.js";
import { isJudgeable } from "../../laneControls/LaneVerdict.js";
import { useNextStep } from "../../laneControls/useNextStep.js";
import { overrideAcceptedTaskIds, overrideCauseOf } from "../../lanes/ledger/overrides.js";
import { lostReturns } from "../../lanes/lostReturns.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import { isWebShell } from "../../lib/bridge.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useProjects } from "../../project/projectsStore.js";
import { useProjectWork } from "../../project/projectWork.js";
import { latestTaskOf } from "../../project/tasksOfProject.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { endedCrewRuns } from "./laneRuns.js";
import type { MissionFacts } from "./missionStatus.js";
import { useIsReviewing } from "./runningReview.js";
import { useBoardRead } from "./taskPageStore.js";
import { useHostedReviewAccess } from "./useHostedReviewAccess.js";

/**
 * One shared object, so that lanes keep the same identity between renders while nothing has been
 * read.
 */
const NO_LANES = {};

/** What decides the next step with a project. */
export function useMissionFacts(project: ProjectRecord): MissionFacts {
  const read = useBoardRead(project);
  const lanes = read?.lanes ?? NO_LANES;
  // A project without a task goes on with an empty id instead of returning early, because React
  // needs the same hooks in every render.
  const taskId = latestTaskOf(project) ?? "";
  const packet = useBoard((board) => board.packetsById.get(taskId));
  const state = packet?.state ?? "UNKNOWN";
  const standing = standingOnBoard({
    ops: read?.ops ?? null,
    taskId,
    state,
    runs: read?.runs ?? null,
  });
  // The same object is compared by identity below, which leaves this lane's agent out of
  // alsoToRun.
  const lane = nextLane(standing);
  const { ops = null, boardFolderPath = null } = read ?? {};
  const { next } = useNextStep({ ops, boardFolderPath, taskId, lane });
  // The act from useNextStep has priority. The standing's first act fills in when there is none,
  // and nextAct is undefined if both are missing.
  const nextAct = next ?? standing.acts[0];
  const isSetAside = nextAct === "unpark" || nextAct === "unblock";
  const isLaunching = useProjectWork(project.id, "dispatch");
  const isReviewing = useIsReviewing(project);
  // While the operator is still being asked about the hosted review, isReviewing is reported as
  // false.
  const isReviewAsked = useIsAskedFirst("hosted-review");
  // Worked out again only when another ops object arrives, not on each render.
  const overridden = useMemo(() => overrideAcceptedTaskIds(ops), [ops]);
  const isTaken = isAcceptedStage(standing.stage);
  // Some values below call hooks themselves, so a return placed before this object would change
  // the order of hooks between renders.
  return {
    project,
    lanes,
    taken: isTaken
      ? {
          ...{ taskId, standing, withOverride: overridden.has(taskId) },
          overrideCause: overrideCauseOf(ops, taskId),
        }
      : null,
    alsoToRun: lanesWithNext(standing, "run", "runAgain", "handOver")
      .filter((other) => other !== lane)
      .map(({ agent }) => agentDisplayName(agent)),
    nextAgent: lane?.agent,
    // What came back after a merge can be answered, but nothing waits for that.
    nextAct: standing.stage === "merged" && nextAct === "requestChanges" ? undefined : nextAct,
    setAside: isSetAside && packet ? { taskId, packetPath: packet.filePath, ...standing } : null,
    isAsked: standing.lanes.some(({ asksOperator }) => asksOperator),
    judgedLanes: standing.lanes.filter(isJudgeable).map(({ laneId }) => laneId),
    lostReturns: lostReturns(ops)(taskId, standing),
    endedRuns: endedCrewRuns(project, lanes, useBoardRuns()),
    isLaunching,
    isReviewing: isReviewing && !isReviewAsked,
    isSaved: useProjects(({ unsaved }) => unsaved === null),
    web: isWebShell(),
    hostedReview: useHostedReviewAccess(),
  };
}
