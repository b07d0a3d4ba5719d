import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import type { AcceptedFate, AcceptedTask } from "../../../common/board/opsSnapshot.js";
import { normalizeStateForRead } from "../../../common/board/packet/states.js";
import { isAcceptOf } from "../../../common/board/standing.js";
import { type JsonObject, membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { isPassingVerify, workspaceKey } from "../../../common/verify/verifyPass.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { answersAssignment, authorsOfReturns } from "../returns/returnAuthors.js";
import { isFoundMerge } from "./foundMerges.js";
import { mergeNoteOf } from "./mergeNote.js";

/** The accepted work of one task. */
interface TakenWork extends AcceptedTask {
  /**
   * Slugs of the agents whose next return counts as new work. What other agents write on the task
   * is only a note.
   */
  awaited: Set<string>;
  /** An agent has received the task again since then, so a failed check is about new work. */
  isSentAgain?: true;
  /** The copy that holds the accepted work. */
  copy: string | undefined;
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
  const taken = new Map<string, TakenWork>();
  const outdated = new Map<string, TakenWork>();
  /** The slugs of all agents that had each task. */
  const sentTo = new Map<string, Set<string>>();
  /** The copy of each lane, and what each copy held when it was last checked. */
  const copies = new Map<string, string>();
  const checked = new Map<string, SeenWork>();
  /** How each lane began, by its copy and by its branch. */
  const starts = new Map<string, JsonObject>();
  const authorsOf = authorsOfReturns();
  records.forEach((record, index) => {
    const { taskId } = record;
    const authors = authorsOf(record);
    if (typeof taskId !== "string") return;
    const work = taken.get(taskId);
    const take = (agent?: string, byChecks?: true) => {
      const agents = agent === undefined ? sentTo.get(taskId) : [safeAgentSlug(agent)];
      const awaited = new Set(agents);
      const [only = "", another] = byChecks ? [] : awaited;
      const copy = another === undefined ? copies.get(laneControlId(taskId, only)) : undefined;
      const seen = copy ? seenWith(record, checked.get(copy)) : seenWork(record);
      const taking: TakenWork = {
        ...{ taskId, chainPosition: index + 1, agent, byChecks, awaited, copy, fate: WAITS },
        ...(seen && ofLane(seen, starts.get(copy ?? ""))),
        ...((byChecks || record.workspaceHead === undefined) && { isEarlier: true }),
      };
      outdated.delete(taskId);
      taken.set(taskId, isFoundMerge(record.chainHash) ? asMerged(taking) : taking);
    };
    const end = () => {
      outdated.delete(taskId);
      taken.delete(taskId);
    };
    const endByNewWork = (ended: TakenWork | undefined, isQuestion = false) => {
      end();
      if (!ended || ended.byChecks) return;
      // The operator merged the newer work by hand.
      if (isFoundMerge(record.chainHash)) taken.set(taskId, asMerged(ended));
      else {
        const endedAt = isQuestion ? undefined : index + 1;
        outdated.set(taskId, { ...ended, fate: WAITS, endedAt });
      }
    };
    switch (record.type) {
      case "accept":
      case "accept_override":
        take(textOrAbsent(record.agent));
        break;
      case "promotion": {
        const agent = textOrEmpty(record.agent);
        const isTaken = work && !work.byChecks;
        if (!isTaken) take(agent);
        const landed = taken.get(taskId);
        if (landed && !isTaken) landed.byMerge = true;
        landed?.awaited.delete(safeAgentSlug(agent));
        if (landed && acceptNames(landed, agent)) landed.fate = MERGED;
        break;
      }
      case "verify": {
        const copy = workspaceKey(textOrEmpty(record.workspace));
        const seen = seenWork(record) ?? {};
        checked.set(copy, seen);
        const isPassed = isPassingVerify(record);
        const isToMerge = work?.copy === copy && work.fate.kind !== "merged";
        if (isToMerge && isOtherWork(work, seen)) endByNewWork(work);
        else if (!isPassed && work?.isSentAgain) endByNewWork(work);
        else if (!isPassed && work?.byChecks) end();
        else if (isPassed && !record.acceptLeavesRecord && (!work || work.byChecks)) {
          take(undefined, true);
        }
        break;
      }
      case "operator_lane_command":
        // The operator gave the accepted work to another agent.
        if (work && record.toAgent && acceptNames(work, record.fromAgent)) end();
        break;
      case "request_changes": {
        const judged = work ?? outdated.get(taskId);
        if (!judged || !isAboutOther(judged, record.agent, sentTo.get(taskId))) end();
        break;
      }
      case "dispatch": {
        const agent = dispatchedAgent(record);
        const pin = membersOf(record.pin);
        const copy = textOrAbsent(pin.sandboxWorkspace);
        if (copy) {
          const key = workspaceKey(copy);
          copies.set(laneControlId(taskId, agent), key);
          // A copy can be made anew elsewhere, and then begins with the work on its branch.
          const branch = JSON.stringify([taskId, pin.sandboxBranch]);
          const start = starts.get(key) ?? starts.get(branch) ?? pin;
          starts.set(key, start).set(branch, start);
        }
        sentTo.set(taskId, (sentTo.get(taskId) ?? new Set()).add(agent));
        // What another agent gets to do changes nothing about the accepted work.
        if (work && !isAcceptOf(work, agent)) return;
        if (record.startedFrom !== undefined) end();
        else if (work && record.mode !== "review") {
          work.awaited.add(agent);
          work.isSentAgain = true;
        }
        break;
      }
      case "agent_signal": {
        // Once an accept has ended, a merge by hand is about the newest return.
        const judged = work ?? outdated.get(taskId);
        const isNews = authors.some((author) => judged?.awaited.has(author));
        if (!answersAssignment(record) || !isNews) return;
        endByNewWork(judged, normalizeStateForRead(textOrEmpty(record.state)) === "BLOCKED");
        break;
      }
    }
  });
  return {
    standing: new Map(Array.from(taken, ([taskId, work]) => [taskId, withoutMerge(factsOf(work))])),
    outdated: new Map(Array.from(outdated, ([taskId, work]) => [taskId, factsOf(work)])),
  };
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
function seenWith(accept: BoardEventRecord, checked: SeenWork | undefined): SeenWork | undefined {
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
function asMerged(work: TakenWork): TakenWork {
  const others = [...work.awaited].filter((agent) => !isAcceptOf(work, agent));
  return { ...work, awaited: new Set(others), fate: MERGED };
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
function isOtherWork(accepted: SeenWork, seen: SeenWork): boolean {
  if (accepted.commit === undefined || seen.commit === undefined) return false;
  return (
    seen.commit !== accepted.commit || (accepted.isCommitted === true && seen.isCommitted === false)
  );
}

function factsOf({ awaited, isSentAgain, copy, ...task }: TakenWork): AcceptedTask {
  return task;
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
