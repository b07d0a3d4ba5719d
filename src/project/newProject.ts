/*
 * Assembles the complete first record of a project from the operator's request and whatever else
 * is already known. The source and the roadmap are checked first, because the dashboard, the plan,
 * the thread and the optional fields all depend on whether they exist. With a roadmap the plan is
 * made from it, otherwise from the template of the workflow. Nothing is saved here; the caller
 * receives the record.
 */
import { beginningOf } from "../../common/lib/redaction.js";
import { clockTime } from "../lib/times.js";
import { CREW_READY_ITEM, readyLane } from "./crewStatus.js";
import { planFromRoadmap, readStoredRoadmap } from "./generatedRoadmap.js";
import { planTemplate } from "./planTemplates.js";
import type {
  ChatMessage,
  GeneratedRoadmap,
  ProjectRecord,
  ProjectSource,
  Workflow,
} from "./projectRecord.js";
import { normalizeProjectSource } from "./projectSource.js";
import { taskPanelCopy } from "./taskPanelCopy.js";
import { workflowDefaultAgents } from "./workflowDefaultAgents.js";

export interface NewProject {
  /** The operator's request. */
  ask: string;
  /** When he made it, if that wasn't just now. */
  askedAt?: string;
  /** The name of the agent that proposed it instead. */
  proposer?: string;
  workflow: Workflow;
  title?: string;
  agents?: readonly string[];
  /**
   * Goes through normalizeProjectSource before use, and the record contains the result instead of
   * this value.
   */
  source?: ProjectSource;
  /** Set if the project is about a task that is already on a board. */
  taskId?: string;
  boardFolderPath?: string;
  /** The id that the project had before the page lost it. */
  formerId?: string;
  /**
   * Checked again despite its type. An incomplete roadmap is treated as if none had been given.
   */
  generatedRoadmap?: GeneratedRoadmap;
}

/**
 * Stands on the dashboard as an open entry until a roadmap exists. With one, the entry is created
 * as done under a different label.
 */
export const ROADMAP_WANTED_ITEM = "Roadmap generation needs review";
export const SOURCE_WANTED_ITEM = "Attach source when the work needs one";

/**
 * A request of 60 characters becomes the title unchanged. One of 61 is cut with a limit of 57,
 * which leaves room for the ellipsis within the 60.
 */
const WHOLE_ASK_CHARS = 60;
const CUT_ASK_CHARS = 57;

/** `suffix` makes the project's ids unique. */
export function newProjectRecord(input: NewProject, suffix: string): ProjectRecord {
  const { ask, workflow } = input;
  const title = input.title ?? titleOf(ask.trim(), workflow);
  // An empty list selects the default agents of the workflow, just like a missing one.
  const agents = input.agents?.length ? input.agents : workflowDefaultAgents[workflow];
  const source = normalizeProjectSource(input.source);
  const roadmap = readStoredRoadmap(input.generatedRoadmap);
  // The missionId drops the same characters as missionIdOf does when it derives one from the id.
  // For the suffix "a.b" both give "mission-ab", so a record without its missionId still leads to
  // the same mission. The conditional spreads leave absent values out entirely instead of storing
  // undefined keys.
  return {
    id: `p-${suffix}`,
    missionId: `mission-${suffix.replace(/[^A-Za-z0-9_-]/g, "")}`,
    ...(input.taskId && { taskId: input.taskId }),
    ...(input.boardFolderPath && { boardFolderPath: input.boardFolderPath }),
    title,
    subtitle: taskPanelCopy.recordedSubtitle(workflow),
    workflow,
    state: "gathering",
    chat: firstMessages(input, source, suffix),
    dashboard: [
      { done: true, label: "Idea captured in project memory" },
      roadmap
        ? { done: true, label: "Generated roadmap saved for review" }
        : { done: false, active: true, label: ROADMAP_WANTED_ITEM },
      source
        ? { done: true, label: taskPanelCopy.sourceAttached }
        : { done: false, active: true, label: SOURCE_WANTED_ITEM },
      { done: false, active: true, label: CREW_READY_ITEM },
    ],
    preview: {},
    plan: roadmap ? planFromRoadmap(roadmap) : planTemplate(workflow, title, ask, agents, source),
    cost: { label: taskPanelCopy.savedAgentsReady },
    isDogfood: false,
    agents,
    crewStatus: agents.map(readyLane),
    ...(source && { source }),
    ...(roadmap && { generatedRoadmap: roadmap, generatedRoadmapSchemaVersion: 1 }),
  };
}

function titleOf(ask: string, workflow: Workflow): string {
  // Only a request that is blank after trimming gets here, and the workflow then supplies the
  // name.
  if (!ask) return `New ${workflow} project`;
  return ask.length > WHOLE_ASK_CHARS ? `${beginningOf(ask, CUT_ASK_CHARS)}…` : ask;
}

/**
 * The default time is computed once for the call, so both messages carry the same one.
 */
function firstMessages(
  { ask, askedAt = new Date().toISOString(), proposer }: NewProject,
  source: ProjectSource | undefined,
  suffix: string,
): ChatMessage[] {
  // The role stays "operator" even if an agent proposed the project, and only the label names the
  // proposer. operatorAsk finds the request by this role and would otherwise fall back to the
  // title.
  const request: ChatMessage = {
    id: `m-${suffix}-1`,
    role: "operator",
    label: `${proposer ? `${proposer} proposed` : "You"} · ${clockTime(askedAt)}`,
    at: askedAt,
    body: ask,
  };
  if (!source) return [request];
  // The request comes first, and the source message follows as context from the system.
  return [
    request,
    {
      id: `m-${suffix}-source`,
      role: "system",
      label: "Ostrand · source context",
      at: askedAt,
      pill: { variant: "active", text: taskPanelCopy.targetSetPill },
      body: createdSourceMessage(source),
    },
  ];
}

/** What the thread of a project says about the source that it was created with. */
export function createdSourceMessage({ kind, target, notes }: ProjectSource): string {
  // Without notes the spread adds no line, so the text doesn't end in an empty one.
  const lines = [
    taskPanelCopy.sourceRecordedBody(kind),
    target,
    ...(notes ? [`Notes: ${notes}`] : []),
  ];
  return lines.join("\n");
}
