/** Reads what a board has of the operator's notes and rules, and who holds the same words. */
import type { MissionTransmission } from "../../common/authority/missions.js";
import type { BoardCanon } from "../../common/board/canon.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { projectOfNote } from "../lanes/projectOfTask.js";
import { clockTime } from "../lib/times.js";
import { validateContinuityCanon } from "../project/canonChanges.js";
import { mergeContinuityCanon } from "../project/canonMerge.js";
import { missionIdOf } from "../project/missionEvents.js";
import type { ChatMessage, ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { taskPanelCopy } from "../project/taskPanelCopy.js";
import { isOfBoard } from "../project/tasksOfProject.js";

/** What a board has of a project. */
export interface KeptNotes {
  projectId: string;
  missionId: string;
  /** The operator's request, from which the project was made. */
  request?: ChatMessage | undefined;
  /** What was written as his messages since. */
  messages: readonly ChatMessage[];
  canon?: BoardCanon | undefined;
  taskIds: readonly string[];
}

/** The ids of the projects' logs on a board. */
export type Logs = ReadonlySet<string>;

/** Without those of projects that the page knows on this board. */
export async function notesOn(
  bridge: Pick<TavrinBridge, "missionLoad" | "loadContinuityCanon">,
  folder: string,
  logs: Logs,
): Promise<KeptNotes[]> {
  const file = await bridge.loadContinuityCanon(folder);
  const here = projectsStore
    .getState()
    .list()
    .filter((project) => isOfBoard(project, folder));
  const isHere = ({ projectId }: BoardCanon) => here.some(({ id }) => id === projectId);
  const canons = new Map(
    Object.values(file?.canons ?? {})
      .flatMap((stored) => validateContinuityCanon(stored) ?? [])
      .filter((canon) => canon.decisions.length > 0 && !isHere(canon))
      .map((canon) => [canon.projectId, canon]),
  );
  const known = new Set(here.map(missionIdOf));
  const missions = await Promise.all(
    [...logs]
      .filter((missionId) => !known.has(missionId))
      .map((missionId) =>
        bridge.missionLoad({ boardFolderPath: folder, missionId }).catch(() => null),
      ),
  );
  const written = missions.flatMap((mission): KeptNotes[] => {
    if (!mission) return [];
    const { id: missionId, projectId, taskId, transmissions } = mission;
    const canon = canons.get(projectId);
    canons.delete(projectId);
    const [request, ...messages] = transmissions
      .filter(({ text }) => !isSourceNotice(text))
      .map(messageOf);
    // With the request alone, nothing is lost: the task says it too.
    if (!canon && messages.length === 0) return [];
    const taskIds = [...(canon?.taskIds ?? []), ...(taskId ? [taskId] : [])];
    return [{ projectId, missionId, request, messages, canon, taskIds }];
  });
  const unwritten = [...canons.values()].map((canon) => {
    const { projectId, taskIds = [] } = canon;
    const missionId = missionIdOf({ id: projectId, missionId: "" });
    return { projectId, missionId, canon, messages: [], taskIds };
  });
  return [...unwritten, ...written];
}

/** The log also says when the operator changed the source. */
function isSourceNotice(text: string): boolean {
  const { sourceCleared, sourceUpdated } = taskPanelCopy;
  return [sourceCleared, sourceUpdated("")].some((notice) => text.startsWith(notice));
}

function messageOf({ id, text, dispatchedAt }: MissionTransmission): ChatMessage {
  return operatorMessage(`m-${id}`, text, dispatchedAt);
}

export function operatorMessage(id: string, body: string, at: string): ChatMessage {
  return { id, role: "operator", label: `You · ${clockTime(new Date(at))}`, at, body };
}

/** If several projects had the same task, it gets the words of all of them. */
export function notesByTask(
  notes: readonly KeptNotes[],
  { recentDispatches, openLaneDispatches }: OpsSnapshot,
): ReadonlyMap<string, KeptNotes> {
  const dispatches = [...recentDispatches, ...openLaneDispatches];
  const changedAt = ({ canon, messages }: KeptNotes) =>
    canon?.updatedAt ?? messages.at(-1)?.at ?? "";
  const byTask = new Map<string, KeptNotes>();
  for (const each of notes.toSorted((a, b) => (changedAt(a) < changedAt(b) ? -1 : 1))) {
    // Earlier versions didn't store the tasks, but each dispatch names its project.
    const sent = dispatches.filter(({ note }) => projectOfNote(note) === each.projectId);
    for (const taskId of new Set([...sent.map((dispatch) => dispatch.taskId), ...each.taskIds])) {
      const earlier = byTask.get(taskId);
      byTask.set(taskId, earlier ? joined(earlier, each) : each);
    }
  }
  return byTask;
}

function joined(earlier: KeptNotes, later: KeptNotes): KeptNotes {
  const isSaid = areWordsIn([earlier]);
  const more = [...(later.request ? [later.request] : []), ...later.messages];
  return {
    ...later,
    request: earlier.request ?? later.request,
    messages: [...earlier.messages, ...more.filter((each) => !isSaid(each))],
    canon: mergeContinuityCanon(earlier.canon, later.canon),
  };
}

/** A message, a decision, or another entry of a canon. */
type Entry = ChatMessage | BoardCanon[(typeof CANON_LISTS)[number]][number];

const CANON_LISTS = ["decisions", "currentState", "openThreads"] as const;

export function entriesOf({
  request,
  messages,
  canon,
}: Pick<KeptNotes, "request" | "messages" | "canon">): Entry[] {
  const noted = CANON_LISTS.flatMap((list): readonly Entry[] => canon?.[list] ?? []);
  return [...(request ? [request] : []), ...messages, ...noted];
}

/** What an agent reads of it. The board's copy lacks secrets. */
function wordsOf(entry: Entry): string {
  if ("body" in entry) return withoutSecrets(entry.body).trim();
  if ("decisionText" in entry) return [entry.decisionText, ...entry.alternatives].join("\n");
  return "text" in entry ? entry.text : `${entry.label}: ${entry.detail}`;
}

/** Tells of an entry whether the notes have the same words. */
export function areWordsIn(
  notes: readonly Parameters<typeof entriesOf>[0][],
): (entry: Entry) => boolean {
  const words = new Set(notes.flatMap(entriesOf).map(wordsOf));
  return (entry) => words.has(wordsOf(entry));
}

/** What a project holds of the operator's words. */
export function wordsHeldBy({ chat, canon }: Pick<ProjectRecord, "chat" | "canon">) {
  return { messages: chat.filter(({ role }) => role === "operator"), canon };
}

/** The part of the notes for which the answer is yes. Without a decision, there is no canon. */
export function partOfNotes(notes: KeptNotes, isIn: (entry: Entry) => boolean): KeptNotes {
  const { request, messages, canon } = notes;
  const decisions = canon?.decisions.filter(isIn) ?? [];
  return {
    ...notes,
    request: request && isIn(request) ? request : undefined,
    messages: messages.filter(isIn),
    canon:
      canon && decisions.length > 0
        ? {
            ...canon,
            decisions,
            currentState: canon.currentState.filter(isIn),
            openThreads: canon.openThreads.filter(isIn),
          }
        : undefined,
  };
}
