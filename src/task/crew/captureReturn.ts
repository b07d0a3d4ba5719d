import type { ManualReturnResult } from "../../../common/board/packet/returns.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import type { Artifact } from "../../project/artifact.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { classifyTransmission } from "../state/classifyTransmission.js";
import { keepReturn } from "../state/comparedReturns.js";
import { tellCrew } from "../state/crewMessage.js";
import { keptText } from "../state/keptText.js";

interface SavedReturn {
  lane: CrewLaneStatus;
  /** What the main process saved. By the time this is called, the board has been read again. */
  saved: ManualReturnResult;
  /** The complete pasted text. */
  body: string;
}

/**
 * Adds an answer that the operator pasted for an agent to the project's thread and its list of
 * agents.
 */
export function captureReturn(projectId: string, { lane, saved, body }: SavedReturn): void {
  const { updateCrewStatus, appendChat, get } = projectsStore.getState();
  const { signal, reportPath, warning } = saved;
  const name = agentDisplayName(lane.id);
  const at = signal.at || new Date().toISOString();
  const id = `art-${projectId}-${lane.id}-${at}`;
  // The time comes from the agent, which may use the same one twice, so the id needs an addition.
  const isTaken = get(projectId)?.chat.some(({ artifact: known }) => known?.id === id);
  const artifact = returnArtifact({
    id: isTaken ? `${id}-${crypto.randomUUID()}` : id,
    author: lane.id,
    createdAt: at,
    body,
    reportPath,
  });
  keepReturn(artifact.id, body, get(projectId), "manual-return");

  const returned: CrewLaneStatus = {
    id: lane.id,
    status: "returned",
    sourcePath: reportPath,
    reportPath,
    lastEventAt: at,
    note: `Captured ${name} return in Ostrand.`,
    ...(lane.taskId && { taskId: lane.taskId }),
    ...(signal.state && { returnState: signal.state }),
    ...(signal.verdict && { returnVerdict: signal.verdict }),
  };
  updateCrewStatus(projectId, [returned]);
  tellCrew(projectId, [returned]);
  appendChat(projectId, {
    id: `m-${projectId}-manual-return-${lane.id}-${Date.now()}`,
    role: "corvane",
    label: "Ostrand · return captured",
    pill: { variant: "active", text: "Result saved — not checked yet" },
    body: [`${name} return saved to:`, reportPath, ...(warning ? [warning] : [])].join("\n"),
    artifact,
  });
}

const KEPT_CHARS = 65_536;

/** If the text is too long for the thread, the rest can be found in the report. */
export function returnArtifact(
  transmission: Parameters<typeof classifyTransmission>[0] & { reportPath: string },
): Artifact {
  const { body, reportPath } = transmission;
  const rest = `This is the beginning. The whole return is in ${reportPath}`;
  return classifyTransmission({ ...transmission, ...keptText(body, KEPT_CHARS, rest) });
}
