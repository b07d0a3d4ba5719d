import path from "node:path";
import type { AgentEntry } from "../../common/agents/agents.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { RunEventPayload, RunRecord, RunStartInput } from "../../common/runs/runs.js";
import { environmentOfAgent } from "../agents/agentAuthProbe.js";
import { agentNameOnBoard, findAgentRegistryEntry } from "../agents/agentRegistry.js";
import {
  assertRunDispatchMatches,
  type DispatchOfRun,
} from "../board/dispatch/runDispatchMatch.js";
import { packetFileOf } from "../board/packets/packetPlace.js";
import { readForeignText } from "../platform/foreignText.js";
import { hasExited } from "../platform/processes.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  placeOnBoard,
  requireStartedBoard,
} from "../record/boardPathSafety.js";
import { prepareEnvironment } from "../verify/surroundings/copyEnvironment.js";
import { plainOutput } from "./agentOutput.js";
import {
  type BrakeReservation,
  checkBrakeAgain,
  dropReservation,
  reserveAtBrake,
} from "./budget/brakeReservations.js";
import { acquireRunSlot, type RunSlotTicket } from "./budget/resourceGovernor.js";
import { ClaudeOutput } from "./claudeOutput.js";
import { withVariablesInside } from "./command/codexVariables.js";
import { type HeadlessCommand, resolveHeadlessExec } from "./command/headlessCommand.js";
import { orderedCommands, pythonPathOfChecks } from "./command/orderedCommands.js";
import { assertRunCommandApproved } from "./command/runCommandConsent.js";
import { spawnAgent } from "./command/spawnAgent.js";
import { stagedPaths, stageTaskFiles } from "./command/stagedTaskFiles.js";
import { isUntrusted, withTrustedSettings } from "./command/trustedSettings.js";
import {
  createRunTempDir,
  registerRunChild,
  removeRunTempDir,
} from "./leftovers/runTempLifecycle.js";
import { lookAtUnwatchedRuns, takeUpUnendedRuns } from "./leftovers/unwatchedRuns.js";
import { type RunLane, refuseIfLaneLive, releaseLane, reserveLane } from "./oneRunPerLane.js";
import { runLogFolder } from "./runFolders.js";
import { newestRunId } from "./runHistory.js";
import { pruneRunLogs, RunLog, runLogHeader, supervisorNote } from "./runLog.js";
import { runProcessFinder } from "./runProcesses.js";
import {
  type ActiveRun,
  activeRuns,
  createRunRecord,
  emitRun,
  isClosing,
  liveLogPaths,
  pendingAdmissions,
  queuedRuns,
  recordFinishedRun,
  saveRunToHistory,
  snapshotRun,
  startInputs,
} from "./runRecords.js";
import { superviseRun } from "./runSupervision.js";

export const CANCELLED_BEFORE_START =
  "Cancelled before the agent was started; nothing was spawned.";

/**
 * Starts an agent program on its lane and supervises it until it ends. Answers once the process is
 * running, or with a `killed` record when the start was cancelled while it waited.
 */
export async function startRun(asked: RunStartInput): Promise<RunEventPayload> {
  if (!path.isAbsolute(asked.boardFolderPath) || !path.isAbsolute(asked.packetPath)) {
    throw new Error("startRun: paths must be absolute");
  }
  if (isClosing()) throw new Error("start refused: Ostrand is closing.");
  assertBoardPathSafe(asked.boardFolderPath);
  const input = { ...asked, packetPath: await packetFileOf(asked.boardFolderPath, asked) };
  // The agent gets a copy of this file.
  placeOnBoard(asked.boardFolderPath, asked.handoffPath);
  const agentName = await agentNameOnBoard(input.boardFolderPath, input.agent);
  await lookAtUnwatchedRuns();
  await takeUpUnendedRuns(input.boardFolderPath);
  const lane = reserveLane(input, agentName);
  try {
    return await startOnLane(input, lane);
  } finally {
    releaseLane(lane);
  }
}

/** A start that has its run id and waits for a free slot. */
interface PreparedStart {
  input: RunStartInput;
  lane: RunLane;
  cwd: string;
  command: HeadlessCommand;
  brake: BrakeReservation;
  record: RunRecord;
  packetAtStart: string;
}

async function startOnLane(input: RunStartInput, lane: RunLane): Promise<RunEventPayload> {
  const { boardFolderPath, taskId, agent, packetPath } = input;
  const cwd = input.workspace || boardFolderPath;
  const allowed = await assertStillAllowed(input);
  const command = await resolveCommand(input, cwd, allowed);
  if (!command) {
    throw new Error(
      `startRun: ${lane.agentName} has no headless lane — use the launch lane instead.`,
    );
  }

  const brake = await reserveAtBrake({ boardFolderPath, taskId, agent });
  try {
    await requireStartedBoard(boardFolderPath);
    await makeBoardFolder(boardFolderPath, runLogFolder(boardFolderPath));
    await pruneRunLogs(boardFolderPath, liveLogPaths());
    const newestId = await newestRunId(boardFolderPath);
    const record = createRunRecord(input, allowed.dispatch.dispatchId, newestId);
    startInputs.set(record.runId, { ...input });
    brake.logName = path.basename(record.logPath);
    const packetAtStart = await readForeignText(packetPath);
    return await admitRun({ input, lane, cwd, command, brake, record, packetAtStart });
  } catch (error) {
    dropReservation(brake);
    throw error;
  }
}

/**
 * Checks everything that may change while a start waits. It is called before the wait, after it,
 * and immediately before the start. The command is made from the entry that was approved in the
 * same call, because agents can edit the file.
 */
async function assertStillAllowed(input: RunStartInput): Promise<AllowedStart> {
  const dispatch = await assertRunDispatchMatches(input);
  const entry = await findAgentRegistryEntry(input.boardFolderPath, input.agent);
  await assertRunCommandApproved(input.boardFolderPath, input.agent, entry?.headlessExec);
  return { entry, dispatch };
}

interface AllowedStart {
  entry: AgentEntry | null;
  dispatch: DispatchOfRun;
}

/** Without `stageDir`, the agent gets the board's own files; with it, copies that it may edit. */
async function resolveCommand(
  { agent, boardFolderPath, handoffPath, packetPath }: RunStartInput,
  cwd: string,
  { entry, dispatch }: AllowedStart,
  stageDir?: string,
): Promise<HeadlessCommand | null> {
  const files = { cwd, handoffPath, packetPath, boardFolderPath, stageDir };
  const ordered = await orderedCommands(dispatch, cwd);
  const { agentId } = dispatch;
  const command = await resolveHeadlessExec(agent, { ...files, agentId, ordered }, entry);
  return command && (await withTrustedSettings(command, cwd));
}

/** Waits for a slot, repeats all checks, and starts the program. */
async function admitRun(start: PreparedStart): Promise<RunEventPayload> {
  const { input, record } = start;
  const cancel = new AbortController();
  // Quitting has already cancelled the starts that were waiting, but not this one.
  if (isClosing()) cancel.abort();
  pendingAdmissions.set(record.runId, cancel);
  let slot: RunSlotTicket | undefined;
  let governorWait: string | null = null;
  let staged: StagedCommand;
  let environment: NodeJS.ProcessEnv;
  try {
    slot = await acquireRunSlot({
      signal: cancel.signal,
      onWait: ({ message, detail }) => {
        governorWait = `${message} — ${detail}`;
        showQueued(record, governorWait);
      },
    });
    const allowed = await assertStillAllowed(input);
    refuseIfLaneLive(start.lane, record.runId);
    cancel.signal.throwIfAborted();

    governorWait = null;
    showQueued(record, "Preparing agent process");
    staged = await stageCommand(start, allowed);
    environment = await environmentOfRun(start, allowed, staged.command);
    await checkBrakeAgain(start.brake, input, slot.waited);
    await assertStillAllowed(input);
    // Don't await anything from here until the run is registered. Otherwise a stop or quit could
    // neither cancel this start nor find its process.
    cancel.signal.throwIfAborted();
  } catch (error) {
    slot?.release();
    return await endUnstarted(start, cancel.signal.aborted, error, governorWait);
  }
  return await launchRun(start, slot, staged, environment);
}

function showQueued(record: RunRecord, waitMessage: string): void {
  record.status = "queued";
  record.waitMessage = waitMessage;
  queuedRuns.set(record.runId, record);
  emitRun(record);
}

interface StagedCommand {
  command: HeadlessCommand;
  /** The agent's own copy of the packet, if it has one. */
  packetPath: string | null;
}

/** A run can work without a temporary folder, and then without copies of its files. */
async function stageCommand(
  { input, cwd, command, record }: PreparedStart,
  allowed: AllowedStart,
): Promise<StagedCommand> {
  const original = { command, packetPath: null };
  const { handoffPath, packetPath } = input;
  try {
    record.tempDir = await createRunTempDir(record);
  } catch (error) {
    const { note = "" } = command;
    const missing = `[Without a folder for this run, its agent may not be allowed to edit anything: ${errorMessageOf(error)}]`;
    return { ...original, command: { ...command, note: note + supervisorNote(missing) } };
  }
  const stageDir = await stageTaskFiles(record.tempDir, handoffPath, packetPath);
  if (stageDir === null) return original;
  const staged = await resolveCommand(input, cwd, allowed, stageDir);
  // The copies aren't used by a command that the board declares, or when the agent's folders
  // overlap the board.
  if (!staged?.args.includes(stageDir)) return original;
  const copies = stagedPaths(stageDir, handoffPath, packetPath);
  return { command: staged, packetPath: copies?.packet ?? null };
}

async function environmentOfRun(
  { cwd }: PreparedStart,
  { dispatch }: AllowedStart,
  { cmd }: HeadlessCommand,
): Promise<NodeJS.ProcessEnv> {
  // Each Python program loads what lies there.
  const PYTHONPATH = (await isUntrusted(cmd, cwd))
    ? undefined
    : await pythonPathOfChecks(dispatch, cwd);
  const inherited = await environmentOfAgent(cmd);
  return await prepareEnvironment(cwd, { inherited, env: PYTHONPATH ? { PYTHONPATH } : null });
}

async function launchRun(
  { cwd, brake, record, input, packetAtStart }: PreparedStart,
  slot: RunSlotTicket,
  staged: StagedCommand,
  environmentInCopy: NodeJS.ProcessEnv,
): Promise<RunEventPayload> {
  const { command, environment } = withVariablesInside(staged.command, environmentInCopy);
  const { note = "" } = command;
  const log = new RunLog(record.logPath, runLogHeader(record, cwd, command) + note);
  record.tail = note;
  let spawned: ReturnType<typeof spawnAgent>;
  try {
    spawned = spawnAgent(command, cwd, record.runId, environment);
  } catch (error) {
    leaveQueue(record);
    await log.close(supervisorNote(`[spawn failed] ${error}`));
    dropReservation(brake);
    slot.release();
    void removeRunTempDir(record.runId);
    record.failureReason = refusalReason(error, null);
    record.couldNotStart = true;
    endQueued(record, "failed");
    throw error;
  }

  const { child, launch } = spawned;
  record.pid = child.pid ?? null;
  record.status = "running";
  record.waitMessage = null;
  const findProcesses = runProcessFinder(
    record.runId,
    ({ pid }) => pid === child.pid && !hasExited(child),
  );
  const run: ActiveRun = { record, child, log, findProcesses };
  activeRuns.set(record.runId, run);
  const childRecorded = registerRunChild({ ...record }, launch);
  const saved = saveRunToHistory(record);
  brake.phase = "running";
  leaveQueue(record);
  emitRun(record);
  const { packetPath } = input;
  superviseRun(run, {
    childRecorded,
    brake,
    slot,
    packetPath,
    packetAtStart,
    stagedPacketPath: staged.packetPath,
    program: command.cmd,
    output: command.printsEvents ? new ClaudeOutput() : plainOutput,
  });
  const started = snapshotRun(record);
  // Callers may rely on the run from here on: even after a crash, the next session knows it and its
  // process.
  await Promise.all([childRecorded, saved]);
  return started;
}

/** Ends a start that was refused or cancelled. No process, log or temporary folder remains. */
async function endUnstarted(
  { record, brake }: PreparedStart,
  cancelled: boolean,
  error: unknown,
  lastWaitMessage: string | null,
): Promise<RunEventPayload> {
  dropReservation(brake);
  if (record.tempDir !== null && (await removeRunTempDir(record.runId))) record.tempDir = null;
  record.failureReason = cancelled ? CANCELLED_BEFORE_START : refusalReason(error, lastWaitMessage);
  endQueued(record, cancelled ? "killed" : "failed");
  if (cancelled) return snapshotRun(record);
  throw error;
}

function endQueued(record: RunRecord, status: "killed" | "failed"): void {
  record.status = status;
  record.waitMessage = null;
  record.endedAt = new Date().toISOString();
  leaveQueue(record);
  recordFinishedRun(record);
  emitRun(record);
}

function leaveQueue({ runId }: RunRecord): void {
  pendingAdmissions.delete(runId);
  queuedRuns.delete(runId);
}

function refusalReason(error: unknown, lastWaitMessage: string | null): string {
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  return (
    message.trim() ||
    lastWaitMessage?.trim() ||
    "The run was refused before the agent started, and no reason was reported."
  );
}
