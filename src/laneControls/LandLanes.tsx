/*
 * Renders the merge step for accepted work, lane by lane. A landing in the record becomes a
 * one-line result; otherwise Merge combines the dispatch pin, the lane's diff and the promotion
 * act to choose between nothing, a "nothing to merge" note and the merge controls. The promotion
 * and changes acts are looked up by board, task and lane, and that is how a merge that ended in
 * conflicts leads to the button that sends the work back.
 */
import { laneControlId } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { Button } from "../components/ui/Button.js";
import { laneTargetsForTask } from "../lanes/laneAssignments.js";
import { laneLandedAt } from "../lanes/laneRecords.js";
import { laneLabel } from "../lanes/laneTarget.js";
import { useLaneDiff } from "../lanes/useLaneDiff.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { readDraft, writeDraft } from "../lib/drafts.js";
import { timeAgo } from "../lib/times.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import { type LanePlace, useLaneAct, useLaneActsOfTask } from "./acts/laneActs.js";
import { draftPlace, laneDrafts } from "./acts/laneDrafts.js";
import { isMergeConflict } from "./acts/promotion.js";
import { HistoryNotes } from "./LaneChanges.js";
import { PromoteLane } from "./PromoteLane.js";
import { uncommittedNote } from "./UncommittedReturn.js";

interface Props {
  ops: OpsSnapshot;
  boardFolderPath: string;
  taskId: string;
  packetPath: string;
  onPromoted: () => void;
}

/** The merge of accepted work, once for each lane that has a copy. */
export function LandLanes({ ops, taskId, packetPath, ...rest }: Props) {
  const lanes = laneTargetsForTask(ops, taskId, packetPath);
  // The label is needed only to tell lanes apart, so a task with one lane gets null.
  return lanes.map(({ laneId, agentId }) => (
    <LandLane
      key={laneId}
      label={lanes.length > 1 ? laneLabel({ agentId, taskId }) : null}
      {...{ ops, taskId, agentId, ...rest }}
    />
  ));
}

/**
 * Reads only the snapshot and doesn't ask for a diff: one lane with a good dispatch pin and no
 * recorded landing is enough. Work merged by git alone can thus still count here, though Merge
 * would say there is nothing to merge.
 */
export function hasWorkToMerge(ops: OpsSnapshot, taskId: string, packetPath: string): boolean {
  return laneTargetsForTask(ops, taskId, packetPath).some(
    ({ agentId }) =>
      trustedDispatchPin(ops, taskId, agentId).ok && laneLandedAt(ops, taskId, agentId) === null,
  );
}

interface LaneProps extends Omit<Props, "packetPath"> {
  agentId: string;
  label?: string | null;
  disabled?: boolean;
}

/** Lets the operator merge one lane's work, or shows the result. */
export function LandLane({ label, ...lane }: LaneProps) {
  const { ops, boardFolderPath, taskId, agentId } = lane;
  const acts = useLaneActsOfTask(boardFolderPath, taskId);
  const laneId = laneControlId(taskId, agentId);
  // The result of a merge made in this window says more than the record does.
  const isTold = acts.some(({ name, place }) => name === "promotion" && place.lane === laneId);
  // While a promotion act exists for this lane, the recorded landing is ignored and Merge stays
  // mounted, so its answer doesn't vanish when a newer snapshot brings the landing.
  const landedAt = isTold ? null : laneLandedAt(ops, taskId, agentId);
  if (landedAt === null) return <Merge label={label} {...lane} />;
  return (
    <p className="verified">
      Landed — the work of {nameOnBoard(agentId, ops.agents)} was merged{" "}
      {timeAgo(landedAt, Date.now())} · chain-recorded
    </p>
  );
}

function Merge({ ops, label, ...lane }: LaneProps) {
  const { boardFolderPath, taskId, agentId } = lane;
  const { value: diff } = useLaneDiff({ ops, boardFolderPath, taskId, agentId });
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  const [promotion] = useLaneAct("promotion", place);
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!pin.ok) return null;
  // The diff can be missing, and then nothing is claimed. Undone files count as well: with no
  // changed files but one undone, the page goes on, so that HistoryNotes can explain it.
  if (!promotion && diff?.files.length === 0 && diff.undone.length === 0) {
    return <p className="muted">Nothing to merge — your branch has all of this work.</p>;
  }
  // The default repository may have changed since the copy was made.
  const repoPath = repositoryBesideCopy(pin.workspacePath) ?? readDefaultRepoPath();
  return (
    <div className="stack" data-testid="lane-merge">
      {label && <p className="measured muted">{label}</p>}
      {diff?.uncommitted && <p className="pending">{uncommittedNote}</p>}
      {promotion?.kind !== "answered" && diff && <HistoryNotes diff={diff} />}
      <PromoteLane {...lane} repoPath={repoPath} into={diff?.into ?? null} />
      <SendBackToMerge {...place} />
    </div>
  );
}

/**
 * Also the marker by which ask() finds that a draft already has the request, so both uses need the
 * same wording.
 */
const MERGE_REQUEST =
  "My branch changed the same lines meanwhile. Merge it into yours, so that what both sides meant holds.";

/**
 * Offered after git found conflicts: sends the work back to the agent, which then does the merge.
 */
function SendBackToMerge(place: LanePlace) {
  const [promotion] = useLaneAct("promotion", place);
  const [request, act] = useLaneAct("changes", place);
  if (request || !isMergeConflict(promotion)) return null;
  const ask = () => {
    const { changes } = laneDrafts;
    const written = readDraft(changes, draftPlace(place));
    if (!written.includes(MERGE_REQUEST)) {
      // A draft "Rename it." becomes that text, a blank line and the request. An empty draft is
      // dropped by the filter, which leaves the request alone. A second click adds nothing.
      writeDraft(changes, draftPlace(place), [written, MERGE_REQUEST].filter(Boolean).join("\n\n"));
    }
    act.set({ kind: "draft" });
  };
  return (
    <div>
      <Button kind="primary" onClick={ask}>
        Request changes
      </Button>
    </div>
  );
}
