import { isManagedRunAgent } from "../../common/agents/agentPrograms.js";
import { profileForAgent } from "../../common/agents/agentVendors.js";
import type { DispatchRevision } from "../../common/board/dispatch.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { checkRunSignIn, laneSignInGate } from "../agents/agentSignIn.js";
import { askAboutSettings, type SettingsBridge } from "../agents/trustRepository.js";
import { eventChainDispatchRefusal } from "../board/eventChainProblem.js";
import { boardClient } from "../board/useBoard.js";
import {
  checkBoundary,
  checkDispatchBoundaries,
  type DispatchBoundaryResult,
} from "../boundaries/checkBoundary.js";
import { laneHoldState } from "../lanes/laneHold.js";
import { openChangeRequest } from "../lanes/laneRecords.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { sentenceText } from "../lib/errorTexts.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { latestTaskOf } from "../project/tasksOfProject.js";
import { notesOfBoard } from "./boardNotes.js";
import { notNow } from "./refusalByStanding.js";
import {
  copiesOfTask,
  findWorkPlace,
  folderOf,
  type PlaceBridge,
  problemOfCopy,
  type WorkPlace,
} from "./startPlace.js";
import { type ChooseRemedy, type NoStart, noStart, type StartRefusal } from "./startRefusal.js";

/**
 * May this agent start this task now, and where? Every way to start an agent asks here before
 * anything is written. The main process checks again and has the last word.
 *
 *     const may = await mayStart(bridge, { steps: ["run"], boardFolderPath, taskId, agent, copy });
 *     if (!may.ok) return show(may.refusal);
 *     await runAgent(bridge, may.permit, handoff);
 */

/** A start has two steps: the agent gets its instructions, and then it is run. */
export type StartStep = "handOver" | "run";

export type StartBridge = PlaceBridge &
  SettingsBridge &
  Pick<TavrinBridge, "readOpsSnapshot" | "probeAgentAuth" | "describeRunCommand" | "checkAgentRun">;

export interface StartQuestion<Step extends StartStep> {
  /** All steps that follow from one press of the operator. */
  steps: readonly Step[];
  boardFolderPath: string;
  /** Undefined if the task will be created for this start. */
  taskId?: string | undefined;
  /** The agent's id, or its name on the board. */
  agent: string;
  /** The copy in which the agent has to go on. */
  copy?: string | null | undefined;
  /** The project that sends the task. By default, the one that the task belongs to. */
  project?: ProjectRecord | undefined;
  /** The agent gets its work back, with what the operator wants changed. */
  isRevision?: boolean;
  /** The agent will be run afterwards, so its sign-in is checked already. */
  isRunLater?: boolean;
  /** Whether a repository that the operator has just chosen has something to show him first. */
  showsFirst?: (repository: string) => Promise<boolean>;
}

type StartAnswer<Step extends StartStep> = { ok: true; permit: StartPermit<Step> } | NoStart;

interface StartingAgent {
  /** Undefined if the board's list doesn't name the agent. */
  agentId: string | undefined;
  agentName: string;
  /** Ostrand can run the agent. Otherwise the operator gives it the instructions himself. */
  canRun: boolean;
}

interface StartFacts extends StartingAgent {
  boardFolderPath: string;
  /** Undefined for a run alone, which has its copy already. */
  place: WorkPlace | undefined;
  /** What helps if the place turns out to be unusable. */
  choose: readonly ChooseRemedy[];
  project: ProjectRecord | undefined;
  /** What the operator wants changed in the agent's work. */
  revision: DispatchRevision | undefined;
  /** Set if nobody can tell whether the agent is signed in. */
  signInWarning: string | undefined;
}

/** Isn't exported, so no other module can permit anything. */
const asked: unique symbol = Symbol("asked");

/** The answer "yes", without which nothing starts. One for both steps serves for each of them. */
export interface StartPermit<in Step extends StartStep> extends StartFacts {
  readonly [asked]: (step: Step) => void;
}

function permit<Step extends StartStep>(facts: StartFacts): StartPermit<Step> {
  return { ...facts, [asked]: () => {} };
}

export async function mayStart<Step extends StartStep>(
  bridge: StartBridge,
  question: StartQuestion<Step>,
): Promise<StartAnswer<Step>> {
  const answer = await factsOfStart(bridge, await readBoard(bridge, question), question);
  if (!answer.ok) return answer;
  const { facts } = answer;
  const packet = boardClient.getState().packetsById.get(question.taskId ?? "");
  const task = packet && `${packet.id} · ${packet.title}`;
  // Asked last, so that the operator isn't asked about a start that fails anyway.
  for (const step of question.steps) {
    if (step === "run" && !facts.canRun) continue;
    const { agentId: agent, agentName: agentLabel } = facts;
    const decision = await checkBoundary({ kind: BOUNDARY_OF[step], agent, agentLabel, task });
    if (!decision.allowed) return noStart(decision.message);
    if (decision.proceededUnreadable) break;
  }
  return { ok: true, permit: permit(facts) };
}

const BOUNDARY_OF = { handOver: "local-dispatch", run: "supervised-run" } as const;

interface CrewQuestion {
  boardFolderPath: string;
  taskId?: string | undefined;
  project: ProjectRecord;
  /** The ids of the agents. */
  crew: readonly string[];
}

export interface CrewAnswer {
  /** What the operator's rules say, and what he answered. */
  boundaries: DispatchBoundaryResult;
  refusals: ReadonlyMap<string, StartRefusal>;
  /** The agents that may get the task, in their order. */
  permits: readonly CrewPermit[];
}

export interface CrewPermit {
  agentId: string;
  handOver: StartPermit<"handOver">;
  /** Missing if only the run is forbidden, or if Ostrand can't run the agent. */
  run: StartPermit<"run"> | undefined;
}

/**
 * The same for several agents of a project, whose own rules apply too. Null if the operator
 * cancelled.
 */
export async function mayLaunch(
  bridge: StartBridge,
  { crew, project, ...question }: CrewQuestion,
): Promise<CrewAnswer | null> {
  const ops = await readBoard(bridge, question);
  const refusals = new Map<string, StartRefusal>();
  const able = new Map<string, StartFacts>();
  for (const agent of crew) {
    const steps = ["handOver", "run"] as const;
    const answer = await factsOfStart(bridge, ops, { ...question, steps, agent, project });
    if (answer.ok) able.set(agent, answer.facts);
    else if (answer.refusal) refusals.set(agent, answer.refusal);
    else return null;
  }
  const boundaries = await checkDispatchBoundaries({
    projectId: project.id,
    projectTitle: project.title,
    agents: [...able.keys()],
    managedRunAgents: [...able].filter(([, { canRun }]) => canRun).map(([agent]) => agent),
  });
  const permits = boundaries.allowedAgents.flatMap((agent): CrewPermit[] => {
    const facts = able.get(agent);
    if (!facts) return [];
    const mayRun = facts.canRun && !boundaries.supervisedRunHeld.includes(agent);
    return [{ agentId: agent, handOver: permit(facts), run: mayRun ? permit(facts) : undefined }];
  });
  return { boundaries, refusals, permits };
}

const WHOSE_BOARD =
  "Nothing was started, because you haven’t said yet whether this board is yours.";

/** The lane may have been held since the page last read the board. On failure, says why. */
async function readBoard(
  bridge: StartBridge,
  { boardFolderPath }: { boardFolderPath: string },
): Promise<OpsSnapshot | string> {
  if (!(await notesOfBoard(boardFolderPath))) return WHOSE_BOARD;
  return await bridge.readOpsSnapshot(boardFolderPath).catch(sentenceText);
}

/** Everything but the operator's rules. */
async function factsOfStart(
  bridge: StartBridge,
  ops: OpsSnapshot | string,
  question: StartQuestion<StartStep>,
): Promise<{ ok: true; facts: StartFacts } | NoStart> {
  if (typeof ops === "string") return noStart(ops);
  const { boardFolderPath, taskId, agent, steps, copy, isRunLater = false } = question;
  const profile = profileForAgent(agent, ops.agents);
  const agentId = profile?.id ?? agent;
  const agentName = nameOnBoard(agent, ops.agents);
  const canRun = profile?.hasManagedRun ?? isManagedRunAgent(agentId);
  const handsOver = steps.includes("handOver");
  // The operator isn't asked for a repository in vain.
  const hindered = await whyNotAnywhere(bridge, ops, { ...question, agentId, agentName, canRun });
  if (hindered !== null) return noStart(hindered);

  const project = question.project ?? projectOf(question, ops);
  // A project's next task is done where its last one was.
  const task = { boardFolderPath, taskId: taskId ?? (project && latestTaskOf(project)) };
  const copies = copiesOfTask(ops, { ...task, agentId: taskId ? agentId : "" });
  if (question.isRevision) copies.isSentBack = true;
  const found = handsOver
    ? await findWorkPlace(bridge, { task, project, copies, needsCopy: canRun })
    : undefined;
  if (found && !found.ok) return found;
  const { place, choose = [], isJustChosen } = found ?? {};
  const chosen = isJustChosen && folderOf(place);
  if (chosen && (await question.showsFirst?.(chosen))) return noStart(null);

  const revision = taskId ? openChangeRequest(ops, taskId, agentId) : undefined;
  const agentFacts = { agentId: profile?.id, agentName, canRun };
  const facts = { boardFolderPath, ...agentFacts, place, choose, project, revision };
  if (!steps.includes("run") && !isRunLater) {
    return { ok: true, facts: { ...facts, signInWarning: undefined } };
  }
  const own = copy ?? copies.own;
  const workPlace = { boardFolderPath, taskId, agentId, copy: own, repository: folderOf(place) };
  const judged = canRun ? await askAboutSettings(bridge, workPlace).catch(sentenceText) : true;
  if (judged !== true) return noStart(judged === false ? null : judged);
  // Settings in the folder can provide the sign-in.
  const folder = folderOf(place) ?? copy ?? undefined;
  const probes = await bridge.probeAgentAuth(folder, agentId).catch(() => null);
  const signIn = (handsOver ? laneSignInGate : checkRunSignIn)(agentId, probes);
  if (!signIn.allow) return noStart(signIn.refusal);
  return { ok: true, facts: { ...facts, signInWarning: signIn.warning } };
}

type AgentQuestion = StartQuestion<StartStep> & StartingAgent & { agentId: string };

/** What speaks against a start, wherever the agent would work. Null if nothing does. */
async function whyNotAnywhere(
  bridge: StartBridge,
  ops: OpsSnapshot,
  question: AgentQuestion,
): Promise<StartRefusal | string | null> {
  const { boardFolderPath, taskId, steps, copy, agentId, agentName, canRun } = question;
  const handsOver = steps.includes("handOver");
  const held = taskId && holdRefusal(ops, taskId, agentId);
  if (held) return held;
  if (!handsOver && !canRun) return cantRunText(agentName);
  const state = taskId && boardClient.getState().packetsById.get(taskId)?.state;
  if (taskId && state) {
    const acts = question.isRevision ? ACTS.revision : handsOver ? ACTS.handOver : ACTS.run;
    const hindered = notNow({ ops, taskId, state, agentId, agentName, acts });
    if (hindered) return hindered;
  }
  const goneCopy = copy && (await problemOfCopy(bridge, copy, agentName));
  if (goneCopy) return goneCopy;
  if (!steps.includes("run") || !canRun) return null;
  const unapproved = await commandRefusal(bridge, boardFolderPath, agentId);
  if (unapproved) return unapproved;
  const run = { boardFolderPath, taskId, agentId };
  return await bridge.checkAgentRun(run).then(() => null, sentenceText);
}

/** What each step is called among the acts on a task. */
const ACTS = {
  handOver: ["start"],
  revision: ["requestChanges"],
  run: ["run", "runAgain"],
} as const;

function holdRefusal(ops: OpsSnapshot, taskId: string, agentId: string): string | null {
  const lane = laneHoldState(ops, taskId, agentId);
  if (lane.kind === "unheld") return null;
  if (lane.kind === "unverifiable") {
    return (
      eventChainDispatchRefusal(ops) ??
      "Dispatch refused: lane-control state is UNVERIFIABLE. Repair or restore the event chain before dispatch."
    );
  }
  const { laneId, level, chainPosition, reason } = lane.hold;
  return `Dispatch refused: lane ${laneId} is HELD at ${level}, chain #${chainPosition ?? "?"} — ${endSentence(reason)} RELEASE with a typed reason before dispatch.`;
}

const cantRunText = (agent: string) =>
  `Ostrand can't run ${agent}, which works in its own program. Give it the instructions there.`;

/** Rejected or late answers don't matter here, because the main process checks the command again. */
async function commandRefusal(
  bridge: StartBridge,
  boardFolderPath: string,
  agentId: string,
): Promise<StartRefusal | null> {
  const command = await bridge.describeRunCommand({ boardFolderPath, agentId }).catch(() => null);
  if (!command || command.approved) return null;
  return {
    message:
      "This custom run command needs your approval. Review its executable and arguments first.",
    remedies: [{ kind: "approveCommand" }],
  };
}

function projectOf(
  { boardFolderPath, taskId }: Pick<StartQuestion<StartStep>, "boardFolderPath" | "taskId">,
  ops: OpsSnapshot,
): ProjectRecord | undefined {
  const projects = projectsStore.getState().list();
  return taskId ? projectOfTask(projects, { boardFolderPath, ops }, taskId) : undefined;
}
