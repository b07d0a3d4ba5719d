/*
 * Checks how recorded check inputs are compared with current ones and what follows from each
 * difference. The helpers send one key's old and new state through compareCheckInputs, and the
 * resulting changes go on to the message texts, to the sorting by consequence and to the refusal
 * of a whole check. The parsing of git's lists and the validation of a pinned record are tested on
 * literal input. No case reads the disk or runs git, and the platform is an argument, so Windows
 * rules can be tested on any machine.
 */
import { describe, expect, it } from "vitest";
import type { CheckInputState } from "../../../common/verify/checkInputs.js";
import {
  type CheckInputChange,
  classifyCheckInputChanges,
  compareCheckInputs,
  filteredPaths,
  keysToAskGitAbout,
  readPinnedCheckInputs,
  trackedCleanPaths,
} from "./checkInputsCompare.js";
import { checkInputsProblem, describeCheckInputChange } from "./checkInputTexts.js";

type State = Omit<CheckInputState, "at">;

/** The difference for one key, or undefined. */
function change(at: string, was: State | null, now: State): CheckInputChange | undefined {
  // A null state leaves the record empty, which gives the key the code not_noted. That is
  // different from a record that says absent.
  const inputs = was ? [{ at, ...was }] : [];
  return compareCheckInputs({ version: 1, inputs }, [{ at, ...now }])[0];
}

/**
 * For cases that need a difference: throwing here stops the test before an undefined change
 * reaches the texts or the sorting.
 */
function changeAt(at: string, was: State | null, now: State): CheckInputChange {
  const found = change(at, was, now);
  if (!found) throw new Error("no difference");
  return found;
}

const file = (sha256: string): State => ({ state: "file", sha256 });
/**
 * The digest is made from the count, so equal counts compare as equal, while 1234 against 1240
 * differs in both fields.
 */
const folder = (entries: number): State => ({ state: "folder", entries, sha256: `${entries}` });
/**
 * The link itself can lie above the key: for x/y with via set to x, the text has to name x.
 */
const link = (target: string, via = ".npmrc"): State => ({ state: "link", via, target });
const absent: State = { state: "absent" };

describe("a difference is reported", () => {
  const rc = ".npmrc in the run’s copy";
  const bin = "/w/node_modules/.bin";
  // An unreadable side wins over an unread one, and both win over gone, so unread followed by
  // absent isn't reported as a removal. Two unreadable states still count as a difference, because
  // nothing shows that the contents are equal. An unread node_modules/.bin gets its own wording.
  it.each<[string, State | null, State, string]>([
    [".npmrc", null, absent, `${rc} was not noted when the task started`],
    [
      ".npmrc",
      { state: "unreadable" },
      { state: "unreadable" },
      `Ostrand could not read ${rc}, when the task started or now`,
    ],
    [".npmrc", { state: "unread" }, { state: "unreadable" }, `Ostrand could not read ${rc} now`],
    [
      ".npmrc",
      { state: "unread" },
      absent,
      `Ostrand did not finish noting ${rc} when the task started`,
    ],
    [
      "../node_modules/.bin",
      { state: "unread" },
      absent,
      `${bin} can’t be noted in time, so npm checks can’t run while it holds this many entries`,
    ],
    [
      "../node_modules/.bin",
      absent,
      { state: "too_large" },
      `${bin} holds more than Ostrand reads (10,000 entries or 64 MB of files), so npm checks can’t run while it holds this many entries`,
    ],
    [".npmrc", file("a"), { ...file("a"), exec: true }, `${rc} changed whether it can be run`],
    [".npmrc", file("a"), file("b"), `${rc} changed`],
    [
      "x",
      folder(1234),
      folder(1240),
      "x in the run’s copy changed: 1,234 entries when the task started, 1,240 now",
    ],
    [
      "x",
      folder(1),
      absent,
      "x in the run’s copy held 1 entry when the task started and is gone now",
    ],
    [
      "x/y",
      absent,
      link("/t", "x"),
      "x in the run’s copy was not there when the task started and is now a link to /t",
    ],
    [
      "npm-userconfig:/h/.npmrc",
      file("a"),
      link("/t", "/h"),
      "/h is a link to /t now; when the task started npm’s user settings file /h/.npmrc was a file",
    ],
    [
      ".npmrc",
      link("/t"),
      { state: "other" },
      `${rc} was a link to /t when the task started and is something other than a file or a folder now`,
    ],
  ])("%s: %j, %j", (at, was, now, text) => {
    expect(describeCheckInputChange(changeAt(at, was, now), "/w/copy", "linux")).toBe(text);
  });

  it("nothing is reported without a difference", () => {
    expect(change("x", folder(1), folder(1))).toBeUndefined();
  });
});

it("decides by place, and by what git shows", () => {
  const edit = (at: string) => changeAt(at, file("a"), file("b"));
  // One change for each outcome: a tracked file in another letter case, an untracked file, a file
  // above the copy, an installed program and an npm settings file without a record.
  const changes = [
    edit("Tools/Check"),
    edit(".npmrc"),
    edit("../.npmrc"),
    changeAt("node_modules/.bin/x", { state: "unread" }, absent),
    changeAt("npm-userconfig:/x", null, absent),
  ];
  // Git is asked only about edits inside the copy. That drops ../.npmrc, the installed program and
  // the settings file that was not noted.
  expect(keysToAskGitAbout(changes)).toEqual(["Tools/Check", ".npmrc"]);
  const decide = (platform: NodeJS.Platform) => {
    // ../.npmrc is listed as tracked on purpose: it must be refused all the same, because its key
    // lies outside the copy.
    const verdict = classifyCheckInputChanges(changes, ["tools/check", "../.npmrc"], platform);
    const at = (list: CheckInputChange[]) => list.map((entry) => entry.at);
    return [at(verdict.refuse), at(verdict.named), verdict.packages, at(verdict.unnoted)];
  };
  const unnoted = ["npm-userconfig:/x"];
  // Names are compared without regard to case on Windows, so tools/check covers Tools/Check there.
  // On Linux it doesn't, and the same edit is refused.
  expect(decide("win32")).toEqual([[".npmrc", "../.npmrc"], ["Tools/Check"], true, unnoted]);
  expect(decide("linux")).toEqual([["Tools/Check", ".npmrc", "../.npmrc"], [], true, unnoted]);
});

it("counts only files as tracked for which git reports every change", () => {
  // Only the tag H counts. S marks skip-worktree, a lowercase letter assume-unchanged and M an
  // unmerged file; the last entry has a tag but no path.
  expect(trackedCleanPaths("H a b\0S c\0h d\0M e\0H \0")).toEqual(["a b"]);
  // The output comes in triples of path, attribute and value. Here b has no filter, c has a
  // different attribute, and e is cut off before its value.
  expect(
    filteredPaths(
      "a\0filter\0lfs\0b\0filter\0unspecified\0c\0text\0set\0d\0filter\0set\0e\0filter",
    ),
  ).toEqual(["a", "d"]);
});

describe("a refused check", () => {
  const problem = (...changes: CheckInputChange[]) =>
    checkInputsProblem("test", changes, "/w/copy", "linux");
  const unreadable = (at: string) => changeAt(at, absent, { state: "unreadable" });

  it("names three differences and counts the rest", () => {
    // Five edits make three named differences, so the message has to end its list with "and 2
    // more".
    const five = ["a", "b", "c", "d", "e"].map((at) => changeAt(at, absent, file("x")));
    expect(problem(...five)).toMatch(
      /^could not run check "test": something that picks the program .*; and 2 more\. Files like these/,
    );
  });

  it("says each next step once, and none beside an edit", () => {
    const unnoted = changeAt("c", null, absent);
    // Two unreadable inputs share one piece of advice, and the input that was not noted adds the
    // second. The anchor at the end rules out a repetition.
    expect(problem(unreadable("a"), unreadable("b"), unnoted)).toMatch(
      /could not tell whether .*\. Check that Ostrand can read it, then run the checks again\. Start the task again so Ostrand notes it, then run the checks again\.$/,
    );
    expect(problem(unreadable("a"), changeAt("b", absent, file("x")))).not.toContain("Check that");
  });

  it("doesn't suggest another start that would be just as slow", () => {
    // Starting again would run into the same time limit, so the message must end with the reason
    // and no further advice.
    expect(problem(changeAt("../node_modules/.bin", { state: "unread" }, absent))).toMatch(
      /Ostrand does not read a folder or file that large, so a check that reads it can’t run here\.$/,
    );
  });
});

// No record gives null, but a malformed one gives "unusable", so the two can't be confused. One
// bad input spoils the whole record: entries must be an integer, exec may only be true or left
// out, and gone is a code of a change, not a state. Unknown members such as new are kept.
it.each([
  [undefined, null],
  [{ version: 2, inputs: [] }, "unusable"],
  [[], "unusable"],
  [{ version: 1, inputs: [{ at: "a", state: "folder", entries: 3.5 }] }, "unusable"],
  [{ version: 1, inputs: [{ at: "a", state: "file", exec: false }] }, "unusable"],
  [{ version: 1, inputs: [{ at: "a", state: "gone" }] }, "unusable"],
  [
    { version: 1, inputs: [{ at: "a", state: "absent", new: 1 }] },
    { version: 1, inputs: [{ at: "a", state: "absent", new: 1 }] },
  ],
])("reads the pinned record %j", (raw, expected) => {
  expect(readPinnedCheckInputs(raw)).toEqual(expected);
});
