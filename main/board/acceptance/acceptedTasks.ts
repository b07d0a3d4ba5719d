import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import type { AcceptedFate, AcceptedTask } from "../../../common/board/opsSnapshot.js";
import { filesSeenChanged } from "../../../common/board/packet/returns.js";
import { normalizeStateForRead } from "../../../common/board/packet/states.js";
import { isAcceptOf } from "../../../common/board/standing.js";
import { addTo } from "../../../common/lib/groups.js";
import { type JsonObject, membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { isPassingVerify, workspaceKey } from "../../../common/verify/verifyPass.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { answersAssignment, authorsOfReturns } from "../returns/returnAuthors.js";
import { foundMergeTime, isFoundMerge } from "./foundMerges.js";
import { mergeNoteOf } from "./mergeNote.js";

/** What the operator accepted of one task. */
interface Accept extends AcceptedTask {
  /**
   * Slugs of the agents whose next return counts as new work. What other agents write on the task
   * is only a note.
   */
  awaited: readonly string[];
  /** An agent has received the task again since then, so a failed check is about new work. */
  isSentAgain?: true;
  /** The copy that holds the accepted work. */
  copy: string | undefined;
  /** It has ended, only because an agent has worked on since. */
  isOutdated?: true;
}

const WAITS: AcceptedFate = { kind: "waits" };
const MERGED: AcceptedFate = { kind: "merged" };

/** What the operator accepted, by task. */
interface Accepts {
  standing: ReadonlyMap<string, AcceptedTask>;
  /** Accepts that ended only because an agent has worked on since. */
  outdated: ReadonlyMap<string, AcceptedTask>;
}

/** The tasks whose work the operator accepted, by id. */
export function acceptedTasksOf(
  records: readonly BoardEventRecord[],
): ReadonlyMap<string, AcceptedTask> {
  return acceptsOf(records).standing;
}

/**
 * An accept covers the commit that the operator saw, so it ends once the copy holds anything else.
 * This comes from the validated record, because every agent can write to a packet.
 */
export const acceptsOf = rememberedWithWalk((records: readonly BoardEventRecord[]): Accepts => {
  const accepts = new Map<string, Accept>();
  const lanes: Lanes = {
    sentTo: new Map(),
    copies: new Map(),
    checked: new Map(),
    starts: new Map(),
    changed: new Map(),
  };
  const mergedAt = new Map<string, number>();
  /** The accepts of each task that chose nothing, as long as they would stand alone. */
  const heard = new Map<string, Accept[]>();
  const authorsOf = authorsOfReturns();
  records.forEach((record, index) => {
    const { taskId } = record;
    const authors = authorsOf(record);
    if (typeof taskId !== "string") return;
    const entry = { record, taskId, chainPosition: index + 1, authors };
    noteLane(entry, lanes);
    const accept = acceptAfter(entry, accepts.get(taskId), lanes);
    if (record.type === "promotion" || isFoundMerge(record.chainHash)) {
      mergedAt.set(taskId, accept?.chainPosition ?? entry.chainPosition);
    }
    const isStillHeard = (earlier: Accept) => {
      const now = acceptAfter(entry, earlier, lanes);
      return now !== undefined && !now.isOutdated;
    };
    const heardBefore = heard.get(taskId);
    if (heardBefore) heard.set(taskId, heardBefore.filter(isStillHeard));
    if (accept?.choosesNothing && accept.chainPosition === entry.chainPosition) {
      addTo(heard, taskId, accept);
    }
    if (accept) accepts.set(taskId, accept);
    else accepts.delete(taskId);
  });
  const standing = new Map<string, AcceptedTask>();
  const outdated = new Map<string, AcceptedTask>();
  for (const [taskId, { awaited, isSentAgain, copy, isOutdated, ...task }] of accepts) {
    const heardAt = heard
      .get(taskId)
      ?.map(({ agent, chainPosition }) => ({ agent, chainPosition }));
    if (isOutdated) outdated.set(taskId, task);
    else standing.set(taskId, { ...withoutMerge(task), mergedAt: mergedAt.get(taskId), heardAt });
  }
  return { standing, outdated };
});

/** Whether accepted work that isn't merged would be lost if another agent got the task. */
export function isAcceptEndedBy(
  records: readonly BoardEventRecord[],
  { taskId, fromAgent }: { taskId: string; fromAgent: string },
): boolean {
  const work = acceptedTasksOf(records).get(taskId);
  if (work === undefined || work.byChecks || work.fate.kind === "merged") return false;
  return acceptNames(work, fromAgent);
}

/** A record that names a task. */
interface Entry {
  record: BoardEventRecord;
  taskId: string;
  chainPosition: number;
  /** The slugs of the agents whose return it may be. */
  authors: readonly string[];
}

/** The task's accept after an entry, which `lanes` already include. */
function acceptAfter(entry: Entry, accept: Accept | undefined, lanes: Lanes): Accept | undefined {
  const { record, taskId, authors } = entry;
  const standing = accept?.isOutdated ? undefined : accept;
  switch (record.type) {
    case "accept":
    case "accept_override":
      return acceptBy(entry, lanes, textOrAbsent(record.agent));
    case "promotion": {
      const agent = textOrEmpty(record.agent);
      const work = standing && !standing.byChecks ? standing : acceptBy(entry, lanes, agent);
      const awaited = work.awaited.filter((slug) => slug !== safeAgentSlug(agent));
      return { ...work, awaited, fate: acceptNames(work, agent) ? MERGED : work.fate };
    }
    case "verify": {
      const isPassed = isPassingVerify(record);
      const endsIfFailed = standing?.isSentAgain || standing?.byChecks;
      const isNewWork = standing && (isOtherWork(standing, record) || (endsIfFailed && !isPassed));
      if (isNewWork) return afterNewWork(entry, standing);
      // Before accepts were recorded, passed checks stood for them.
      const isAccept = isPassed && !record.acceptLeavesRecord && (!standing || standing.byChecks);
      return isAccept ? acceptBy(entry, lanes) : accept;
    }
    case "operator_lane_command": {
      // The operator gave the accepted work to another agent.
      const isMoved = standing && record.toAgent && acceptNames(standing, record.fromAgent);
      return isMoved ? undefined : accept;
    }
    case "request_changes": {
      const isKept = accept && isAboutOther(accept, record.agent, lanes.sentTo.get(taskId));
      return isKept ? accept : undefined;
    }
    case "dispatch": {
      const agent = dispatchedAgent(record);
      // What another agent gets to do changes nothing about the accepted work.
      if (standing && !isAcceptOf(standing, agent)) return standing;
      if (record.startedFrom !== undefined) return undefined;
      if (!standing || record.mode === "review") return accept;
      return { ...standing, awaited: [...standing.awaited, agent], isSentAgain: true };
    }
    case "agent_signal": {
      // Once an accept has ended, a merge by hand is about the newest return.
      const isNews = accept && authors.some((author) => accept.awaited.includes(author));
      return isNews && answersAssignment(record) ? afterNewWork(entry, accept) : accept;
    }
    default:
      return accept;
  }
}

/** The accept that an entry begins: of this agent's work or, if none is named, of everybody's. */
function acceptBy(
  { record, taskId, chainPosition }: Entry,
  { sentTo, copies, checked, starts, changed }: Lanes,
  agent?: string,
): Accept {
  const byChecks = record.type === "verify" || undefined;
  const byMerge = record.type === "promotion" || undefined;
  const awaited = agent === undefined ? [...(sentTo.get(taskId) ?? [])] : [safeAgentSlug(agent)];
  const [only = "", another] = byChecks ? [] : awaited;
  const copy = another === undefined ? copies.get(laneControlId(taskId, only)) : undefined;
  const accept: Accept = {
    ...{ taskId, chainPosition, agent, byChecks, byMerge, awaited, copy, fate: WAITS },
    ...(copy ? ofLane(seenWith(record, checked.get(copy)), starts.get(copy)) : seenWork(record)),
    ...((byChecks || record.workspaceHead === undefined) && { isEarlier: true }),
  };
  if (isFoundMerge(record.chainHash)) return asMergedByHand(accept, record);
  const count = changed.get(laneControlId(taskId, only)) ?? Number.POSITIVE_INFINITY;
  const isOnlySaid = accept.bringsNothing && count <= (accept.leavesReport ? 1 : 0);
  // A report that the return counted may be gone.
  const isAsMade =
    record.workspaceClean === true &&
    record.workspaceHead === starts.get(copy ?? "")?.sandboxHeadCommit;
  return isOnlySaid || isAsMade ? { ...accept, choosesNothing: true } : accept;
}

/** The accept once its agent has worked on, or has a question. */
function afterNewWork({ record, chainPosition }: Entry, accept: Accept): Accept | undefined {
  if (accept.byChecks) return undefined;
  // The operator merged the newer work by hand.
  if (isFoundMerge(record.chainHash)) return asMergedByHand(accept, record);
  const isQuestion = normalizeStateForRead(textOrEmpty(record.state)) === "BLOCKED";
  const endedAt = isQuestion ? undefined : chainPosition;
  return { ...accept, isOutdated: true, fate: WAITS, endedAt };
}

/** What the record says of the agents that had a task, and of their copies. */
interface Lanes {
  /** The slugs of all agents that had each task. */
  sentTo: Map<string, Set<string>>;
  /** The copy of each lane, and what each copy held when it was last checked. */
  copies: Map<string, string>;
  checked: Map<string, SeenWork | undefined>;
  /** How each lane began, by its copy and by its branch. */
  starts: Map<string, JsonObject>;
  /** How many files git saw changed in each lane's copy when its agent last returned. */
  changed: Map<string, number | undefined>;
}

function noteLane({ record, taskId, authors }: Entry, lanes: Lanes): void {
  const { sentTo, copies, checked, starts, changed } = lanes;
  for (const author of authors) {
    changed.set(laneControlId(taskId, author), filesSeenChanged(textOrAbsent(record.scopeNote)));
  }
  if (record.type === "verify") {
    checked.set(workspaceKey(textOrEmpty(record.workspace)), seenWork(record));
  }
  if (record.type !== "dispatch") return;
  const agent = dispatchedAgent(record);
  sentTo.set(taskId, (sentTo.get(taskId) ?? new Set()).add(agent));
  const pin = membersOf(record.pin);
  const copy = textOrAbsent(pin.sandboxWorkspace);
  if (!copy) return;
  const key = workspaceKey(copy);
  copies.set(laneControlId(taskId, agent), key);
  // A copy can be made anew elsewhere, and then begins with the work on its branch.
  const branch = JSON.stringify([taskId, pin.sandboxBranch]);
  const start = starts.get(key) ?? starts.get(branch) ?? pin;
  starts.set(key, start).set(branch, start);
}

/** The commit of a copy, whether the copy held anything else, and what a merge would have brought. */
type SeenWork = Pick<
  AcceptedTask,
  "commit" | "isCommitted" | "leavesReport" | "into" | "onto" | "bringsNothing"
>;

/** What a check or an accept was about. Undefined if the record doesn't say it. */
function seenWork(record: BoardEventRecord): SeenWork | undefined {
  const { workspaceHead, workspaceClean, leavesReport } = record;
  const commit = textOrAbsent(workspaceHead);
  if (commit === undefined) return undefined;
  const { into, onto, files } = mergeNoteOf(record.merge) ?? {};
  return {
    commit,
    ...(typeof workspaceClean === "boolean" && { isCommitted: workspaceClean }),
    ...(leavesReport === true && { leavesReport }),
    ...(into !== undefined && into !== "HEAD" && { into, onto }),
    ...(files?.length === 0 && { bringsNothing: true }),
  };
}

/** The accept of an earlier version leaves to the last check of the copy what it doesn't say. */
function seenWith(accept: BoardEventRecord, checked: SeenWork | undefined): SeenWork {
  const seen = seenWork(accept);
  if (seen && checked?.commit !== seen.commit) return seen;
  // The operator may have checked out another branch since, where a merge brings something.
  const isNoted = mergeNoteOf(accept.merge) !== undefined;
  return { ...checked, ...(isNoted && { bringsNothing: undefined }), ...seen };
}

/** What the lane has done, as far as its first dispatch tells how its copy began. */
function ofLane(seen: SeenWork, { sandboxHeadCommit, madeOn }: JsonObject = {}): SeenWork {
  if (seen.commit === sandboxHeadCommit) return { ...seen, bringsNothing: true };
  const into = textOrAbsent(madeOn);
  // The operator had no branch checked out, or one for trials, where nothing was left to merge.
  const isElsewhere = seen.into === undefined || (seen.bringsNothing && into !== seen.into);
  return into !== undefined && isElsewhere
    ? { ...seen, into, onto: undefined, bringsNothing: undefined }
    : seen;
}

/** As after a merge in the window, nothing that its agent says later ends the accept. */
function asMergedByHand(accept: Accept, { chainHash }: BoardEventRecord): Accept {
  const awaited = accept.awaited.filter((agent) => !isAcceptOf(accept, agent));
  const foundAt = foundMergeTime(chainHash);
  return { ...accept, awaited, fate: MERGED, foundAt, isOutdated: undefined };
}

/** Where the accept itself says that there is nothing to merge, git needn't be asked. */
function withoutMerge(work: AcceptedTask): AcceptedTask {
  const isWhole = work.isCommitted || work.leavesReport;
  return work.bringsNothing && isWhole ? { ...work, fate: MERGED } : work;
}

/**
 * An accept that names no commit, as in older records, ends in other ways only. A check that couldn't
 * tell its commit says nothing about the work, and no merge counts it either.
 */
function isOtherWork(accept: Accept, check: BoardEventRecord): boolean {
  const { copy, commit, isCommitted, fate } = accept;
  const isToMerge = copy === workspaceKey(textOrEmpty(check.workspace)) && fate.kind !== "merged";
  const seen = seenWork(check);
  if (!isToMerge || !seen || commit === undefined) return false;
  return seen.commit !== commit || (isCommitted === true && seen.isCommitted === false);
}

/** Another agent's work can be sent back while the accept stands. */
function isAboutOther(
  work: AcceptedTask,
  asked: unknown,
  sentTo: ReadonlySet<string> | undefined,
): boolean {
  const agent = textOrAbsent(asked);
  // An agent that was never sent the task may be the accepted one under a new id.
  if (agent === undefined || !sentTo?.has(safeAgentSlug(agent))) return false;
  return !isAcceptOf(work, agent);
}

/** Unlike `isAcceptOf`, this is false for an accept that names no agent. */
function acceptNames({ agent }: AcceptedTask, other: unknown): boolean {
  const slug = safeAgentSlug(textOrEmpty(other));
  return agent !== undefined && safeAgentSlug(agent) === slug;
}
