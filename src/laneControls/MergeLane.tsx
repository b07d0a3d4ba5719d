/*
 * Decides what the page shows about merging one agent's lane. MergeAccepted lets a lane through
 * once it can be merged or has been, MergeLane then chooses between a note on uncommitted work,
 * the merge itself and its recorded result, and Merge weighs the board against a diff read from
 * git. The phase of the merge is shared state, stored under board folder, task and lane:
 * PromoteLane changes it, and the parts here read it by the same place instead of getting it as a
 * prop. The board comes in as a prop, so onPromoted has to bring a newer one.
 */
import { laneControlId } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  type LaneStanding,
  lacksCommit,
  laneOf,
  type Stage,
  type TaskStanding,
} from "../../common/board/standing.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { acceptedWork } from "../lanes/acceptedWork.js";
import { isLaneRecordFor } from "../lanes/laneRecords.js";
import { mergeObstacle, nothingToMerge, uncommittedNote } from "../lanes/mergeObstacle.js";
import { useLaneDiff } from "../lanes/useLaneDiff.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { escapedName } from "../lib/fileNames.js";
import { timeAgo } from "../lib/times.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import { askForChanges } from "./acts/askForChanges.js";
import { type LanePlace, phaseOn, useLaneAct, useLaneActsOfTask } from "./acts/laneActs.js";
import { isMergeConflict } from "./acts/mergeLane.js";
import { AlreadyMerged, FinishedWork, RepositoryAway, WayToBranch } from "./HandMerge.js";
import { HistoryNotes } from "./LaneChanges.js";
import { PromoteLane } from "./PromoteLane.js";

interface LaneProps {
  ops: OpsSnapshot;
  boardFolderPath: string;
  taskId: string;
  agentId: string;
  standing: TaskStanding;
  /**
   * Reaches the buttons of PromoteLane. The offers to request changes don't heed it.
   */
  disabled?: boolean;
  /**
   * Passed on to the merge and to the notes of a merge by hand. It also runs when the diff shows
   * that nothing of the accepted work is left to merge.
   */
  onPromoted: () => void;
}

/** The merge of one lane's work, if the operator accepted it. */
export function MergeAccepted(lane: LaneProps) {
  // Undefined if the standing has no lane for this agent, and then nothing is shown.
  const own = laneOf(lane.standing, lane.agentId);
  const isAccepted = own?.stage === "merged" || own?.acts.includes("merge");
  return isAccepted && <MergeLane {...lane} />;
}

/** Lets the operator merge one lane's work, or shows the result. */
export function MergeLane({ standing, ...lane }: LaneProps) {
  const { ops, boardFolderPath, taskId, agentId } = lane;
  const own = laneOf(standing, agentId);
  const acts = useLaneActsOfTask(boardFolderPath, taskId);
  const merge = phaseOn(acts, "merge", laneControlId(taskId, agentId));
  // The result of a merge made in this window says more than the record does. A question doesn't.
  const isTold = merge !== undefined && merge.kind !== "draft";
  // The last matching entry counts, so work that was merged more than once shows the time of its
  // last record.
  const recorded = ops.promotions.findLast((entry) => isLaneRecordFor(entry, taskId, agentId));
  // Comes before the other cases, because a merge takes commits and this work has none to take.
  if (own && lacksCommit(own)) return <p className="pending">{uncommittedNote}</p>;
  // With the stage "merged" and the phase "answered", Merge stays, so that its result can be read.
  // With a "draft" left over from before, the record or the finished state is shown instead.
  if (own?.stage !== "merged" || isTold) return <Merge own={own} {...lane} />;
  // The work is in the branch, but no promotion of this lane is recorded, so there is no time to
  // give.
  if (!recorded) return <FinishedWork {...{ ops, taskId }} />;
  return <Landed own={own} at={recorded.at} {...lane} />;
}

interface LandedProps extends Omit<LaneProps, "standing"> {
  own: LaneStanding;
  at: string;
}

function Landed({ own, at, ops, ...lane }: LandedProps) {
  const { boardFolderPath, taskId, agentId } = lane;
  // Read even after the merge, because edits that were never committed in the copy weren't part of
  // it.
  const { value: diff } = useLaneDiff({ ops, ...lane });
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  return (
    <div className="stack">
      <p className="verified">
        Landed — the work of {nameOnBoard(agentId, ops.agents)} was merged {timeAgo(at, Date.now())}{" "}
        · chain-recorded
      </p>
      {diff?.uncommitted && <LeftOut {...{ diff, place }} canCommit={!own.isCommitRefused} />}
    </div>
  );
}

/**
 * Stages at which the agent hasn't returned anything. For these Merge stays silent, as "nothing to
 * merge" would sound like a result.
 */
const NOTHING_YET: ReadonlySet<Stage> = new Set<Stage>(["new", "given", "working", "ended"]);

interface MergeProps extends Omit<LaneProps, "standing"> {
  own: LaneStanding | undefined;
}

function Merge({ ops, own, ...lane }: MergeProps) {
  const { boardFolderPath, taskId, agentId } = lane;
  const read = useLaneDiff({ ops, boardFolderPath, taskId, agentId });
  const { value: diff, reading } = read;
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  const [phase, merge] = useLaneAct("merge", place);
  // The first act is the next step. It makes the merge the primary button, and turning true it
  // clears an old refusal.
  const isNext = own?.acts[0] === "merge";
  // Why an earlier merge was refused says nothing about work that was checked again.
  useEffectOnTurn(isNext, () => {
    // Only a draft with a problem is dropped. An open question, a running merge and an answer stay
    // as they are.
    if (phase?.kind === "draft" && phase.problem !== undefined) merge.set(undefined);
  });
  // He may have changed branch since, also while he was asked.
  useEffectOnTurn(phase?.kind === "draft", read.refresh);
  // True if the agent's report is all that the lane would bring.
  const isReportLeft = own && mergeObstacle(ops, taskId, own, read) === "onlyReport";
  const accepted = own?.stage === "accepted" ? acceptedWork(ops, taskId) : undefined;
  const fate = accepted?.fate;
  // A lone report counts as empty: one file is left and one is allowed. Two files, or one that
  // isn't the report, leave something to merge. While the diff is still undefined, both
  // comparisons fail and nothing counts as merged.
  const isEmpty = diff?.undone.length === 0 && diff.files.length === (isReportLeft ? 1 : 0);
  // An open phase keeps its controls even if the diff is empty. Work whose fate is "offBranch"
  // isn't done either, because the way to the branch has to be shown.
  const isAllMerged = isEmpty && !phase && fate?.kind !== "offBranch";
  // He merged it by hand, and the board was read before that.
  useEffectOnTurn(isAllMerged && accepted !== undefined, lane.onPromoted);
  const pin = trustedDispatchPin(ops, taskId, agentId);
  // Without a pin that holds, neither branch nor copy is known. The return stands below the hooks,
  // which have to run in the same order on every render.
  if (!pin.ok) return null;
  // The default repository may have changed since the copy was made.
  const repoPath = repositoryBesideCopy(pin.workspacePath) ?? readDefaultRepoPath(place);
  // Tested before the diff is used, since there is no repository to merge into at present.
  if (accepted && fate?.kind === "repositoryAway") {
    return (
      <RepositoryAway
        {...{ boardFolderPath, taskId, agentId, accepted, repoPath }}
        branch={pin.branch}
        onNoted={lane.onPromoted}
      />
    );
  }
  // Held back while the diff is being read, so that it doesn't speak from an old one. It stands
  // alone if everything is merged, and otherwise below the merge button until a phase begins.
  const already = accepted && !reading && (
    <AlreadyMerged
      {...{ boardFolderPath, taskId, agentId, accepted, diff }}
      onNoted={lane.onPromoted}
    />
  );
  if (isAllMerged) {
    if (accepted) return already;
    // Its agent hasn't returned any work.
    if (own && NOTHING_YET.has(own.stage)) return null;
    return <p className="muted">{nothingToMerge(isReportLeft)}</p>;
  }
  // The branch goes on as null after a failed reading, so that the question doesn't name one that
  // may have changed. An answered merge hides the notes on history, which spoke of the merge to
  // come.
  return (
    <div className="stack" data-testid="lane-merge">
      {diff?.uncommitted && <LeftOut {...{ diff, place }} canCommit={!own?.isCommitRefused} />}
      {phase?.kind !== "answered" && diff && <HistoryNotes diff={diff} />}
      {accepted && fate?.kind === "offBranch" && (
        <WayToBranch {...{ accepted, repoPath }} way={fate.way} branch={pin.branch} />
      )}
      <PromoteLane
        {...lane}
        repoPath={repoPath}
        branch={pin.branch}
        into={read.error === null ? diff?.into : null}
        isNext={isNext}
      />
      {!phase && already}
      {own?.acts.includes("requestChanges") && <SendBackRefused place={place} />}
    </div>
  );
}

interface LeftOutProps {
  diff: LaneDiff;
  place: LanePlace;
  /** Git hasn't refused its agent a commit. */
  canCommit: boolean;
}

/** Perhaps the operator has edited it himself while he read it there. */
function LeftOut({ diff, place, canCommit }: LeftOutProps) {
  const { uncommittedFiles: files, unpushed } = diff;
  // Once changes are being requested, the offer below goes away, so that it can't be sent twice.
  const [request] = useLaneAct("changes", place);
  const it = files.length === 1 ? "it" : "them";
  return (
    <p className="pending">
      {uncommittedNote} That is {namesInWords(files.map(escapedName))}.
      {/* A submodule's commits have to be pushed first. */}
      {canCommit && !request && unpushed.length === 0 && (
        <>
          {" "}
          If you want {it},{" "}
          <LinkButton onClick={() => askForChanges(place)}>request changes</LinkButton>, and its
          agent commits {it}.
        </>
      )}
    </p>
  );
}

/** Offered after a refused merge, because often the agent has to do more work first. */
function SendBackRefused({ place }: { place: LanePlace }) {
  const [phase] = useLaneAct("merge", place);
  const [request] = useLaneAct("changes", place);
  // Needs a refusal to answer: a question without a problem, a running merge and an answer all
  // show nothing.
  if (request || phase?.kind !== "draft" || phase.problem === undefined) return null;
  // Such a refusal asks the operator to do something first, for example to commit his own edits,
  // so the agent can't help.
  if (phase.isNotReady) return null;
  return (
    <div>
      <Button
        kind={isMergeConflict(phase) ? "primary" : "plain"}
        onClick={() => askForChanges(place)}
      >
        Request changes
      </Button>
    </div>
  );
}
