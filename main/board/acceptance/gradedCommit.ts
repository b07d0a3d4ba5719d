import type { ExamPinGrade } from "../../../common/board/packetVerification.js";
import { isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { unpushedText } from "../../../common/verify/laneDiff.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { compareWithHead } from "../../copies/copyContent.js";
import { type CopyView, withCopyView } from "../../copies/copyView.js";
import { type Exam, examOf } from "../../copies/examFiles.js";
import { ignoredSources } from "../../copies/ignoredSources.js";
import { ignoredNames } from "../../copies/ignoreLists.js";
import type { ChangeTimes, ChecksOutput } from "../../copies/leftByChecks.js";
import { sortByWriter, timesBeforeChecks, uncommittedIn } from "../../copies/uncommitted.js";
import { entriesBetween, previewMerge } from "../../merging/mergePreview.js";
import { orNull, required } from "../../repository/git/answers.js";
import { containsCommit } from "../../repository/git/containsCommit.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { commitAt, headCommit } from "../../repository/git/headCommit.js";
import { runGit } from "../../repository/git/runner.js";
import { ReplacedObjectsError, requireReadable } from "../../repository/git/trueObjects.js";
import { loadVerifyConfig } from "../../verify/verifyConfig.js";
import { changedScripts } from "./changedScripts.js";
import { type MergeNote, noteOfMerge } from "./mergeNote.js";
import { originOf, type PinnedDispatchLookup, resolveExamPin } from "./pinnedDispatch.js";

/**
 * Judges whether checks saw what a merge of the copy's commit would bring. The commit decides: it has
 * to stay the same while they run, and to hold all of the agent's work.
 */

/** A copy before its checks run. */
interface FoundWork {
  exam: ExamPinGrade;
  /** Its commit, and what the agent left beside it. Otherwise what kept git from telling. */
  content: { head: string; times: ChangeTimes } | { error: unknown };
  /** When the checks began, in milliseconds. */
  began: number;
}

export async function findWork(
  workspace: string,
  lookup: PinnedDispatchLookup,
  graded: Exam,
): Promise<FoundWork> {
  const exam = await resolveExamPin(lookup, graded);
  const earlier = originOf(lookup)?.byChecks;
  const read = async (view: CopyView) => {
    await clearChanged(view);
    return { head: view.commit, times: timesBeforeChecks(await uncommittedIn(view), earlier) };
  };
  const content = await atItsCommit(workspace, lookup, read).catch((error) => ({ error }));
  return { exam, content, began: Date.now() };
}

/** Checks can ask git for what the task changed, and git may prefer what agents have put there. */
async function clearChanged(view: CopyView): Promise<void> {
  const start = view.origin?.commit;
  const changed = start && (await entriesBetween(view, start, view.commit).catch(() => null));
  await requireReadable(view.top, new Set((changed || view.tracked).map(({ id }) => id)));
}

/** What the checks were run on. */
export interface Graded {
  exam: ExamPinGrade;
  /** Absent when git couldn't tell. */
  commit?: GradedCommit;
  /** Reasons why merging the commit could bring in something that the checks didn't see. */
  caveats: string[];
  /** The one of them that also stands beside a pass. */
  lack?: string | undefined;
}

interface GradedCommit {
  head: string;
  /** It stayed the same, and holds all of the agent's work. */
  clean: boolean;
  merge: MergeNote | undefined;
  /** Says that the commit isn't on the lane's branch. A sentence without its full stop. */
  offBranch: string | undefined;
  /** The same of submodules at commits that exist only in the copy. */
  unpushed: string | undefined;
  byChecks: ChecksOutput | undefined;
}

/** `found` is the same copy before its checks ran. */
export async function gradeWork(
  workspace: string,
  lookup: PinnedDispatchLookup,
  found: FoundWork,
): Promise<Graded> {
  const graded = examOf(workspace);
  const left = await resolveExamPin(lookup, graded);
  const exam = found.exam.status === "intact" ? left : found.exam;
  const checks = await loadVerifyConfig(workspace, graded).catch(() => []);
  const lane = {
    branch: lookup.kind === "match" ? lookup.branch : null,
    ran: checks.map(({ command }) => command),
    began: found.began,
  };
  try {
    if ("error" in found.content) throw found.content.error;
    const { head, times } = found.content;
    const read = (view: CopyView) => gradeCommit(view, times, lane);
    const { undone, ...seen } = await atItsCommit(workspace, lookup, read);
    const { commit } = seen;
    const changes = [
      ...(commit.head === head
        ? []
        : [`the copy got commit ${commit.head.slice(0, 8)} while the checks ran`]),
      ...(undone.length > 0
        ? [`${namesInWords(undone)} wasn't committed, and the checks deleted it or put it back`]
        : []),
    ].map((change) => `${change} — run them again`);
    if (changes.length === 0) return { exam, ...seen };
    return {
      ...seen,
      exam: { ...exam, details: [...exam.details, ...changes] },
      commit: { ...commit, clean: false },
    };
  } catch (error) {
    const unknown = "Ostrand could not tell whether the copy holds what its commit does";
    return { exam, caveats: [error instanceof ReplacedObjectsError ? error.message : unknown] };
  }
}

async function atItsCommit<T>(
  folder: string,
  lookup: PinnedDispatchLookup,
  read: (view: CopyView) => Promise<T>,
): Promise<T> {
  const commit = required(await headCommit(folder));
  const origin = originOf(lookup);
  // What earlier checks left there is judged anew.
  const copy = { folder, commit, origin: origin && { ...origin, byChecks: null } };
  return await withCopyView(copy, read);
}

interface Lane {
  /** The branch that a merge takes, if it is known. */
  branch: string | null;
  /** The commands of the checks. */
  ran: readonly (readonly string[])[];
  /** When they began. */
  began: number;
}

async function gradeCommit(
  view: CopyView,
  timesBefore: ChangeTimes,
  lane: Lane,
): Promise<Omit<Graded, "exam"> & { commit: GradedCommit; undone: string[] }> {
  const { top, commit: head } = view;
  const content = await compareWithHead(view);
  const { agents, byChecks, undone, ...left } = sortByWriter(
    await uncommittedIn(view, content),
    timesBefore,
    view,
  );
  const ignored = await ignoredNames((...ask) => runGit(top, ...ask), agents);
  const merge = await previewMerge(view).catch(orReplaced);
  const scripts = merge ? await changedScripts(view, merge, lane.ran) : [];
  const offBranch = lane.branch === null ? undefined : await offBranchText(top, head, lane.branch);
  const unpushed =
    left.unpushed.length > 0 ? unpushedText(left.unpushed, lane.branch ?? "new") : undefined;
  const sources = await ignoredSources(view, content.ignored, lane.began);
  const lack =
    sources.length > 0
      ? `a merge would lack ${namesInWords(sources)}, which only your own ignore list names. If it’s work, have the agent add it with “git add --force”`
      : undefined;
  const caveats: [names: string[], words: (names: string) => string][] = [
    [
      agents,
      (names) =>
        `a merge would not be what the checks saw, because the copy differs from its commit in ${names}${agents.some((name) => ignored.has(name)) ? " (git add --force takes what an ignore list leaves out)" : ""}`,
    ],
    [
      left.newlyIgnored,
      (names) =>
        `a merge would lack ${names}, which git ignores only since this task changed an ignore list`,
    ],
    [
      left.written,
      (names) =>
        `the checks wrote ${names}, which a merge leaves out — add it to .gitignore, don't commit it`,
    ],
    [left.rewritten, (names) => `the checks changed ${names}, which a merge brings as committed`],
    [
      scripts.map((name) => `“${name}”`),
      (names) => `this task changes ${names} in package.json, and with that what the checks test`,
    ],
  ];
  return {
    commit: {
      ...{ head, clean: agents.length === 0 && unpushed === undefined },
      ...{ merge: merge ? noteOfMerge(merge) : undefined, offBranch, byChecks },
      // Any other difference comes first.
      unpushed: agents.length === 0 ? unpushed : undefined,
    },
    undone,
    caveats: [
      ...caveats.flatMap(([names, words]) =>
        names.length > 0 ? [words(namesInWords(names))] : [],
      ),
      ...[lack, unpushed, offBranch].filter((text) => text !== undefined),
    ],
    lack,
  };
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
): Promise<string | undefined> {
  const laneHead = orNull(await commitAt(folder, `refs/heads/${laneBranch}`));
  if (laneHead === head) return undefined;
  const branch = orNull(await currentBranch(folder)) ?? "HEAD";
  const place = branch === "HEAD" ? "no branch" : branch;
  const isContained =
    laneHead === null || (await containsCommit(folder, head, laneHead).catch(() => false));
  const move = isPlainInShell(laneBranch)
    ? `“git checkout -B ${laneBranch}” in the copy moves it there`
    : "have the agent move it there";
  const advice = isContained
    ? move
    : "that branch has other commits, so have the agent merge the two";
  return `the work is on ${place}; a merge takes ${laneBranch} — ${advice}`;
}
