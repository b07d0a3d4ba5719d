/*
 * Turns the result of making a repository into what the operator reads. makeRepositoryProblem
 * picks a builder by state, and madeRepositoryNotice answers only for "made", so "already" yields
 * null from both. The problem builders here work out what happened and what to do next as separate
 * strings, then join them twice: as paragraphs for the detail, and as one run of text for the
 * summary, which also says that nothing was dispatched. No state is kept between calls. Several
 * flags can be set at once, so the order in which they are tested decides the wording.
 */
import { joinWithAnd } from "../lib/joinWithAnd.js";
import type {
  CommittedSecrets,
  FailedRepository,
  MadeRepository,
  MakeRepositoryResult,
  ProtectedAs,
  RefusedRepository,
} from "./repository.js";
import {
  gitSaid,
  paragraphs,
  type RepositoryProblem,
  repositoryProblem,
} from "./repositoryProblemCopy.js";

/** What the operator reads after "Make this a repository": what went wrong, or what was made. */

export interface RepositoryNotice {
  title: string;
  detail: string;
}

const SECRETS_LEFT_OUT = "Files that usually hold passwords or keys, such as .env, were left out.";
const STAGED_SECRETS =
  "Some of these were already added to git's list of files for the first commit, and a .gitignore entry doesn't take a file off that list.";

/** Null when the folder can be used now. */
export function makeRepositoryProblem(result: MakeRepositoryResult): RepositoryProblem | null {
  // There is no default on purpose of the types: under strict null checks, a new state without a
  // case here is a compile error.
  switch (result.state) {
    case "made":
    case "already":
      return null;
    case "committed-secrets":
      return committedSecretsProblem(result);
    case "refused":
      return refusedProblem(result);
    case "failed":
      return failedProblem(result);
  }
}

function committedSecretsProblem({
  repository,
  files,
  moreFiles,
}: CommittedSecrets): RepositoryProblem {
  const happened = `${repository} now has a first commit, and it includes ${nameList(files, moreFiles)}, which usually hold passwords or keys.`;
  // The order of these steps matters. Git goes on tracking a listed file whatever .gitignore says,
  // and a second commit instead of an amended one would leave the files in the first.
  const next = `Take them out of that commit before you start a task here: every agent's isolated copy is made from it. In a git tool, take them off git's list of files (it's usually called Untrack or Stop tracking, and the files themselves stay), list them in the .gitignore file in ${repository}, then amend the commit (it's usually called Amend last commit). Or choose another folder.`;
  return {
    title: "The first commit includes files that usually hold passwords or keys",
    detail: paragraphs(
      `${happened} Ostrand checked what was staged before the commit; they were added after that, usually by a hook that runs when git saves a commit (a pre-commit hook). Ostrand didn't change your files.`,
      next,
    ),
    summary: `${happened} Ostrand didn't change your files, and nothing was dispatched. ${next}`,
  };
}

/**
 * Each phrase follows "is" in the middle of a sentence, so it has no capital and no full stop.
 * Record demands a phrase for every ProtectedAs value.
 */
const PROTECTED_AS: Record<ProtectedAs, string> = {
  drive: "the top of a drive",
  home: "your home folder",
  standard: "one of your standard folders, such as Documents, Desktop, Downloads or OneDrive",
  contains: "a folder that contains your home folder or one of its standard folders",
};

function refusedProblem(result: RefusedRepository): RepositoryProblem | null {
  // Without a repository in the result, the texts name the given folder. The default reads path,
  // so path must stand before it in this pattern.
  const { reason, path, repository: repo = path, lockFile } = result;
  switch (reason) {
    // This case and the next leave out retryable: their advice is to choose another folder, not to
    // try this one again.
    case "home-or-root": {
      const what = result.protectedAs
        ? PROTECTED_AS[result.protectedAs]
        : "your home folder or the top of a drive";
      return {
        title: "Choose the project's own folder",
        detail: paragraphs(
          `This would save everything in ${repo} as a first commit, and ${repo} is ${what}: far more than one project. Nothing was changed.`,
          "Choose the project's own folder instead.",
        ),
        summary: `Ostrand didn't make ${repo} a repository: it is ${what}, and a first commit would save everything under it. Nothing was changed, and nothing was dispatched. Choose the project's own folder instead.`,
      };
    }
    case "inside-git-dir": {
      // Ends without a full stop because the detail closes the sentence here, while the summary
      // goes on with ", so Ostrand didn't".
      const where = `${path} is inside a .git folder, where git keeps a repository's history`;
      return {
        title: "This is inside git's own .git folder",
        detail: paragraphs(
          `${where}. Nothing was changed.`,
          "Choose the project folder that contains it instead.",
        ),
        summary: `${where}, so Ostrand didn't make it a repository. Nothing was changed, and nothing was dispatched. Choose the project folder that contains it instead.`,
      };
    }
    case "no-identity":
      return {
        title: "Git needs your name and email first",
        detail: paragraphs(
          `Git puts a name and email on every commit, and none was given for the first commit in ${repo}. Nothing was changed.`,
          "Try again to enter them (they're saved in this repository's own git settings), or choose another folder.",
        ),
        summary: `Git needs a name and email to put on the first commit in ${repo}, and none was given. Nothing was changed, and nothing was dispatched. Try again to enter them, or choose another folder.`,
        retryable: true,
      };
    case "git-busy":
      return {
        title: "Git is busy in this folder",
        detail: paragraphs(`${busySentence(repo)} Nothing was changed.`, busyNext(repo, lockFile)),
        summary: `${busySentence(repo)} Nothing was changed, and nothing was dispatched. ${busyNext(repo, lockFile)}`,
        retryable: true,
      };
    case "secret-files":
      return secretFilesProblem(result, repo);
    case "inner-repository":
      return innerRepositoryProblem(result, repo);
    // The reasons left over, such as "missing" or "timeout", are also values of RepositoryState,
    // so they are passed on as a state. Only this branch can make the function return null.
    default:
      return repositoryProblem({ state: reason, path, detail: result.detail });
  }
}

/** What a refusal left unchanged: one text for the detail and one for the summary. */
function whatStayed(
  { initialized }: RefusedRepository,
  repo: string,
): [detail: string, summary: string] {
  // Once git init has run, "nothing was changed" would be untrue, so this text admits the new
  // repository and vouches for the files alone.
  return initialized
    ? [
        `Git is set up in ${repo} now, but no first commit was saved. Your files weren't changed.`,
        `Git is set up in ${repo} now, but no first commit was saved; your files weren't changed, and nothing was dispatched.`,
      ]
    : [
        "No first commit was saved, and your files weren't changed.",
        "No first commit was saved, your files weren't changed, and nothing was dispatched.",
      ];
}

function innerRepositoryProblem(result: RefusedRepository, repo: string): RepositoryProblem {
  const [changed, changedShort] = whatStayed(result, repo);
  // Git records an inner repository as a reference to its latest commit, so one without commits
  // leaves it nothing to record. Inner repositories that have a commit don't stop the first
  // commit; innerRepositorySentence mentions them afterwards.
  const why = `Git can't save ${nameList(result.files ?? [])} from ${repo} in a first commit: a folder with a repository of its own needs a commit of its own first.`;
  const next = `Save a commit there, or move it out of ${repo}, then try again. If it needs no history of its own, delete the .git folder in it instead. Or choose another folder.`;
  return {
    title: "Another repository without commits is in here",
    detail: paragraphs(`${why} ${changed}`, next),
    summary: `${why} ${changedShort} ${next}`,
    retryable: true,
  };
}

function secretFilesProblem(result: RefusedRepository, repo: string): RepositoryProblem {
  const { files = [], moreFiles, staged } = result;
  const [changed, changedShort] = whatStayed(result, repo);
  // An empty list stands for a check that didn't finish: there is no file to name, yet such files
  // can't be ruled out. This must come before nameList, which needs names.
  if (files.length === 0) {
    const unchecked = `Ostrand couldn't finish checking which files in ${repo} the first commit would save, so it didn't save one`;
    return {
      title: "Couldn't check the files for passwords or keys",
      detail: paragraphs(
        `${unchecked}: files that usually hold passwords or keys could be among them. ${changed}`,
        "Try again, or choose another folder.",
      ),
      summary: `${unchecked}. ${changedShort} Try again, or choose another folder.`,
      retryable: true,
    };
  }
  const named = nameList(files, moreFiles);
  // For files that are already staged, a .gitignore entry alone would change nothing, so that
  // advice pairs it with unstaging. moveSecretsOut can offer .gitignore by itself because nothing
  // is staged then.
  const next = staged
    ? `${STAGED_SECRETS} Move them out of ${repo}, then try again. Or take them off that list in the git tool you added them with (it's usually called Unstage, and the files themselves stay) and list them in the .gitignore file in ${repo} too, then try again. You can also choose another folder.`
    : moveSecretsOut(repo);
  return {
    title: "Some files here usually hold passwords or keys",
    detail: paragraphs(
      `The first commit would save ${named} from ${repo}, and files like these usually hold passwords or keys. A commit is copied into every agent's isolated copy and stays in the repository's history. ${changed}`,
      next,
    ),
    summary: `Ostrand didn't save a first commit in ${repo}: it would include ${named}, which usually hold passwords or keys. ${changedShort} ${next}`,
    retryable: true,
  };
}

function failedProblem(result: FailedRepository): RepositoryProblem {
  const { repository: repo, step, initialized } = result;
  const [why, next] = whyItFailed(result);
  // initialized is tested first, so a new repository is mentioned whichever later step failed.
  // With initialized false, step "init" gives "Git couldn't be set up", and step "add" gives "The
  // first commit wasn't saved".
  const what = initialized
    ? `Git is set up in ${repo} now, but the first commit wasn't saved.`
    : step === "init"
      ? `Git couldn't be set up in ${repo}.`
      : `The first commit wasn't saved in ${repo}.`;
  // A commit runs hooks, which can change files, so the text speaks only for Ostrand.
  const files =
    step === "commit" ? "Ostrand didn't change your files." : "Your files weren't changed.";
  return {
    title: "Couldn't make this a repository",
    detail: paragraphs(`${what} ${why}`, `${files} ${next}`),
    summary: `${what} ${why} ${files} Nothing was dispatched. ${next}`,
    retryable: true,
  };
}

const TRY_AGAIN = "Try again, or choose another folder.";

/**
 * The first cause that applies wins, from the most specific to git's own message. If step is
 * "secret-check", files is [".env"] and timedOut is set, the text names .env and doesn't mention
 * the time.
 */
function whyItFailed(result: FailedRepository): [why: string, next: string] {
  const { repository: repo, step, files = [], moreFiles, lockFile } = result;
  if (step === "secret-check" && files.length > 0) {
    const named = nameList(files, moreFiles);
    const why = `It would have included ${named}, which usually hold passwords or keys.`;
    // No blank between the two parts: whatIsOnGitsList brings its own, or returns an empty string.
    return [`${why}${whatIsOnGitsList(result)}`, moveSecretsOut(repo)];
  }
  if (step === "secret-check" && result.incomplete) {
    const why =
      "Ostrand couldn't finish checking the files git was about to save for passwords or keys, so it didn't save them.";
    return [why, TRY_AGAIN];
  }
  // Tested before busy because whyItTookTooLong deals with a remaining lock file itself and also
  // tells whether git was seen to stop.
  if (result.timedOut) return whyItTookTooLong(result);
  if (result.busy) return [busySentence(repo), busyNext(repo, lockFile)];
  const said = gitSaid(result.detail);
  // At "exclude" it is Ostrand that writes the list, so the message isn't presented as git's
  // words.
  const why =
    step === "exclude"
      ? `Ostrand couldn't write git's list of files and folders to leave out: ${said}`
      : `Git said: ${said}`;
  return [sentence(why), TRY_AGAIN];
}

function whatIsOnGitsList({ staged, notAdded, unstaged }: FailedRepository): string {
  const stillOnList =
    " They're still on git's list of files for the first commit: take them off it in a git tool (it's usually called Unstage, and the files themselves stay) before you try again.";
  // The mixed case comes first, since either flag alone leads to a sentence about all the files.
  // The operator must unstage only those that were on the list before.
  if (staged && notAdded) {
    return " Some of them are already on git's list of files for the first commit: take those off it in a git tool (it's usually called Unstage, and the files themselves stay) before you try again. Ostrand didn't add the others.";
  }
  if (staged) return stillOnList;
  if (notAdded) return " Ostrand didn't add them to git's list of files to save.";
  if (unstaged) return " Ostrand took them back off git's list of files to save.";
  // unstaged has three values: true is handled above, false means the files are still on the list,
  // and undefined says nothing about it. Testing for falsehood in general would turn the last into
  // a claim.
  return unstaged === false ? stillOnList : "";
}

/**
 * Steps without an entry get the general text in whyItTookTooLong: "add" blames a very large
 * folder, "identity" a slow drive.
 */
const TOO_SLOW: Partial<Record<FailedRepository["step"], string>> = {
  exclude:
    "Ostrand couldn't write git's list of files and folders to leave out in time — the folder may be on a slow drive.",
  identity:
    "Git didn't finish saving your name and email in time — the folder may be on a slow drive.",
};

function whyItTookTooLong(result: FailedRepository): [why: string, next: string] {
  const { repository: repo, step, lockFile } = result;
  const why = TOO_SLOW[step] ?? "Git didn't finish in time — the folder may be very large.";
  // Trying again at once is suggested only if git is known to have stopped. Otherwise a second
  // attempt could meet the lock of the first.
  if (!result.stopUnconfirmed) return [why, TRY_AGAIN];
  const unconfirmed = `${why} Ostrand couldn't confirm that git stopped, so it may still be working there.`;
  return lockFile === undefined
    ? [
        unconfirmed,
        "Wait a minute so git can finish, then try again. If git's lock file is still there, Try again names it and doesn't save the first commit. Or choose another folder.",
      ]
    : [`${unconfirmed} Git's lock file is still there: ${lockFile}.`, busyNext(repo, lockFile)];
}

/**
 * Names both possibilities because a lock is just a file: it looks the same whether its git is
 * still running or ended without removing it.
 */
function busySentence(repo: string): string {
  return `Git is still working in ${repo}, or an earlier attempt stopped partway and left git's lock behind.`;
}

function busyNext(repo: string, lockFile: string | undefined): string {
  // Deleting the lock is advised only with its path known and under the condition that no other
  // program uses git there. Without its lock, a running git could have its files changed by
  // another one.
  return lockFile === undefined
    ? "Wait a minute, then try again, or choose another folder."
    : `Wait a minute, then try again. If it keeps happening and no other program is using git in ${repo}, an earlier git left its lock behind: delete git's lock file at ${lockFile}, then try again. Or choose another folder.`;
}

/**
 * Also follows whatIsOnGitsList, which says beforehand whether the files must first come off git's
 * list.
 */
function moveSecretsOut(repo: string): string {
  return `Move them out of ${repo}, or list them in its .gitignore file, then try again. Or choose another folder.`;
}

/** Null for any other result, including when there was nothing to do. */
export function madeRepositoryNotice(result: MakeRepositoryResult): RepositoryNotice | null {
  if (result.state !== "made") return null;
  const { repository, initialized, identitySaved } = result;
  const identity = identitySaved
    ? " The first commit carries the name and email you confirmed, and what git didn't already have is saved in this repository's own git settings."
    : "";
  const inner = innerRepositorySentence(result);
  // Each optional part is empty or begins with a blank, so a missing one leaves no gap. Without
  // identity and inner repositories, only the sentence on what was left out follows.
  const said = `Ostrand didn't change or move your files.${leftOutSentence(result)}${identity}${inner}`;
  // Separates a folder that became a repository just now from one that already was and only lacked
  // a commit.
  return initialized
    ? {
        title: "This folder is now a repository",
        detail: `${repository} is now a git repository, with its files saved as a first commit. ${said}`,
      }
    : {
        title: "This repository now has a first commit",
        detail: `${repository} now has a first commit of its files. ${said}`,
      };
}

/** For the files of a folder that is a repository of its own, which no copy has. */
export const INNER_REPOSITORY_ADVICE =
  "For work on them, make a new task and choose that folder as its repository.";

function innerRepositorySentence({ innerRepositories = [] }: MadeRepository): string {
  // The field is absent when there are none, and the default makes that the same as an empty list.
  if (innerRepositories.length === 0) return "";
  return ` The files in ${nameList(innerRepositories)} are not in the commit and will be missing in every agent's isolated copy: git doesn't save the files of a folder that is a repository of its own. ${INNER_REPOSITORY_ADVICE}`;
}

/**
 * What the first commit really left out. It begins with a blank because it follows another
 * sentence.
 */
function leftOutSentence(result: MadeRepository): string {
  const { leftOut, savedUnchecked, savedDependencies = [], moreSavedDependencies } = result;
  // Tested first because the later branches state what the commit holds, which takes a complete
  // reading of it. Dependency folders are mentioned only if the list was applied, as nothing was
  // meant to keep them out otherwise.
  if (savedUnchecked) {
    return leftOut
      ? " Ostrand couldn't check what the first commit saved, so it can't say whether dependency folders such as node_modules, or files that usually hold passwords or keys such as .env, were left out of it."
      : " Ostrand couldn't check what the first commit saved for files that usually hold passwords or keys.";
  }
  // The list wasn't applied, so there is nothing to claim about what was left out.
  if (!leftOut) return "";
  // Here only the half about secrets still holds, so the general sentence below is replaced. With
  // ["node_modules"], the text says that the commit saved files in node_modules.
  if (savedDependencies.length > 0) {
    const folders = nameList(savedDependencies, moreSavedDependencies);
    return ` ${SECRETS_LEFT_OUT} Dependency folders weren't all left out: the first commit saved files in ${folders}.`;
  }
  return " Dependency folders such as node_modules, and files that usually hold passwords or keys such as .env, were left out.";
}

/**
 * more marks an incomplete list: [".env", "id_rsa"] with it becomes ".env, id_rsa and others".
 * Without it, joinWithAnd joins the names as the whole list.
 */
function nameList(names: readonly string[], more?: true): string {
  return more ? `${names.join(", ")} and others` : joinWithAnd(names);
}

/**
 * Another sentence follows the result, so the end must be marked: "Git said: fatal: bad object"
 * gains a full stop, while a text that ends in one, or in "!" or "?", is only trimmed.
 */
function sentence(text: string): string {
  const trimmed = text.trim();
  return /[.!?]$/.test(trimmed) ? trimmed : `${trimmed}.`;
}
