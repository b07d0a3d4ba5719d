import type { OpsSnapshot, RecentDispatch } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { textOrAbsent } from "../../common/lib/json.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import type { RepositoryInspection } from "../../common/repository/repository.js";
import { repositoryProblem } from "../../common/repository/repositoryProblemCopy.js";
import { isSentBack, latestDispatchFor, taskDispatches } from "../lanes/laneRecords.js";
import { answerWithin } from "../lib/answerWithin.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import {
  chooseDefaultRepository,
  readDefaultRepoPath,
  type TaskOnBoard,
} from "../lib/workSettings.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { isAbsoluteLocalPath, workFolderFor } from "../project/projectSource.js";
import { projectsStore } from "../project/projectsStore.js";
import { type ChooseRemedy, type NoStart, noStart, type StartRefusal } from "./startRefusal.js";

/** An agent works in a copy of a repository, or, if it needs none, in a folder itself. */
export type WorkPlace = { sandboxRepoPath: string } | { workFolder: string };

export function folderOf(place: WorkPlace | undefined): string | undefined {
  return place && Object.values(place)[0];
}

export type PlaceBridge = Pick<
  TavrinBridge,
  "repositoryExists" | "inspectRepository" | "pickSourceTarget"
>;

interface PlaceQuestion {
  task: TaskOnBoard;
  project: ProjectRecord | undefined;
  copies: TaskCopies;
  /** Ostrand runs the agent, which it never does outside of a copy. */
  needsCopy: boolean;
}

const EXISTS_WITHIN_MS = 5000;
const INSPECTED_WITHIN_MS = 10_000;

/**
 * Where an agent will work: in the place that belongs to the task, or else in the repository that
 * was chosen for it or is the default. If there is none, the operator is asked for one.
 */
export async function findWorkPlace(
  bridge: PlaceBridge,
  { task, project, copies, needsCopy }: PlaceQuestion,
): Promise<FoundPlace | NoStart> {
  const own = await placeOfTask(bridge, project, copies);
  const known = own?.folder ?? (hasOnlyAddress(project) ? null : readDefaultRepoPath(task));
  const repository = known ?? (await chooseRepository(project, task).catch(notChosen));
  if (repository === null) return noStart(null);
  if (typeof repository !== "string") return repository;
  // What was just chosen for a project that had only an address is attached too.
  const isAttached = own?.isAttached ?? hasOnlyAddress(project);
  // Where an agent already works on the task, no choice would count.
  const choose: ChooseRemedy[] =
    own === null || isAttached
      ? [{ kind: "chooseRepository", ...(isAttached ? { projectId: project?.id } : { task }) }]
      : [];
  const problem = await problemOfRepository(bridge, repository, choose);
  const found = { ok: true, choose, isJustChosen: known === null } as const;
  if (!problem) return { ...found, place: { sandboxRepoPath: repository } };
  const isFolder = isAttached && project?.source?.kind !== "repo";
  return isFolder && !needsCopy
    ? { ...found, place: { workFolder: repository } }
    : noStart(problem);
}

interface FoundPlace {
  ok: true;
  place: WorkPlace;
  /** What helps if the place turns out to be unusable. */
  choose: readonly ChooseRemedy[];
  /** The operator was asked for it. */
  isJustChosen: boolean;
}

/**
 * The repository or folder that belongs to a task: where the agent already works on it, or what the
 * operator attached, or where another agent works on it. Null if the default one counts.
 */
export async function placeOfTask(
  bridge: PlaceBridge,
  project: Pick<ProjectRecord, "source"> | undefined,
  { own, others, isSentBack }: TaskCopies,
): Promise<TaskPlace | null> {
  const earlier = own && (await repositoryOfCopy(bridge, own, isSentBack));
  if (earlier) return { folder: earlier, isAttached: false };
  const attached = ownFolder(project);
  if (attached) return { folder: attached, isAttached: true };
  for (const copy of others) {
    const folder = await repositoryOfCopy(bridge, copy);
    if (folder) return { folder, isAttached: false };
  }
  return null;
}

interface TaskPlace {
  folder: string;
  /** The operator attached it, and can choose another. */
  isAttached: boolean;
}

/** The copies in which agents have worked on a task. They may be gone. */
interface TaskCopies {
  own: string | undefined;
  /** Those of other agents, the newest first. */
  others: readonly string[];
  /** The agent goes on with its work, which its branch has also if the copy is gone. */
  isSentBack: boolean;
}

export function copiesOfTask(
  ops: OpsSnapshot,
  { taskId, agentId }: { taskId: string | undefined; agentId: string },
): TaskCopies {
  if (!taskId) return { own: undefined, others: [], isSentBack: false };
  const copyOf = (dispatch: RecentDispatch | undefined) =>
    textOrAbsent(dispatch?.pin?.sandboxWorkspace);
  const own = copyOf(latestDispatchFor(ops, taskId, agentId));
  const all = taskDispatches(ops, taskId)
    .toSorted((a, b) => (b.chainPosition ?? 0) - (a.chainPosition ?? 0))
    .flatMap((dispatch) => copyOf(dispatch) ?? []);
  return {
    own,
    others: [...new Set(all)].filter((copy) => copy !== own),
    isSentBack: isSentBack(ops, taskId, agentId),
  };
}

/**
 * The repository that an existing copy belongs to. Null if the copy can't be used any more, unless
 * its branch is still wanted.
 */
async function repositoryOfCopy(
  bridge: PlaceBridge,
  copy: string,
  wantsBranch = false,
): Promise<string | null> {
  const beside = repositoryBesideCopy(copy);
  if (beside === null) return null;
  const inspection = await inspect(bridge, copy);
  // The operator didn't say that it is his, so the work in there counts for nothing.
  if (inspection?.state === "unknown") return null;
  if (isGone(inspection)) {
    return wantsBranch && (await folderExists(bridge, beside)) ? beside : null;
  }
  if (inspection?.state !== "git-error") return inspection?.repository ?? beside;
  // Git can't read a copy either whose repository was moved or deleted.
  return (await folderExists(bridge, beside)) === false ? null : beside;
}

/** The folder or repository that the operator attached to the project. */
export function ownFolder(project: Pick<ProjectRecord, "source"> | undefined): string | null {
  const folder = project && workFolderFor(project);
  return folder && isAbsoluteLocalPath(folder) ? folder : null;
}

/** The project's repository is known only by its address, so the default one is a wrong one. */
function hasOnlyAddress(project: ProjectRecord | undefined): project is ProjectRecord {
  return project?.source?.kind === "repo" && ownFolder(project) === null;
}

const notChosen = (error: unknown) => noStart(`${sentenceText(error)} Nothing was dispatched.`);

/**
 * Lets the operator choose a repository: for the project if it has a source of its own, otherwise
 * for the task and as the default. Null if he cancels.
 */
export async function chooseRepository(
  project: ProjectRecord | undefined,
  task: TaskOnBoard | undefined,
): Promise<string | null> {
  if (!project?.source || !workFolderFor(project)) return await chooseDefaultRepository(task);
  const { source } = project;
  const target = await getTavrinBridge()?.pickSourceTarget({ kind: "repo" });
  if (!target?.trim()) return null;
  const notes = [source.notes, source.target].filter(Boolean).join(" · ");
  projectsStore.getState().updateSource(project.id, { ...source, kind: "repo", target, notes });
  return target.trim();
}

/**
 * Null if the repository can be used, or if the answer takes too long. The main process checks it
 * again when it makes the copy.
 */
async function problemOfRepository(
  bridge: PlaceBridge,
  path: string,
  choose: readonly ChooseRemedy[],
): Promise<StartRefusal | null> {
  const exists = await folderExists(bridge, path);
  if (exists === null) {
    return {
      message: `Could not verify the repository at ${path} in time — nothing was dispatched. Check that the folder is reachable, then start again.`,
      remedies: choose,
    };
  }
  if (!exists) {
    return {
      message: `The repository at ${path} no longer exists — choose another. Nothing was dispatched.`,
      remedies: choose,
    };
  }
  const inspection = await inspect(bridge, path);
  if (!inspection || inspection.state === "timeout") return null;
  const problem = repositoryProblem(inspection);
  if (!problem) return null;
  const { summary: message, canMakeRepository, makeRepositoryHint: hint } = problem;
  const make = { kind: "makeRepository", repo: path, hint, choose } as const;
  return { message, remedies: canMakeRepository ? [make, ...choose] : choose };
}

/** Why a run can't begin in the copy that its instructions name. Null if it can. */
export async function problemOfCopy(
  bridge: PlaceBridge,
  copy: string,
  agent: string,
): Promise<StartRefusal | null> {
  const inspection = await inspect(bridge, copy);
  if (isGone(inspection)) {
    return {
      message: `The isolated copy in which ${agent} worked is gone: ${copy}. Start the task again to make a new one.`,
      remedies: [{ kind: "startAgain" }],
    };
  }
  if (inspection?.state === "unknown") {
    return {
      message: `${endSentence(inspection.detail ?? "")} To work in a repository of your own, start the task again.`,
      remedies: [{ kind: "startAgain" }],
    };
  }
  if (inspection?.state === "git-error") {
    return {
      message: `Git can’t read the isolated copy in which ${agent} worked, ${copy}: ${endSentence(inspection.detail ?? "no reason given")} Mend that, or start the task again.`,
      remedies: [{ kind: "startAgain" }],
    };
  }
  const problem = inspection?.state === "git-outdated" && repositoryProblem(inspection);
  return problem ? { message: problem.summary, remedies: [] } : null;
}

/** Null if the answer takes too long. */
function folderExists(bridge: PlaceBridge, path: string): Promise<boolean | null> {
  const answer = bridge.repositoryExists({ path }).then(({ exists }) => exists);
  return answerWithin(
    EXISTS_WITHIN_MS,
    answer.catch(() => true),
  );
}

/** Null if the answer takes too long. */
function inspect(bridge: PlaceBridge, path: string): Promise<RepositoryInspection | null> {
  return answerWithin(INSPECTED_WITHIN_MS, bridge.inspectRepository({ path }));
}

function isGone(inspection: RepositoryInspection | null): boolean {
  return inspection?.state === "missing" || inspection?.state === "not-git";
}
