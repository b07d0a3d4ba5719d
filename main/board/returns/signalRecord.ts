import path from "node:path";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { isActOfOperator } from "../../../common/board/packet/operatorActs.js";
import {
  packetFieldFromMarkdown,
  TASK_ID,
  TASK_ID_RE,
} from "../../../common/board/packet/packet.js";
import type {
  AgentAttribution,
  AgentSignalRecord,
  ReportEvidenceRecord,
  SignalSourceKind,
} from "../../../common/board/packet/returns.js";
import type { SignalPayload } from "../../../common/board/packet/signalPayloads.js";
import { normalizeStateForRead } from "../../../common/board/packet/states.js";
import { literally } from "../../../common/lib/literally.js";
import { cleanSignalAction } from "../../../common/lib/signalText.js";
import { sha256 } from "../../platform/sha256.js";
import { isIsoDateTime } from "../../platform/times.js";
import type { SignalOrigin } from "../signalScan.js";
import { unfilledLinesOf } from "./returnTemplate.js";

/** Turns a signal block into a record, and works out who wrote it. */

export interface FoundSignal {
  boardFolderPath: string;
  sourcePath: string;
  /** When the file was last changed. */
  sourceMtime: Date;
  payload: SignalPayload;
  /** Absent for a pasted return. */
  origin?: SignalOrigin;
  /** Numbers the blocks of a file that say the same; absent for the first. */
  repetition?: number;
  /** The dispatch for which the file was written, according to its text. */
  fileDispatchId?: string;
}

export interface FoundReturn {
  /** The return before it is linked to an assignment. */
  signal: AgentSignalRecord;
  /** The files that the agent says it changed, as it listed them. */
  filesChanged: string | undefined;
  /** The names that lead from the board's folder to the file. Empty for a file outside of it. */
  onBoard: readonly string[];
  /**
   * The id that the return would have in another file, given as its path within the board, or, as
   * in earlier versions, its whole path.
   */
  idAt(place: string): string;
}

/** The return that a block reports, or null. */
export function returnFromPayload(found: FoundSignal): FoundReturn | null {
  const { boardFolderPath, sourcePath, sourceMtime, payload, origin, repetition } = found;
  const namedTask = payload.get("task") ?? payload.get("taskid") ?? payload.get("id");
  const [action, verdict, report, next] = ["action", "verdict", "report", "next"].map((key) =>
    payload.get(key),
  );
  if (namedTask === undefined || !TASK_ID_RE.test(namedTask)) return null;
  if (isActOfOperator(cleanSignalAction(action ?? ""))) return null;
  if (unfilledLinesOf(payload).length > 0) return null;

  const taskId = namedTask.toUpperCase();
  const sourceKind = signalSourceKind(boardFolderPath, sourcePath, origin);
  const provenance = inferSignalProvenance(boardFolderPath, sourcePath, payload, sourceKind);
  const { agent, dispatchId } = provenance;
  const state = normalizeStateForRead(payload.get("state"));
  const ownTime = payload.get("at");
  const at = ownTime !== undefined && isIsoDateTime(ownTime) ? ownTime : undefined;
  // The id doesn't include the file's time, or every later change of the file would record the
  // return again. It includes the dispatch, because an agent may return twice with the same text.
  const said = [
    taskId,
    agent,
    dispatchId,
    state,
    action,
    verdict,
    report,
    next,
    at,
    ...(repetition === undefined ? [] : [String(repetition)]),
    ...(sourceKind === "handoff" && found.fileDispatchId ? [found.fileDispatchId] : []),
  ];
  const idAt = (place: string) =>
    `signal-${sha256([place, ...said].map((part) => part ?? "").join("\n")).slice(0, 24)}`;
  const names = segmentsBelow(boardFolderPath, sourcePath);
  // Report folders of a repository lie outside the board.
  const onBoard = names[0] === ".." || path.isAbsolute(names.join(path.sep)) ? [] : names;
  const signal: AgentSignalRecord = {
    // Depends on the file's place within the board, so that moving or copying a board doesn't make
    // its returns look new.
    id: idAt(onBoard.join("/") || sourcePath),
    type: "agent_signal",
    taskId,
    state,
    ...provenance,
    sourceKind,
    sourcePath,
    action,
    verdict,
    report,
    next,
    resumes: payload.get("resumes"),
    at: at ?? sourceMtime.toISOString(),
    ingestedAt: new Date().toISOString(),
  };
  return { signal, filesChanged: payload.get("files_changed"), onBoard, idAt };
}

/**
 * Only folders below the board count, because the board itself may lie under a folder named
 * `audits`.
 */
export function signalSourceKind(
  boardFolderPath: string,
  sourcePath: string,
  origin?: SignalOrigin,
): SignalSourceKind {
  if (origin === "report") return "report";
  const segments = segmentsBelow(boardFolderPath, sourcePath).map((name) => name.toLowerCase());
  if (segments[0] === "inbox") return "inbox";
  if (segments[0] === "handoffs") return "handoff";
  return segments.includes("audits") ? "report" : "packet";
}

function segmentsBelow(boardFolderPath: string, sourcePath: string): string[] {
  return path.relative(boardFolderPath, sourcePath).split(/[\\/]/);
}

interface SignalProvenance {
  agent: string;
  agentAttribution: AgentAttribution;
  dispatchId?: string;
  declaredAgent?: string;
}

/**
 * If the console assigned the file's place to one agent, that counts more than what the block says.
 */
function inferSignalProvenance(
  boardFolderPath: string,
  sourcePath: string,
  payload: SignalPayload,
  sourceKind: SignalSourceKind,
): SignalProvenance {
  const declaredAgent = payload.get("agent");
  const declaredDispatchId = payload.get("dispatch_id") ?? payload.get("dispatchid");
  const fileName = path.basename(sourcePath);
  const folder = segmentsBelow(boardFolderPath, sourcePath)[1];
  if (sourceKind === "inbox" && folder) {
    return {
      agent: safeAgentSlug(folder),
      agentAttribution: "dispatch_path",
      dispatchId: declaredDispatchId ?? dispatchIdOfFile(folder, fileName),
      declaredAgent,
    };
  }
  const handoffAgent = /^FOR-(.+)-NOW\.md$/i.exec(fileName)?.[1];
  if (sourceKind === "handoff" && handoffAgent) {
    return {
      agent: safeAgentSlug(handoffAgent),
      agentAttribution: "handoff_path",
      dispatchId: declaredDispatchId,
      declaredAgent,
    };
  }
  return {
    agent: declaredAgent ?? payload.get("owner") ?? payload.get("reviewer") ?? "agent",
    agentAttribution: "declared",
    dispatchId: declaredDispatchId,
    declaredAgent,
  };
}

/**
 * Matches the names of instruction files in an agent's inbox folder. The folder's name is part of
 * the pattern, because agent ids and task ids both contain hyphens.
 */
export function dispatchInboxFileReFor(folder: string): RegExp {
  const agent = literally(folder);
  return new RegExp(
    `^(\\d{8}T\\d{6}(?:\\d{3})?)-(${TASK_ID})-(${agent})-(?:execute|review|continue)\\.md$`,
    "i",
  );
}

function dispatchIdOfFile(folder: string, fileName: string): string | undefined {
  const [, stamp, taskId, agent] = dispatchInboxFileReFor(folder).exec(fileName) ?? [];
  if (!stamp || !taskId || !agent) return undefined;
  return `${stamp}-${taskId.toUpperCase()}-${agent.toLowerCase()}`;
}

/**
 * Nothing links a file in a report folder to a dispatch, so it never counts as a return. It keeps
 * the return's id, so that it is recorded only once.
 */
export function reportEvidenceFromSignal(signal: AgentSignalRecord): ReportEvidenceRecord {
  const { id, taskId, state, agent, dispatchId, sourcePath, action, verdict, report, next } =
    signal;
  return {
    id,
    type: "report_evidence",
    taskId,
    claimedState: state,
    claimedAgent: agent,
    claimedDispatchId: dispatchId,
    sourcePath,
    action,
    verdict,
    report,
    next,
    at: signal.at,
    ingestedAt: signal.ingestedAt,
  };
}

/** The place where reports are written, according to a packet. */
export function reportTargetFromBoardMarkdown(raw: string): string | null {
  for (const field of ["Mission source target", "Mission source", "Source"]) {
    const target = packetFieldFromMarkdown(raw, field);
    if (target) return target;
  }
  return null;
}
