/*
 * Holds the projects in one zustand store and keeps that memory in step with storage. Methods that
 * edit a project go through `change` or `changeCanon`, which read the current record, build a new
 * one and put it into a new `byId`. A subscription notices the new `byId`, hands it to
 * `persistProjects` with the previous one, and takes the result back through `adopt`. Projects
 * loaded from storage or received from another tab also enter through `adopt`, so they aren't
 * written again. Changes are recognized by object identity, so a record must not be altered in
 * place.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { CanonDecision, ContinuityCanon } from "../../common/board/canon.js";
import { isWebShell } from "../lib/bridge.js";
import { whenStoredValuesOpen } from "../lib/storedValues.js";
import { askBeforeLoss, type UnsavedReason, watchOtherTabs } from "./browserProjects.js";
import {
  appendCanonDecisionRecord,
  appendCanonStateRecord,
  emptyContinuityCanon,
  type NewDecision,
  type NewStateEntry,
  type NewThread,
  openCanonThreadRecord,
  patchCanonDecisionRecord,
  resolveCanonThreadRecord,
} from "./canonChanges.js";
import { restoreCrewStatus, withCrewUpdates } from "./crewStatus.js";
import { type NewProject, newProjectRecord } from "./newProject.js";
import type {
  ChatMessage,
  CrewLaneStatus,
  DecisionProof,
  ProjectRecord,
  ProjectSource,
  ProjectsById,
} from "./projectRecord.js";
import { normalizeProjectSource } from "./projectSource.js";
import { loadStoredProjects, persistProjects } from "./storedProjects.js";

/**
 * All projects of the operator. Every change is stored immediately. Changing a project that doesn't
 * exist does nothing.
 */
export interface ProjectsStore {
  /**
   * Starts empty and is filled once the stored values are open.
   */
  byId: ProjectsById;
  /** Why the browser didn't store the latest changes. Null if it did. */
  unsaved: UnsavedReason | null;
  list(): ProjectRecord[];
  get(projectId: string): ProjectRecord | undefined;
  /** `changed` must return the same object if nothing changes. */
  change(projectId: string, changed: (project: ProjectRecord) => ProjectRecord): void;
  create(input: NewProject): ProjectRecord;
  appendChat(projectId: string, message: ChatMessage): void;
  /**
   * Adds a message unless the thread already has one with this id. Returns whether it was added.
   */
  appendChatOnce(projectId: string, message: ChatMessage): boolean;
  /** Adds the answer to the end of the thread, and removes the message that was waiting for it. */
  answerChat(projectId: string, awaitingId: string, answer: ChatMessage): void;
  appendDecisionProof(projectId: string, proof: DecisionProof): void;
  updateSource(projectId: string, source: ProjectSource | null | undefined): void;
  /** Changes the agents of a project. Agents that stay keep their progress. */
  chooseAgents(projectId: string, agents: readonly string[]): void;
  updateCrewStatus(projectId: string, updates: readonly CrewLaneStatus[]): void;
  /** Returns the new decision's id. */
  appendCanonDecision(projectId: string, decision: NewDecision): string | null;
  patchCanonDecision(projectId: string, decisionId: string, patch: Partial<CanonDecision>): void;
  appendCanonState(projectId: string, entry: NewStateEntry): void;
  openCanonThread(projectId: string, thread: NewThread): void;
  resolveCanonThread(projectId: string, threadId: string, at?: string): void;
  curateCanon(projectId: string, transform: (canon: ContinuityCanon) => ContinuityCanon): void;
}

export const projectsStore = createStore<ProjectsStore>()((set, get) => {
  // Copies the map instead of writing into it, because the subscription compares `byId` by
  // identity. An entry with the same id is overwritten.
  const replace = (project: ProjectRecord) =>
    set(({ byId }) => ({ byId: { ...byId, [project.id]: project } }));
  const change = (projectId: string, changed: (project: ProjectRecord) => ProjectRecord) => {
    const project = get().get(projectId);
    const next = project && changed(project);
    // If `changed` returned the same object, `byId` stays as it is and nothing is stored. For a
    // missing project, `next` is undefined.
    if (next && next !== project) replace(next);
  };
  /** `changed` must return the same object if nothing changes. */
  const changeCanon = (
    projectId: string,
    changed: (canon: ContinuityCanon) => ContinuityCanon,
    options: { create: boolean },
  ) => {
    const project = get().get(projectId);
    // Only additions may start a canon. Patching or resolving needs an entry that is already
    // there, so without a canon those calls end here.
    if (!project || (!project.canon && !options.create)) return;
    const canon = project.canon ?? emptyContinuityCanon(project.id);
    const next = changed(canon);
    // An empty canon made above is attached to the project only if `changed` returns a different
    // object.
    if (next !== canon) replace({ ...project, canon: next });
  };
  const orNew = { create: true };
  const existing = { create: false };

  return {
    byId: {},
    unsaved: null,
    // Builds a new array on each call, so a selector shouldn't return it directly: the result
    // would never equal the previous one.
    list: () => Object.values(get().byId),
    // The id may come from an address, where somebody can write "constructor".
    get: (projectId) => (Object.hasOwn(get().byId, projectId) ? get().byId[projectId] : undefined),
    change,
    create(input) {
      // A former id of "p-abc" yields the suffix "abc". Without one, a new suffix is made.
      const suffix = input.formerId?.replace(/^p-/, "") ?? creationSuffix();
      const project = newProjectRecord(input, suffix);
      replace(project);
      return project;
    },
    appendChat: (projectId, message) =>
      change(projectId, (project) => ({
        ...project,
        chat: [...project.chat, dated(message)],
      })),
    appendChatOnce(projectId, message) {
      const chat = get().get(projectId)?.chat;
      // False has two meanings here: the project doesn't exist, or its thread already has the
      // message.
      if (!chat || chat.some(({ id }) => id === message.id)) return false;
      get().appendChat(projectId, message);
      return true;
    },
    // Also removes an earlier message with the answer's own id, so the same answer arriving twice
    // appears once, at the end. The answer is added even if no message was waiting.
    answerChat: (projectId, awaitingId, answer) =>
      change(projectId, (project) => ({
        ...project,
        chat: [
          ...project.chat.filter(({ id }) => id !== awaitingId && id !== answer.id),
          dated(answer),
        ],
      })),
    appendDecisionProof: (projectId, proof) =>
      change(projectId, (project) => ({
        ...project,
        decisionProofs: [...(project.decisionProofs ?? []), proof],
      })),
    updateSource: (projectId, source) =>
      change(projectId, (project) => ({ ...project, source: normalizeProjectSource(source) })),
    chooseAgents: (projectId, agents) =>
      change(projectId, (project) => {
        const { crewStatus } = project;
        // The old lanes are passed along with the new list of agents, which lets agents that stay
        // keep their progress.
        return { ...project, agents, crewStatus: restoreCrewStatus({ agents, crewStatus }) };
      }),
    updateCrewStatus: (projectId, updates) =>
      change(projectId, (project) => withCrewUpdates(project, updates)),

    appendCanonDecision(projectId, input) {
      // Stays null if the project doesn't exist, because `append` is never called then. Otherwise
      // `changeCanon` runs `append` before it returns, so the id is set in time.
      let id: string | null = null;
      const append = (canon: ContinuityCanon) => {
        const appended = appendCanonDecisionRecord(canon, input);
        id = appended.decision.id;
        return appended.canon;
      };
      changeCanon(projectId, append, orNew);
      return id;
    },
    patchCanonDecision: (projectId, decisionId, patch) =>
      changeCanon(
        projectId,
        (canon) => patchCanonDecisionRecord(canon, decisionId, patch),
        existing,
      ),
    appendCanonState: (projectId, entry) =>
      changeCanon(projectId, (canon) => appendCanonStateRecord(canon, entry), orNew),
    openCanonThread: (projectId, thread) =>
      changeCanon(projectId, (canon) => openCanonThreadRecord(canon, thread), orNew),
    resolveCanonThread: (projectId, threadId, at) =>
      changeCanon(projectId, (canon) => resolveCanonThreadRecord(canon, threadId, at), existing),
    curateCanon: (projectId, transform) =>
      change(projectId, (project) => {
        const canon = project.canon && transform(project.canon);
        const curatedAt = new Date().toISOString();
        // Without a canon both sides are undefined, so the project stays as it is. `transform`
        // must return the same canon if it changes nothing, or `curatedAt` moves forward and the
        // project is stored again.
        return canon === project.canon ? project : { ...project, canon, curatedAt };
      }),
  };
});

/**
 * True only while `adopt` sets the state. zustand calls subscribers synchronously within
 * `setState`, so the subscription below can rely on this flag.
 */
let isAdopting = false;
/** Uses projects that are already stored, without storing them again. */
function adopt(stored: Partial<Pick<ProjectsStore, "byId" | "unsaved">>): void {
  isAdopting = true;
  projectsStore.setState(stored);
  isAdopting = false;
}

projectsStore.subscribe(({ byId }, before) => {
  // The previous map lets `persistProjects` find the changed records. Adopting its result triggers
  // this subscription again, and without the flag that could store in a loop.
  if (byId !== before.byId && !isAdopting) adopt(persistProjects(byId, before.byId));
});

if (isWebShell()) {
  askBeforeLoss();
  watchOtherTabs(
    () => projectsStore.getState().byId,
    (byId) => adopt({ byId }),
  );
}
// Replaces the whole map, rather than merging into it.
whenStoredValuesOpen(() => adopt({ byId: loadStoredProjects() }));

/** Re-renders the component only when the selected value changes. */
export function useProjects<Selected>(select: (store: ProjectsStore) => Selected): Selected {
  return useStore(projectsStore, select);
}

/** Undefined if there is no project with this id. */
export function useProject(projectId: string): ProjectRecord | undefined {
  return useProjects(({ get }) => get(projectId));
}

function dated(message: ChatMessage): ChatMessage {
  // The spread comes last, so a time that the message already carries wins over the current one.
  return { at: new Date().toISOString(), ...message };
}

/** The current time and four random characters. */
function creationSuffix(): string {
  // There are 36^4 = 1,679,616 values, so the largest is "zzzz". Smaller ones are padded: 35
  // becomes "000z".
  const random = Math.floor(Math.random() * 36 ** 4);
  return `${Date.now().toString(36)}-${random.toString(36).padStart(4, "0")}`;
}
