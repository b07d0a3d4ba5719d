import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, parseJson, textsIn } from "../../../common/lib/json.js";
import { isValidAgentId } from "../../agents/agentNames.js";
import { isWebShell } from "../../lib/bridge.js";
import { keepUnchanged } from "../../lib/keepUnchanged.js";
import { readStored, writeStored } from "../../lib/storedValues.js";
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

export type ProjectsById = Readonly<Record<string, ProjectRecord>>;

const STORAGE_KEY = "corvane.projects.v1";
const UNREADABLE_KEY = `${STORAGE_KEY}.unreadable`;

/** What loading couldn't read in full. It is set aside before the first change replaces it. */
let unreadableText: string | null = null;

/** As this page last read or wrote it. Another text comes from another tab of the browser. */
let knownText: string | null = null;
/** This page's operator has signed out. It lives on until it is loaded again. */
let isEnded = false;
/** The projects whose newest change isn't stored yet. */
const unstored = new Set<string>();

/** Mends what it can. An entry that holds no project is left out. */
export function loadStoredProjects(): ProjectsById {
  const text = readStored(STORAGE_KEY);
  knownText = text;
  if (text === null) return {};
  const stored = parseJson(text);
  const entries = isJsonObject(stored) ? Object.entries(stored) : [];
  const projects = entries.flatMap(([key, entry]) => {
    const project = isStoredProject(entry) ? restoreProject(entry) : undefined;
    return project ? [[key, project] as const] : [];
  });
  const isWhole = isJsonObject(stored) && projects.length === entries.length;
  unreadableText = isWhole ? null : text;
  return Object.fromEntries(projects);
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

/** Undefined: it is so damaged that nobody could work with it. */
function restoreProject(stored: ProjectRecord): ProjectRecord | undefined {
  try {
    return repairProject(stored);
  } catch {
    return undefined;
  }
}

function repairProject(stored: ProjectRecord): ProjectRecord {
  const { plan, generatedRoadmap, generatedRoadmapSchemaVersion, ...rest } = stored;
  const roadmap = readStoredRoadmap(generatedRoadmap);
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

export function readDecisionProofs(value: unknown): DecisionProof[] | undefined {
  const proofs = Array.isArray(value) ? value.filter(isDecisionProof) : [];
  return proofs.length > 0 ? proofs : undefined;
}

function isDecisionProof(value: unknown): value is DecisionProof {
  if (!isJsonObject(value) || !isJsonObject(value.policy)) return false;
  const { policy } = value;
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

/**
 * Stores what changed since `before`, and answers all projects as they are then: another tab may
 * have changed others meanwhile. A change that can't be stored stays in memory, and the next one
 * stores it too.
 */
export function persistProjects(
  held: ProjectsById,
  before: ProjectsById,
): { byId: ProjectsById; isUnsaved: boolean } {
  if (isEnded) return { byId: held, isUnsaved: false };
  for (const [id, project] of Object.entries(held)) {
    if (project !== before[id]) unstored.add(id);
  }
  // The desktop has one page, and what that page holds is the newest.
  const isChangedElsewhere = isWebShell() && readStored(STORAGE_KEY) !== knownText;
  const byId = isChangedElsewhere ? withOtherTabs(held) : held;
  try {
    if (unreadableText !== null) {
      localStorage.setItem(UNREADABLE_KEY, unreadableText);
      unreadableText = null;
    }
    const own = Object.entries(byId).filter(([, { isDogfood }]) => !isDogfood);
    const text = JSON.stringify(Object.fromEntries(own));
    localStorage.setItem(STORAGE_KEY, text);
    knownText = text;
    unstored.clear();
    return { byId, isUnsaved: false };
  } catch (error) {
    console.warn(
      `[projectsStore] persist failed — recent changes may not survive a reload: ${errorMessageOf(error)}`,
    );
    return { byId, isUnsaved: true };
  }
}

/** What is stored now, under what this page has changed and couldn't store. */
function withOtherTabs(held: ProjectsById): ProjectsById {
  const own = Object.entries(held).filter(([id]) => unstored.has(id));
  return keepUnchanged(held, { ...loadStoredProjects(), ...Object.fromEntries(own) });
}

/** Calls back when another tab has stored projects. Without a window nobody else can. */
export function watchOtherTabs(current: () => ProjectsById, adopt: (all: ProjectsById) => void) {
  globalThis.window?.addEventListener("storage", ({ key, newValue }) => {
    if (key === STORAGE_KEY && newValue !== null) adopt(withOtherTabs(current()));
  });
}

/** For a page that is being loaded again: what it still holds is somebody else's by now. */
export function endStoringProjects(): void {
  isEnded = true;
}

/** The projects in memory stay until the page is loaded again. */
export function clearStoredProjects(): void {
  unreadableText = null;
  writeStored(STORAGE_KEY, null);
  writeStored(UNREADABLE_KEY, null);
}
