/** Shared workspaces of the hosted service: their members, their conversation and their reviews. */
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
  /** Who owns the workspace, when another account does. */
  workspaceTenant?: string;
  /** Of the last answer: another account's data must not mix with what the page holds. */
  expectedSessionGeneration?: number;
}

/** Which fields an action needs is judged in the main process. */
export interface TeamRequest extends WorkspaceRequest {
  action: TeamAction;
  offset?: number;
  name?: string;
  role?: "contributor" | "crown_reviewer";
  ttlHours?: number;
  invitationId?: string;
  decision?: "admit" | "decline";
  /** An invitation code: whoever has it can join. */
  token?: string;
  before?: number;
  text?: string;
  /** Stays the same for every try of one message. */
  messageId?: string;
  /** The conversation's last hash as it was read; null when it was empty. */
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
  /** 0: it isn't known whether anything happened. */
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

/** The ids of nominations, of members and of invitations. */
export const uuidPattern = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
