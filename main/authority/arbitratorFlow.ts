/*
 * Turns the signed acceptance of a task into a nomination by three requests that build on each
 * other: an interaction, an artifact that refers to it, and the nomination of that artifact.
 * Before the first request, the input is checked, the acceptance is read from the board, and keys
 * and hashes are derived from its receipt. A failure ends the flow with the name of its step and a
 * reason, and nothing later is sent.
 */
import { ARBITRATOR_FLOWS_ENABLED } from "../../common/featureSwitches.js";
import type { ArbitratorRequest, NominationOutcome } from "../../common/hosted/workspaces.js";
import { membersOf } from "../../common/lib/json.js";
import type { Account } from "../account/accountState.js";
import { getAccountSessionGeneration } from "../account/tokenRefresh.js";
import { requestArbitrator } from "../hosted/workspaces/arbitratorClient.js";
import { isUuid } from "../hosted/workspaces/workspaceCall.js";
import { readSignedAcceptanceForTask } from "./acceptanceFacts.js";
import { nominationPlanFor } from "./arbitratorNomination.js";

type Step = Extract<NominationOutcome, { status: "not_nominated" }>["step"];

/**
 * Submits the signed acceptance of a task to the reviewers of a shared workspace. It can be
 * repeated after a lost answer: the receipt's id prevents a second nomination.
 */
export async function nominateAcceptedTask(
  account: Account,
  input: unknown,
  { isEnabled = ARBITRATOR_FLOWS_ENABLED, anchors }: NominationOptions = {},
): Promise<NominationOutcome> {
  // Decided before the input is looked at, so a switched-off flow neither reads the board nor
  // sends a request.
  if (!isEnabled) return { status: "disabled" };
  const stop = (step: Step, reason: string) => ({ status: "not_nominated", step, reason }) as const;
  const { boardFolderPath, taskId, workspaceId, workspaceTenant } = membersOf(input);
  // The tenant may be left out, but a given one has to be a UUID. A workspace id of blanks is
  // refused, while blanks around a real id are passed on as they are.
  const isWhole =
    typeof boardFolderPath === "string" &&
    typeof taskId === "string" &&
    typeof workspaceId === "string" &&
    workspaceId.trim() !== "" &&
    (workspaceTenant === undefined || isUuid(workspaceTenant));
  if (!isWhole) return stop("request", "Choose a task and a workspace.");

  const accepted = await readSignedAcceptanceForTask({ boardFolderPath, taskId, anchors });
  if (!accepted.ok) {
    return stop(
      "acceptance",
      `Only a checked acceptance signed by Ostrand's signing service can be nominated: ${accepted.reason}.`,
    );
  }
  const plan = nominationPlanFor(membersOf(accepted.signed.receipt));
  if (!plan) return stop("acceptance", "The signed acceptance lacks what a review slot needs.");

  const { contractKey, applicabilityHash, artifactKey, version } = plan;
  // Noted once, before the first request. If `ask` read it anew each time, a change of account
  // between two requests would go unnoticed.
  const expectedSessionGeneration = getAccountSessionGeneration(account);
  const ask = (request: ArbitratorRequest) =>
    requestArbitrator(
      account,
      { ...request, workspaceId, workspaceTenant, expectedSessionGeneration },
      isEnabled,
    );
  const interaction = await ask({
    action: "interaction",
    taskId: plan.taskId,
    contractKey,
    contextManifestHash: plan.contextManifestHash,
  });
  if (!interaction.ok) return stop("interaction", interaction.message);
  const { interaction_id: interactionRef } = interaction.data;
  // The artifact refers to this id, so an answer without a valid one has to stop the flow here.
  if (!isUuid(interactionRef)) {
    return stop("interaction", "The server did not confirm the interaction.");
  }
  const artifact = await ask({
    action: "artifact",
    artifactKey,
    version,
    contentCommitment: plan.contentCommitment,
    interactionRef,
    applicabilityHash,
    sourceManifestHash: plan.sourceManifestHash,
  });
  // Status 409 means that this version already exists, for example after a lost answer.
  if (!artifact.ok && artifact.status !== 409) return stop("artifact", artifact.message);
  // Names the artifact by the same key and version as above, also when it was already there.
  const nomination = await ask({
    action: "nominate",
    contractKey,
    applicabilityHash,
    candidateArtifactKey: artifactKey,
    candidateVersion: version,
    idempotencyKey: plan.idempotencyKey,
  });
  if (!nomination.ok) return stop("nomination", nomination.message);
  const { nomination_id: nominationId, status: nominationStatus } = nomination.data;
  if (typeof nominationId !== "string" || typeof nominationStatus !== "string") {
    return stop("nomination", "The server did not confirm the nomination.");
  }
  return { status: "nominated", nominationId, nominationStatus, taskId: plan.taskId };
}

interface NominationOptions {
  isEnabled?: boolean;
  /** Fingerprints of the keys that are accepted for signatures. */
  anchors?: readonly string[];
}
