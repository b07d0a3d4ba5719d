/**
 * The text that agents receive when they are launched: what the operator wrote, and how they should
 * answer.
 */

import { TITLE_MAX } from "../../common/board/packet/newTask.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { singleLine } from "../../common/lib/signalText.js";
import { projectNote } from "../lanes/projectOfTask.js";
import { clipOneLine, truncateWithEllipsis } from "../lib/shortTexts.js";
import { operatorAsk } from "../project/mentionsProject.js";
import type { ChatMessage, ProjectRecord } from "../project/projectRecord.js";
import { needsSource } from "../project/projectSource.js";
import { tasksOfProject } from "../project/tasksOfProject.js";

type Project = Pick<
  ProjectRecord,
  "id" | "title" | "chat" | "source" | "workflow" | "taskId" | "crewStatus"
>;

/** Questions for a hosted review, each sent with one press. They aren't meant for agents. */
export const QUICK_ASKS: readonly string[] = [
  "Find the blockers.",
  "Compare the reviews.",
  "What should I do next?",
];

/**
 * What the operator wrote after his first message, oldest first. Messages with a pill only record a
 * button that he pressed.
 */
export function addedMessages({ chat }: Pick<Project, "chat">): ChatMessage[] {
  return chat
    .filter(({ role, pill }) => role === "operator" && !pill)
    .slice(1)
    .filter(({ body }) => body.trim() !== "" && !QUICK_ASKS.includes(body));
}

/** The title of the project's next task. A further one is called after what the operator wrote last. */
export function titleOfNextTask(project: Project): string {
  const last = tasksOfProject(project).length > 0 && addedMessages(project).at(-1);
  if (!last) return project.title;
  return clipOneLine(`${project.title} — ${withoutSecrets(last.body)}`, TITLE_MAX);
}

const ASK = "Operator ask:";
const ADDED = "Added by the operator since, oldest first:";

/** The objective of a packet that is created for a project. */
export function agentLoopObjective({ taskId: _, ...project }: Project): string {
  const [ask = project.title, ...added] = wordsToSend(project).messages;
  return [
    "Ostrand local agent loop.",
    "",
    ASK,
    ask,
    "",
    ...(added.length > 0 ? [ADDED, ...added.flatMap((words) => [words, ""])] : []),
    ...sourceLines(project),
    "",
    "Instructions:",
    "- Read this packet and the FOR-AGENT handoff from disk before acting.",
    "- Work from the attached source context, not stale chat memory.",
    "- If you cannot act directly, return a concise checkpoint with what is missing.",
    "- When done, write a markdown report and return a fenced TAVRIN_SIGNAL with task, agent, state, verdict, report path, next action, and at.",
    "- Append that signal to the canonical packet when possible. If packet append is blocked, return it with the corvane_submit_return tool if you have it, or print the exact fenced TAVRIN_SIGNAL in your final output so it can be recorded from there. A signal left only in a markdown report is recorded as evidence, not as your return, and does not move the task's State.",
    "- Put no report into the workspace unless the operator asks for a report: your return and your last message are enough.",
  ].join("\n");
}

/**
 * The last paragraphs of the conversation in such an objective that fit: what is new stands at its
 * end. Null if it is a single message.
 */
export function newestWords(objective: string, limit: number): string | null {
  const said = objective.slice(0, objective.lastIndexOf("\n\nMission source"));
  const [first = "", ...rest] = said.split(`\n\n${ADDED}\n`);
  if (rest.length === 0) return null;
  const added = rest.join("\n\n");
  const ask = first.slice(first.indexOf(ASK) + ASK.length).trim();
  const [cut, ...paragraphs] = `\n\n${ask}\n\n${added}`.slice(2 - limit).split("\n\n");
  if (paragraphs.length === 0) {
    // A pasted log says little without the words before it.
    const [last = "", before = ""] = added.split("\n\n").reverse();
    if (before === "" || before.length > limit / 2) return clipOneLine(last, limit);
    return `${singleLine(before)}\n${clipOneLine(last, limit - before.length)}`;
  }
  return (cut ? "… " : "") + paragraphs.map(singleLine).join("\n");
}

function sourceLines({ source, workflow }: Project): string[] {
  if (source) {
    return [
      `Mission source kind: ${source.kind}`,
      `Mission source target: ${source.target}`,
      ...(source.notes ? [`Mission source notes: ${source.notes}`] : []),
    ];
  }
  return [
    needsSource({ workflow })
      ? "Mission source: REQUIRED BUT NOT ATTACHED. Do not audit or modify the Ostrand board folder. Ask the operator to attach the real repo, folder, URL, export, automation, or docs source."
      : "Mission source: no separate source target attached. Use only the operator ask and ask for a source if needed.",
  ];
}

/** Short, because it becomes one line of the record, which is read each time the board is. */
const NOTE_CHARS = 300;

export function launchNote(project: Pick<Project, "id" | "title" | "chat" | "taskId">): string {
  const [ask = "the task is in the packet"] = ownAsk(project);
  return projectNote(project.id, truncateWithEllipsis(ask, NOTE_CHARS));
}

/**
 * The request from which the project was made. If it was copied out of a task, that says it already,
 * and perhaps in somebody else's words.
 */
function ownAsk(project: Pick<Project, "title" | "chat" | "taskId">): string[] {
  return project.taskId === undefined ? [operatorAsk(project)] : [];
}

/** The board doesn't search larger instructions for returns. */
export const WORDS_MAX_CHARS = 250_000;

/** What the operator wrote and attached, as an agent gets it. */
interface SentWords {
  messages: string[];
  attached?: string;
  /** The longest texts are too long together, and lack their ends. */
  isCut: boolean;
}

export function wordsToSend(project: Project): SentWords {
  const said = [...ownAsk(project), ...addedMessages(project).map(({ body }) => body)];
  const messages = said.filter((text) => text.trim() !== "");
  const attached = project.source?.context;
  const texts = attached ? [...messages, attached] : messages;
  const share = WORDS_MAX_CHARS / texts.length;
  const long = texts.filter(({ length }) => length > share);
  const taken = texts.join("").length - long.join("").length;
  const isCut = taken + long.join("").length > WORDS_MAX_CHARS;
  const room = isCut ? Math.floor((WORDS_MAX_CHARS - taken) / long.length) : WORDS_MAX_CHARS;
  return {
    messages: messages.map((text) => cutWithNote(text, room)),
    ...(attached && { attached: cutWithNote(attached, room) }),
    isCut,
  };
}

function cutWithNote(text: string, room: number): string {
  const missing = text.length - room;
  if (missing <= 0) return text;
  return `${text.slice(0, room)}\n[The last ${missing} characters are left out, because all texts together are too long.]`;
}
