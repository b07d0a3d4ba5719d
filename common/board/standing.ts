import type { AgentProfile } from "../agents/agents.js";
import { addTo } from "../lib/groups.js";
import { followsDispatch, isLiveStatus, type RunRecord } from "../runs/runs.js";
import { type LaneAssignment, laneControlId, safeAgentSlug } from "./lanes.js";
import type { AcceptedFate, AcceptedTask, LatestLaneReturn, OpsSnapshot } from "./opsSnapshot.js";
import { filesSeenChanged, isProgressNote } from "./packet/returns.js";
import {
  acceptedStates,
  isParkedState,
  normalizeStateForRead,
  type PacketState,
  RETURN_ON_TABLE_STATES,
  type StateRead,
  TRANSITION_MAP,
  UNPROVEN_ACCEPT_STATE,
} from "./packet/states.js";

/**
 * How a task stands, and what the operator can do next. Every page, the main process and the tool
 * server ask here. A lane is one agent's work on the task.
 */

/** Sorted: a task is in the first of these stages that one of its lanes is in. */
const STAGES = [
  /** Its agent works, or its run waits for its turn. */
  "working",
  /** The operator accepted this work, and his branch lacks it. */
  "accepted",
  /** It waits for his verdict. */
  "returned",
  /** Its agent ran, and can't or didn't finish the work. */
  "ended",
  /** Its agent has instructions and hasn't run since. */
  "given",
  /** Nobody has instructions. */
  "new",
  /** He accepted it, and there is nothing to merge, as far as anybody can tell. */
  "merged",
  /** He accepted the work of another agent, and nothing has come to or from this one since. */
  "notChosen",
] as const;
export type Stage = (typeof STAGES)[number];

/** Whether the operator accepted this work, merged or not. */
export function isAcceptedStage(stage: Stage | undefined): boolean {
  return stage === "accepted" || stage === "merged";
}

/** He accepted the work although some of it isn't committed, so a merge can't bring it. */
export function lacksCommit({ stage, acts }: Pick<LaneStanding, "stage" | "acts">): boolean {
  return stage === "accepted" && acts[0] === "requestChanges";
}

export type StandingAct =
  /** Write instructions for the agent, and make its copy. */
  | "start"
  | "run"
  | "runAgain"
  /** For an agent that Ostrand can't run: the operator gives it the instructions himself. */
  | "handOver"
  | "checks"
  | "accept"
  | "requestChanges"
  | "merge"
  | "unpark"
  | "unblock"
  | "release";

/** What can be done with returned work. */
export type ReturnAct = Extract<StandingAct, "checks" | "accept" | "requestChanges">;

export interface LaneStanding {
  /** The agent's slug. */
  agent: string;
  laneId: string;
  stage: Stage;
  /** The State that an act on this lane starts from. */
  state: StateRead;
  /** What is possible now, the next step first. */
  acts: readonly StandingAct[];
  /** The State that its return claims, until newer instructions answer it. */
  returned: StateRead | undefined;
  /** The operator asked for changes, and the agent hasn't returned its work since. */
  isSentBack: boolean;
  /** Git refused the agent's own commit, so that only the operator can make it. */
  isCommitRefused: boolean;
  /** The operator accepted this work, and its agent has worked on it since. */
  isAcceptOutdated: boolean;
  /** Its agent returned that it can't go on, and the operator hasn't answered. */
  asksOperator?: true;
  /** It stopped to ask, or ended without a return, so that he can answer it. */
  awaitsAnswer?: true;
  /** The newest run of its instructions failed. */
  hasFailedRun?: true;
  /** Its merged work can be sent back. Nothing waits for that, so it isn't among the acts. */
  isReopenable?: true;
  /**
   * Its agent returned after the operator had accepted another one's work. That waits for him only
   * until he has opened it.
   */
  lateReturn?: LateReturn;
}

interface LateReturn {
  /** The hash of its record. */
  hash: string;
  isOpened: boolean;
}

export interface TaskStanding {
  stage: Stage;
  /** The packet's State, corrected by the record. */
  state: StateRead;
  /** The State of a parked or blocked task once it goes on. */
  resumedState: PacketState;
  /** What is possible now on any lane that waits for something, the next step first. */
  acts: readonly StandingAct[];
  /** What is possible for an agent that has no lane on this task. */
  actsOfOthers: readonly StandingAct[];
  /** The slugs of the agents from which the operator took it. It can only be moved back to them. */
  formerAgents: readonly string[];
  /** The slugs of the agents that he holds. */
  heldAgents: readonly string[];
  /**
   * In the order of their stages, and within each stage the one with the latest news first. Late
   * returns that the operator has opened come last, and don't decide how the task stands.
   */
  lanes: readonly LaneStanding[];
}

/** The part of a snapshot that decides. The main process takes the same from the record. */
export type StandingRecord = Pick<
  OpsSnapshot,
  | "laneControlIntegrity"
  | "laneAssignments"
  | "formerAssignees"
  | "heldLanes"
  | "openLaneDispatches"
  | "latestLaneReturns"
  | "acceptedTasks"
  | "outdatedAccepts"
  | "promotions"
  | "changeRequests"
  | "pausedTasks"
  | "openedReturns"
> & {
  eventChain: Pick<OpsSnapshot["eventChain"], "status">;
  agents?: readonly Pick<AgentProfile, "id" | "hasManagedRun">[];
};

/** What the record says about one task. */
export interface TaskFacts {
  /** If the record can't be trusted, the State stands as written and nothing can be done. */
  isVerified: boolean;
  accepted: AcceptedTask | undefined;
  lanes: readonly LaneFacts[];
  formerAgents?: readonly string[] | undefined;
  heldAgents?: readonly string[] | undefined;
  /** The State from before the task was parked or blocked, if that act noted it. */
  pausedState?: StateRead | undefined;
}

interface LaneFacts extends Pick<LaneAssignment, "agent" | "laneId" | "assignedAt" | "isOthers"> {
  /** Missing while the agent has no instructions, as after a reassignment. */
  dispatchId: string | undefined;
  /** These instructions came with a copy of the repository. */
  hasCopy: boolean;
  canRun: boolean;
  isHeld: boolean;
  /** The place of the newest instructions or return. */
  position: number;
  /** The newest return, whether or not newer instructions have answered it. */
  lastReturn: LatestLaneReturn["work"];
  /** What it claims, if nothing has answered it. */
  returned: StateRead | undefined;
  /** What it returned after the operator had accepted work on the task, or merged this one. */
  lateReturn: LateReturn | undefined;
  /** Its agent got the task after that, or has returned something since. Or the accept chose nothing. */
  goesOnAfterAccept: boolean;
  isSentBack: boolean;
  isAcceptOutdated: boolean;
  /** Its branch has something that the operator's lacks, as far as git was asked. */
  isMergeable: boolean;
  /** The operator asked for changes, and no instructions say so yet. */
  lacksInstructions: boolean;
  /** The packet's State can't be another agent's, from which the operator took the task. */
  ownsState: boolean;
}

type FactsOfTask = (taskId: string) => TaskFacts;

const unverified: FactsOfTask = () => ({ isVerified: false, accepted: undefined, lanes: [] });
const sorted = new WeakMap<StandingRecord, FactsOfTask>();

/** Sorts a snapshot by task, once for all questions about it. Nothing is known before it is read. */
export function factsByTask(record: StandingRecord | null): FactsOfTask {
  if (!record) return unverified;
  const known = sorted.get(record) ?? sortByTask(record);
  sorted.set(record, known);
  return known;
}

function sortByTask(record: StandingRecord): FactsOfTask {
  if (record.eventChain.status !== "verified") return unverified;
  const isVerified = record.laneControlIntegrity === "verified";
  const accepted = new Map(record.acceptedTasks.map((task) => [task.taskId, task]));
  const outdated = new Map(record.outdatedAccepts.map((task) => [task.taskId, task]));
  const held = new Set(record.heldLanes.map(({ laneId }) => laneId));
  const returns = new Map(
    record.latestLaneReturns.map((entry) => [laneControlId(entry.taskId, entry.agent), entry]),
  );
  const copies = new Set(
    record.openLaneDispatches.flatMap(({ id, pin }) => (pin?.sandboxWorkspace ? id : [])),
  );
  const withoutRuns = new Set(
    record.agents?.flatMap(({ id, hasManagedRun }) => (hasManagedRun ? [] : safeAgentSlug(id))),
  );
  const requests = byTask(record.changeRequests);
  const merges = new Map(
    record.promotions.map(({ taskId, agent, chainPosition }) => [
      laneControlId(taskId, agent),
      chainPosition,
    ]),
  );
  const opened = new Set(record.openedReturns);
  const paused = new Map(record.pausedTasks.map(({ taskId, resumes }) => [taskId, resumes]));

  const laneFacts = (lane: LaneAssignment): LaneFacts => {
    const { taskId, laneId, assignmentId, assignedAt, chainPosition: givenAt } = lane;
    const agent = safeAgentSlug(lane.agent);
    const isGiven = assignmentId !== lane.reassignRecordId;
    const sentBack = requests
      .get(taskId)
      ?.findLast((request) => !request.agent || safeAgentSlug(request.agent) === agent);
    const sentBackAt = sentBack?.chainPosition ?? 0;
    const said = returns.get(laneId);
    const lastReturn = said?.work;
    const isNote = isProgressNote(said?.originalState ?? said?.state ?? "");
    const saidAt = said && !isNote ? said.chainPosition : 0;
    const returnedAt = lastReturn?.chainPosition ?? 0;
    const mergedAt = merges.get(laneId) ?? 0;
    const answeredAt = Math.max(givenAt, sentBackAt, mergedAt);
    const accept = accepted.get(taskId);
    const settledAt = Math.max(accept?.chainPosition ?? Infinity, mergedAt);
    const position = Math.max(givenAt, returnedAt);
    const isOpen = isGiven && returnedAt > answeredAt;
    // He accepted only what another agent had said, such as a review of this work.
    const heardAt = accept?.heardAt?.findLast((heard) => isAcceptOf(heard, agent))?.chainPosition;
    const isStillToJudge =
      accept?.choosesNothing === true &&
      position > Math.max(mergedAt, accept.mergedAt ?? 0, heardAt ?? 0) &&
      (filesSeenChanged(said?.scopeNote) ?? 0) > 0;
    return {
      ...{ agent, laneId, assignedAt, lastReturn, position },
      dispatchId: isGiven ? assignmentId : undefined,
      hasCopy: copies.has(assignmentId),
      canRun: !withoutRuns.has(agent),
      isHeld: held.has(laneId),
      returned: isOpen ? normalizeStateForRead(lastReturn?.state) : undefined,
      lateReturn:
        lastReturn && returnedAt > settledAt
          ? {
              hash: lastReturn.chainHash,
              isOpened: isOpen && !isStillToJudge && opened.has(lastReturn.chainHash),
            }
          : undefined,
      goesOnAfterAccept: position > settledAt || isStillToJudge,
      isSentBack: returnedAt > 0 && sentBackAt > returnedAt,
      isAcceptOutdated: isAcceptOf(outdated.get(taskId), agent),
      isMergeable: accept?.fate.kind !== "uncommitted",
      lacksInstructions: !isGiven || sentBackAt > givenAt,
      ...(lane.isOthers && { isOthers: true }),
      ownsState: lane.reassignRecordId === undefined || saidAt > Math.max(givenAt, sentBackAt),
    };
  };
  const lanes = byTask(record.laneAssignments);
  const former = byTask(record.formerAssignees);
  const heldOn = byTask(record.heldLanes);
  return (taskId) => ({
    isVerified,
    accepted: accepted.get(taskId),
    lanes: lanes.get(taskId)?.map(laneFacts) ?? [],
    formerAgents: former.get(taskId)?.map(({ formerAgent }) => safeAgentSlug(formerAgent)),
    heldAgents: heldOn.get(taskId)?.map(({ agent }) => safeAgentSlug(agent)),
    pausedState: paused.get(taskId),
  });
}

/** An accept that names no agent is about each of them. */
export function isAcceptOf(
  accepted: Pick<AcceptedTask, "agent"> | undefined,
  agent: string,
): boolean {
  if (accepted === undefined) return false;
  return accepted.agent === undefined || safeAgentSlug(accepted.agent) === safeAgentSlug(agent);
}

function byTask<Entry extends { taskId: string }>(
  entries: readonly Entry[],
): ReadonlyMap<string, readonly Entry[]> {
  const tasks = new Map<string, Entry[]>();
  for (const entry of entries) addTo(tasks, entry.taskId, entry);
  return tasks;
}

export type ReturnStep = (
  agent: string,
  isCommitRefused: boolean,
  isAccepted: boolean,
) => ReturnAct;

/** What only this computer knows, and nobody may need. */
export interface Observed {
  /** The runs of this task, the newest first. */
  runs?: readonly Pick<
    RunRecord,
    "agent" | "status" | "startedAt" | "dispatchId" | "commitRefused"
  >[];
  /** The agent that has lately reported that it is working. */
  reporting?: string | undefined;
  /**
   * The next step with an agent's return. By default, its checks. Accepted work needs them only if
   * its agent has worked on it since they ran.
   */
  returnStep?: ReturnStep | undefined;
}

/** `state` is the one in the packet. */
export function taskStanding(
  state: StateRead,
  facts: TaskFacts,
  observed: Observed = {},
): TaskStanding {
  const setAside = SET_ASIDE.has(state) ? state : undefined;
  const written = (setAside && facts.pausedState) ?? state;
  const task = { written, setAside, facts: withStateAsReturn(written, facts, observed) };
  const decisive = task.facts.lanes.filter(({ lateReturn }) => !lateReturn?.isOpened);
  const recorded = firstOf(decisive.map((lane) => recordedStage(lane, task)));
  const recordStage = recorded ?? stageOfState(task);
  const lanes = task.facts.lanes
    .toSorted((a, b) => b.position - a.position)
    .map((lane) => laneStanding(lane, task, observed))
    .sort((a, b) => orderOf(a) - orderOf(b));
  const waiting = lanes.filter(({ lateReturn }) => !lateReturn?.isOpened);
  const stage = waiting[0]?.stage ?? observedStage(observed.runs ?? [], recordStage, observed);
  const actsOfOthers = facts.isVerified ? actsWithoutLane(task) : [];
  const acts = lanes.length > 0 ? waiting.flatMap((lane) => lane.acts) : actsOfOthers;
  return {
    stage,
    state: stateOf(recordStage, task),
    resumedState: STATES[recordStage].usual,
    acts: stage === "working" && lanes.length === 0 ? [] : [...new Set(acts)],
    actsOfOthers,
    formerAgents: facts.formerAgents ?? [],
    heldAgents: facts.heldAgents ?? [],
    lanes,
  };
}

function orderOf({ stage, lateReturn }: LaneStanding): number {
  return lateReturn?.isOpened ? STAGES.length : STAGES.indexOf(stage);
}

export function laneOf({ lanes }: TaskStanding, agent: string): LaneStanding | undefined {
  return lanes.find((lane) => lane.agent === safeAgentSlug(agent));
}

/** Whether the operator has to take the lane up again before anything else can be done with it. */
export function isSetAside({ acts: [next] }: Pick<LaneStanding, "acts">): boolean {
  return next === "release" || next === "unpark" || next === "unblock";
}

/** What is possible now for one agent, which may have no lane on the task yet. */
export function actsFor(task: TaskStanding, agent: string): readonly StandingAct[] {
  const lane = laneOf(task, agent);
  if (lane) return lane.acts;
  if (task.formerAgents.includes(safeAgentSlug(agent))) return [];
  const isHeld = task.heldAgents.includes(safeAgentSlug(agent));
  return task.actsOfOthers.map((act) => (isHeld && act === "start" ? "release" : act));
}

interface Task {
  /** The State in the packet or, if the task is set aside, from before that. */
  written: StateRead;
  setAside: StateRead | undefined;
  facts: TaskFacts;
}

/**
 * Some returns are only in the packet: the operator submitted the work himself, or it came in by a
 * program that keeps no record. Then its State line counts as the return. Among several agents, it
 * isn't about one with a run here: that one's return is on the record, which may be read a moment later.
 */
function withStateAsReturn(
  written: StateRead,
  facts: TaskFacts,
  { runs = [] }: Observed,
): TaskFacts {
  const isReturn = RETURN_ON_TABLE_STATES.has(written) || acceptedStates.has(written);
  const { lanes } = facts;
  if (!isReturn || lanes.some((lane) => lane.lastReturn || lane.lacksInstructions)) return facts;
  const canBeOf = (lane: LaneFacts) =>
    lane.ownsState && (lanes.length === 1 || !runs.some((run) => isOfLane(run, lane)));
  return {
    ...facts,
    lanes: lanes.map((lane) => (canBeOf(lane) ? { ...lane, returned: written } : lane)),
  };
}

/** Older records show an acceptance only together with the packet. */
function acceptThatCounts({ written, facts: { accepted } }: Task): AcceptedTask | undefined {
  return accepted?.byChecks && !acceptedStates.has(written) ? undefined : accepted;
}

/** Whether accepted work still waits for the operator. */
const STAGE_BY_FATE: Readonly<Record<AcceptedFate["kind"], "accepted" | "merged">> = {
  waits: "accepted",
  newCommits: "accepted",
  uncommitted: "accepted",
  offBranch: "accepted",
  repositoryAway: "accepted",
  merged: "merged",
  lookedFor: "merged",
  nothingLeft: "merged",
};

/** The lane's stage without what happens on this computer. */
function recordedStage(lane: LaneFacts, task: Task): Stage {
  const accepted = acceptThatCounts(task);
  if (accepted && isAcceptOf(accepted, lane.agent)) {
    return lane.hasCopy ? STAGE_BY_FATE[accepted.fate.kind] : "merged";
  }
  // A merge stands whatever another agent does later, but that waits for the operator too.
  if (accepted && !lane.goesOnAfterAccept) return "notChosen";
  if (lane.returned) return lane.returned === "BLOCKED" ? "ended" : "returned";
  return lane.dispatchId === undefined ? "new" : "given";
}

/** The stage of a task without lanes. */
function stageOfState(task: Task): Stage {
  const { written } = task;
  if (acceptThatCounts(task)) return "merged";
  if (RETURN_ON_TABLE_STATES.has(written) || acceptedStates.has(written)) return "returned";
  return written === "IN_PROGRESS" ? "given" : "new";
}

function laneStanding(lane: LaneFacts, task: Task, observed: Observed): LaneStanding {
  const recorded = recordedStage(lane, task);
  const runs = (observed.runs ?? []).filter((run) => isOfLane(run, lane));
  const stage = observedStage(runs, recorded, observed, lane);
  const state = stateOf(recorded, task);
  const { agent, laneId, returned, isSentBack, isAcceptOutdated, lateReturn } = lane;
  const newest = runs.find((run) => followsInstructions(run, lane));
  const isCommitRefused = newest?.commitRefused === true;
  const next = observed.returnStep?.(agent, isCommitRefused, stage === "accepted");
  const acts = task.facts.isVerified ? actsOf(lane, stage, state, next) : [];
  return {
    ...{ agent, laneId, stage, state, acts },
    ...{ returned, isSentBack, isCommitRefused, isAcceptOutdated },
    ...(asksOperator(lane, task) && { asksOperator: true }),
    ...(stage === "ended" &&
      (returned !== undefined || newest?.status === "exited") &&
      !isParkedState(state) && { awaitsAnswer: true }),
    ...(newest?.status === "failed" && { hasFailedRun: true }),
    ...(isReopenable(task, stage, state, acts) && { isReopenable: true }),
    ...(lateReturn && (stage === "returned" || stage === "ended") && { lateReturn }),
  };
}

function isReopenable(
  { facts }: Task,
  stage: Stage,
  state: StateRead,
  acts: readonly StandingAct[],
): boolean {
  const isFinished = facts.isVerified && stage === "merged" && acts.length === 0;
  return isFinished && TRANSITION_MAP[state].request_changes !== undefined;
}

/** Otherwise the operator blocked the task himself, or has cleared the blocker since. */
function asksOperator({ returned }: LaneFacts, { setAside, facts }: Task): boolean {
  return returned === "BLOCKED" && setAside === "BLOCKED" && facts.pausedState === undefined;
}

/** The stage with what happens on this computer. `runs` are those of one lane. */
function observedStage(
  runs: NonNullable<Observed["runs"]>,
  recorded: Stage,
  { reporting }: Pick<Observed, "reporting">,
  lane?: LaneFacts,
): Stage {
  if (runs.some(({ status }) => isLiveStatus(status))) return "working";
  if (recorded !== "given") return recorded;
  if (reporting !== undefined && isOfLane({ agent: reporting }, lane)) return "working";
  return runs.some((run) => followsInstructions(run, lane)) ? "ended" : recorded;
}

function isOfLane({ agent }: { agent: string }, lane: LaneFacts | undefined): boolean {
  return !lane || safeAgentSlug(agent) === lane.agent;
}

function followsInstructions(
  run: NonNullable<Observed["runs"]>[number],
  lane: LaneFacts | undefined,
): boolean {
  if (!lane) return true;
  const { dispatchId: id, assignedAt: at, lacksInstructions } = lane;
  return id !== undefined && !lacksInstructions && followsDispatch(run, { id, at });
}

/** The States that fit each stage, and the one that is read in place of any other. */
const STATES: Readonly<Record<Stage, { fit: ReadonlySet<StateRead>; usual: PacketState }>> = {
  working: { fit: new Set(), usual: "IN_PROGRESS" },
  accepted: { fit: new Set(), usual: "AUDITED" },
  merged: { fit: new Set(), usual: "AUDITED" },
  returned: { fit: RETURN_ON_TABLE_STATES, usual: UNPROVEN_ACCEPT_STATE },
  ended: { fit: new Set(), usual: "IN_PROGRESS" },
  given: { fit: new Set(), usual: "IN_PROGRESS" },
  new: { fit: new Set(["PROPOSED", "UNKNOWN"]), usual: "READY" },
  notChosen: { fit: new Set(), usual: "AUDITED" },
};

/** The operator set the task aside, so it stays there whatever lies under it. */
const SET_ASIDE: ReadonlySet<StateRead> = new Set<StateRead>(["DEFERRED", "CLOSED", "BLOCKED"]);

function stateOf(stage: Stage, { written, setAside, facts }: Task): StateRead {
  const { fit, usual } = STATES[stage];
  return setAside ?? (!facts.isVerified || fit.has(written) ? written : usual);
}

function actsOf(
  lane: LaneFacts,
  stage: Stage,
  state: StateRead,
  next: ReturnAct | undefined,
): StandingAct[] {
  if (state === "CLOSED") return [];
  if (state === "BLOCKED") return ["unblock"];
  if (state === "DEFERRED") {
    if (lane.isHeld) return ["unpark", "release"];
    // A start would end the accept of finished work.
    const canStart = !isAcceptedStage(stage) && stage !== "notChosen" && stage !== "working";
    return canStart ? ["unpark", "start"] : ["unpark"];
  }
  if (lane.isHeld) return ["release"];
  const canSendBack = lane.hasCopy && TRANSITION_MAP[state].request_changes !== undefined;
  const sendBack: StandingAct[] = canSendBack ? ["requestChanges"] : [];
  switch (stage) {
    case "working":
    case "notChosen":
      return [];
    case "accepted": {
      const checks: StandingAct[] = next === "checks" ? ["checks"] : [];
      return [...checks, ...(lane.isMergeable ? ["merge" as const] : []), ...sendBack];
    }
    case "merged":
      return lane.lateReturn ? ["requestChanges"] : [];
    case "returned": {
      const checks: StandingAct[] = lane.hasCopy ? ["checks"] : [];
      const possible: StandingAct[] = [...checks, "accept", ...sendBack];
      return possible.sort((a, b) => Number(b === next) - Number(a === next));
    }
    case "ended":
    case "given":
      // No agent is run with somebody else's instructions.
      if (lane.lacksInstructions || lane.isOthers) return ["start"];
      if (!lane.canRun) return ["handOver", "start"];
      return lane.hasCopy ? [stage === "given" ? "run" : "runAgain", "start"] : ["start"];
    case "new":
      return ["start"];
  }
}

function actsWithoutLane(task: Task): StandingAct[] {
  const { setAside } = task;
  if (setAside === "CLOSED") return [];
  if (setAside === "BLOCKED") return ["unblock"];
  const start: StandingAct[] = acceptThatCounts(task) ? [] : ["start"];
  return setAside === "DEFERRED" ? ["unpark", ...start] : start;
}

function firstOf(stages: readonly Stage[]): Stage | undefined {
  return STAGES.find((stage) => stages.includes(stage));
}
