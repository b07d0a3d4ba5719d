import { agentPrograms, isKnownAgent } from "../../common/agents/agentPrograms.js";
import { RefusalError } from "../../common/lib/refusals.js";
import type { BoardOverlap } from "../../common/repository/boardOverlap.js";
import {
  boardOverlap,
  nearestExistingFolder,
  selfAndAncestors,
} from "../platform/folderOverlap.js";
import { realOrResolved, sameFolder } from "../platform/paths.js";
import {
  gitCouldFindOneIn,
  gitStorageOf,
  repositoryOfFolder,
} from "../repository/repositoryOfFolder.js";

export { boardOverlap };

/**
 * The name of an agent kind that changes files without asking, or undefined for other kinds. Such
 * an agent is never started where it could reach the board. If that can't be checked, it isn't
 * started either.
 */
export function writesWithoutAskingLabel(kind: string): string | undefined {
  const key = kind.trim().toLowerCase();
  if (!isKnownAgent(key)) return undefined;
  const { writesWithoutAsking, shortName } = agentPrograms[key];
  return writesWithoutAsking ? shortName : undefined;
}

/** Throws if the folder overlaps the board. Call it before anything is started or recorded. */
export async function assertWorkdirOutsideBoard(
  kind: string,
  workdir: string,
  boardFolderPath: string,
): Promise<void> {
  const label = writesWithoutAskingLabel(kind);
  if (!label) return;
  const finding = await runFolderOverlap(workdir, boardFolderPath);
  if (finding) throw new RefusalError("AGENT_NOT_STARTED", refusalFor(label, finding, "folder"));
}

/** The same for the repository that was chosen for a task. */
export async function assertRepositoryOutsideBoard(
  kind: string,
  repository: string,
  boardFolderPath: string,
): Promise<void> {
  const label = writesWithoutAskingLabel(kind);
  if (!label) return;
  const overlap = boardOverlap(repository, boardFolderPath);
  const finding: BoardOverlapFinding | undefined = overlap
    ? { subject: "repository", overlap }
    : await repositoryOverlap(repository, boardFolderPath);
  if (finding)
    throw new RefusalError("AGENT_NOT_STARTED", refusalFor(label, finding, "repository"));
}

type BoardOverlapFinding =
  | { subject: "folder" | "repository"; overlap: BoardOverlap }
  /** Git gave no usable answer, either for the folder or for the board. */
  | { subject: "unchecked" | "board-unchecked"; reason: string };

/** Why an agent must not be started in this folder, or undefined. */
export async function runFolderOverlap(
  folder: string,
  boardFolderPath: string,
): Promise<BoardOverlapFinding | undefined> {
  const overlap = boardOverlap(folder, boardFolderPath);
  return overlap ? { subject: "folder", overlap } : repositoryOverlap(folder, boardFolderPath);
}

/** Whether the board and this repository lie in one another, as far as git can tell. */
export async function boardInRepository(
  repository: string,
  boardFolderPath: string,
): Promise<BoardOverlap | null> {
  const finding = await runFolderOverlap(repository, boardFolderPath);
  return finding && "overlap" in finding ? finding.overlap : null;
}

async function repositoryOverlap(
  folder: string,
  boardFolderPath: string,
): Promise<BoardOverlapFinding | undefined> {
  const repository = await repositoryOfFolder(folder);
  if (repository.kind === "none") return undefined;
  if (repository.kind === "unanswered") return { subject: "unchecked", reason: repository.reason };
  const { topLevel, storage, workingTrees } = repository;
  for (const candidate of [topLevel, storage, ...workingTrees]) {
    const overlap = boardOverlap(candidate, boardFolderPath);
    if (overlap) return { subject: "repository", overlap };
  }
  return boardSideOverlap(storage, boardFolderPath);
}

/**
 * Searches upwards from the board. Git doesn't know every folder that refers to a repository: a
 * `.git` file that was written by hand above the board can be found only from this side.
 */
async function boardSideOverlap(
  storage: string,
  boardFolderPath: string,
): Promise<BoardOverlapFinding | undefined> {
  let found: string | undefined;
  for (const folder of selfAndAncestors(realOrResolved(nearestExistingFolder(boardFolderPath)))) {
    if (!gitCouldFindOneIn(folder)) continue;
    const answer = await gitStorageOf(folder);
    if (answer.kind === "unanswered") {
      if (found === undefined) return { subject: "board-unchecked", reason: answer.reason };
      break;
    }
    if (answer.kind === "path" && sameFolder(answer.path, storage)) found = folder;
  }
  if (found === undefined) return undefined;
  return { subject: "repository", overlap: boardOverlap(found, boardFolderPath) ?? "holds" };
}

const KEPT_THERE = "where your tasks and your record are kept";
const CHOOSE_OUTSIDE =
  "Nothing was started. To run it, choose a repository folder outside your board folder, then start it again.";
const CHOOSE_ANOTHER =
  "Nothing was started. To run it, choose a repository folder that does not contain your board folder, or move your board folder out of this project and open it from its new place, then start it again.";

/** The companion program uses the same sentences. */
function refusalFor(
  label: string,
  finding: BoardOverlapFinding,
  checked: "folder" | "repository",
): string {
  const which =
    checked === "folder"
      ? "its folder for this run"
      : "the folder chosen as the repository for this task";
  const start = `${label} was not started.`;
  switch (finding.subject) {
    case "repository":
      return finding.overlap === "holds"
        ? `${start} The repository chosen for this task contains your board folder, ${KEPT_THERE}. ${label} changes files without asking you first, and its work goes back into this repository, so it could change them. ${CHOOSE_ANOTHER}`
        : `${start} The repository chosen for this task is your board folder or a folder inside it, ${KEPT_THERE}. ${label} changes files without asking you first, and its work goes back into this repository, inside your board folder. ${CHOOSE_OUTSIDE}`;
    case "folder":
      return finding.overlap === "holds"
        ? `${start} Its folder for this run contains your board folder, ${KEPT_THERE}, and ${label} changes files in its folder without asking you first, so working there it could change them. ${CHOOSE_ANOTHER}`
        : `${start} Its folder for this run is your board folder or a folder inside it, ${KEPT_THERE}, and ${label} changes files in its folder without asking you first. ${CHOOSE_OUTSIDE}`;
    case "unchecked":
      return `${start} Ostrand could not check which repository ${which} belongs to: git gave no answer for that folder. ${label} changes files without asking you first, and its work goes into that repository, so it is not started until that repository has been checked against your board folder, ${KEPT_THERE}. Nothing was started. To run it, make sure git can read that folder (git status, run there, says why not), or choose another repository folder, then start it again. Details: ${finding.reason}`;
    case "board-unchecked":
      return `${start} Ostrand could not check whether your board folder, ${KEPT_THERE}, lies in the repository ${which} belongs to: git gave no answer for your board folder or a folder above it. ${label} changes files without asking you first, and its work goes into that repository, so it is not started until that has been checked. Nothing was started. To run it, make sure git can read your board folder and the folders above it (the details say what git reported), then start it again. Details: ${finding.reason}`;
  }
}
