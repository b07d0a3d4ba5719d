import type {
  HandMergeRequest,
  PromotionRequest,
  PromotionResult,
} from "../../../common/board/mergeRequest.js";
import { isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { quotedForShell } from "../../../common/repository/toldCommand.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import type { LaneAct } from "./actProgress.js";

/** Undefined if nothing was started. */
export type MergePhase =
  | {
      kind: "draft";
      problem?: string;
      /**
       * The checks didn't pass. With a reason, which is recorded, the operator can merge anyway.
       */
      canOverride?: boolean;
      /** Both sides changed the same lines, so the agent has to do more work first. */
      isConflict?: boolean;
      /** Something has to be done in the operator's repository first, and nothing by the agent. */
      isNotReady?: boolean;
      /** The files that he has edited there, if he is to commit them first. */
      edited?: readonly string[];
      /** The command that commits exactly these, if there is one. */
      commit?: string | undefined;
    }
  | { kind: "submitting" }
  | { kind: "answered"; result: PromotionResult };

export function isMergeConflict(phase: MergePhase | undefined): boolean {
  return phase?.kind === "draft" && phase.isConflict === true;
}

/**
 * Merges a lane's work. This can take long, because the repository's own git hooks run. Returns
 * whether it was merged.
 */
export async function promoteLane(
  act: LaneAct<MergePhase>,
  request: PromotionRequest,
  onPromoted: () => void,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind !== "draft") return false;
  act.set({ kind: "submitting" });
  const outcome = await sendAct(() => bridge.promoteLane(request));
  if (outcome.kind !== "done") {
    const { message: problem, code, files, detail } = outcome;
    const canOverride = code === "WORK_NOT_VERIFIED";
    const isConflict = code === "MERGE_CONFLICT";
    const isNotReady = code === "REPOSITORY_NOT_READY";
    const own = isNotReady && files ? { edited: files, commit: detail } : {};
    act.finish({ kind: "draft", problem, canOverride, isConflict, isNotReady, ...own }, problem);
    return false;
  }
  const { answer: result } = outcome;
  act.finish({ kind: "answered", result }, mergedText(result));
  onPromoted();
  return true;
}

/** Returns why it couldn't be noted, or null. */
export async function noteHandMerge(
  lane: HandMergeRequest,
  onNoted: () => void,
): Promise<string | null> {
  const outcome = await sendAct(async () => await getTavrinBridge()?.noteHandMerge(lane));
  if (outcome.kind === "refused") return outcome.message;
  onNoted();
  return null;
}

export function mergedText(result: PromotionResult): string {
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

/**
 * A command for the operator's terminal. Null if the path contains characters that a shell would
 * interpret.
 */
export function gitCommand(folder: string, command: string): string | null {
  const quoted = quotedForShell(folder);
  return quoted && `git -C ${quoted} ${command}`;
}

export function mergeCommand(repoPath: string, laneBranch: string): string | null {
  return isPlainInShell(laneBranch) ? gitCommand(repoPath, `merge --no-ff ${laneBranch}`) : null;
}
