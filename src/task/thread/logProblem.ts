/*
 * Turns a failed `MissionPost` into an alert in the project's thread, with a heading chosen by
 * `about` and the post's own message as its body.
 */
import { projectsStore } from "../../project/projectsStore.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import type { MissionPost } from "./missionLog.js";

const PROBLEMS = {
  "mission-log": "Project history needs attention",
  "source-log": "Project history needs attention",
  "mission-action-log": "Action logging needs attention",
} as const;

/** Tells the operator in the thread that an entry is missing from the board's log. */
export function reportLogProblem(
  projectId: string,
  post: MissionPost,
  about: keyof typeof PROBLEMS = "mission-log",
): void {
  // Callers can pass on every result, as a successful one adds nothing.
  if (post.ok) return;
  projectsStore.getState().appendChat(projectId, {
    id: `m-${projectId}-${about}-${Date.now()}`,
    role: "system",
    label: taskPanelCopy.logLabel,
    pill: { variant: "alert", text: PROBLEMS[about] },
    body: post.message,
  });
}
