/** Proposes and writes a repository's checks file. The main process finds suitable commands. */
import { endSentence } from "../../common/lib/endSentence.js";
import {
  CHECKS_EXAMPLE,
  type VerifyCommitStatus,
  type VerifyConfigProposal,
  type VerifyProposalNote,
} from "../../common/verify/verifyProposal.js";
import { normalizeFolderPath } from "../board/normalizeFolderPath.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { pathName } from "../lib/pathName.js";
import { countNoun } from "../lib/shortTexts.js";

/**
 * `idle` also stands for a page without a bridge. In an error, `step` says which call failed, and
 * `verifyConfigErrorText` picks its sentence by it.
 */
export type ChecksSetupState =
  | { kind: "idle" | "loading" }
  | { kind: "error"; step: "look" | "write"; message: string }
  | ChecksProposal
  | Written;

/**
 * Both kinds carry the whole proposal, so going from `ready` to `writing` changes nothing but
 * `kind`.
 */
export type ChecksProposal = { kind: "ready" | "writing" } & VerifyConfigProposal;

/**
 * `root` is kept so that the commit state can be looked up again later. A successful refresh
 * replaces `commit` alone.
 */
interface Written {
  kind: "written";
  root: string;
  path: string;
  checkCount: number;
  commit: VerifyCommitStatus;
}

/**
 * A rejected call to the bridge becomes an error state, so callers look at `kind` instead of
 * catching.
 */
export async function loadVerifyConfigProposal(path: string): Promise<ChecksSetupState> {
  const bridge = getTavrinBridge();
  if (!bridge) return { kind: "idle" };
  try {
    // The `await` has to stay inside the `try`: if the promise were returned as it is, its
    // rejection would pass the `catch` by.
    return { kind: "ready", ...(await bridge.generateVerifyConfig({ workspacePath: path })) };
  } catch (error) {
    return { kind: "error", step: "look", message: plainErrorText(error) };
  }
}

/**
 * Only a committed file gets into the copies in which agents work. After a slip in it, no check runs.
 */
export async function runsLackChecks(repo: string): Promise<boolean> {
  // If the look fails or there is no bridge, this gives false: not knowing doesn't count as a
  // lack.
  return isLackOfChecks(await loadVerifyConfigProposal(repo));
}

/**
 * Null and every kind but `ready` give false, even `writing`, which carries a proposal too.
 */
export function isLackOfChecks(found: ChecksSetupState | null): boolean {
  if (found?.kind !== "ready") return false;
  // A problem counts as a lack whatever the commit state is. `changed` doesn't, since the last
  // commit still has a version that runs can use. So `not_committed`, `ignored` and `unknown` give
  // true, while `changed` without a problem gives false.
  return Boolean(found.problem) || !["in_last_commit", "changed"].includes(found.commit);
}

/** If a file has appeared meanwhile, it isn't overwritten but shown first. */
export async function writeVerifyConfigFile(
  root: string,
  overwrite: boolean,
): Promise<ChecksSetupState> {
  const bridge = getTavrinBridge();
  if (!bridge) return { kind: "idle" };
  try {
    // `useChecksSetup` passes the proposal's `existingPresent` as `overwrite`, so a file is
    // replaced only if the proposal on display already knew of it.
    const answer = await bridge.writeVerifyConfig({ workspacePath: root, overwrite });
    if (answer.written) return { kind: "written", ...answer };
    // The fresh proposal takes the place of the old one. If it reports the file as present, the
    // next write from the form may overwrite it.
    if (answer.reason === "exists") return await loadVerifyConfigProposal(root);
    return { kind: "error", step: "write", message: "the write did not complete." };
  } catch (error) {
    return { kind: "error", step: "write", message: plainErrorText(error) };
  }
}

/** Checks whether the file has been committed, so that runs can use it. */
export async function refreshVerifyCommitState(written: Written): Promise<ChecksSetupState> {
  // Looks at the root that was written to, which can differ from the folder the operator started
  // from.
  const found = await loadVerifyConfigProposal(written.root);
  // If the file has gone or the look failed, what was found replaces the written state, so its
  // message doesn't outlive the file.
  return found.kind === "ready" && found.existingPresent
    ? { ...written, commit: found.commit }
    : found;
}

/**
 * The texts in `COMMIT_NOTES` and `verifyConfigNotes` spell this path out themselves, so a change
 * here has to be made there too.
 */
const FILE = ".corvane/verify.json";

export function verifyConfigErrorText(
  { step, message }: Extract<ChecksSetupState, { kind: "error" }>,
  repo: string,
): string {
  return step === "look"
    ? `Couldn’t look at ${pathName(repo)}: ${message}`
    : `${FILE} wasn’t written: ${message}`;
}

export function verifyConfigNothingText(root: string): string {
  return `Nothing to suggest: Ostrand looks for package.json scripts (test, type-check, lint, build), and for committed Python tests, Go code and Rust code beside pyproject.toml, setup.py or setup.cfg, go.mod and Cargo.toml in the top folder of ${pathName(root)}, and found none that it can use. You can write ${FILE} by hand, for example: ${CHECKS_EXAMPLE}`;
}

export function verifyConfigWhereText(root: string, repo: string): string {
  // Compares normalized paths, so that a mere difference in spelling doesn't bring up the longer
  // text with the full root.
  return normalizeFolderPath(root) === normalizeFolderPath(repo)
    ? `Writes ${FILE} in ${pathName(root)}.`
    : `Writes ${FILE} in ${root}, the top folder of this repository, where runs read it.`;
}

export function verifyConfigWrittenText({ checkCount, commit }: Written): string {
  const written = `Wrote ${FILE} with ${countNoun(checkCount, "check")}.`;
  // A commit state without a note gives null, which the filter drops, so no space is left at the
  // end.
  return [written, verifyConfigCommitNote(commit)].filter(Boolean).join(" ");
}

export const verifyConfigToolsText =
  "Each check runs one command in the run’s copy of your repository, so the tools it names, and your project’s dependencies, must be available there.";

export const noCheckRunsText = (problem: string) => `No check can run: ${endSentence(problem)}`;

/**
 * Being partial, this table compiles even if a status has no text. `verifyConfigCommitNote` then
 * gives null.
 */
const COMMIT_NOTES: Partial<Record<VerifyCommitStatus, string>> = {
  in_last_commit:
    "It’s in your last commit, so a new copy made at Start includes it. A task that was started before keeps the copy it was given.",
  changed:
    "Your last commit has a different version. Start copies your last commit, so runs use that version until you commit this one.",
  not_committed:
    "It isn’t committed yet. Start copies your last commit, so runs won’t have these checks until you commit .corvane/verify.json.",
  ignored:
    "Your .gitignore leaves it out, so a commit won’t include it and runs won’t have these checks. Take .corvane/verify.json out of .gitignore, then commit it.",
  not_a_repository: "This folder isn’t a git repository, so Start can’t copy it.",
  no_commit: "This repository has no commit yet, so Start has nothing to copy.",
  unknown:
    "Ostrand couldn’t read this repository’s last commit, so it can’t tell whether runs will have these checks.",
};

export function verifyConfigCommitNote(commit: VerifyCommitStatus): string | null {
  return COMMIT_NOTES[commit] ?? null;
}

/**
 * Unlike the commit notes, this table must be complete: a new kind of note doesn't compile until
 * it has a text here.
 */
export const verifyConfigNotes: Readonly<Record<VerifyProposalNote, string>> = {
  python_not_found:
    "Python isn’t installed on this computer (or isn’t on PATH), so the pytest check can’t run yet.",
  python_named_for_platform:
    "Windows, macOS and Linux name Python differently, so the pytest check is written for this computer. On another kind of computer, its command may need changing in .corvane/verify.json.",
  cargo_writes_lock:
    "Your repository has no committed Cargo.lock, so cargo writes one in the run’s copy. Commit yours, or have .gitignore leave it out.",
};
