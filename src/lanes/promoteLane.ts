import type { PromotionRequest, PromotionResult } from "../../common/board/promotion.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sendAct } from "../lib/sendAct.js";
import type { LaneAct } from "./laneAct.js";

/** Undefined: nothing was begun. */
export type PromotionPhase =
  | {
      kind: "draft";
      problem?: string;
      /** The gate was red: a recorded reason lets the merge through. */
      canOverride?: boolean;
      /** Both sides changed the same lines: only new work of the agent helps. */
      isConflict?: boolean;
    }
  | { kind: "submitting" }
  | { kind: "answered"; result: PromotionResult };

export function isMergeConflict(phase: PromotionPhase | undefined): boolean {
  return phase?.kind === "draft" && phase.isConflict === true;
}

/** Merges a lane's work. It can take as long as the repository's own hooks. Answers whether it ended. */
export async function promoteLane(
  act: LaneAct<PromotionPhase>,
  request: PromotionRequest,
  onPromoted: () => void,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind !== "draft") return false;
  act.set({ kind: "submitting" });
  const outcome = await sendAct(() => bridge.promoteLane(request));
  if (outcome.kind !== "done") {
    const { message: problem, code } = outcome;
    const canOverride = code === "WORK_NOT_VERIFIED";
    const isConflict = code === "MERGE_CONFLICT";
    act.finish({ kind: "draft", problem, canOverride, isConflict }, problem);
    return false;
  }
  const { answer: result } = outcome;
  act.finish({ kind: "answered", result }, promotionText(result));
  onPromoted();
  return true;
}

export function promotionText(result: PromotionResult): string {
  if (!result.merged) return result.note ?? "Nothing to merge.";
  const { laneBranch, baseBranch, chainRecorded, overrideRecorded, gateGreen } = result;
  const facts = [
    `Landed ${laneBranch} → ${baseBranch}`,
    `merge ${shortHash(result)}`,
    chainRecorded && "chain-recorded",
    overrideRecorded ? "with recorded override" : gateGreen && "gate green",
  ];
  return facts.filter(Boolean).join(" · ");
}

const shortHash = ({ mergeCommit }: PromotionResult) => mergeCommit?.slice(0, 10) ?? "unknown";

/** For the operator's own terminal. Null where the path would say something else to a shell. */
export function mergeCommand(repoPath: string, laneBranch: string): string | null {
  if (/["$%!`\r\n]/.test(repoPath)) return null;
  return `git -C "${repoPath}" merge --no-ff ${laneBranch}`;
}
