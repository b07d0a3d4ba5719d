/** Adds the operator's messages and actions to a project's thread, and to its log on the board. */
import { hasHostedService, isWebShell } from "../../lib/bridge.js";
import { notify } from "../../lib/notify.js";
import { clockTime } from "../../lib/times.js";
import type { ChatMessage, ProjectSource } from "../../project/projectRecord.js";
import { sourceChangeDetail, sourceKindLabels } from "../../project/projectSource.js";
import { projectsStore } from "../../project/projectsStore.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import {
  attachedSource,
  isContextCut,
  leftOutText,
  type SourceIntake,
  withAttached,
} from "../attach/attachedSource.js";
import { launchLocalAgents } from "../launch/launchLocalAgents.js";
import { reportLogProblem } from "./logProblem.js";
import { appendBroadcastForMessage, appendOperatorActionEvent } from "./missionLog.js";

/** The text may be empty if something is attached. */
export async function submitThreadMessage(
  projectId: string,
  text: string,
  intake?: SourceIntake,
): Promise<void> {
  const { get, appendChat } = projectsStore.getState();
  const before = get(projectId);
  // An unknown project id ends the call before anything is written.
  if (!before) return;
  const said: ChatMessage = {
    id: `m-${projectId}-${Date.now()}`,
    role: "operator",
    label: `You · ${clockTime(new Date())}`,
    body: text,
  };
  // The message goes into the store before the log is awaited further down, so it stays in the
  // thread even if the log refuses it.
  if (text !== "") {
    appendChat(projectId, said);
    const answer = answerTo(before.isDogfood);
    // The browser's answer can be empty, and an empty message from Ostrand must not appear in the
    // thread.
    if (answer.body) {
      appendChat(projectId, {
        id: `m-${projectId}-cv-${Date.now()}`,
        role: "system",
        label: "Ostrand",
        ...answer,
      });
    }
  }
  // Attaching comes after the text, so the thread reads as message, answer, source notice. It also
  // runs when the text is empty.
  if (intake) attach(projectId, intake);
  // An attachment without text makes no log entry here. `before` was read before the message was
  // added, so the message is passed beside it.
  if (text !== "" && !isWebShell()) {
    reportLogProblem(projectId, await appendBroadcastForMessage(before, said));
  }
}

/** The text is empty if there is nothing to say. */
function answerTo(isSample: boolean): Pick<ChatMessage, "body" | "chips"> {
  // The two sentences are independent of each other. With unsaved changes and no hosted service
  // both drop out, the body is "" and the caller adds no answer.
  if (isWebShell()) {
    const isSaved = projectsStore.getState().unsaved === null;
    const next =
      "Next you can ask Ostrand for a brief, compare reviews in the right pane, or open the desktop app when you want local agent handoffs and returned findings.";
    return {
      body: [isSaved && "Saved to this task.", hasHostedService() && next]
        .filter(Boolean)
        .join(" "),
    };
  }
  if (isSample) {
    return {
      body: "Saved to this task. Next you can start local agents, check for returns, or paste a return so Ostrand can reconcile the work back into the proof record.",
    };
  }
  return {
    body: "On the task record. Ostrand never answers for itself — your models do the work, and every step lands on the chain as proof. Launch them with this in hand, or steer a running lane from My work.",
    chips: [LAUNCH_CHIP],
  };
}

/**
 * This text is both what `answerTo` offers and what `recordThreadAction` compares with, so both
 * have to use the constant. A chip with different wording would be recorded as an ordinary action
 * and launch nothing.
 */
export const LAUNCH_CHIP = "Launch the models on this";

/** Records that the operator pressed a button offered by a message. */
export async function recordThreadAction(projectId: string, chip: string): Promise<void> {
  const { get, appendChat } = projectsStore.getState();
  const before = get(projectId);
  if (!before) return;
  // Sample projects and the browser get a notice and leave the thread and the log untouched. A
  // sample opened in the browser gets the sample's text, as that is checked first.
  if (before.isDogfood || isWebShell()) {
    notify.info(
      before.isDogfood
        ? "Sample project — actions here are illustrative and are not recorded to the proof chain."
        : "Agents work from the desktop app.",
    );
    return;
  }
  // A closure, so that the same two steps can run at once or be handed to the launch. It adds the
  // action to the thread first and returns the pending result of the log entry.
  const record = () => {
    appendChat(projectId, {
      id: `m-${projectId}-action-${Date.now()}`,
      role: "operator",
      label: `You · action · ${clockTime(new Date())}`,
      pill: { variant: "done", text: "Action recorded" },
      body: chip,
    });
    return appendOperatorActionEvent(before, chip);
  };
  // For a launch, recording is left to the `onAgreed` callback, so pressing the button doesn't by
  // itself put an action in the thread. Other chips are recorded immediately.
  if (chip === LAUNCH_CHIP) await launchLocalAgents(projectId, { onAgreed: record });
  else reportLogProblem(projectId, await record(), "mission-action-log");
}

/**
 * Merges an attachment into the project's source and tells the thread whether the work moved or
 * just gained material. If the intake yields no source, nothing changes.
 */
function attach(projectId: string, intake: SourceIntake): void {
  const { get, updateSource, appendChat } = projectsStore.getState();
  const attached = attachedSource(intake);
  if (!attached) return;
  const before = get(projectId)?.source;
  const source = { ...withAttached(before, attached), attachedAt: new Date().toISOString() };
  // Compares targets after merging. With the target `/work/shopB`, an attached link leaves it as
  // it is and counts as "Attached", while the folder `/work/shopC` replaces it and counts as a
  // move. A project without a source has an undefined target, so its first one is a move too.
  const isMoved = before?.target !== source.target;
  // A move also goes into the canon. Added texts update the source without a canon entry, because
  // the place of work is the same.
  if (isMoved) changeSource(projectId, source);
  else updateSource(projectId, source);
  // The remark about the oldest text makes sense only if there was context before this attachment.
  // If a first attachment is itself cut, that is left to `leftOutText`.
  const isOldCut = before?.context && isContextCut(source);
  const leftOut = [leftOutText(intake, attached), isOldCut && "the oldest text no longer fits"];
  const what = [attached.target, ...leftOut].filter(Boolean).join(" · ");
  const kind = sourceKindLabels[attached.kind];
  appendChat(projectId, {
    id: `m-${projectId}-src-${Date.now()}`,
    role: "system",
    label: "Ostrand · source context",
    pill: { variant: "active", text: isMoved ? taskPanelCopy.targetSetPill : "Attached" },
    body: isMoved ? taskPanelCopy.sourceSetBody(kind, what) : `${kind}\n${what}`,
  });
}

/**
 * Keeps the source and the canon in step: each change of target made through here also leaves a
 * "source changed" entry. An undefined source is recorded in the same way.
 */
function changeSource(projectId: string, source: ProjectSource | undefined): void {
  const { updateSource, appendCanonState } = projectsStore.getState();
  updateSource(projectId, source);
  appendCanonState(projectId, {
    id: `cs-${projectId}-src-${Date.now().toString(36)}`,
    label: "source changed",
    detail: sourceChangeDetail(source),
  });
}

/** Undefined removes the source, with the texts attached to it. */
export async function updateTaskSource(
  projectId: string,
  source: ProjectSource | undefined,
): Promise<void> {
  const { get, appendChat } = projectsStore.getState();
  const before = get(projectId);
  if (!before) return;
  const context = before.source?.context;
  // Carries the attached texts over to the new source. `source` is spread last, so a context of
  // its own wins over the old one. If `source` is undefined, the whole expression is undefined and
  // the texts go with it.
  changeSource(projectId, source && { ...(context && { context }), ...source });
  const removed = isWebShell()
    ? taskPanelCopy.attachedRemovedInBrowser
    : taskPanelCopy.attachedRemoved;
  // The second line of the body appears only when a source with attached texts is removed.
  // Changing the target keeps those texts, so there is nothing to announce.
  const notice: ChatMessage = {
    id: `m-${projectId}-source-update-${Date.now()}`,
    role: "system",
    label: `Ostrand · source updated · ${clockTime(new Date())}`,
    pill: source
      ? { variant: "active", text: taskPanelCopy.sourceChangedPill }
      : { variant: "alert", text: taskPanelCopy.sourceClearedPill },
    body: [sourceUpdateBody(source), !source && context && removed].filter(Boolean).join("\n"),
  };
  appendChat(projectId, notice);
  if (isWebShell()) return;
  // The log gets the project as it was before the change, together with the notice that describes
  // the new source.
  reportLogProblem(projectId, await appendBroadcastForMessage(before, notice), "source-log");
}

/**
 * Gives one line each for the kind, the target and any notes. A repo at `/work/shopD` without
 * notes gives two lines.
 */
function sourceUpdateBody(source: ProjectSource | undefined): string {
  if (!source) return taskPanelCopy.sourceCleared;
  return [
    taskPanelCopy.sourceUpdated(sourceKindLabels[source.kind]),
    source.target,
    ...(source.notes ? [`Notes: ${source.notes}`] : []),
  ].join("\n");
}
