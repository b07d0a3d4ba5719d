import type { ExamPinGrade } from "../../../common/board/packetVerification.js";
import { isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { unpushedText } from "../../../common/verify/laneDiff.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { changeTimesOf, compareWithHead, isUnpushed } from "../../copies/copyContent.js";
import { withCopyView } from "../../copies/copyView.js";
import type { Exam } from "../../copies/examFiles.js";
import { ignoredNames, newlyIgnored } from "../../copies/ignoreLists.js";
import { previewMerge } from "../../merging/mergePreview.js";
import { orNull, required } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { mergeBase } from "../../repository/git/mergeBase.js";
import { objectIds } from "../../repository/git/objectIds.js";
import { runGit } from "../../repository/git/runner.js";
import { ReplacedObjectsError } from "../../repository/git/trueObjects.js";
import { loadVerifyConfig } from "../../verify/verifyConfig.js";
import { changedScripts } from "./changedScripts.js";
import { type MergeNote, noteOfMerge } from "./mergeNote.js";
import { originOf, type PinnedDispatchLookup, resolveExamPin } from "./pinnedDispatch.js";

/** The state of a copy at one moment: its exam, and its commit if git could tell. */
interface GradedWork {
  exam: ExamPinGrade;
  commit: FoundCommit | undefined;
  /** Why git couldn't tell, if the operator should know. A sentence. */
  problem?: string;
}

interface FoundCommit {
  head: string;
  /** Files that differ from the commit or aren't in it. */
  beyond: string[];
  /** Says that submodules are at commits that exist only in the copy. */
  unpushed: string | undefined;
  /** Those of them that git ignores in the copy. */
  ignored: string[];
  /** Files that only the agent's own ignore rules exclude. */
  leftOut: string[];
  /** When each file of the commit was last changed. */
  changeTimes: ReadonlyMap<string, number>;
  /** This and the next two members are set only after the checks ran. */
  scripts: string[];
  merge: MergeNote | undefined;
  /** Says that the commit isn't on the lane's branch. A sentence without its full stop. */
  offBranch: string | undefined;
}

/** Pass `isAfterwards` once the checks have run. */
export async function readGradedWork(
  workspace: string,
  lookup: PinnedDispatchLookup,
  graded: Exam,
  { isAfterwards = false } = {},
): Promise<GradedWork> {
  const exam = await resolveExamPin(lookup, graded);
  const checks = isAfterwards
    ? await loadVerifyConfig(workspace, graded).catch(() => [])
    : undefined;
  const ran = checks?.map(({ command }) => command);
  try {
    return { exam, commit: await readFoundCommit(workspace, lookup, ran) };
  } catch (error) {
    const problem = error instanceof ReplacedObjectsError ? error.message : undefined;
    return { exam, commit: undefined, problem };
  }
}

async function readFoundCommit(
  folder: string,
  lookup: PinnedDispatchLookup,
  /** The commands of the checks, once they ran. */
  ran: readonly (readonly string[])[] | undefined,
): Promise<FoundCommit> {
  const isAfterwards = ran !== undefined;
  const laneBranch = lookup.kind === "match" ? lookup.branch : null;
  const commits = ["HEAD^{commit}", `refs/heads/${laneBranch ?? ""}^{commit}`];
  const [head, laneHead = null] = required(await objectIds(folder, commits));
  if (!head) throw new Error(`there is no commit HEAD in ${folder}`);
  const copy = { folder, commit: head, origin: originOf(lookup) };
  return await withCopyView(copy, async (view) => {
    const { beyond, ignored } = await compareWithHead(view);
    const names = beyond.filter((entry) => !isUnpushed(entry)).map(({ name }) => name);
    const unpushed = beyond.filter(isUnpushed).map(({ name }) => name);
    const leftOutByGit = await ignoredNames((...ask) => runGit(folder, ...ask), names);
    const merge = isAfterwards && (await previewMerge(view).catch(orReplaced));
    return {
      head,
      beyond: names,
      unpushed: unpushed.length > 0 ? unpushedText(unpushed, laneBranch ?? "new") : undefined,
      ignored: names.filter((name) => leftOutByGit.has(name)),
      leftOut: await newlyIgnored(view, ignored),
      changeTimes: await changeTimesOf(view),
      scripts: ran && merge ? await changedScripts(view, merge, ran) : [],
      merge: merge ? noteOfMerge(merge) : undefined,
      offBranch:
        isAfterwards && laneBranch !== null
          ? await offBranchText(folder, head, laneBranch, laneHead)
          : undefined,
    };
  });
}

/** Without a preview, less is compared, so an agent must not be able to prevent it. */
function orReplaced(error: unknown): null {
  if (error instanceof ReplacedObjectsError) throw error;
  return null;
}

/** Agents often create a branch of their own, but a merge takes the lane's branch. */
async function offBranchText(
  folder: string,
  head: string,
  laneBranch: string,
  laneHead: string | null,
): Promise<string | undefined> {
  if (laneHead === head) return undefined;
  const branch = orNull(await currentBranch(folder)) ?? "HEAD";
  const place = branch === "HEAD" ? "no branch" : branch;
  const isContained =
    laneHead === null || orNull(await mergeBase(folder, laneHead, head)) === laneHead;
  const move = isPlainInShell(laneBranch)
    ? `“git checkout -B ${laneBranch}” in the copy moves it there`
    : "have the agent move it there";
  const advice = isContained
    ? move
    : "that branch has other commits, so have the agent merge the two";
  return `the work is on ${place}; a merge takes ${laneBranch} — ${advice}`;
}

/** What the checks were run on. */
export interface Graded {
  exam: ExamPinGrade;
  /** Undefined when git couldn't tell. */
  commit:
    | (Pick<FoundCommit, "head" | "merge" | "offBranch" | "unpushed"> & { clean: boolean })
    | undefined;
  /** Reasons why merging the commit could bring in something that the checks didn't see. */
  caveats: string[];
}

/**
 * Combines the state of the copy before and after the checks. An agent may still be working there,
 * and a commit made during the checks wasn't checked.
 */
export function gradedThroughout(found: GradedWork, left: GradedWork): Graded {
  const exam = found.exam.status === "intact" ? left.exam : found.exam;
  if (!found.commit || !left.commit) {
    const unknown = "Ostrand could not tell whether the copy holds what its commit does";
    const caveat = found.problem ?? left.problem ?? unknown;
    return { exam, commit: undefined, caveats: [caveat] };
  }
  const { head, changeTimes, scripts, merge, offBranch, unpushed } = left.commit;
  const timesBefore = found.commit.changeTimes;
  const touched = [...changeTimes.keys()].filter(
    (name) => timesBefore.has(name) && timesBefore.get(name) !== changeTimes.get(name),
  );
  const stayed = found.commit.head === head;
  const beyond = unique([...found.commit.beyond, ...left.commit.beyond]);
  const ignored = unique([...found.commit.ignored, ...left.commit.ignored]);
  const leftOut = unique([...found.commit.leftOut, ...left.commit.leftOut]);
  const isWhole = stayed && beyond.length === 0 && touched.length === 0;
  const moved = `the copy got commit ${head.slice(0, 8)} while the checks ran — run them again`;
  const caveats: [names: string[], words: (names: string) => string][] = [
    [
      beyond,
      (names) =>
        `a merge would not be what the checks saw, because the copy differs from its commit in ${names}${ignored.length > 0 ? " (git add --force takes what an ignore list leaves out)" : ""}`,
    ],
    [
      leftOut,
      (names) =>
        `a merge would lack ${names}, which git ignores only since this task changed an ignore list`,
    ],
    [
      touched,
      (names) =>
        `${names} was written while the checks ran — run them again, or change the check that writes it (npm install writes its lock file, npm ci doesn't)`,
    ],
    [
      scripts.map((name) => `“${name}”`),
      (names) => `this task changes ${names} in package.json, and with that what the checks test`,
    ],
  ];
  return {
    exam: stayed ? exam : { ...exam, details: [...exam.details, moved] },
    commit: {
      ...{ head, merge, offBranch },
      // Any other difference comes first.
      unpushed: isWhole ? unpushed : undefined,
      clean: isWhole && unpushed === undefined,
    },
    caveats: [
      ...caveats.flatMap(([names, words]) =>
        names.length > 0 ? [words(namesInWords(names))] : [],
      ),
      ...[unpushed, offBranch].filter((text) => text !== undefined),
    ],
  };
}

function unique(names: readonly string[]): string[] {
  return [...new Set(names)];
}
