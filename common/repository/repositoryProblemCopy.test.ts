/*
 * Checks the wording an operator reads when a folder can't host agent work, when turning it into a
 * repository fails, and when that succeeds. Two small builders supply the members that a case
 * doesn't care about, and the assertions compare either a whole text or the fragment that matters.
 * The inputs are plain result objects, so the cases set up no real repository.
 */
import { describe, expect, it } from "vitest";
import { madeRepositoryNotice, makeRepositoryProblem } from "./makeRepositoryNotices.js";
import type { FailedRepository, MakeRepositoryResult, RefusedRepository } from "./repository.js";
import { REPOSITORY_TIMEOUT_MESSAGE, repositoryProblem } from "./repositoryProblemCopy.js";

const refused = (fields: Omit<RefusedRepository, "state" | "path">): MakeRepositoryResult => ({
  state: "refused",
  path: "/p",
  ...fields,
});
/**
 * The spread comes last, so a case can replace any default: `failed({ detail: "no" })` keeps the
 * step "commit" and the repository "/r".
 */
const failed = (fields: Partial<FailedRepository>): MakeRepositoryResult => ({
  state: "failed",
  path: "/p",
  repository: "/r",
  step: "commit",
  initialized: false,
  detail: "",
  ...fields,
});

it("names the whole repository before a first commit would save it", () => {
  const problem = repositoryProblem({ state: "no-commits", path: "/r/p", repository: "/r" });
  expect(problem?.title).toBe("This folder is inside /r, a repository with no commits yet");
  expect(problem?.makeRepositoryHint).toMatch(/^Saves every file in \/r as its first commit/);
});

it("quotes git's message unchanged", () => {
  // A detail of one space is trimmed to nothing, so the fallback "no reason given" takes its
  // place.
  expect(repositoryProblem({ state: "git-error", path: "/p", detail: " " })?.detail).toBe(
    "Git said: no reason given\n\nFix that, or choose another folder.",
  );
  expect(makeRepositoryProblem(failed({ detail: "no" }))?.summary).toBe(
    "The first commit wasn't saved in /r. Git said: no. Ostrand didn't change your files. Nothing was dispatched. Try again, or choose another folder.",
  );
});

describe('a failed "Make this a repository" reports', () => {
  const stopped = { timedOut: true, stopUnconfirmed: true } as const;
  // `as const` keeps the step a literal type but makes `files` a readonly tuple, which a plain
  // `string[]` doesn't accept. The rows therefore spread it into a new array.
  const secrets = { step: "secret-check", files: ["a", "b", "c"] } as const;
  // Each row holds a test name, a result and words that the summary must contain. The last two
  // rows differ only in `unstaged`: false must report that the files are still on git's list,
  // while a missing value must not lead to that claim.
  it.each<[string, MakeRepositoryResult, string]>([
    ["the same as the check", refused({ reason: "timeout" }), REPOSITORY_TIMEOUT_MESSAGE],
    [
      "what it guards",
      refused({ reason: "home-or-root" }),
      "your home folder or the top of a drive",
    ],
    [
      "that nothing is known",
      refused({ reason: "secret-files", incomplete: true }),
      "couldn't finish checking which files in /p",
    ],
    [
      "which files",
      refused({ reason: "secret-files", files: [".env"], moreFiles: true }),
      "include .env and others, which",
    ],
    [
      "which folder is in the way",
      refused({ reason: "inner-repository", files: ["tool"], initialized: true }),
      "Git can't save tool from /p in a first commit",
    ],
    [
      "which lock is left",
      failed({ ...stopped, lockFile: "/r/l" }),
      "still there: /r/l. Ostrand didn't change your files. Nothing was dispatched. Wait a minute, then try again. If it keeps happening",
    ],
    ["to wait", failed(stopped), "Wait a minute so git can finish"],
    [
      "what is still listed",
      failed({ ...secrets, files: [...secrets.files], unstaged: false }),
      "a, b and c, which usually hold passwords or keys. They're still on git's list",
    ],
    [
      "no more than it knows",
      failed({ ...secrets, files: [...secrets.files] }),
      "which usually hold passwords or keys. Your files weren't changed.",
    ],
  ])("%s", (_, result, words) => {
    const problem = makeRepositoryProblem(result);
    // A null problem fails here too, because `?.` then yields undefined, which contains no words.
    expect(problem?.summary).toContain(words);
    // Case is ignored because the phrase may open a sentence or follow a comma.
    expect(problem?.summary).toMatch(/nothing was dispatched/i);
  });
});

it("tells what a first commit left out, and only then", () => {
  const made = { state: "made", path: "/p", repository: "/p", initialized: false } as const;
  const detail = (fields: object) =>
    madeRepositoryNotice({ ...made, leftOut: false, identitySaved: false, ...fields })?.detail;
  // The `$` makes this the end of the text, so any added remark about left-out files fails the
  // test.
  expect(detail({})).toMatch(/Ostrand didn't change or move your files\.$/);
  // A dot doesn't match a line break, so the words on both sides of `.*` must stand in one
  // paragraph.
  expect(detail({ leftOut: true, savedDependencies: ["a", "b"] })).toMatch(
    /\.env, were left out\. Dependency folders weren't all left out: .* files in a and b\.$/,
  );
  expect(detail({ innerRepositories: ["a"], identitySaved: true })).toMatch(
    /The files in a are not in the commit .* choose that folder as its repository\.$/,
  );
  expect(madeRepositoryNotice({ state: "already", path: "/p" })).toBeNull();
});
