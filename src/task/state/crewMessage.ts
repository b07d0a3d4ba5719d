/*
 * Writes the progress of agents into a project's thread as chat messages. `tellCrew` skips
 * statuses that aren't worth a message, builds one for each remaining agent and hands it to
 * `appendChatOnce`. That call can recognize a repeated step because the message id is derived from
 * the step itself and not from the moment of the call.
 */
import type { BridgeCapability } from "../../../common/agents/agentPrograms.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { localTime } from "../../lib/times.js";
import type { ChatMessage, CrewLaneStatus } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { crewStatusLabel } from "./crewTexts.js";

const CAPABILITY_LABELS: Readonly<Record<BridgeCapability, string>> = {
  "cli-return": "CLI return lane",
  "cli-or-clipboard": "App opened + prompt copied",
  "open-only": "Prompt copied + manual return",
  manual: "Manual handoff lane",
};

/**
 * Statuses outside this set, such as "ready-to-brief", add nothing to the thread.
 */
const TOLD: ReadonlySet<CrewLaneStatus["status"]> = new Set<CrewLaneStatus["status"]>([
  "sent",
  "opened",
  "returned",
  "stale",
  "not-configured",
]);

/** Adds a message to the thread for each step of these agents, but only once. */
export function tellCrew(
  projectId: string,
  crew: readonly CrewLaneStatus[],
  labelOf?: (lane: CrewLaneStatus) => string,
): void {
  for (const lane of crew) {
    if (!TOLD.has(lane.status)) continue;
    // Without `labelOf` this passes undefined, which makes the default label of the parameter
    // apply.
    const message = crewThreadMessage(projectId, lane, labelOf?.(lane));
    projectsStore.getState().appendChatOnce(projectId, message);
  }
}

export function crewThreadMessage(
  projectId: string,
  lane: CrewLaneStatus,
  label = crewStatusLabel(lane.status).label,
): ChatMessage {
  const { status, taskId, bridgeCapability, handoffPath, inboxPath, sourcePath } = lane;
  const at = lane.lastEventAt || new Date().toISOString();
  // If this is undefined, the message has no `at` and its label no time.
  const time = localTime(at);
  // Finds a pair of name and label, hence `capability[1]` below. An unknown or missing capability
  // just drops the line.
  const capability = Object.entries(CAPABILITY_LABELS).find(([name]) => name === bridgeCapability);
  const claim = agentsClaim(lane);
  // The label stands in only if there is neither a note nor a claim. Empty parts are filtered out
  // below.
  const body = [
    taskId && `Task: ${taskId}`,
    capability && `Lane: ${capability[1]}`,
    lane.note || (claim ? "" : label),
    claim,
    handoffPath && `Handoff: ${handoffPath}`,
    inboxPath && `Inbox: ${inboxPath}`,
    sourcePath && `Proof/source: ${sourcePath}`,
  ];
  return {
    id: crewMessageId(projectId, lane),
    role: "crew",
    ...(time !== undefined && { at }),
    label: [agentDisplayName(lane.id), label, time].filter(Boolean).join(" · "),
    body: body.filter(Boolean).join("\n"),
    ...(claim && { claim }),
    pill: {
      variant: status === "stale" || status === "not-configured" ? "alert" : "active",
      text: label,
    },
  };
}

/** What the agent says about its work and the next step. Empty if it said nothing. */
export function agentsClaim({ returnVerdict, returnNext }: CrewLaneStatus): string {
  // The verdict "Done" with the next step "Merge" gives two lines, "Done" and "Next: Merge",
  // inside one pair of quotation marks.
  const words = [returnVerdict, returnNext && `Next: ${returnNext}`].filter(Boolean);
  return words.length > 0 ? `“${words.join("\n")}”` : "";
}

/** The same for each agent, status, task and time, so that no message appears twice. */
function crewMessageId(projectId: string, lane: CrewLaneStatus): string {
  const { id, status, taskId, lastEventAt, note } = lane;
  // Uses the recorded time and never the current one, which would make a new id on every call.
  // Without a time the note tells steps apart, and without both a fixed word is used.
  const parts = [id, status, idSlug(taskId || "no-task"), idSlug(lastEventAt || note || "state")];
  return `m-crew-${projectId}-${parts.join("-")}`;
}

function idSlug(text: string): string {
  // "Fix: Login!" becomes "fix-login". Texts that differ only in case or punctuation share a slug.
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 120);
}
