/*
 * Turns a stored value of unknown shape back into a project that the page can use. A value first
 * has to pass a small shape test; then its parts are checked one by one, and a bad part is dropped
 * or replaced where possible, so that it doesn't cost the whole project. What can't be mended
 * throws, and the caller gets undefined.
 */
import { isJsonObject, textsIn } from "../../../common/lib/json.js";
import { isValidAgentId } from "../../agents/agentNames.js";
import { readStoredArtifact } from "../artifacts/artifact.js";
import { validateContinuityCanon } from "../canon/canonChanges.js";
import { restoreCrewStatus } from "../crewStatus.js";
import { planFromRoadmap, readStoredRoadmap } from "./generatedRoadmap.js";
import {
  type ChatMessage,
  type DecisionProof,
  type ProjectRecord,
  WORKFLOWS,
} from "./projectRecord.js";
import { normalizeProjectSource } from "./projectSource.js";

/** Mends what it can. Undefined: it is no project, or so damaged that nobody could work with it. */
export function restoreProject(stored: unknown): ProjectRecord | undefined {
  // The repair relies on this catch. A null among the messages, or `agents` stored as a text,
  // throws inside `repairProject` and makes the whole project undefined.
  try {
    return isStoredProject(stored) ? repairProject(stored) : undefined;
  } catch {
    return undefined;
  }
}

/** Only this page writes projects, so these three fields tell one from anything else. */
function isStoredProject(value: unknown): value is ProjectRecord {
  return (
    isJsonObject(value) &&
    typeof value.id === "string" &&
    typeof value.title === "string" &&
    Array.isArray(value.chat)
  );
}

function repairProject(stored: ProjectRecord): ProjectRecord {
  // The roadmap fields are taken out of `rest`, so an unreadable roadmap can't slip back in
  // through the spread below.
  const { plan, generatedRoadmap, generatedRoadmapSchemaVersion, ...rest } = stored;
  const roadmap = readStoredRoadmap(generatedRoadmap);
  // The key tells a roadmap that was lost from one that never existed. Without the key, the stored
  // plan is kept.
  const lostRoadmap = "generatedRoadmap" in stored && !roadmap;
  const keptPlan = lostRoadmap ? undefined : plan;
  const dashboard =
    lostRoadmap && Array.isArray(stored.dashboard) && stored.dashboard.length > 1
      ? stored.dashboard.with(1, {
          done: false,
          active: true,
          label: "Generated roadmap could not be restored",
        })
      : stored.dashboard;
  // The spread has to come first, since the checked fields below override their stored values.
  // `isDogfood` is forced to false because a project marked as a sample is skipped when projects
  // are stored.
  return {
    ...rest,
    chat: stored.chat.map(restoreMessage),
    dashboard,
    workflow: WORKFLOWS.find((workflow) => workflow === stored.workflow) ?? "build",
    agents: stored.agents?.filter(isValidAgentId),
    crewStatus: restoreCrewStatus(stored),
    source: normalizeProjectSource(stored.source),
    plan: roadmap ? planFromRoadmap(roadmap) : keptPlan,
    ...(roadmap && { generatedRoadmap: roadmap, generatedRoadmapSchemaVersion: 1 }),
    decisionProofs: readDecisionProofs(stored.decisionProofs),
    canon: validateContinuityCanon(stored.canon),
    seededDecisions: textsIn(stored.seededDecisions),
    isDogfood: false,
  };
}

function restoreMessage({ artifact: stored, ...message }: ChatMessage): ChatMessage {
  const artifact = readStoredArtifact(stored);
  return { ...message, ...(artifact && { artifact }) };
}

function readDecisionProofs(value: unknown): DecisionProof[] | undefined {
  const proofs = Array.isArray(value) ? value.filter(isDecisionProof) : [];
  return proofs.length > 0 ? proofs : undefined;
}

function isDecisionProof(value: unknown): value is DecisionProof {
  if (!isJsonObject(value) || !isJsonObject(value.policy)) return false;
  const { policy } = value;
  // The optional texts may be missing but not null, while the policy's texts may be null but not
  // missing.
  return (
    [value.decisionText, value.recordedAt, value.tavrinProjectId, value.taskId].every(
      (text) => typeof text === "string",
    ) &&
    [value.artifactId, value.taskNumber, value.verifyUrl].every(
      (text) => text === undefined || typeof text === "string",
    ) &&
    typeof policy.allowed === "boolean" &&
    [policy.decisionId, policy.policyName, policy.ruleId, policy.rationale, policy.eventId].every(
      (text) => text === null || typeof text === "string",
    )
  );
}
