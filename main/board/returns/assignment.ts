/*
 * Decides whether a return found on the board may count for the task it names or must wait for the
 * operator. Reports are split off first and become evidence; other signals are compared with the
 * evaluated lane commands. That comparison works out the task's current state once, holds the
 * agent named in the text against the one the path gives, and then goes by the dispatch id if
 * there is one, otherwise by the lane. Each refusal is built by one helper, which returns a
 * changed copy, so the signal passed in stays as it was.
 */
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import {
  type AgentSignalRecord,
  NEEDS_OPERATOR,
  type ReportEvidenceRecord,
  type WithheldFields,
} from "../../../common/board/packet/returns.js";
import type { LaneCommandEvaluation } from "../lanes/laneAuthority.js";
import { reportEvidenceFromSignal } from "./signalRecord.js";

/**
 * Finds the assignment that a return answers. A return without one isn't dropped: it is recorded as
 * withheld, changes nothing, and waits for the operator.
 *
 * Any agent can write to any packet, so a dispatch id in a packet's signal block proves nothing.
 * Such a return is withheld on purpose, even if the id is right.
 */
export function classifyAgentSignalAssignment(
  signal: AgentSignalRecord,
  authority: LaneCommandEvaluation,
): AgentSignalRecord {
  // Without a valid evaluation there is nothing to compare with, so the signal passes unchanged,
  // as do the console's own acts. An unchanged result therefore doesn't prove that an assignment
  // was matched.
  if (!authority.valid || isConsoleAct(signal)) return signal;
  const task = currentStateOfTask(signal, authority);
  const pathAttributed = signal.agentAttribution !== "declared";
  const { declaredAgent } = signal;
  // Compared only if the agent wasn't taken from the text itself. A missing agent field passes,
  // and so do two spellings with the same slug. This has to come before both bindings, which don't
  // look for this contradiction again.
  if (pathAttributed && declaredAgent !== undefined && !sameAgent(declaredAgent, signal.agent)) {
    return withheld(signal, task, {
      mismatchReason: `Assignment attribution requires operator review: ${signal.sourcePath} is bound to ${signal.agent}, but its embedded agent field declared ${declaredAgent}. Path/operator attribution outranks agent prose. The return was recorded but was not accepted as a current-assignment return.`,
    });
  }
  return signal.dispatchId === undefined
    ? bindByLane(signal, authority, task)
    : bindByDispatch(signal, signal.dispatchId, authority, task);
}

/** The record to write for a signal that was found on the board. */
export function scannedSignalRecord(
  signal: AgentSignalRecord,
  authority: LaneCommandEvaluation,
): AgentSignalRecord | ReportEvidenceRecord {
  return signal.sourceKind === "report"
    ? reportEvidenceFromSignal(signal)
    : classifyAgentSignalAssignment(signal, authority);
}

interface TaskNow {
  /** A description of who works on the task. */
  assignedAgent: string;
  assignmentRecordId: string;
  /**
   * True as soon as the commands hold one operator_reassign for the task, whichever lane it
   * concerned. Both bindings demand more from then on.
   */
  reassigned: boolean;
}

function currentStateOfTask(
  { taskId, dispatchId }: AgentSignalRecord,
  { assignments, commands }: LaneCommandEvaluation,
): TaskNow {
  const current = [...assignments.values()].filter((assignment) => assignment.taskId === taskId);
  const newestReassign = commands.findLast(
    (command) => command.action === "operator_reassign" && command.taskId === taskId,
  );
  // Several agents can hold lanes of one task. With agents a and b, assignedAgent becomes "a, b",
  // and since neither assignment stands for the whole task, the record id falls back to the last
  // reassign, then to the signal's own dispatch id, then to "unresolved".
  const only = current.length === 1 ? current[0] : undefined;
  return {
    assignedAgent: current.map(({ agent }) => agent).join(", ") || "no current assignee",
    assignmentRecordId: only?.assignmentId ?? newestReassign?.id ?? dispatchId ?? "unresolved",
    reassigned: newestReassign !== undefined,
  };
}

function bindByDispatch(
  signal: AgentSignalRecord,
  dispatchId: string,
  { dispatches, assignments, former }: LaneCommandEvaluation,
  task: TaskNow,
): AgentSignalRecord {
  const { taskId, agent, agentAttribution } = signal;
  const dispatch = dispatches.get(dispatchId);
  // An unknown id gives undefined, which also differs from taskId, so one comparison covers a
  // missing dispatch and one of another task. The code below relies on dispatch being present.
  if (dispatch?.taskId !== taskId) {
    return withheld(signal, task, {
      mismatchReason: `Assignment-bound return requires operator review: dispatch_id ${dispatchId} does not name a validated dispatch for ${taskId}. The return was recorded but was not accepted as the current assignment.`,
    });
  }
  if (agentAttribution !== "declared" && !sameAgent(agent, dispatch.agent)) {
    return withheld(signal, task, {
      mismatchReason: `Assignment attribution requires operator review: the source path identifies ${agent}, while dispatch ${dispatchId} belongs to ${dispatch.agent}. The return was recorded but was not accepted as the current assignment.`,
    });
  }

  const current = assignments.get(dispatch.laneId);
  // The dispatch's own lane tells more exactly who holds the work than the task does. If a and b
  // both have lanes and the dispatch belongs to b's, the operator is shown b instead of "a, b".
  const ofLane = {
    assignedAgent: current?.agent ?? task.assignedAgent,
    assignmentRecordId: current?.assignmentId ?? task.assignmentRecordId,
  };
  // Stands before the comparison with the current assignment, so that even a matching id doesn't
  // get a self-declared agent accepted.
  if (agentAttribution === "declared") {
    const returningAgent = signal.declaredAgent ?? agent;
    return {
      ...withheld(signal, task, {
        ...ofLane,
        returningAgent,
        mismatchReason: `Self-declared assignment return requires operator review: self-declared agent ${returningAgent} cannot authenticate ownership of dispatch ${dispatchId} assigned to ${dispatch.agent}. A dispatch_id does not convert agent prose into assignment proof. The return was recorded but was not accepted as a current-assignment return.`,
      }),
      declaredAgent: returningAgent,
    };
  }
  // After a reassign, only manual_operator attribution gets past this point. Other returns end
  // here even if their dispatch is the lane's current assignment.
  if (task.reassigned && agentAttribution !== "manual_operator") {
    return withheld(signal, task, {
      ...ofLane,
      mismatchReason: `Filesystem assignment attribution requires operator review: the agent-writable ${signal.sourceKind} path cannot authenticate a current-assignment return after REASSIGN. Its path and embedded agent claim are routing evidence only; the return was recorded but was not accepted as assignment proof.`,
    });
  }
  // The only exit that accepts. The two agent names may differ in spelling while their slugs
  // agree, so the record takes the dispatch's spelling.
  if (current?.assignmentId === dispatchId) return { ...signal, agent: dispatch.agent };
  const moved = former.get(dispatch.laneId);
  if (moved) {
    return withheld(signal, task, {
      assignmentStatus: "former_assignee",
      returningAgent: dispatch.agent,
      assignedAgent: moved.assignedAgent,
      assignmentRecordId: moved.reassignRecordId,
      mismatchReason: `Former-assignee return requires operator review: ${dispatch.agent} returned ${taskId} from dispatch ${dispatchId} after REASSIGN placed the lane with ${moved.assignedAgent} (record ${moved.reassignRecordId}). The return was recorded but was not accepted as the current assignment epoch.`,
    });
  }
  // Left over when the lane has no former entry and its assignment isn't this dispatch, for
  // example when the return names d-1 while the lane is at d-2.
  return withheld(signal, task, {
    returningAgent: dispatch.agent,
    mismatchReason: `Stale assignment return requires operator review: dispatch ${dispatchId} is not the current assignment epoch for ${taskId}; the current epoch is ${task.assignmentRecordId}. The return was recorded but was not accepted.`,
  });
}

function bindByLane(
  signal: AgentSignalRecord,
  { dispatches, assignments, former }: LaneCommandEvaluation,
  task: TaskNow,
): AgentSignalRecord {
  const { taskId, agent } = signal;
  const laneId = laneControlId(taskId, agent);
  const moved = former.get(laneId);
  if (moved) {
    return withheld(signal, task, {
      assignmentStatus: "former_assignee",
      assignedAgent: moved.assignedAgent,
      assignmentRecordId: moved.reassignRecordId,
      mismatchReason: `Former-assignee return requires operator review: ${agent} returned ${taskId} after REASSIGN placed the lane with ${moved.assignedAgent} (record ${moved.reassignRecordId}). The return was recorded but was not accepted as the current assignee.`,
    });
  }
  // A task that was never reassigned lets a return without a dispatch id through, even if its lane
  // has no assignment.
  if (!task.reassigned) return signal;
  const assignmentId = assignments.get(laneId)?.assignmentId;
  const dispatched = assignmentId !== undefined && dispatches.has(assignmentId);
  if (signal.agentAttribution === "manual_operator" && dispatched) return signal;
  const why = assignmentId
    ? `the current assignment ${assignmentId} has not been bound to this return`
    : "the return source does not identify a current assignment";
  return withheld(signal, task, {
    assignmentRecordId: assignmentId ?? task.assignmentRecordId,
    mismatchReason: `Assignment-bound return requires operator review: ${why}. After REASSIGN, packet/report and reusable handoff returns must carry the current dispatch_id; inbox filenames bind their dispatch epoch, while manual-operator attribution must resolve to the current dispatched lane. The return was recorded but was not accepted.`,
  });
}

/**
 * The defaults say that the return came from the agent it names, and was compared with the task's
 * current assignment.
 */
function withheld(
  signal: AgentSignalRecord,
  { assignedAgent, assignmentRecordId }: TaskNow,
  fields: Partial<WithheldFields> & Pick<WithheldFields, "mismatchReason">,
): AgentSignalRecord {
  const returningAgent = fields.returningAgent ?? signal.agent;
  // The caller's fields come last, so they win over the defaults. The state that the agent
  // reported survives only in originalState, because state itself is replaced.
  return {
    ...signal,
    agent: returningAgent,
    state: NEEDS_OPERATOR,
    originalState: signal.state,
    assignmentStatus: "assignment_unbound",
    returningAgent,
    assignedAgent,
    assignmentRecordId,
    ...fields,
  };
}

function sameAgent(a: string, b: string): boolean {
  return safeAgentSlug(a) === safeAgentSlug(b);
}
