import type { ExamPinGrade } from "../../../common/board/packetVerification.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { required } from "../../repository/git/answers.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { newlyIgnored } from "../../verify/commitRules.js";
import { compareWithHead, filesTouchedSince } from "../../verify/copyContent.js";
import { withCopyView } from "../../verify/copyView.js";
import type { Exam } from "../../verify/examFiles.js";
import { previewMerge } from "../../verify/mergePreview.js";
import { type MergeNote, noteOfMerge } from "./mergeNote.js";
import { originOf, type PinnedDispatchLookup, resolveExamPin } from "./pinnedDispatch.js";

/** A copy at one moment: its exam, and its commit when git could tell. */
export interface GradedWork {
  exam: ExamPinGrade;
  commit: FoundCommit | undefined;
}

interface FoundCommit {
  head: string;
  /** The names of what the copy holds otherwise than the commit, or besides it. */
  beyond: string[];
  /** What only the agent's own ignore rules leave out. */
  leftOut: string[];
  /** Files of the commit that were touched since the checks began. */
  touched: string[];
  /** Absent before the checks. */
  merge: MergeNote | undefined;
}

/** `since` is when the checks began; absent before them. */
export async function readGradedWork(
  workspace: string,
  lookup: PinnedDispatchLookup,
  graded: Exam,
  since?: number,
): Promise<GradedWork> {
  const exam = await resolveExamPin(lookup, graded);
  const commit = await readFoundCommit(workspace, lookup, since).catch(() => undefined);
  return { exam, commit };
}

async function readFoundCommit(
  folder: string,
  lookup: PinnedDispatchLookup,
  since: number | undefined,
): Promise<FoundCommit> {
  const head = required(await headCommit(folder));
  const copy = { folder, commit: head, origin: originOf(lookup) };
  return await withCopyView(copy, async (view) => {
    const { beyond, ignored, tracked } = await compareWithHead(view);
    const merge = since !== undefined && (await previewMerge(view).catch(() => null));
    return {
      head,
      beyond: beyond.map(({ name }) => name),
      leftOut: await newlyIgnored(view, ignored),
      touched: since === undefined ? [] : await filesTouchedSince(view, tracked, since),
      merge: merge ? noteOfMerge(merge) : undefined,
    };
  });
}

/** What checks have graded. */
export interface Graded {
  exam: ExamPinGrade;
  /** undefined: git couldn't tell. */
  commit: { head: string; clean: boolean; merge: MergeNote | undefined } | undefined;
  /** Why a merge of the commit would not be what the checks saw. */
  caveats: string[];
}

/**
 * What checks have graded, from the copy as they found it and as they left it. An agent may still be
 * at work there, and a commit that came while they ran has not been checked.
 */
export function gradedThroughout(found: GradedWork, left: GradedWork): Graded {
  const exam = found.exam.status === "intact" ? left.exam : found.exam;
  if (!found.commit || !left.commit) {
    const unknown = "Ostrand could not tell whether the copy holds what its commit does";
    return { exam, commit: undefined, caveats: [unknown] };
  }
  const { head, touched, merge } = left.commit;
  const stayed = found.commit.head === head;
  const beyond = unique([...found.commit.beyond, ...left.commit.beyond]);
  const leftOut = unique([...found.commit.leftOut, ...left.commit.leftOut]);
  const moved = `the copy got commit ${head.slice(0, 8)} while the checks ran — run them again`;
  const caveats: [names: string[], words: (names: string) => string][] = [
    [
      beyond,
      (names) =>
        `a merge would not be what the checks saw, because the copy differs from its commit in ${names} (git add --force takes what an ignore list leaves out)`,
    ],
    [
      leftOut,
      (names) =>
        `a merge would lack ${names}, which git ignores only since this task changed an ignore list`,
    ],
    [touched, (names) => `${names} was written while the checks ran — run them again`],
  ];
  return {
    exam: stayed ? exam : { ...exam, details: [...exam.details, moved] },
    commit: { head, clean: stayed && beyond.length === 0 && touched.length === 0, merge },
    caveats: caveats.flatMap(([names, words]) =>
      names.length > 0 ? [words(namesInWords(names))] : [],
    ),
  };
}

function unique(names: readonly string[]): string[] {
  return [...new Set(names)];
}
