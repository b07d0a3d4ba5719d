import { realpath } from "node:fs/promises";
import path from "node:path";
import type { CheckInputRecord, CheckInputsStatus } from "../../common/verify/checkInputs.js";
import type { CheckResult, RunningCheck, VerifyOutcome } from "../../common/verify/verification.js";
import { workspaceKey } from "../../common/verify/verifyPass.js";
import { requireWorkspace } from "../copies/agentBridge.js";
import type { LaneOrigin } from "../copies/copyView.js";
import type { Exam } from "../copies/examFiles.js";
import { namesIgnoredAt } from "../copies/ignoreLists.js";
import { comparableName } from "../platform/paths.js";
import { askGit } from "../repository/git/runner.js";
import { OUTPUT_TAIL_CHARS, runCheck, throwIfChecksStopped } from "./checkRunner.js";
import { withCopyNotes } from "./elsewhere/copyNotes.js";
import { elsewhereProblem } from "./elsewhere/operatorsFolder.js";
import { checkInputKeys, foldersAbove, programInputKeys, unique } from "./inputs/checkInputKeys.js";
import { readCheckInputs } from "./inputs/checkInputs.js";
import {
  type CheckInputChange,
  classifyCheckInputChanges,
  compareCheckInputs,
  filteredPaths,
  isEdit,
  keysToAskGitAbout,
  trackedCleanPaths,
} from "./inputs/checkInputsCompare.js";
import {
  checkInputsProblem,
  installedProgramNote,
  namedInputNote,
  notNotedCaveat,
  PACKAGES_CAVEAT,
  unnotedNote,
  unusablePinProblem,
} from "./inputs/checkInputTexts.js";
import { npmSettingsKeys } from "./inputs/npmSettingsFiles.js";
import { loadVerifyConfig, type VerifyCheck } from "./verifyConfig.js";

/** What the inputs of the checks are compared with. */
export type CheckInputsBasis =
  | {
      kind: "pinned";
      pinned: CheckInputRecord;
      origin: LaneOrigin;
    }
  /** The recorded inputs have a form that this version can't read. */
  | { kind: "unusable" }
  | { kind: "not_noted"; detail: string };

export interface VerifyOptions {
  checkInputs?: CheckInputsBasis;
  /** Default: the exam files as they are now. */
  exam?: Exam;
}

/** By copy. A copy without an entry isn't being checked. */
const runningChecks = new Map<string, RunningCheck>();

export function runningCheckIn(workspacePath: string): RunningCheck | null {
  return runningChecks.get(workspaceKey(workspacePath)) ?? null;
}

/**
 * Runs the checks of a folder's own verify file. They run one after another, since they often share
 * caches and ports. Writes nothing. If the application quits, it throws a `ChecksStoppedError`.
 */
export async function verifyWorkspace(
  workspacePath: string,
  { checkInputs: basis, exam }: VerifyOptions = {},
): Promise<VerifyOutcome> {
  await requireWorkspace(workspacePath);
  const configured = await loadVerifyConfig(workspacePath, exam);
  const comparing: Compared | null = basis && basis.kind !== "not_noted" ? basis : null;
  // npm adds the folders above the real path to PATH, not those above a link.
  const runCopy = comparing
    ? await realpath(workspacePath).catch(() => path.resolve(workspacePath))
    : workspacePath;

  const checks: CheckResult[] = [];
  const key = workspaceKey(workspacePath);
  for (const [index, check] of configured.entries()) {
    const place = { number: index + 1, count: configured.length };
    runningChecks.set(key, { name: check.name, ...place, startedAt: new Date().toISOString() });
    const running = runOnCopy(runCopy, check, comparing);
    checks.push(await running.finally(() => runningChecks.delete(key)));
  }
  throwIfChecksStopped();
  return {
    schemaVersion: "corvane-verification.v1",
    workspace: workspacePath,
    allPassed: checks.every(({ passed }) => passed),
    summary: checks.map(summaryOf).join(", "),
    checks,
    ...(basis && { checkInputs: checkInputsStatus(basis, checks) }),
  };
}

const INPUT_NOTES = {
  changed: " (something that picks the program it runs changed after the task started)",
  unknown: " (Ostrand could not tell whether something that picks the program it runs changed)",
} as const;

function summaryOf({ name, kind, stopUnconfirmed, checkInputs }: CheckResult): string {
  const stopNote = stopUnconfirmed ? " (processes it started may still be running)" : "";
  return `${name}:${kind}${stopNote}${checkInputs ? INPUT_NOTES[checkInputs] : ""}`;
}

export function checkInputsStatus(
  basis: CheckInputsBasis,
  results: readonly CheckResult[] = [],
): CheckInputsStatus {
  const caveats = unique(results.flatMap(({ inputNotes = [] }) => inputNotes));
  if (basis.kind !== "not_noted") {
    return { status: basis.kind === "pinned" ? "compared" : "unusable", caveats };
  }
  const { detail } = basis;
  return { status: "not_noted", detail, caveats: [...caveats, notNotedCaveat(detail)] };
}

type Compared = Exclude<CheckInputsBasis, { kind: "not_noted" }>;

/** Runs a check, unless it would judge the operator's own files. */
async function runOnCopy(
  runCopy: string,
  check: VerifyCheck,
  comparing: Compared | null,
): Promise<CheckResult> {
  const problem = await elsewhereProblem(runCopy, check);
  if (problem !== null) return notRun(check, problem);
  return await withCopyNotes(runCopy, () =>
    comparing ? runCheckAgainstInputs(runCopy, check, comparing) : runCheck(runCopy, check),
  );
}

function notRun({ name, command }: VerifyCheck, reason: string, begun?: number): CheckResult {
  return {
    name,
    command,
    durationS: begun === undefined ? 0 : Math.round((performance.now() - begun) / 10) / 100,
    exitCode: null,
    passed: false,
    outputTail: reason.slice(0, OUTPUT_TAIL_CHARS),
    timedOut: false,
    kind: "infra",
  };
}

/** Keeps storage that doesn't respond from blocking a verification forever. */
const INPUT_READING_MS = 60_000;

/**
 * Runs a check, unless an input that decides which program it runs has changed or may have changed.
 */
async function runCheckAgainstInputs(
  runCopy: string,
  check: VerifyCheck,
  basis: Compared,
): Promise<CheckResult> {
  const keys = unique([
    ...checkInputKeys(check.command, foldersAbove(runCopy), process.platform, runCopy),
    ...npmSettingsKeys(check, runCopy),
  ]);
  if (keys.length === 0) return await runCheck(runCopy, check);
  throwIfChecksStopped();
  const begun = performance.now();
  const refuse = (reason: string, checkInputs: "changed" | "unknown"): CheckResult => ({
    ...notRun(check, reason, begun),
    checkInputs,
  });
  if (basis.kind === "unusable") return refuse(unusablePinProblem(check.name), "unknown");

  const states = await readCheckInputs(runCopy, keys, { deadline: begun + INPUT_READING_MS });
  const changes = compareCheckInputs(basis.pinned, states);
  if (changes.length === 0) return await runCheck(runCopy, check);
  const installed = await installedPrograms(runCopy, check, changes, basis.origin);
  const compared = changes.filter((change) => !installed.includes(change));
  const tracked = await trackedInRunCopy(runCopy, keysToAskGitAbout(compared));
  const verdict = classifyCheckInputChanges(compared, tracked);
  if (verdict.refuse.length > 0) {
    const problem = checkInputsProblem(check.name, verdict.refuse, runCopy);
    return refuse(problem, verdict.refuse.some(isEdit) ? "changed" : "unknown");
  }
  const inputNotes = [
    ...(verdict.packages ? [PACKAGES_CAVEAT] : []),
    ...installed.map((change) => installedProgramNote(change, runCopy)),
    ...verdict.named.map((change) => namedInputNote(change, runCopy)),
    ...verdict.unnoted.map((change) => unnotedNote(change, runCopy)),
  ];
  const result = await runCheck(runCopy, check);
  return { ...result, inputNotes: [...inputNotes, ...(result.inputNotes ?? [])] };
}

/**
 * The check's own program, if it was installed since the start. That is expected, because a fresh
 * copy lacks all ignored files. Only ignore lists from before the agent's work count.
 */
async function installedPrograms(
  runCopy: string,
  { command }: VerifyCheck,
  changes: readonly CheckInputChange[],
  origin: LaneOrigin,
): Promise<CheckInputChange[]> {
  const programs = programInputKeys(command[0], process.platform, runCopy);
  const appeared = changes.filter(({ at, code }) => code === "appeared" && programs.includes(at));
  const { commit } = origin;
  if (appeared.length === 0 || commit === null) return [];
  const names = appeared.map(({ at }) => at);
  const ignored = await namesIgnoredAt({ folder: runCopy, commit, origin }, names).catch(
    (): string[] => [],
  );
  return appeared.filter(({ at }) => ignored.includes(at));
}

const TRACKED_GIT = { timeLimitMs: 10_000, atMost: 1024 * 1024 };

/**
 * The keys of files for which git reports every change. Empty when git can't tell, so that any
 * difference stops its check.
 */
async function trackedInRunCopy(runCopy: string, keys: readonly string[]): Promise<string[]> {
  if (keys.length === 0) return [];
  const [files, attributes] = await Promise.all([
    askGit(runCopy, ["--literal-pathspecs", "ls-files", "-v", "-z", "--", ...keys], TRACKED_GIT),
    askGit(runCopy, ["check-attr", "-z", "filter", "--", ...keys], TRACKED_GIT),
  ]);
  if (!files.ok || !attributes.ok) return [];
  const filtered = new Set(filteredPaths(attributes.value).map((name) => comparableName(name)));
  return trackedCleanPaths(files.value).filter((name) => !filtered.has(comparableName(name)));
}
