/*
 * Turns the merge steps of a task into one git command that the operator can copy.
 */
import type { TaskStep } from "../../../common/board/taskSteps.js";
import { Block } from "../../components/ui/Block.js";
import { gitCommand } from "../../laneControls/acts/mergeLane.js";
import { CopyLink } from "../../laneControls/GitCommands.js";

/** How the operator can still see what a task changed once its work is merged. */
export function MergedChanges({ steps }: { steps: readonly TaskStep[] }) {
  const merges = steps.flatMap((step) => (step.kind === "merge" && step.merge) || []);
  // The last merge decides the repository, and commits merged into another one are left out, since
  // one command reads one repository.
  const repository = merges.at(-1)?.repository;
  if (repository === undefined) return null;
  const commits = merges.flatMap((merge) => (merge.repository === repository ? merge.commit : []));
  // With --first-parent, git compares a merge with the branch that received it, not with both
  // parents at once.
  const show = `show --first-parent --patch-with-stat ${commits.join(" ")}`;
  const command = gitCommand(repository, show);
  return (
    <Block heading="What changed">
      <p>
        A git command shows it in a terminal{command === null && ` that is open in ${repository}`}{" "}
        (“q” ends it): <CopyLink text={command ?? `git ${show}`}>copy git command</CopyLink>
      </p>
    </Block>
  );
}
