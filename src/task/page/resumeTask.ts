/*
 * Brings an operator back to a project: the panel opens at once, the check for returns is awaited,
 * and a summary of the project is then added to its chat as a system message.
 */
import { ownPlan } from "../../project/generatedRoadmap.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import type { TaskPageStore } from "../state/taskPageStore.js";
import { resumeSummary } from "./resumeSummary.js";

/** Opens the panel, checks for returns, and tells the operator where he left off. */
export async function resumeTask(
  page: TaskPageStore,
  { id: projectId, crewStatus = [] }: ProjectRecord,
  /** Returns how many agents have newly returned. */
  checkReturns: () => Promise<number>,
): Promise<void> {
  // Taken from the record as passed in, before the check, so returns that the check finds don't
  // count as earlier ones.
  const hadPriorReturns = crewStatus.some(({ status }) => status === "returned");
  page.setState({ isPanelOpen: true, isResumePrimed: true });
  const syncedReturns = await checkReturns();
  // Read after the wait, because the project may have changed or gone meanwhile.
  const { get, appendChat } = projectsStore.getState();
  const project = get(projectId);
  if (!project) return;
  const { title, canon } = project;
  const body = resumeSummary({
    title,
    plan: ownPlan(project),
    syncedReturns,
    decisionCount: canon?.decisions.length ?? 0,
    openThreadCount: canon?.openThreads.filter(({ status }) => status === "open").length ?? 0,
    hadPriorReturns,
  });
  if (body === null) return;
  appendChat(projectId, {
    id: `m-${projectId}-resume-${Date.now()}`,
    role: "system",
    label: "Ostrand · resumed",
    pill: { variant: "active", text: taskPanelCopy.resumedPill },
    body,
  });
}
