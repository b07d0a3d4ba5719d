/*
 * Turns a stored project of uncertain shape into a complete `ProjectRecord`. `restoreProject`
 * rejects what isn't a project; `repairProject` then checks the fields one by one, keeping a valid
 * value and otherwise using a default or undefined. Lists such as the chat and the dashboard lose
 * only their invalid entries, while a plan is kept or dropped as a whole. Former ways of storing a
 * board or a source are converted on the way.
 */
import {
  isJsonObject,
  isText,
  isTextList,
  isTextOrNull,
  membersOf,
  textsIn,
} from "../../common/lib/json.js";
import {
  type Check,
  isFlag,
  listOf,
  objectOf,
  oneOf,
  optional,
} from "../../common/lib/typeChecks.js";
import { isStoredProject, type StoredProject } from "../../common/shell/pageValues.js";
import { isValidAgentId } from "../agents/agentNames.js";
import { readStoredArtifact } from "./artifact.js";
import { validateContinuityCanon } from "./canonChanges.js";
import { restoreCrewStatus, restoreLanes } from "./crewStatus.js";
import { planFromRoadmap, readStoredRoadmap } from "./generatedRoadmap.js";
import { createdSourceMessage } from "./newProject.js";
import {
  type ChatMessage,
  type DashboardItem,
  type DecisionProof,
  type PlanStep,
  type ProjectPlan,
  type ProjectRecord,
  type ProjectSource,
  type ProofGate,
  WORKFLOWS,
} from "./projectRecord.js";
import { normalizeProjectSource } from "./projectSource.js";

/**
 * Repairs a stored project, so that incomplete data can't break a page. Undefined if it isn't a
 * project at all.
 */
export function restoreProject(stored: unknown): ProjectRecord | undefined {
  return isStoredProject(stored) ? repairProject(stored) : undefined;
}

function repairProject(stored: StoredProject): ProjectRecord {
  // Takes the roadmap fields out of `rest`, so that an unreadable roadmap isn't carried along.
  // They are added again below only if the roadmap could be read.
  const { generatedRoadmap, generatedRoadmapSchemaVersion, ...rest } = stored;
  const roadmap = readStoredRoadmap(generatedRoadmap);
  // Tells a roadmap that can't be read from one that the project never had.
  const lostRoadmap = "generatedRoadmap" in stored && !roadmap;
  const dashboard = entriesOf(isDashboardItem, stored.dashboard);
  const agents = Array.isArray(stored.agents) ? stored.agents.filter(isValidAgentId) : undefined;
  // `rest` comes first, so that each repaired field replaces its stored value. A project "p-shop"
  // without a mission id gets "mission-shop". If the roadmap is lost, the stored plan is dropped
  // too, and the second dashboard item, if there is one, reports the loss. `isDogfood` is always
  // false here, and `persistProjects` skips projects where it is true.
  return {
    ...rest,
    missionId: kept(isText, stored.missionId) ?? stored.id.replace(/^p-/, "mission-"),
    taskId: kept(isText, stored.taskId),
    ...restoreBoard(stored),
    subtitle: kept(isText, stored.subtitle) ?? "",
    state: kept(isText, stored.state) ?? "gathering",
    chat: stored.chat.flatMap(restoreMessage),
    dashboard:
      lostRoadmap && dashboard.length > 1 ? dashboard.with(1, LOST_ROADMAP_ITEM) : dashboard,
    preview: isJsonObject(stored.preview) ? stored.preview : {},
    cost: kept(isCost, stored.cost) ?? { label: "" },
    workflow: kept(isWorkflow, stored.workflow) ?? "build",
    agents,
    crewStatus: restoreCrewStatus({ agents, crewStatus: restoreLanes(stored.crewStatus) }),
    source: restoreSource(stored),
    plan: roadmap ? planFromRoadmap(roadmap) : lostRoadmap ? undefined : kept(isPlan, stored.plan),
    ...(roadmap && { generatedRoadmap: roadmap, generatedRoadmapSchemaVersion: 1 }),
    decisionProofs: readDecisionProofs(stored.decisionProofs),
    canon: validateContinuityCanon(stored.canon),
    curatedAt: kept(isText, stored.curatedAt),
    seededDecisions: textsIn(stored.seededDecisions),
    isDogfood: false,
  };
}

/** Earlier versions wrote this before the path of a former folder, instead of storing it apart. */
const FORMERLY = "formerly ";

function restoreBoard(
  stored: StoredProject,
): Pick<ProjectRecord, "boardFolderPath" | "formerBoardFolderPath"> {
  const boardFolderPath = kept(isText, stored.boardFolderPath);
  // "formerly /work/board" becomes the former path "/work/board" with no current one. Once the
  // project is stored in this form, the other branch applies and gives the same result.
  return boardFolderPath?.startsWith(FORMERLY)
    ? { boardFolderPath: undefined, formerBoardFolderPath: boardFolderPath.slice(FORMERLY.length) }
    : { boardFolderPath, formerBoardFolderPath: kept(isText, stored.formerBoardFolderPath) };
}

/**
 * Earlier versions stored the default repository as the source of a task when its working notes were
 * first opened. It was never the operator's choice, so it doesn't count.
 */
function restoreSource(stored: StoredProject): ProjectSource | undefined {
  const source = normalizeProjectSource(kept(isSource, stored.source));
  // Only a repository on a project with a task can be such a default. Other sources are returned
  // as they are.
  if (source?.kind !== "repo" || !isText(stored.taskId)) return source;
  const { target, notes, context, attachedAt } = source;
  // Builds the message that a project gets when it is created with this source. Finding the same
  // text in the chat shows that the source was there from the start.
  const begun = createdSourceMessage({ kind: "repo", target });
  const isCreatedWithIt = stored.chat.some((message) => membersOf(message).body === begun);
  const isChanged = stored.chat.some((message) => {
    // The chat is still unrepaired here, so an entry may lack an id.
    const { id } = membersOf(message);
    return isText(id) && id.startsWith(`m-${stored.id}-source-update-`);
  });
  // Any sign of a deliberate choice keeps the source: a later update in the chat, notes, context
  // or a time of attachment.
  return isCreatedWithIt && !isChanged && !notes && !context && !attachedAt ? undefined : source;
}

const LOST_ROADMAP_ITEM: DashboardItem = {
  done: false,
  active: true,
  label: "Generated roadmap could not be restored",
};

function kept<T>(isRight: Check<T>, value: unknown): T | undefined {
  return isRight(value) ? value : undefined;
}

/**
 * Anything but a list gives an empty list, so callers needn't check for undefined.
 */
function entriesOf<T>(isRight: Check<T>, list: unknown): T[] {
  return Array.isArray(list) ? list.filter(isRight) : [];
}

const isWorkflow = oneOf(...WORKFLOWS);
const isCost = objectOf<ProjectRecord["cost"]>({ label: isText });
const isDashboardItem = objectOf<DashboardItem>({
  done: isFlag,
  active: optional(isFlag),
  label: isText,
});
const isSource = objectOf<ProjectSource>({
  kind: oneOf("repo", "folder", "url", "app-export", "automation", "docs", "none"),
  target: isText,
  notes: optional(isText),
  context: optional(isText),
  attachedAt: optional(isText),
});
/**
 * A gate may lack a basis, but an unknown basis fails the check, and `kept` then drops the whole
 * plan.
 */
const isPlan = objectOf<ProjectPlan>({
  headline: isText,
  summary: isText,
  nextMove: isText,
  clarifyingQuestions: optional(isTextList),
  roadmap: listOf(
    objectOf<PlanStep>({
      id: isText,
      title: isText,
      detail: isText,
      owner: isText,
      state: oneOf("working", "ready", "done"),
    }),
  ),
  proofGates: listOf(
    objectOf<ProofGate>({
      id: isText,
      basis: optional(
        oneOf(
          "lane-verification",
          "lane-acceptance",
          "lane-promotion",
          "lane-reconciliation",
          "roadmap-risk",
        ),
      ),
      title: isText,
      detail: isText,
      state: oneOf("pending", "ready", "verified"),
    }),
  ),
});

const isRole = oneOf("operator", "corvane", "system", "crew");
const isPill = objectOf<NonNullable<ChatMessage["pill"]>>({
  variant: oneOf("active", "alert", "done"),
  text: isText,
});

/**
 * Returns a list of one or none, so that `flatMap` can drop a message that can't be repaired.
 */
function restoreMessage(stored: unknown): ChatMessage[] {
  const { id, label, body, role, at, claim, pill, artifact, chips, awaitsAnswer } =
    membersOf(stored);
  // These three have no sensible default. A wrong role, in contrast, becomes "system" and the
  // message stays.
  if (!isText(id) || !isText(label) || !isText(body)) return [];
  const message: ChatMessage = { id, role: kept(isRole, role) ?? "system", label, body };
  // Optional fields are set only if valid, so an invalid one is simply absent and doesn't cost the
  // message.
  if (isText(at)) message.at = at;
  if (isText(claim)) message.claim = claim;
  if (isPill(pill)) message.pill = pill;
  if (isTextList(chips)) message.chips = chips;
  if (awaitsAnswer === true) message.awaitsAnswer = true;
  const restored = readStoredArtifact(artifact);
  return [restored ? { ...message, artifact: restored } : message];
}

const isDecisionProof = objectOf<DecisionProof>({
  decisionText: isText,
  recordedAt: isText,
  tavrinProjectId: isText,
  taskId: isText,
  artifactId: optional(isText),
  taskNumber: optional(isText),
  verifyUrl: optional(isText),
  policy: objectOf<DecisionProof["policy"]>({
    allowed: isFlag,
    decisionId: isTextOrNull,
    policyName: isTextOrNull,
    ruleId: isTextOrNull,
    rationale: isTextOrNull,
    eventId: isTextOrNull,
  }),
});

function readDecisionProofs(value: unknown): DecisionProof[] | undefined {
  const proofs = entriesOf(isDecisionProof, value);
  // Undefined rather than an empty list, as in a project that has no proofs yet.
  return proofs.length > 0 ? proofs : undefined;
}
