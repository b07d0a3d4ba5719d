/*
 * Turns a text that the operator pasted into a saved report, an entry on the record and a new
 * State in the task's packet. The scope note is worked out first, without a lock. Everything else
 * runs under the lane's lock: the agent is checked, a signal is built from a block in the text or
 * else from the request's fields, and the signal is classified against the lanes on the record.
 * Then the report is written, the entry appended and the packet moved, in that order. The saved
 * reports are also read back, to list what earlier pastes for the task had changed.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import type { AgentEntry } from "../../../common/agents/agents.js";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { safeTaskSlug, TASK_ID_RE } from "../../../common/board/packet/packet.js";
import { passagesIn } from "../../../common/board/packet/passages.js";
import type {
  AgentSignalRecord,
  ManualReturnResult,
} from "../../../common/board/packet/returns.js";
import { NEXT_OF_PASTED_RETURN } from "../../../common/board/packet/returnWords.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import {
  ARRIVAL_GRADE_STATES,
  normalizeStateForRead,
} from "../../../common/board/packet/states.js";
import {
  isJsonObject,
  type JsonObject,
  textOrAbsent,
  textOrEmpty,
} from "../../../common/lib/json.js";
import { escapeSignalValue, requireString, singleLine } from "../../../common/lib/signalText.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "../../agents/agentRegistry.js";
import { readForeignText } from "../../platform/foreignText.js";
import { sha256 } from "../../platform/sha256.js";
import { compactTimestamp } from "../../platform/times.js";
import { createWholeFile } from "../../platform/wholeFiles.js";
import { appendEventLine } from "../../record/appendEvent.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../../record/boardPathSafety.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { canonicalTaskId } from "../lanes/fields.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { advancePacketStateForArrival } from "../packets/arrivalState.js";
import { classifyAgentSignalAssignment } from "./assignment.js";
import { dispatchedPacketsOf } from "./dispatchedPackets.js";
import { knownReturns } from "./scannedSignals.js";
import { type ListedReturn, scopeNoteOf } from "./scopeNote.js";
import { returnFromPayload } from "./signalRecord.js";

/**
 * Saves a return that the operator pasted: the whole text in a report file, one entry on the
 * record, and the packet's new State.
 */
export async function ingestManualAgentReturn(request: unknown): Promise<ManualReturnResult> {
  const lane = laneNamedBy(request);
  // A request without a lane is refused by the validation and needs no lock.
  if (!lane) return await ingestPaste(pasteOf(request));
  // A request with a bad field is refused here, before the lock is taken.
  const scopeNote = await scopeNoteOfPaste(pasteOf(request));
  return await withLaneVerbWrite(lane.boardFolderPath, lane.taskId, () =>
    ingestPaste(pasteOf(request), scopeNote),
  );
}

/** Git looks at the copy before the record is locked, because that can take long. */
async function scopeNoteOfPaste({
  boardFolderPath,
  taskId,
  agentId,
  dispatchId,
  body,
}: Paste): Promise<string | undefined> {
  // A record that can't be read or isn't anchored costs only the note. The paste goes on and walks
  // the record again under the lock.
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath)).catch(() => undefined);
  if (!walk?.anchorValid) return undefined;
  const [block] = parseSignalPayloads(body);
  return await scopeNoteOf(boardFolderPath, walk.chained, {
    signal: { taskId, agent: agentId, dispatchId, report: block?.payload.get("report") },
    filesChanged: block?.payload.get("files_changed"),
    others: [
      ...knownReturns(boardFolderPath),
      ...(await pastedBefore(boardFolderPath, taskId, walk.chained)),
    ],
  });
}

/** What the operator pasted for this task before. Only the saved text has the files it lists. */
function pastedBefore(
  boardFolderPath: string,
  taskId: string,
  records: readonly BoardEventRecord[],
): Promise<ListedReturn[]> {
  // Both ways of building a signal here set this attribution, so it is what marks an entry as
  // pasted.
  const pasted = records.filter(
    (record) => record.taskId === taskId && record.agentAttribution === "manual_operator",
  );
  return Promise.all(
    pasted.map(async ({ agent, dispatchId, sourcePath }) => {
      // Only the file name is taken from the recorded path and looked up in the board's present
      // folder. Pastes are thus still found after the board was moved.
      const file = path.join(pastesOf(boardFolderPath), path.basename(textOrEmpty(sourcePath)));
      // The report ends with a signal block that was added on saving. Without pastedTextOf, that
      // block would pass for the agent's own when the text has none. A file that can't be read
      // counts as empty.
      const [block] = parseSignalPayloads(
        pastedTextOf(await readForeignText(file).catch(() => "")),
      );
      const signal = { taskId, agent: textOrEmpty(agent), dispatchId: textOrAbsent(dispatchId) };
      return { signal, filesChanged: block?.payload.get("files_changed") };
    }),
  );
}

/**
 * Writing a report and finding earlier ones both depend on this folder, so changing it hides the
 * pastes already saved.
 */
const pastesOf = (boardFolderPath: string) =>
  path.join(boardFolderPath, ".tavrin", "manual-returns");

/**
 * A request after validation. Texts are on one line except for the body and the state, and the
 * task id is in its canonical form.
 */
interface Paste {
  boardFolderPath: string;
  projectId: string;
  taskId: string;
  agentId: string;
  /** The agent's name as the page shows it. */
  agentLabel: string;
  body: string;
  /**
   * The operator's choice goes before the id in the signal block. If absent, the block's id
   * stands.
   */
  dispatchId?: string;
  /**
   * This and the following members are used only when the text has no signal block for the task.
   */
  state?: string;
  verdict?: string;
  next?: string;
}

/**
 * The folder and task id must come out as in pasteOf, or the lock would cover another lane than
 * the one written to. For example, "task-0007" locks TASK-0007. Any unusable value gives
 * undefined, and pasteOf then throws the precise error.
 */
function laneNamedBy(request: unknown): Pick<Paste, "boardFolderPath" | "taskId"> | undefined {
  if (!isJsonObject(request)) return undefined;
  const { boardFolderPath, taskId } = request;
  if (typeof boardFolderPath !== "string" || typeof taskId !== "string") return undefined;
  const lane = { boardFolderPath: boardFolderPath.trim(), taskId: canonicalTaskId(taskId) };
  return path.isAbsolute(lane.boardFolderPath) && TASK_ID_RE.test(lane.taskId) ? lane : undefined;
}

function pasteOf(request: unknown): Paste {
  if (!isJsonObject(request)) throw new Error("ingestManualAgentReturn: input object required");
  const text = (field: string) => requireString(request[field], field);
  const paste: Paste = {
    boardFolderPath: text("boardFolderPath"),
    projectId: singleLine(text("projectId")),
    taskId: canonicalTaskId(text("taskId")),
    agentId: singleLine(text("agentId")),
    agentLabel: singleLine(text("agent")),
    body: text("body"),
    dispatchId: lineOrAbsent(request.dispatchId),
    state: typeof request.state === "string" ? request.state : undefined,
    verdict: lineOrAbsent(request.verdict),
    next: lineOrAbsent(request.next),
  };
  if (!path.isAbsolute(paste.boardFolderPath)) {
    throw new Error("ingestManualAgentReturn: boardFolderPath must be absolute");
  }
  assertBoardPathSafe(paste.boardFolderPath);
  if (!TASK_ID_RE.test(paste.taskId)) {
    throw new Error("ingestManualAgentReturn: taskId must look like TASK-0000");
  }
  // The id becomes part of the report's file name and must match the registry exactly. "Claude" is
  // therefore refused, not silently changed to "claude".
  if (paste.agentId !== safeAgentSlug(paste.agentId)) {
    throw new Error("ingestManualAgentReturn: agentId must be the exact configured stable id");
  }
  return paste;
}

/**
 * Blank text becomes undefined, not an empty string, because the fallbacks with ?? would accept an
 * empty string as a value.
 */
function lineOrAbsent(value: JsonObject[string]): string | undefined {
  return (typeof value === "string" && singleLine(value)) || undefined;
}

/** The caller holds the lane's lock, and with it the append lock. */
async function ingestPaste(paste: Paste, scopeNote?: string): Promise<ManualReturnResult> {
  const { boardFolderPath, taskId } = paste;
  await requireStartedBoard(boardFolderPath);
  // Comes before anything is written, so an unknown agent leaves no file and no entry.
  const agent = await configuredAgentOf(paste);

  const capturedAt = new Date();
  const folder = pastesOf(boardFolderPath);
  // The time is only precise to the second. Three random bytes, written as six hex digits, keep
  // two pastes within one second apart.
  const stamp = `${compactTimestamp(capturedAt)}-${randomBytes(3).toString("hex")}`;
  const reportPath = path.join(folder, `${safeTaskSlug(taskId)}-${agent.id}-${stamp}.md`);
  // The signal has to name its report, so the path is settled before the file exists.
  const returned =
    returnFromBlock(paste, reportPath, capturedAt) ??
    returnFromRequest(paste, reportPath, capturedAt);

  const eventPath = eventPathOf(boardFolderPath);
  // The walk for the scope note took place without the lock, and a dispatch may have been added
  // since.
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  // If the anchor doesn't hold, no record is evaluated, and the classification is told that the
  // lanes aren't valid.
  const lanes = evaluateLaneCommands(anchorValid ? chained : []);
  // The saved file replaces any report path that the agent's block gave.
  const signal: AgentSignalRecord = {
    ...classifyAgentSignalAssignment(returned, anchorValid ? lanes : { ...lanes, valid: false }),
    sourcePath: reportPath,
    report: reportPath,
    scopeNote,
  };

  // The report is written before the entry, so an entry never points to a file that wasn't
  // created. If the append fails, only an unrecorded report is left over.
  await makeBoardFolder(boardFolderPath, folder);
  // A file that already has this name isn't overwritten. The paste fails before anything is
  // recorded.
  if (!(await createWholeFile(reportPath, reportText(paste, agent, signal, capturedAt)))) {
    throw new Error(`EEXIST: file already exists, open '${reportPath}'`);
  }
  const { warning } = await appendEventLine(eventPath, signal, { assumeLocked: true });

  // The lock has been held since the record was read, so every dispatch is known.
  const { byDispatch, byTask } = dispatchedPacketsOf(chained);
  const named = byDispatch.get(signal.dispatchId ?? "");
  // A named dispatch counts only if it belongs to this task. Otherwise the packet known for the
  // task is used: with the unknown id "an-old-one", byDispatch finds nothing and byTask supplies
  // the path. If neither has one, the return is recorded and no packet changes.
  const packetPath = (named?.taskId === taskId ? named : byTask.get(taskId))?.packetPath;
  if (packetPath !== undefined) {
    // Pasting is the operator's own action, so it changes the packet even when the return is
    // withheld.
    const claimed = normalizeStateForRead(signal.state);
    // Only a state in the arrival set reaches the packet as claimed. Any other is replaced, while
    // the record keeps what the signal says.
    const state = ARRIVAL_GRADE_STATES.has(claimed) ? claimed : "RETURNED_UNREVIEWED";
    const packet = { taskId, packetPath };
    await advancePacketStateForArrival(boardFolderPath, packet, state, { operatorPaste: true });
  }
  // The entry is on the record by now, so a warning from the append goes along with the result and
  // isn't thrown.
  return withLandedWarning({ eventPath, reportPath, signal }, warning);
}

async function configuredAgentOf(paste: Paste): Promise<AgentEntry> {
  const { boardFolderPath, agentId, agentLabel } = paste;
  const agents = await readAgentRegistryFile(agentRegistryPathOf(boardFolderPath), boardFolderPath);
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent) {
    throw new Error(`ingestManualAgentReturn: ${agentId} is not a configured agent id`);
  }
  // The label may be the agent's id or its name, compared as slugs. For the id claude, "Claude
  // Code" passes if that is the configured name, and "Codex" is refused. This catches a page that
  // shows one agent and sends the id of another.
  if (![agent.id, safeAgentSlug(agent.name)].includes(safeAgentSlug(agentLabel))) {
    throw new Error(
      `ingestManualAgentReturn: agent ${agentLabel} does not match configured id ${agentId}`,
    );
  }
  return agent;
}

/**
 * The first signal block in the text that returns this task. The operator says which agent it is
 * from. A block that looks like the console's own is used only if there is no other, because agents
 * sometimes forget to name themselves.
 */
function returnFromBlock(
  { boardFolderPath, taskId, agentId, dispatchId, body }: Paste,
  reportPath: string,
  capturedAt: Date,
): AgentSignalRecord | undefined {
  // The report isn't written yet, so the time of capture stands in for the file's modification
  // time.
  const file = { boardFolderPath, sourcePath: reportPath, sourceMtime: capturedAt };
  const signals = parseSignalPayloads(body)
    .flatMap(({ payload }) => returnFromPayload({ ...file, payload })?.signal ?? [])
    .filter((signal) => signal.taskId === taskId);
  const signal = signals.find((found) => !isConsoleAct(found)) ?? signals[0];
  // Undefined if no block fits, which makes the caller fall back to the request's fields. The name
  // that the agent gave itself is dropped, so that the entry holds only the operator's word.
  return (
    signal && {
      ...signal,
      agent: agentId,
      agentAttribution: "manual_operator",
      dispatchId: dispatchId ?? signal.dispatchId,
      declaredAgent: undefined,
    }
  );
}

/** In UTF-16 code units. */
const VERDICT_FROM_BODY = 240;

/**
 * The beginning of the text, for a return without a verdict. Code and data are left out, unless there
 * is nothing else.
 */
function verdictFromBody(body: string): string {
  const words = passagesIn(body).map((passage) => passage.words);
  // If the passages hold no words, the whole body is used: a lone drawing becomes its own verdict.
  // The cut at 240 may fall within a word.
  return (singleLine(words.join(" ")) || singleLine(body)).slice(0, VERDICT_FROM_BODY);
}

function returnFromRequest(
  { projectId, taskId, agentId, dispatchId, body, state, verdict, next }: Paste,
  reportPath: string,
  capturedAt: Date,
): AgentSignalRecord {
  // The same text pasted again for the same project, task and agent gets the same id, whatever its
  // time, state or verdict. The parts before the body can't contain line breaks, so joining them
  // with one keeps them distinct.
  const identity = sha256([projectId, taskId, agentId, body].join("\n"));
  return {
    id: `signal-manual-${identity.slice(0, 24)}`,
    type: "agent_signal",
    taskId,
    state: state === undefined ? "RETURNED_UNREVIEWED" : normalizeStateForRead(state),
    agent: agentId,
    agentAttribution: "manual_operator",
    dispatchId,
    sourceKind: "report",
    sourcePath: reportPath,
    action: "manual_return",
    verdict: verdict ?? verdictFromBody(body),
    report: reportPath,
    next: next ?? NEXT_OF_PASTED_RETURN,
    at: capturedAt.toISOString(),
    ingestedAt: capturedAt.toISOString(),
  };
}

/**
 * This line and the two headings are both written and searched for. If their wording changes,
 * reports saved earlier are no longer recognized and pastedTextOf returns them whole, with the
 * added signal.
 */
const SOURCE_LINE = "Source: Ostrand manual/bridge return ingestion";
const OUTPUT_HEADING = "\n## Agent Output\n";
const SIGNAL_HEADING = "\n## Ostrand Captured Signal\n";

/**
 * The agent's own text from a report that was created by pasting. Any other report is returned
 * whole.
 */
export function pastedTextOf(report: string): string {
  const start = report.indexOf(OUTPUT_HEADING);
  // The source line must come before the heading, so a report that merely has a heading of the
  // same name isn't cut.
  if (start < 0 || !report.slice(0, start).includes(SOURCE_LINE)) return report;
  // The last heading counts, because the pasted text may itself contain one, for instance when it
  // quotes a saved report. If there is none, the index is -1 and the text runs to the end.
  const end = report.lastIndexOf(SIGNAL_HEADING);
  return report.slice(start + OUTPUT_HEADING.length, end > start ? end : undefined);
}

function reportText(
  { projectId, taskId, body }: Paste,
  agent: AgentEntry,
  signal: AgentSignalRecord,
  capturedAt: Date,
): string {
  // The headings bring their own line breaks and the join adds more, which makes the blank lines
  // around them. The body goes in as it is, but verdict and next are escaped, since each key of
  // the block has to stay on one line.
  return [
    `# ${taskId} - ${agent.name} return`,
    "",
    `Project: ${projectId}`,
    `Agent: ${agent.name} (${agent.id})`,
    `Captured: ${capturedAt.toISOString()}`,
    SOURCE_LINE,
    OUTPUT_HEADING,
    body,
    SIGNAL_HEADING,
    "```text",
    "TAVRIN_SIGNAL:",
    `task=${signal.taskId}`,
    `agent=${signal.agent}`,
    ...(signal.dispatchId ? [`dispatch_id=${signal.dispatchId}`] : []),
    `state=${signal.state}`,
    `action=${signal.action ?? "manual_return"}`,
    `verdict=${escapeSignalValue(signal.verdict)}`,
    `report=${signal.report}`,
    `next=${escapeSignalValue(signal.next)}`,
    `at=${signal.at}`,
    "```",
    "",
  ].join("\n");
}
