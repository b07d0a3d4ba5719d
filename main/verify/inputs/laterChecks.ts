import type { ExamConfigHashes } from "../../copies/dispatchPin.js";
import type { Exam } from "../../copies/examFiles.js";
import { required } from "../../repository/git/answers.js";
import { checkedOutBeside } from "../../repository/git/checkedOut.js";
import { objectIds } from "../../repository/git/objectIds.js";
import { askGit } from "../../repository/git/runner.js";
import { examFilesOf, readConfigHashes } from "./examPin.js";

/** Checks that the operator committed or changed only after a lane had begun. */
export interface LaterChecks {
  /** The operator's branch, or his commit when none is checked out. */
  into: string;
  /** The exam that the copy has once its agent has merged that branch. */
  exam: ExamConfigHashes;
}

/** Null if the operator's branch has none that the copy lacks, or if the agent changed its own. */
export async function laterChecksOf(
  { workspace, repo }: { workspace: string; repo: string },
  commit: string,
): Promise<LaterChecks | null> {
  const { branch, commit: onto, shared } = required(await checkedOutBeside(repo, commit));
  const files = [commit, onto, shared].map((revision) => `${revision}:.corvane/verify.json`);
  const [own, operators, before] = required(await objectIds(repo, files));
  const isAgents = own !== before;
  if (onto === null || !operators || operators === own || isAgents) return null;

  const merged: Exam = async (name) => {
    // As git will write the file into the copy, which can have other line ends.
    const file = ["cat-file", "--filters", `${onto}:.corvane/${name}`];
    const answer = await askGit(workspace, file, { encoding: "latin1" });
    if (answer.ok) return Buffer.from(answer.value, "latin1");
    throw Object.assign(new Error(answer.message), { code: "ENOENT" });
  };
  // An agent may have moved the operator's branch, but not changed his folder.
  const isOperators = await examFilesOf(repo, merged);
  if (!isOperators("verifyConfig") || !isOperators("policyConfig")) return null;
  return { into: branch === "HEAD" ? onto : branch, exam: await readConfigHashes(merged) };
}
