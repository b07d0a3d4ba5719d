/*
 * Turns the result of a folder inspection into the words shown to the operator. The state selects
 * one set of texts, into which the path, the repository above it and git's own message are filled.
 * Each summary stands alone and says that nothing was dispatched, while the detail explains more
 * and may run over several paragraphs. The optional flags tell the caller which remedies fit the
 * problem. Nothing is stored between calls, so the same inspection gives the same texts.
 */
import { endSentence } from "../lib/endSentence.js";
import { OLDEST_GIT, type RepositoryInspection } from "./repository.js";

/**
 * The texts for a folder that can't host agent work. The folder picker and the page share them.
 */

export interface RepositoryProblem {
  title: string;
  /** Paragraphs, separated by an empty line. */
  detail: string;
  /** One paragraph, for a refusal shown in place. */
  summary: string;
  /** The page may offer "Make this a repository" as a fix. */
  canMakeRepository?: true;
  /** What the first commit will contain. Always present with `canMakeRepository`. */
  makeRepositoryHint?: string;
  /** The operator may say that the repository is his. */
  canBeOwned?: true;
  /** Trying again may help. */
  retryable?: true;
}

/**
 * The details quote this label in front of the explanation of what it does, so a button that
 * offers the action has to carry the same words.
 */
export const MAKE_REPOSITORY_ACTION = "Make this a repository";
/**
 * Serves as the whole detail of a timeout and as the start of its summary. The tests also expect
 * it in the summary when making a repository is refused for a timeout, so both routes must keep
 * sharing it.
 */
export const REPOSITORY_TIMEOUT_MESSAGE =
  "Couldn't check this folder in time — it may be on a slow drive. Try again, or pick a local folder.";

const GIT_DOWNLOAD_SITE = "git-scm.com";
/**
 * Goes only into the detail for a folder without git. The texts for a repository without commits
 * promise less: they name password and key files, but not dependency folders.
 */
const LEFT_OUT_BEFORE =
  "Dependency folders such as node_modules, and files that usually hold passwords or keys such as .env, are left out.";

/** Null when the folder can be used. */
export function repositoryProblem(inspection: RepositoryInspection): RepositoryProblem | null {
  // `repository` is renamed because here it means the top folder of a repository that lies above
  // `path`.
  const { state, path, repository: top } = inspection;
  // Only "unknown" and "git-error" use this. It is never empty, so their sentences always have
  // something to quote.
  const said = gitSaid(inspection.detail);
  // There is no default branch. With strict null checks, a new state without a case makes the
  // compiler complain that the function may end without a return value.
  switch (state) {
    case "ok":
      return null;
    // `detail` says why the repository isn't accepted as the operator's, and it opens the summary.
    // The longer text explains the risk instead. This is the only state that sets `canBeOwned`.
    case "unknown":
      return {
        title: "Is this repository yours?",
        detail: `A board names ${path}, and you never started a task in it. Its settings can start programs, so Ostrand uses it only if it is yours.`,
        summary: `${endSentence(said)} Nothing was dispatched.`,
        canBeOwned: true,
      };
    case "missing":
      return {
        title: "That folder can't be found",
        detail: `Ostrand couldn't open ${path}. It may have been moved or deleted. Choose another folder.`,
        summary: `The folder at ${path} can't be found, so nothing was dispatched. Choose another folder.`,
      };
    case "not-git":
      return {
        title: "This folder isn't a git repository yet",
        detail: paragraphs(
          "Agents work in an isolated copy that Ostrand makes with git, so the folder needs to be a git repository with at least one commit.",
          `${MAKE_REPOSITORY_ACTION}: Ostrand sets up git in this folder and saves its files as a first commit. Your files aren't changed or moved. ${LEFT_OUT_BEFORE}`,
          "Or choose another folder.",
        ),
        summary: `${path} isn't a git repository yet, so Ostrand can't make an isolated copy for the agent. Nothing was dispatched. To use it, make it a repository: Ostrand sets up git there and saves its files as a first commit, leaving out dependency folders and files that usually hold passwords or keys. Or choose another folder.`,
        canMakeRepository: true,
        makeRepositoryHint:
          "Sets up git in this folder and saves its files as a first commit, leaving out dependency folders and files that usually hold passwords or keys. Your files aren’t changed or moved.",
      };
    case "no-commits":
      // Only undefined means that the folder is itself the repository. A `repository` equal to
      // `path` would still get the text about a folder inside another one, so the inspection must
      // leave it out in that case. With path "/r/p" and repository "/r", the title names "/r".
      return top === undefined ? noCommitsProblem(path) : noCommitsAboveProblem(path, top);
    case "git-missing":
      return {
        title: "Git isn't installed on this machine",
        detail: paragraphs(
          "Ostrand makes each agent's isolated copy with git, and it couldn't find git on this machine.",
          `Install Git from ${GIT_DOWNLOAD_SITE}, restart Ostrand, then choose the folder again.`,
        ),
        summary: `Ostrand couldn't find git on this machine, and it needs git to make the agent's isolated copy. Nothing was dispatched. Install Git from ${GIT_DOWNLOAD_SITE}, restart Ostrand, then start again.`,
      };
    case "git-outdated": {
      // For this state `detail` holds the version that was found, not a message from git. It goes
      // into the sentence as it is, so the inspection must set it. The sentence opens both texts,
      // which keeps the two version numbers the same in each.
      const found = `Ostrand needs git ${OLDEST_GIT} or newer, and this machine has ${inspection.detail}.`;
      return {
        title: "Git is too old on this machine",
        detail: paragraphs(
          `${found} Agents could work with it, but their work couldn't be merged.`,
          `Install a newer Git from ${GIT_DOWNLOAD_SITE}, restart Ostrand, then choose the folder again.`,
        ),
        summary: `${found} Nothing was dispatched. Install a newer Git from ${GIT_DOWNLOAD_SITE}, restart Ostrand, then start again.`,
      };
    }
    case "git-error":
      return {
        title: "Git couldn't read this folder",
        detail: paragraphs(`Git said: ${said}`, "Fix that, or choose another folder."),
        summary: `Git couldn't read ${path}, so nothing was dispatched. Git said: ${said} Fix that, or choose another folder.`,
      };
    // The only state marked `retryable`, since a slow drive may answer in time on the next
    // attempt. The others need a change or a decision first.
    case "timeout":
      return {
        title: "Couldn't check this folder in time",
        detail: REPOSITORY_TIMEOUT_MESSAGE,
        summary: `${REPOSITORY_TIMEOUT_MESSAGE} Nothing was dispatched.`,
        retryable: true,
      };
  }
}

function noCommitsProblem(path: string): RepositoryProblem {
  return {
    title: "This repository has no commits yet",
    detail: paragraphs(
      "Agents work in an isolated copy made from your latest commit, and this repository doesn't have one yet.",
      `${MAKE_REPOSITORY_ACTION}: Ostrand saves the repository's files as its first commit. Your files aren't changed or moved, and files that usually hold passwords or keys, such as .env, are never saved in it.`,
      "Or choose another folder.",
    ),
    summary: `${path} has no commits yet, and the agent's isolated copy is made from the latest commit. Nothing was dispatched. To use it, make it a repository: Ostrand saves its files as a first commit. Or choose another folder.`,
    canMakeRepository: true,
    makeRepositoryHint:
      "Saves this repository’s files as its first commit. Your files aren’t changed or moved.",
  };
}

/**
 * The first commit covers the whole repository, which can reach far beyond the folder that was
 * picked. The title, detail, summary and hint therefore all name `top`, so that the operator knows
 * the extent before he agrees.
 */
function noCommitsAboveProblem(path: string, top: string): RepositoryProblem {
  return {
    title: `This folder is inside ${top}, a repository with no commits yet`,
    detail: paragraphs(
      `This folder is inside a repository at ${top} that has no commits yet, and agents work in an isolated copy made from the latest commit.`,
      `${MAKE_REPOSITORY_ACTION}: Ostrand saves every file in ${top} as its first commit, not only this folder's. Your files aren't changed or moved, and files that usually hold passwords or keys, such as .env, are never saved in it.`,
      `Or choose another folder (choose ${top} itself to use the whole repository).`,
    ),
    summary: `${path} is inside ${top}, a repository with no commits yet, and the agent's isolated copy is made from the latest commit. Nothing was dispatched. To use it, make it a repository: Ostrand saves every file in ${top} as its first commit. Or choose another folder.`,
    canMakeRepository: true,
    makeRepositoryHint: `Saves every file in ${top} as its first commit, not only this folder’s. Your files aren’t changed or moved.`,
  };
}

export function gitSaid(detail: string | undefined): string {
  // `||` rather than `??`, because a message of only white space trims to an empty string, which
  // must also give the fallback. Line breaks inside the message stay.
  return detail?.trim() || "no reason given";
}

export function paragraphs(...texts: string[]): string {
  // Builds the form that `detail` promises: "a" and "b" become "a", an empty line, "b". Empty
  // texts aren't dropped and would leave a wider gap.
  return texts.join("\n\n");
}
