/** Shared workspaces of the hosted service, with their members, conversation and reviews. */
import type { JsonObject } from "../lib/json.js";

export const TEAM_ACTIONS = [
  "memberships",
  "redeem",
  "list",
  "create",
  "members",
  "invite",
  "invitations",
  "revokeInvitation",
  "decide",
  "activity",
  "events",
  "head",
  "message",
] as const;
export type TeamAction = (typeof TEAM_ACTIONS)[number];

export const ARBITRATOR_ACTIONS = [
  "nominations",
  "interaction",
  "artifact",
  "nominate",
  "review",
  "crown",
  "proof",
] as const;
export type ArbitratorAction = (typeof ARBITRATOR_ACTIONS)[number];

export const nominationStatuses = ["NOMINATED", "ACCEPTED", "DECLINED", "REVISED"] as const;

interface WorkspaceRequest {
  workspaceId?: string;
  /** The owner of the workspace, if it isn't the signed-in account. */
  workspaceTenant?: string;
  /**
   * From the last answer. It keeps data of another account from mixing with what the page shows.
   */
  expectedSessionGeneration?: number;
}

/** The main process checks which fields an action needs. */
export interface TeamRequest extends WorkspaceRequest {
  action: TeamAction;
  offset?: number;
  name?: string;
  role?: "contributor" | "crown_reviewer";
  ttlHours?: number;
  invitationId?: string;
  decision?: "admit" | "decline";
  /** An invitation code. Anybody who has it can join. */
  token?: string;
  before?: number;
  text?: string;
  /** Stays the same when one message is sent again. */
  messageId?: string;
  /** The conversation's last hash as the page read it; null when it was empty. */
  expectedPrev?: string | null;
}

export interface ArbitratorRequest extends WorkspaceRequest {
  action: ArbitratorAction;
  offset?: number;
  status?: (typeof nominationStatuses)[number];
  taskId?: string;
  contractKey?: string;
  contextManifestHash?: string;
  artifactKey?: string;
  version?: string;
  contentCommitment?: string;
  interactionRef?: string;
  applicabilityHash?: string;
  sourceManifestHash?: string;
  candidateArtifactKey?: string;
  candidateVersion?: string;
  idempotencyKey?: string;
  nominationId?: string;
  decision?: "accept" | "decline" | "revise";
  reason?: string;
  validUntil?: string;
  crownId?: string;
}

export type WorkspaceCallResult =
  | { ok: true; data: JsonObject; sessionGeneration: number }
  /** Status 0 means that it isn't known whether the request had any effect. */
  | { ok: false; status: number; message: string };

export interface NominateRequest {
  boardFolderPath: string;
  taskId: string;
  workspaceId: string;
  workspaceTenant?: string;
}

export type NominationOutcome =
  | { status: "disabled" }
  | {
      status: "not_nominated";
      step: "request" | "acceptance" | "interaction" | "artifact" | "nomination";
      reason: string;
    }
  | { status: "nominated"; nominationId: string; nominationStatus: string; taskId: string };

/** Matches the ids of nominations, members and invitations. */
export const uuidPattern = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
