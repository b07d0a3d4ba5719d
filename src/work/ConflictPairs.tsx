/*
 * Turns each conflict into a block with its sentence, links to the tasks, a note if there is one,
 * and the referee's part from ConflictCheck. Notes that aren't tied to one pair, and links for
 * agents whose model isn't declared, follow once below the blocks. Whether `reviewedTaskId` is set
 * decides both which tasks are linked and which surface ConflictCheck is told.
 */
import { useBoard } from "../board/useBoard.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { agentShortName } from "../drift/driftNotifications.js";
import { conflictSentence, type FileConflict } from "../drift/fileConflicts.js";
import { useConflictVerdicts } from "../drift/referee/conflictVerdicts.js";
import { hasHostedService } from "../lib/bridge.js";
import { useNow } from "../lib/useNow.js";
import { ConflictCheck, DeclareAgentLinks, useAutoRefereeGate } from "./ConflictChecks.js";
import { conflictNotes, otherSide } from "./sameFiles.js";

interface Props {
  conflicts: readonly FileConflict[];
  /** The task under review. Only the other task of each pair is then named and can be opened. */
  reviewedTaskId?: string;
  onOpen: (taskId: string) => void;
}

/**
 * Lists the pairs of tasks that changed the same files, each with the referee's verdict or the
 * reason why none was asked.
 */
export function ConflictPairs({ conflicts, reviewedTaskId, onOpen }: Props) {
  const kept = useConflictVerdicts();
  const profiles = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const gate = useAutoRefereeGate();
  const now = useNow();
  // For a pair of TASK-1 and TASK-2 this gives two links in the general list, but only "Open
  // TASK-2" while TASK-1 is under review.
  const othersOf = (conflict: FileConflict) =>
    reviewedTaskId === undefined ? conflict.sides : [otherSide(conflict, reviewedTaskId)];
  // Without a hosted service no conflicts are passed, so no pair gets a note on referees. The
  // blocks themselves are still listed from `conflicts`.
  const notes = conflictNotes(hasHostedService() ? conflicts : [], kept, {
    gate,
    profiles,
    now,
    ...(reviewedTaskId !== undefined && {
      // Spreading `false` adds nothing, so outside a review the option is absent instead of
      // undefined.
      nameOf: (conflict) => otherSide(conflict, reviewedTaskId).taskId,
    }),
  });
  return (
    <>
      {conflicts.map((conflict) => {
        const { headline, evidence, nextStep } = conflictSentence(conflict, agentShortName);
        const note = notes.byKey.get(conflict.key);
        return (
          <div key={conflict.key} className="stack">
            <p>
              <b>{headline}</b>
            </p>
            <p className="hint">
              {evidence} {nextStep}
            </p>
            <p className="line">
              <OpenLinks taskIds={othersOf(conflict).map(({ taskId }) => taskId)} onOpen={onOpen} />
            </p>
            {note && <p className="hint">{note}</p>}
            <ConflictCheck
              conflict={conflict}
              surface={reviewedTaskId === undefined ? "my-work" : "review"}
            />
          </div>
        );
      })}
      {notes.shared.map((note) => (
        <p key={note} className="hint">
          {note}
        </p>
      ))}
      <DeclareAgentLinks agents={notes.unknownAgents} />
    </>
  );
}

export function OpenLinks({
  taskIds,
  onOpen,
}: {
  taskIds: readonly string[];
  onOpen: (taskId: string) => void;
}) {
  // The ids are the keys, so one list must not name a task twice.
  return taskIds.map((taskId) => (
    <LinkButton key={taskId} onClick={() => onOpen(taskId)}>
      Open {taskId}
    </LinkButton>
  ));
}
