/*
 * Turns the last raw lines of the record into typed entries for six lists. Each line goes from
 * newest to oldest through the same steps: its chain hash is looked up among the validated
 * records, then offer picks the builder and the list by type. A builder gives undefined if a
 * required text is missing, and such a line is skipped. Optional fields that are malformed are
 * dropped or replaced by a default. The place found for the hash decides whether claims such as a
 * pin may be shown.
 */
import { builtInPrograms } from "../../../common/agents/agentPrograms.js";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  type OpsSnapshot,
  PIN_STATUSES,
  type RecentAuthorityEvent,
  type RecentDispatch,
  type RecentReportEvidence,
  type RecentSignal,
  type RecentVerify,
  type RecentWake,
  type TrustedPlace,
} from "../../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import {
  AGENT_ATTRIBUTIONS,
  ASSIGNMENT_STATUSES,
  SIGNAL_SOURCE_KINDS,
} from "../../../common/board/packet/returns.js";
import { agentsNextStep } from "../../../common/board/packet/returnWords.js";
import type { RecordLine } from "../../../common/board/recordTypes.js";
import {
  isJsonObject,
  type JsonObject,
  textOrAbsent,
  textOrEmpty,
} from "../../../common/lib/json.js";
import { numericOrUndefined, wordsOrAbsent } from "../../../common/lib/signalText.js";
import { verifyCheckInputsOf } from "../../../common/verify/checkInputs.js";
import { textFields } from "../lanes/fields.js";

type RecentFeeds = Pick<
  OpsSnapshot,
  | "recentDispatches"
  | "recentVerifies"
  | "recentWakes"
  | "recentSignals"
  | "recentReportEvidence"
  | "recentAuthorityEvents"
>;

/**
 * A firm limit for checks, signals, report evidence and authority events. Dispatches and wakes may
 * grow beyond it for as long as the loop runs: with 40 dispatches and only 3 checks among the
 * lines, all 40 are kept.
 */
const FEED_MAX = 30;

/**
 * Sorts the last lines of the record into lists, newest first by their place in the file. Lines
 * that aren't validated are listed too, but nothing in them counts as proof.
 */
export function recentFeedsOf(
  recentLines: readonly RecordLine[],
  chained: readonly BoardEventRecord[],
): RecentFeeds {
  // Offer fills these arrays in place. They are also what the loop looks at to see whether it can
  // stop.
  const feeds: RecentFeeds = {
    recentDispatches: [],
    recentVerifies: [],
    recentWakes: [],
    recentSignals: [],
    recentReportEvidence: [],
    recentAuthorityEvents: [],
  };
  const placeOf = placesOfLast(recentLines.length, chained);
  // Going backwards makes each list newest first without sorting, and lets addNew rely on meeting
  // the newest line of an id first. The caller's array isn't changed.
  for (const line of recentLines.toReversed()) {
    offer(line, placeOf(line.chainHash), feeds);
    const { recentDispatches, recentWakes, recentSignals, recentAuthorityEvents, recentVerifies } =
      feeds;
    // Report evidence isn't among them, so a short list of it doesn't keep the loop going. It may
    // therefore end up with fewer entries than the lines hold.
    const decisive = [
      recentDispatches,
      recentWakes,
      recentSignals,
      recentAuthorityEvents,
      recentVerifies,
    ];
    // All five must be full. A board without any wakes, for example, has its lines read to the
    // last one.
    if (decisive.every((feed) => feed.length >= FEED_MAX)) break;
  }
  return feeds;
}

/** Finds the chain position of the last lines. Only the last records need to be searched. */
function placesOfLast(
  count: number,
  chained: readonly BoardEventRecord[],
): (chainHash: unknown) => TrustedPlace {
  // With 500 records and 200 lines, the search starts at index 300, and that record gets position
  // 301. Lines outside the chain only use up some of the 200, so no chained line among them can
  // lie further back. If there are fewer records than lines, the start is 0.
  const start = Math.max(0, chained.length - count);
  const places = new Map<unknown, TrustedPlace>(
    chained
      .slice(start)
      .map(({ chainHash }, index) => [chainHash, { chainPosition: start + index + 1, chainHash }]),
  );
  // For an unknown hash the place is empty and has neither position nor hash. The builders
  // recognise an unproven line by the missing hash.
  return (chainHash) => places.get(chainHash) ?? {};
}

function offer(line: RecordLine, place: TrustedPlace, feeds: RecentFeeds): void {
  switch (line.type) {
    case "dispatch":
      // Added without a limit, unlike the checks below.
      add(feeds.recentDispatches, dispatchOf(line, place));
      break;
    case "verify":
      addUpTo(FEED_MAX, feeds.recentVerifies, verifyOf(line, place));
      break;
    case "agent_wake":
      add(feeds.recentWakes, wakeOf(line, place));
      break;
    case "agent_signal":
      // The operator's own acts are recorded under the same type. They are left out, as this list
      // is for what agents report.
      if (!isConsoleAct(line)) addNew(feeds.recentSignals, signalOf(line, place));
      break;
    case "report_evidence":
      addNew(feeds.recentReportEvidence, reportEvidenceOf(line, place));
      break;
    default:
      // Any other type ends up here. authorityEventOf gives undefined for those it doesn't know,
      // so they take up no room.
      addUpTo(FEED_MAX, feeds.recentAuthorityEvents, authorityEventOf(line));
      break;
  }
}

function add<Entry>(feed: Entry[], entry: Entry | undefined): void {
  // A line that lacks a required field is passed over here, so it doesn't count towards a limit
  // either.
  if (entry) feed.push(entry);
}

function addUpTo<Entry>(max: number, feed: Entry[], entry: Entry | undefined): void {
  if (feed.length < max) add(feed, entry);
}

/** If several lines have the same id, the newest one counts. */
function addNew<Entry extends { id: string }>(feed: Entry[], entry: Entry | undefined): void {
  // The feed is filled from the newest line on, so an entry that is already in it is the newer
  // one. If the newest line of an id was unusable, it never got into the feed, and the next older
  // one is taken.
  if (!feed.some(({ id }) => id === entry?.id)) addUpTo(FEED_MAX, feed, entry);
}

export function dispatchOf(line: JsonObject, place: TrustedPlace): RecentDispatch | undefined {
  // If one of these seven texts is missing, the whole line is dropped, since the page can't do
  // without them.
  const fields = textFields(
    line,
    ...(["id", "taskId", "agent", "inboxPath", "handoffPath", "packetPath", "at"] as const),
  );
  const { pin } = line;
  // Gaps in the other fields don't cost the entry: the task's id serves as title, the state
  // becomes "UNKNOWN", and a mode other than review or continue counts as "execute".
  return (
    fields && {
      ...fields,
      type: "dispatch",
      title: textOrAbsent(line.title) ?? fields.taskId,
      state: textOrAbsent(line.state) ?? "UNKNOWN",
      agentId: textOrAbsent(line.agentId),
      mode: line.mode === "review" || line.mode === "continue" ? line.mode : "execute",
      ...(line.namesFormerPlace === true && { namesFormerPlace: true }),
      note: textOrAbsent(line.note),
      revisionReason: textOrAbsent(line.revisionReason),
      steeringRecordIds: textsOrAbsent(line.steeringRecordIds),
      regroundRecordIds: textsOrAbsent(line.regroundRecordIds),
      wordsAt: textOrAbsent(line.wordsAt),
      // The pin is shown only for a validated record, because it could be forged otherwise.
      ...(place.chainHash && isJsonObject(pin) && { pin }),
      ...place,
    }
  );
}

function textsOrAbsent(value: JsonObject[string]): string[] | undefined {
  // Either the whole list or nothing. A list such as ["a", 1] gives undefined and not ["a"],
  // because a shortened list of record ids would look complete.
  if (!Array.isArray(value)) return undefined;
  const texts = value.filter((text) => typeof text === "string");
  return texts.length === value.length ? texts : undefined;
}

export function verifyOf(line: JsonObject, place: TrustedPlace): RecentVerify | undefined {
  const fields = textFields(line, "id", "taskId", "at");
  // An empty text counts as no error. Any other text makes the check count as not allowed below,
  // whatever policyAllowed says.
  const policyError = textOrAbsent(line.policyError) || undefined;
  // The defaults differ on purpose of meaning: allPassed and policyPresent hold only if the line
  // says exactly true, while policyAllowed holds unless the line says false or names an error.
  // workspaceClean stays undefined if it wasn't recorded, so that unknown isn't taken for unclean.
  // Of offBranch and unpushed only their presence is passed on, not their text.
  return (
    fields && {
      ...fields,
      type: "verify",
      workspace: textOrEmpty(line.workspace),
      allPassed: line.allPassed === true,
      summary: textOrEmpty(line.summary),
      policyPresent: line.policyPresent === true,
      policyAllowed: line.policyAllowed !== false && !policyError,
      policyError,
      ...pinOfVerify(line, place),
      checkCount: numericOrUndefined(line.checkCount),
      failCount: numericOrUndefined(line.failCount),
      infraCount: numericOrUndefined(line.infraCount),
      workspaceHead: textOrAbsent(line.workspaceHead),
      workspaceClean: typeof line.workspaceClean === "boolean" ? line.workspaceClean : undefined,
      ...(typeof line.offBranch === "string" && { isOffBranch: true }),
      ...(typeof line.unpushed === "string" && { isUnpushed: true }),
      ...(line.startedWithoutChecks === true && { startedWithoutChecks: true }),
      ...place,
    }
  );
}

/** Data that can't be read leads to the strongest warning. */
function pinOfVerify(
  line: JsonObject,
  place: TrustedPlace,
): Pick<RecentVerify, "pinStatus" | "pinDetails" | "checkInputs"> {
  // What the line says about its pin is ignored here, even "intact", because a line outside the
  // chain can claim anything.
  if (!place.chainHash) {
    return {
      pinStatus: "pin_unverifiable",
      pinDetails: ["verify record is not part of the validated event chain"],
    };
  }
  const { pinDetails } = line;
  // A status that isn't known is treated like a missing one and becomes "pin_unverifiable".
  // Details that aren't texts are dropped singly, and the others are kept.
  return {
    pinStatus: PIN_STATUSES.find((status) => status === line.pinStatus) ?? "pin_unverifiable",
    pinDetails: (Array.isArray(pinDetails) ? pinDetails : []).filter(
      (detail) => typeof detail === "string",
    ),
    checkInputs: verifyCheckInputsOf(line.checkInputs),
  };
}

/**
 * A wake of any other kind is shown as "custom" and isn't dropped.
 */
const WAKE_KINDS = [...builtInPrograms, "human"] as const;

function wakeOf(line: JsonObject, place: TrustedPlace): RecentWake | undefined {
  const fields = textFields(line, "id", "agentId", "agent", "cwd", "at");
  return (
    fields && {
      ...fields,
      type: "agent_wake",
      kind: WAKE_KINDS.find((kind) => kind === line.kind) ?? "custom",
      taskId: textOrAbsent(line.taskId),
      inboxPath: textOrAbsent(line.inboxPath),
      handoffPath: textOrAbsent(line.handoffPath),
      ...place,
    }
  );
}

function signalOf(line: JsonObject, place: TrustedPlace): RecentSignal | undefined {
  const fields = textFields(line, "id", "taskId", "state", "agent", "sourcePath", "at");
  // An unknown kind of source counts as "packet", while an unknown attribution stays undefined.
  // The time and the agent of the line are passed on, as reportedIn and withheldIn fall back on
  // them.
  return (
    fields && {
      ...fields,
      type: "agent_signal",
      sourceKind: SIGNAL_SOURCE_KINDS.find((kind) => kind === line.sourceKind) ?? "packet",
      ...reportedIn(line, fields.at),
      agentAttribution: AGENT_ATTRIBUTIONS.find((known) => known === line.agentAttribution),
      declaredAgent: textOrAbsent(line.declaredAgent),
      ...place,
      ...withheldIn(line, fields.agent),
    }
  );
}

/** What a signal block says, and when it was put on the record. */
function reportedIn(line: JsonObject, at: string) {
  // Shared by signals and report evidence, so that both treat the same words alike. Lines without
  // a time of ingestion use the time of the line itself.
  return {
    action: textOrAbsent(line.action),
    verdict: wordsOrAbsent(line.verdict),
    report: textOrAbsent(line.report),
    next: agentsNextStep(wordsOrAbsent(line.next)),
    ingestedAt: textOrAbsent(line.ingestedAt) ?? at,
  };
}

function withheldIn(line: JsonObject, agent: string): Partial<RecentSignal> {
  const assignmentStatus = ASSIGNMENT_STATUSES.find((known) => known === line.assignmentStatus);
  // Without a known status none of the fields below is copied, even if the line has them. Code
  // that finds an originalState can therefore count on a status beside it.
  if (!assignmentStatus) return {};
  return {
    assignmentStatus,
    originalState: textOrAbsent(line.originalState),
    returningAgent: textOrAbsent(line.returningAgent) ?? agent,
    assignedAgent: textOrAbsent(line.assignedAgent),
    assignmentRecordId: textOrAbsent(line.assignmentRecordId),
    mismatchReason: textOrAbsent(line.mismatchReason),
    dispatchId: textOrAbsent(line.dispatchId),
  };
}

function reportEvidenceOf(line: JsonObject, place: TrustedPlace): RecentReportEvidence | undefined {
  const fields = textFields(
    line,
    ...(["id", "taskId", "claimedState", "claimedAgent", "sourcePath", "at"] as const),
  );
  // Only the position is passed on, not the hash. Evidence outside the chain is listed without
  // either.
  return (
    fields && {
      ...fields,
      type: "report_evidence",
      claimedDispatchId: textOrAbsent(line.claimedDispatchId),
      ...reportedIn(line, fields.at),
      ...(place.chainHash && { chainPosition: place.chainPosition }),
    }
  );
}

function authorityEventOf(line: RecordLine): RecentAuthorityEvent | undefined {
  // No place is handed in, so these entries carry no chain position. Each of the three types has
  // its own required texts, and a line that lacks one is dropped.
  const { type } = line;
  if (type === "dispute_filed") {
    const fields = textFields(
      line,
      ...(["id", "disputeId", "taskId", "question", "filedBy", "at"] as const),
    );
    return fields && { type, ...fields };
  }
  if (type === "resolution_recorded") {
    const fields = textFields(
      line,
      ...(["id", "disputeId", "resolutionId", "taskId", "cascadeStop"] as const),
      ...(["verdictKind", "hash", "at"] as const),
    );
    // A missing prevHash becomes null and not undefined, so the field is present on each
    // resolution.
    return fields && { type, ...fields, prevHash: textOrAbsent(line.prevHash) ?? null };
  }
  if (type === "operator_override_filed") {
    const fields = textFields(line, "id", "overrideId", "questionHash", "filedBy", "at");
    return fields && { type, ...fields };
  }
  return undefined;
}
