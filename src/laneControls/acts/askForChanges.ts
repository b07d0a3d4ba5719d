import { type MergeObstacle, mergeObstacles } from "../../lanes/mergeObstacle.js";
import { type LanePlace, laneAct } from "./laneActs.js";

/** Opens the form for requested changes. */
export function askForChanges(place: LanePlace): void {
  laneAct("changes", place).set({ kind: "draft" });
}

interface ReturnedWork {
  /** The operator's branch changed the same lines. */
  isConflict: boolean;
  obstacle: MergeObstacle | undefined;
  /** The lane's branch, if it is known. */
  branch: string | undefined;
  /** The result of failed checks, as the record has it. */
  failedChecks: string | undefined;
}

/** What the agent most likely has to change, in words that the operator can send or edit. */
export function proposedChanges(work: ReturnedWork): string | undefined {
  const obstacle = work.isConflict ? "conflict" : work.obstacle;
  const request = obstacle && mergeObstacles[obstacle].request;
  if (request) return request(work.branch ?? "");
  const failed = work.failedChecks
    ?.split(", ")
    .flatMap((check) => /^(.+):fail\b/.exec(check)?.[1] ?? []);
  return failed?.length
    ? `These checks failed: ${failed.join(", ")}. Mend what they found, and return your work again.`
    : undefined;
}
