/*
 * Feeds handwritten output of git diff and git status through the parsers into readChanges, and
 * checks which names are listed and how many files they count as.
 */
import { describe, expect, it } from "vitest";
import { nameStatusEntries, statusEntries } from "../repository/git/lists.js";
import { readChanges } from "./copyChanges.js";

/**
 * A bar stands for the NUL that ends each name in git's -z output.
 */
const changesIn = (committed: string, status: string) =>
  readChanges(
    nameStatusEntries(committed.replaceAll("|", "\0")),
    statusEntries(status.replaceAll("|", "\0")),
  );

describe("the changes in git's two lists", () => {
  // In the circle, both renames and both names have stage 0. No move is later than a change, so
  // nextName follows none and the count is 2.
  it.each([
    ["a chain of renames", "R100|a|b|", "R  c|b|", ["a", "b", "c"], 1],
    ["an old name made again", "R100|a|b|", "?? a|", ["a", "b"], 2],
    ["a copy of an unchanged file", "C100|a|b|", "", ["a", "b"], 1],
    ["a copy of a changed file", "C100|a|b|M|a|", "", ["a", "b"], 2],
    ["a move into the control folder", "R100|a|.corvane/x|", "", ["a"], 1],
    ["an edit of the control folder", "M|.corvane/policy.json|", "?? .corvane/new|", [], 0],
    ["names with blanks and arrows", "", "??  first|?? a -> b|", [" first", "a -> b"], 2],
    ["a move in a circle", "R100|a|b|R100|b|a|", "", ["a", "b"], 2],
    ["a file changed twice", "M|./a|", "MM a|", ["a"], 1],
    ["a rename in the work tree alone", "", " R b|a|", ["a", "b"], 1],
  ])("%s", (_, committed, status, files, count) => {
    expect(changesIn(committed, status)).toEqual({ files, count });
  });

  it.each([
    ["R100|a|", "", "git diff --name-status: entry 'R100' is missing its paths"],
    ["", "R  b|", "git status: entry 'R  b' is missing its source path"],
  ])("refuses an entry with missing names: %j %j", (committed, status, message) => {
    expect(() => changesIn(committed, status)).toThrow(message);
  });
});
