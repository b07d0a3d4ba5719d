import path from "node:path";
import { isJsonObject } from "../../../common/lib/json.js";
import { requireString } from "../../../common/lib/signalText.js";
import type { LaneDiff } from "../../../common/verify/laneDiff.js";
import type { PolicyOutcome } from "../../../common/verify/scopePolicy.js";
import { isBehind } from "../../copies/gitFolderLook.js";
import { computeLaneDiff } from "../../merging/laneDiff.js";
import { eventPathOf } from "../../record/headRecords.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { laterChecksOf } from "../../verify/inputs/laterChecks.js";
import { enforceWorkspacePolicy, policyNotChecked } from "../../verify/scopePolicy.js";
import { canonicalTaskId } from "../lanes/fields.js";
import { requestObject } from "../packets/packetRequest.js";
import { findPinnedDispatch, originOf, type PinnedDispatchLookup } from "./pinnedDispatch.js";

/** Shows the operator what an agent did in its copy. Nothing here is recorded. */

const ENFORCE = "enforceReturnedPacketPolicy";

export async function diffReturnedCopy(input: unknown): Promise<LaneDiff> {
  const lookup = await lookUpLane(input);
  const diff = await computeLaneDiff(input, lookup && originOf(lookup));
  const branch = lookup?.kind === "match" ? lookup.branch : null;
  const isAside =
    branch !== null &&
    branch !== diff.branch &&
    (await isBehind(diff.workspace, branch, diff.commit));
  return {
    ...diff,
    ...(isAside && { toMoveHere: branch }),
    ...((await hasOtherChecks(diff)) && { hasOtherChecks: true }),
  };
}

async function hasOtherChecks({ workspace, commit }: LaneDiff): Promise<boolean> {
  const repo = await repositoryOfCopy(workspace);
  if (repo === null) return false;
  return (await laterChecksOf({ workspace, repo }, commit).catch(() => null)) !== null;
}

export async function enforceReturnedPacketPolicy(input: unknown): Promise<PolicyOutcome> {
  const workspacePath = requireString(requestObject(ENFORCE, input).workspacePath, "workspacePath");
  if (!path.isAbsolute(workspacePath)) {
    throw new Error(`${ENFORCE}: workspacePath must be absolute`);
  }
  const lookup = await lookUpLane(input);
  // Without a reliable start of the lane, a passed policy check would mean nothing.
  if (lookup?.kind === "none" && lookup.result.status === "pin_unverifiable") {
    return policyNotChecked(workspacePath, lookup.result.details.join("; "));
  }
  return await enforceWorkspacePolicy(workspacePath, lookup && originOf(lookup));
}

/** Null when the request names no board and task. */
async function lookUpLane(input: unknown): Promise<PinnedDispatchLookup | null> {
  const { workspacePath, boardFolderPath, taskId } = isJsonObject(input) ? input : {};
  if (typeof workspacePath !== "string" || !path.isAbsolute(workspacePath)) return null;
  if (typeof boardFolderPath !== "string" || typeof taskId !== "string") return null;
  if (!path.isAbsolute(boardFolderPath)) throw new Error("boardFolderPath must be absolute");
  return await findPinnedDispatch(
    eventPathOf(boardFolderPath),
    canonicalTaskId(taskId),
    workspacePath,
  );
}
