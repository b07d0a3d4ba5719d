import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../../common/lib/json.js";
import type { CheckInputState } from "../../../common/verify/checkInputs.js";
import { isSafeComponent, placeOfCopy } from "../../copies/agentBridge.js";
import type { DispatchPin, ExamConfigHash, ExamConfigHashes } from "../../copies/dispatchPin.js";
import { type Exam, type ExamFile, examOf } from "../../copies/examFiles.js";
import { byDeadline } from "../../platform/deadlines.js";
import { foreignTextWithoutMark } from "../../platform/foreignText.js";
import { errorCodeOf } from "../../platform/heldFiles.js";
import { realPathOfExistingPart, samePath } from "../../platform/paths.js";
import { sha256 } from "../../platform/sha256.js";
import { orNull } from "../../repository/git/answers.js";
import { gitFoldersOf, workTreeAround } from "../../repository/git/folders.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { loadVerifyConfig } from "../verifyConfig.js";
import {
  captureInputKeys,
  foldersAbove,
  isInRunCopyKey,
  orderCheapestFirst,
} from "./checkInputKeys.js";
import {
  CHECK_INPUT_AHEAD_BOUND_MS,
  CHECK_INPUT_LOCKED_BOUND_MS,
  captureCheckInputs,
  readCheckInputs,
} from "./checkInputs.js";
import { npmSettingsKeys, npmSettingsKeysNow } from "./npmSettingsFiles.js";

/**
 * Fixes the exam of a task before its agent starts: the copy and its commit, the exact bytes of the
 * two exam files, and everything that decides which programs the checks run. Other writers of the
 * board wait while this happens, so slow reading is done in advance.
 */

/** Check inputs that were read before any lock was taken. Never stored. */
export interface CheckInputsAhead {
  /** The real path that the copy has or will have. */
  path: string;
  /** Null when the copy didn't exist yet. */
  copy: { head: string | null; gitDir: string | null } | null;
  records: CheckInputState[];
}

/** The hashes of the two exam files. Rejects when a file exists but can't be read. */
export async function readConfigHashes(exam: Exam): Promise<ExamConfigHashes> {
  return {
    verifyConfig: await hashOf(exam, "verify.json"),
    policyConfig: await hashOf(exam, "policy.json"),
  };
}

async function hashOf(exam: Exam, name: ExamFile): Promise<ExamConfigHash> {
  const bytes = await exam(name).catch((error) => {
    if (errorCodeOf(error) === "ENOENT") return null;
    throw error;
  });
  if (bytes === null) return { present: false, sha256: null };
  const value = parseJson(foreignTextWithoutMark(bytes));
  return {
    present: true,
    sha256: sha256(bytes),
    ...(value !== undefined && { valueSha256: sha256(JSON.stringify(value, inOrder)) }),
  };
}

/** For `JSON.stringify`: the order of an object's members means nothing. */
function inOrder(_name: string, value: unknown): unknown {
  if (!isJsonObject(value)) return value;
  const members = Object.entries(value);
  return Object.fromEntries(members.sort(([one], [other]) => (one < other ? -1 : 1)));
}

/**
 * Whether both are the same exam. Formatters and git's line ends change a file's bytes, but not what
 * it says.
 */
export function isSameExam(one: ExamConfigHash, other: ExamConfigHash): boolean {
  const isSameValue = one.valueSha256 !== undefined && one.valueSha256 === other.valueSha256;
  return isSameValue || one.sha256 === other.sha256;
}

/** Tells which exam files of a copy are those of the operator's repository. */
export async function examFilesOf(
  repository: string,
  copied: Exam,
): Promise<(file: keyof ExamConfigHashes) => boolean> {
  const there = await readConfigHashes(copied);
  const own = await readConfigHashes(examOf(repository));
  return (file) => isSameExam(there[file], own[file]);
}

const AHEAD_GIT = { timeLimitMs: 10_000 };

/** Reads the check inputs, the slow part, before the board is locked. Never rejects. */
export async function noteCheckInputsAhead(
  repositoryPath: string,
  agentId: string,
  taskId: string,
  { boundMs = CHECK_INPUT_AHEAD_BOUND_MS }: { boundMs?: number } = {},
): Promise<CheckInputsAhead | null> {
  if (!isSafeComponent(agentId) || !isSafeComponent(taskId)) return null;
  if (!path.isAbsolute(repositoryPath)) return null;
  try {
    const top = workTreeAround(await realpath(repositoryPath));
    if (top === null) return null;
    const folder = await placeOfCopy(top, agentId.trim(), taskId.trim());
    const there = await stat(folder).then(
      (status) => status.isDirectory(),
      () => false,
    );
    const copyPath = there ? await realpath(folder) : realPathOfExistingPart(folder);
    return there
      ? await noteExistingCopy(copyPath, boundMs)
      : await noteFoldersAbove(copyPath, boundMs);
  } catch {
    return null;
  }
}

async function noteExistingCopy(copyPath: string, boundMs: number): Promise<CheckInputsAhead> {
  const checks = await loadVerifyConfig(copyPath).catch(() => []);
  const [head, gitDir] = await Promise.all([
    headCommit(copyPath, AHEAD_GIT).then(orNull),
    ownGitFolder(copyPath),
  ]);
  const { inputs } = await captureCheckInputs(
    copyPath,
    checks.map(({ command }) => command),
    {
      extraKeys: checks.flatMap((check) => npmSettingsKeys(check, copyPath)),
      deadline: performance.now() + boundMs,
    },
  );
  return { path: copyPath, copy: { head, gitDir }, records: inputs };
}

/**
 * The copy doesn't exist yet, so only folders above it can be read. The first of them gets its links to
 * neighbours with the copy.
 */
async function noteFoldersAbove(copyPath: string, boundMs: number): Promise<CheckInputsAhead> {
  const keys = captureInputKeys([], foldersAbove(copyPath)).filter((key) =>
    key.startsWith("../../"),
  );
  const deadline = performance.now() + boundMs;
  const records = await readCheckInputs(copyPath, orderCheapestFirst(keys), { deadline });
  return { path: copyPath, copy: null, records };
}

/**
 * The exam of a copy, to be stored in its dispatch record. Rejects when the copy or an exam file
 * can't be read. Anything else that can't be read in time is noted as such. For a new copy,
 * `madeFrom` is the commit whose files it holds.
 */
export async function captureConfigPin(
  workspace: string,
  branch: string,
  options: { ahead?: CheckInputsAhead | null; boundMs?: number; madeFrom?: string } = {},
): Promise<DispatchPin> {
  const { ahead = null, boundMs = CHECK_INPUT_LOCKED_BOUND_MS, madeFrom } = options;
  const [sandboxWorkspace, hashes] = await Promise.all([
    realpath(workspace),
    readConfigHashes(examOf(workspace)),
  ]);
  const head = madeFrom ?? orNull(await headCommit(workspace));

  const deadline = performance.now() + boundMs;
  const loaded = () => loadVerifyConfig(sandboxWorkspace).catch(() => []);
  const checks = await byDeadline(loaded, deadline, () => []);
  const npmKeys = checks.flatMap((check) =>
    performance.now() < deadline
      ? npmSettingsKeys(check, sandboxWorkspace)
      : npmSettingsKeysNow(check, sandboxWorkspace, null),
  );
  const checkInputs = await captureCheckInputs(
    sandboxWorkspace,
    checks.map(({ command }) => command),
    {
      extraKeys: npmKeys,
      known: await reusableAheadRecords(ahead, sandboxWorkspace, head, deadline),
      deadline,
    },
  );
  return {
    sandboxWorkspace,
    sandboxBranch: branch,
    sandboxHeadCommit: head,
    ...hashes,
    pinnedAt: new Date().toISOString(),
    checkInputs,
  };
}

/**
 * The states that were read in advance and are still valid. This includes inputs that a minute
 * wasn't enough to read, since the two seconds left here wouldn't be either.
 */
async function reusableAheadRecords(
  ahead: CheckInputsAhead | null,
  copyPath: string,
  head: string | null,
  deadline: number,
): Promise<CheckInputState[]> {
  if (!ahead || !samePath(ahead.path, copyPath)) return [];
  const sameCopy = await isSameCopy(ahead.copy, copyPath, head, deadline);
  return ahead.records.filter(({ at }) => sameCopy || !isInRunCopyKey(at));
}

async function isSameCopy(
  copy: CheckInputsAhead["copy"],
  copyPath: string,
  head: string | null,
  deadline: number,
): Promise<boolean> {
  if (!copy?.head || !copy.gitDir || copy.head !== head) return false;
  const gitDir = await byDeadline(
    () => ownGitFolder(copyPath),
    deadline,
    () => null,
  );
  return gitDir !== null && samePath(gitDir, copy.gitDir);
}

function ownGitFolder(copyPath: string): Promise<string | null> {
  return gitFoldersOf(copyPath).then(
    ({ own }) => own,
    () => null,
  );
}
