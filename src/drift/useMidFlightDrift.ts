/*
 * Picks the project's runs out of the board's runs, has them compared with its canon and puts each
 * drift found into the project's chat. A notification through the bridge follows only if the chat
 * took the message as new.
 */
import { useEffect, useRef } from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import { agentDisplayName } from "../agents/agentNames.js";
import { boardClient } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { midFlightDriftMessage } from "./driftMessages.js";
import { midFlightNotification } from "./driftNotifications.js";
import { detectMidFlightDrift, type MidFlightDrift } from "./textCheck/midFlightDrift.js";

/**
 * Warns the operator while an agent of the project is still working on something that goes against
 * a decision.
 */
export function useMidFlightDrift(
  { id: projectId, canon, crewStatus }: ProjectRecord,
  /** The runs of the open board. */
  runs: readonly RunRecord[],
): void {
  // A ref keeps one set across renders, and adding to it causes none.
  const seen = useRef(new Set<string>());
  useEffect(() => {
    // A crew entry without a task id adds undefined, which matches no run, and without a crew no
    // run is checked.
    const tasks = new Set(crewStatus?.map(({ taskId }) => taskId?.toUpperCase()));
    const ofProject = runs.filter(({ taskId }) => tasks.has(taskId.toUpperCase()));
    for (const drift of detectMidFlightDrift({ runs: ofProject, canon, seen: seen.current })) {
      tell(projectId, drift);
    }
  }, [projectId, canon, crewStatus, runs]);
}

function tell(projectId: string, { key, taskId, agent, flag }: MidFlightDrift): void {
  const profile = boardClient.getState().opsSnapshot?.agents.find(({ id }) => id === agent);
  const agentLabel = agentDisplayName(agent, profile?.name);
  // A drift with the same key gets the same message id, even after a remount, when the seen set
  // starts empty.
  const isNews = projectsStore.getState().appendChatOnce(projectId, {
    id: `m-midflight-${projectId}-${key}`,
    role: "corvane",
    label: "Ostrand · drift, while running",
    body: midFlightDriftMessage({
      agentLabel,
      taskId,
      decisionText: flag.decisionText,
      liveQuote: flag.evidence.returnQuote,
    }),
    pill: { variant: "alert", text: "Drift · live" },
  });
  if (!isNews) return;
  // A failed notification is dropped, because the chat already holds the message.
  void getTavrinBridge()
    ?.notifyDrift(midFlightNotification(agentLabel, taskId))
    .catch(() => {});
}
