import type { ManualReturnResult } from "../../../common/board/packet/returns.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import type { DriftFlag } from "../../drift/textCheck/decisionDrift.js";
import type { Artifact } from "../artifacts/artifact.js";
import { classifyTransmission } from "../classifyTransmission.js";
import { tellCrew } from "../crew/crewMessage.js";
import { keptText } from "../keptText.js";
import type { TaskPageStore } from "../page/taskPageStore.js";
import type { CrewLaneStatus } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";

interface SavedReturn {
  lane: CrewLaneStatus;
  /** What the main process saved. The board is read again before the page hears of it. */
  saved: ManualReturnResult;
  /** The pasted text, whole. */
  body: string;
  driftFlags: readonly DriftFlag[];
}

/** A return that the operator pasted for an agent comes into the project's thread and rows. */
export function captureReturn(
  page: TaskPageStore,
  projectId: string,
  { lane, saved, body, driftFlags }: SavedReturn,
): void {
  const { updateCrewStatus, appendChat, get } = projectsStore.getState();
  const { signal, reportPath, warning } = saved;
  const name = agentDisplayName(lane.id);
  const at = signal.at || new Date().toISOString();
  const id = `art-${projectId}-${lane.id}-${at}`;
  // The agent names the time itself, and sometimes the same one again.
  const isTaken = get(projectId)?.chat.some(({ artifact: known }) => known?.id === id);
  const artifact = returnArtifact({
    id: isTaken ? `${id}-${crypto.randomUUID()}` : id,
    author: lane.id,
    createdAt: at,
    body,
    reportPath,
  });
  page.setState(({ returnBodies, driftFlags: known }) => ({
    returnBodies: { ...returnBodies, [artifact.id]: body },
    driftFlags: driftFlags.length > 0 ? { ...known, [artifact.id]: driftFlags } : known,
  }));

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

/** What doesn't fit in the thread stands in the report. */
export function returnArtifact(
  transmission: Parameters<typeof classifyTransmission>[0] & { reportPath: string },
): Artifact {
  const { body, reportPath } = transmission;
  const rest = `This is the beginning. The whole return is in ${reportPath}`;
  return classifyTransmission({ ...transmission, ...keptText(body, KEPT_CHARS, rest) });
}
