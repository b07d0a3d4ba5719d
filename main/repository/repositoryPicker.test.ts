/*
 * Runs the folder picker against scripted dialogs and compares both the folder it returns and the
 * order in which it called its steps. Each test passes lists of inspection states, dialog choices
 * and make results to one helper, which takes entries from the front as the picker asks for them.
 * The joined event log shows which steps ran, repeated or were skipped.
 */
import { expect, it } from "vitest";
import type { MakeRepositoryResult, RepositoryState } from "../../common/repository/repository.js";
import {
  type ProblemChoice,
  pickRepositoryWithCheck,
  repositoryProblemButtons,
} from "./repositoryPicker.js";

const made: MakeRepositoryResult = {
  state: "made",
  path: "/a",
  repository: "/a",
  initialized: true,
  leftOut: true,
  identitySaved: false,
};
const noIdentity: MakeRepositoryResult = { state: "refused", path: "/a", reason: "no-identity" };

/**
 * Plays the operator with prepared answers for each dialog and check. Returns the result and the
 * sequence of events.
 */
async function play(script: {
  states: RepositoryState[];
  choices?: ProblemChoice[];
  makes?: MakeRepositoryResult[];
}): Promise<[picked: string | null, story: string]> {
  const { states, choices = [], makes = [] } = script;
  const story: string[] = [];
  const picked = await pickRepositoryWithCheck({
    async showOpen() {
      story.push("open");
      // Once the states are used up, opening again counts as a cancelled dialog, so a script can't
      // reopen forever.
      return states.length > 0 ? "/a" : null;
    },
    async inspect(path) {
      story.push("check");
      return { path, state: states.shift() ?? "ok" };
    },
    async own() {
      story.push("own");
    },
    async showProblem(problem) {
      // Logs the first button offered, not the one the script presses, so the story also checks
      // which fix is put first.
      story.push(repositoryProblemButtons(problem)[0]?.label ?? "");
      return choices.shift() ?? "cancel";
    },
    async makeRepository() {
      story.push("make");
      return makes.shift() ?? made;
    },
    async showMade({ title }) {
      story.push(title);
    },
  });
  return [picked, story.join(", ")];
}

it("answers a usable folder at once", async () => {
  expect(await play({ states: ["ok"] })).toEqual(["/a", "open, check"]);
});

it("makes a folder a repository, again when git still needs a name", async () => {
  const choices: ProblemChoice[] = ["make-repository", "retry"];
  // The second "make" comes from "retry": after a failed make, the picker repeats it without
  // checking in between. The "ok" is used only by the final check.
  expect(await play({ states: ["not-git", "ok"], choices, makes: [noIdentity, made] })).toEqual([
    "/a",
    "open, check, Make this a repository, make, Try again, make, This folder is now a repository, check",
  ]);
});

it("looks again at a folder that was too slow, and lets the operator choose another", async () => {
  expect(await play({ states: ["timeout", "ok"], choices: ["retry"] })).toEqual([
    "/a",
    "open, check, Try again, check",
  ]);
  expect(await play({ states: ["git-missing", "ok"], choices: ["choose-another"] })).toEqual([
    "/a",
    "open, check, Choose another folder, open, check",
  ]);
  expect((await play({ states: ["missing"] }))[0]).toBeNull();
});

it("uses a repository that only a board names once the operator says that it is his", async () => {
  expect(await play({ states: ["unknown", "ok"], choices: ["own"] })).toEqual([
    "/a",
    "open, check, Yes, it is mine, own, check",
  ]);
});

it("ends when dialogs answer without an operator", async () => {
  // The picker stops after 20 problem dialogs, having used 21 states. Its last choice is "retry",
  // not "choose-another", so it returns null without opening again.
  const states: RepositoryState[] = Array.from({ length: 1000 }, () => "timeout");
  const choices: ProblemChoice[] = Array.from({ length: 1000 }, () => "retry");
  expect((await play({ states, choices }))[0]).toBeNull();
});
