import { useSyncExternalStore } from "react";
import { type JsonObject, membersOf, parseJson, trimmedText } from "../../common/lib/json.js";
import { DEFAULT_REPO_KEY } from "../../common/shell/pageValues.js";
import { getTavrinBridge } from "./bridge.js";
import { pathName } from "./pathName.js";
import { readStored, writeStored } from "./storedValues.js";

/** Settings about the operator's work that the page stores. */

const API_MODE_KEY = "corvane.apiMode";
/** Holds the repository that each task's form named, the operator chose, or it was last started in. */
const TASK_REPOSITORIES_KEY = "corvane.taskRepositories";

/** Without a task, the default repository counts. */
export interface TaskOnBoard {
  boardFolderPath: string | null;
  taskId: string | null | undefined;
}

/**
 * The repository that agents get a copy of, unless a dispatch names another: for a task the one that
 * the operator chose for it, whatever he has chosen for others since.
 */
export function readDefaultRepoPath(task?: TaskOnBoard): string | null {
  const chosen = task && trimmedText(taskRepositories()[keyOf(task)]);
  return chosen ?? (readStored(DEFAULT_REPO_KEY)?.trim() || null);
}

const keyOf = ({ boardFolderPath, taskId }: TaskOnBoard) => `${taskId} ${boardFolderPath}`;

/** Parsed only once, since each row of a list asks for its task. */
let parsed: { text: string; repositories: JsonObject } = { text: "", repositories: {} };

function taskRepositories(): JsonObject {
  const text = readStored(TASK_REPOSITORIES_KEY) ?? "";
  if (text !== parsed.text) parsed = { text, repositories: membersOf(parseJson(text)) };
  return parsed.repositories;
}

/**
 * Never forgotten: the task's copy can be gone one day, and its next start makes another. Null is for
 * a new task without one, whose number a task of a former board in this folder may have had.
 */
export function rememberTaskRepository(task: TaskOnBoard, path: string | null): boolean {
  const all = { ...taskRepositories(), [keyOf(task)]: path ?? undefined };
  const isStored = writeStored(TASK_REPOSITORIES_KEY, JSON.stringify(all));
  for (const read of readers) read();
  return isStored;
}

export const isolatedCopyNote =
  "Agents work in an isolated copy (a git worktree). Your working tree is never touched.";

/** The name of the repository's folder. */
export function repoDisplayName(path: string | null | undefined): string {
  return pathName(path ?? "") || "not chosen";
}

const readers = new Set<() => void>();

/** The same for a component, which then follows each change. */
export function useDefaultRepoPath(task?: TaskOnBoard): string | null {
  return useSyncExternalStore(followDefaultRepo, () => readDefaultRepoPath(task));
}

function followDefaultRepo(read: () => void): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

/** An empty path removes the setting. Returns false if the change couldn't be stored. */
export function saveDefaultRepoPath(path: string): boolean {
  const isStored = writeStored(DEFAULT_REPO_KEY, path.trim() || null);
  for (const read of readers) read();
  return isStored;
}

/** Lets the operator choose the default repository, and that of a task. Null if he cancels. */
export async function chooseDefaultRepository(task?: TaskOnBoard): Promise<string | null> {
  const path = await getTavrinBridge()?.pickSourceTarget({ kind: "repo" });
  if (!path?.trim()) return null;
  const isRemembered = !task?.taskId || rememberTaskRepository(task, path.trim());
  if (!saveDefaultRepoPath(path) || !isRemembered) {
    throw new Error("The repository could not be remembered on this computer.");
  }
  return path.trim();
}

/** Who pays for hosted calls: `byo` uses the operator's own key, `metered` prepaid credits. */
type ApiMode = "byo" | "metered";

export function readApiMode(): ApiMode {
  return readStored(API_MODE_KEY) === "byo" ? "byo" : "metered";
}

export function saveApiMode(mode: ApiMode): void {
  writeStored(API_MODE_KEY, mode === "byo" ? mode : null);
}

/** Called when somebody else will use this browser. */
export function forgetWorkSettings(): void {
  saveDefaultRepoPath("");
  writeStored(API_MODE_KEY, null);
}
