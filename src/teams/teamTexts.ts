/** Texts for team workspaces and for the list of work that waits for review. */
import { isJsonObject } from "../../common/lib/json.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { trimTrailingDots } from "../lib/shortTexts.js";

/** The roles that an invitation can grant. */
export const workspaceRoleChoices = [
  { role: "contributor", label: "Contributor" },
  { role: "crown_reviewer", label: "Crown reviewer" },
] as const;

export function underscoresToSpaces(role: string): string {
  return role.replaceAll("_", " ");
}

/** The error's message without its full stop, to be put into a longer sentence. */
function reasonOfError(error: unknown): string {
  return trimTrailingDots(plainErrorText(error)) || "no reason was given";
}

export function reviewQueueErrorText(error: unknown): string {
  return `Couldn't read the review queue: ${reasonOfError(error)}. Refresh the queue to try again.`;
}

function localTimeOrUnknown(isoTime: string | null | undefined): string {
  const date = new Date(isoTime ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? "an unknown time" : date.toLocaleString();
}

interface Invitation {
  status: string;
  redeemed_by?: string | null;
  expires_at?: string | null;
}

export function invitationStatusText(invitation: Invitation): string {
  if (invitation.status === "redeemed") {
    const account = invitation.redeemed_by?.trim() || "An account";
    return `${account} used this code and is waiting for your decision.`;
  }
  return invitation.status === "expired"
    ? "Expired without being used."
    : `Not used yet. Expires ${localTimeOrUnknown(invitation.expires_at)}.`;
}

export function inviteCodeNote(expiresAt: string | null | undefined): string {
  return `Share this code privately. It works once, expires ${localTimeOrUnknown(expiresAt)}, and gives no access until you admit the person. It is shown only now.`;
}

export const inviteCodeAcceptedText =
  "Code accepted. The workspace owner still has to admit this account before you can see the workspace.";

// Reading the team service's answers

export interface TeamWorkspace {
  workspace_id: string;
  role: string;
  name: string | null;
}

export function validWorkspaces(answer: unknown): TeamWorkspace[] {
  const workspaces: unknown = isJsonObject(answer) ? answer.workspaces : undefined;
  return Array.isArray(workspaces) ? workspaces.filter(isTeamWorkspace) : [];
}

function isTeamWorkspace(value: unknown): value is TeamWorkspace {
  if (!isJsonObject(value)) return false;
  const { workspace_id: id, role, name } = value;
  return (
    typeof id === "string" &&
    id !== "" &&
    typeof role === "string" &&
    (name === null || typeof name === "string")
  );
}

/** Null if there is no next page, or if the service would return the same page again. */
export function nextPageOffset(answer: unknown, offset: number): number | null {
  const next = isJsonObject(answer) ? answer.next_offset : undefined;
  return typeof next === "number" && Number.isSafeInteger(next) && next > offset ? next : null;
}
