/*
 * Checks untyped JSON field by field and turns it into the types that the team views and stores
 * work with. The list parsers share one pattern: `flatMap` keeps an entry that comes back in an
 * array and drops one that comes back as an empty array. Members and conversation events also
 * throw when the list itself is missing, so that a broken answer doesn't pass for an empty one.
 */
import { nominationStatuses, uuidPattern } from "../../common/hosted/workspaces.js";
import { type JsonObject, objectsIn, textOrNull } from "../../common/lib/json.js";
import type { TeamWorkspace } from "./teamTexts.js";

/** Parses the team service's answers. Incomplete entries are left out, and the rest is used. */

/** A workspace of the operator, or one that another account shares with him. */
export interface WorkspaceSummary extends TeamWorkspace {
  /** The account that owns the workspace, if it isn't the operator's. */
  tenant_id?: string;
}

/**
 * A workspace that is already in `own` is skipped, so it keeps the entry without a `tenant_id`:
 * with A in `own`, memberships A and B give just B. A missing name becomes null and is accepted,
 * but a name of another type drops the entry.
 */
export function parseForeignMemberships(
  data: JsonObject,
  own: readonly WorkspaceSummary[],
): WorkspaceSummary[] {
  return objectsIn(data.memberships).flatMap(({ workspace_id, role, tenant_id, name = null }) =>
    typeof workspace_id === "string" &&
    typeof role === "string" &&
    isUuidText(tenant_id) &&
    (name === null || typeof name === "string") &&
    !own.some((workspace) => workspace.workspace_id === workspace_id)
      ? [{ workspace_id, role, tenant_id, name }]
      : [],
  );
}

export interface WorkspaceMember {
  subject_id: string;
  role: string;
}

export function parseMembers(data: JsonObject): WorkspaceMember[] {
  // An empty list is a valid answer; no list at all is an error.
  if (!Array.isArray(data.members)) throw new Error("Membership could not be read.");
  return objectsIn(data.members).flatMap(({ subject_id, role }) =>
    typeof subject_id === "string" && typeof role === "string" ? [{ subject_id, role }] : [],
  );
}

export interface InvitationRow {
  invitation_id: string;
  role: string;
  status: string;
  expires_at: string | null;
  redeemed_by: string | null;
}

/**
 * The id, role and status are required. A missing expiry or redeemer becomes null and doesn't cost
 * the row.
 */
export function parseInvitations(data: JsonObject): InvitationRow[] {
  return objectsIn(data.invitations).flatMap(
    ({ invitation_id, role, status, expires_at, redeemed_by }) =>
      isUuidText(invitation_id) && typeof role === "string" && typeof status === "string"
        ? [
            {
              invitation_id,
              role,
              status,
              expires_at: textOrNull(expires_at),
              redeemed_by: textOrNull(redeemed_by),
            },
          ]
        : [],
  );
}

export interface NominationRow {
  nominationId: string;
  taskId: string | null;
  contractKey: string;
  applicabilityHash: string;
  candidateArtifactKey: string;
  candidateVersion: string;
  status: (typeof nominationStatuses)[number];
  authorRef: string | null;
  reviewerRef: string | null;
  reviewReason: string | null;
  /**
   * Set only by a literal `true` in the answer; a 1 or a text counts as false.
   */
  yours: boolean;
}

/**
 * The task id is read from the front of the artifact key and needs one to eight digits, followed
 * by `@` or the end. `TASK-12@3` gives `TASK-12`, while `TASK-12-b` gives null and the row is
 * still kept.
 */
export function parseNominations(data: JsonObject): NominationRow[] {
  return objectsIn(data.nominations).flatMap((entry) => {
    const { nomination_id, contract_key, applicability_hash } = entry;
    const { candidate_artifact_key, candidate_version } = entry;
    // `find` returns the known value and not the received one, which gives `status` its narrow
    // type without a cast. An unknown status is undefined and drops the entry below.
    const status = nominationStatuses.find((known) => known === entry.status);
    if (!isUuidText(nomination_id) || !status) return [];
    if (typeof contract_key !== "string" || typeof applicability_hash !== "string") return [];
    if (typeof candidate_artifact_key !== "string" || typeof candidate_version !== "string") {
      return [];
    }
    return [
      {
        nominationId: nomination_id,
        taskId: /^(TASK-\d{1,8})(?:@|$)/.exec(candidate_artifact_key)?.[1] ?? null,
        contractKey: contract_key,
        applicabilityHash: applicability_hash,
        candidateArtifactKey: candidate_artifact_key,
        candidateVersion: candidate_version,
        status,
        authorRef: textOrNull(entry.author_ref),
        reviewerRef: textOrNull(entry.reviewer_ref),
        reviewReason: textOrNull(entry.review_reason),
        yours: entry.yours === true,
      },
    ];
  });
}

/** In UTF-16 code units, like the length of a text field. */
export const MESSAGE_MAX = 4000;

export interface TeamMessage {
  text: string;
  operator: string;
  /**
   * Also the key of the message in the rendered list, so it has to differ between messages.
   */
  chainHash: string;
  chainPosition: number;
  recordedAt?: string;
}

/** One page of messages, oldest first. `before` loads the page before it. */
export function parseTeamActivity({ events, next_before: before }: JsonObject): {
  messages: TeamMessage[];
  before: number | null;
} {
  if (!Array.isArray(events)) throw new Error("Conversation could not be read.");
  // Null means that there are no older messages. A missing `next_before` is undefined and fails
  // here, so it can't be mistaken for the end.
  if (before !== null && !isPosition(before)) {
    throw new Error("Conversation page could not be read.");
  }
  return { messages: objectsIn(events).flatMap(messageOf), before };
}

/**
 * Events of other types are left out as well, so a page can yield fewer messages than events, or
 * none, while its cursor still leads to older ones.
 */
function messageOf(event: JsonObject): TeamMessage[] {
  const { type, text, operator, chainHash, chainPosition, recordedAt } = event;
  if (type !== "team_message" || typeof text !== "string" || text.length > MESSAGE_MAX) return [];
  if (typeof operator !== "string" || !isChainHash(chainHash)) return [];
  if (!isPosition(chainPosition)) return [];
  if (recordedAt !== undefined && typeof recordedAt !== "string") return [];
  return [
    { text, operator, chainHash, chainPosition, ...(recordedAt !== undefined && { recordedAt }) },
  ];
}

/**
 * Capital letters and any length other than 64 fail. The conversation applies the same check to
 * the hash it sends back with a message.
 */
export function isChainHash(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

/**
 * Positions start at 1. Zero, fractions and numbers above 2^53 - 1 are refused, and so is the text
 * "5", because `Number.isSafeInteger` doesn't convert its argument.
 */
function isPosition(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

function isUuidText(value: unknown): value is string {
  return typeof value === "string" && uuidPattern.test(value);
}
