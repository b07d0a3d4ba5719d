/** Reports in a project's thread what the operator's rules decided about an action. */
import { ACTION_LABELS, type ActionKind } from "../../../common/guard/boundaryRules.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { EVIDENCE_SERVICE, isServiceConfigured } from "../../board/evidenceService.js";
import type { BoundaryDecision } from "../../boundaries/boundaryConfirm.js";
import { checkBoundary } from "../../boundaries/checkBoundary.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";

type Project = Pick<ProjectRecord, "id" | "title">;

/**
 * Adds a system message to the project's thread. The other functions here post through it, so they
 * share one form of id.
 */
function post(project: Project, name: string, message: Omit<ChatMessage, "id" | "role">): void {
  // One of 36^4 = 1,679,616 values, which keeps ids apart when two messages of one name are posted
  // in the same millisecond. Padding keeps the length at four: 35 is "z" and becomes "000z".
  const random = Math.floor(Math.random() * 36 ** 4).toString(36);
  const id = `m-${project.id}-boundary-${name}-${Date.now()}-${random.padStart(4, "0")}`;
  projectsStore.getState().appendChat(project.id, { id, role: "system", ...message });
}

export function postBoundaryHold(project: Project, body: string): void {
  post(project, "hold", {
    label: "Ostrand · held by your boundary",
    pill: { variant: "alert", text: "Held by your boundary" },
    body,
  });
}

/**
 * The thread gets its message first and synchronously. The copy for the hosted service follows on
 * its own and can fail without undoing that message.
 */
export function recordBoundaryConsent(
  project: Project,
  what: string,
  { ruleText, approvedAt }: { ruleText: string; approvedAt: string },
): void {
  const label = "Ostrand · boundary consent";
  post(project, "consent", {
    label,
    pill: { variant: "done", text: "Approved this dispatch" },
    body: `Approved this dispatch only: ${what}. Rule: ${ruleText}. Approved by the operator at ${approvedAt}.`,
  });
  const record = `Boundary consent (one-time): ${what}. Rule: ${ruleText}. Approved at ${approvedAt}.`;
  // Not awaited, so the dispatch doesn't wait for the service. `writeThrough` deals with a
  // rejected call itself.
  void writeThrough(project, record, label);
}

/**
 * For a dispatch that went ahead although the stored rules couldn't be read. There is no rule to
 * quote, so the text names the action, and the time is taken here instead of being passed in.
 */
export function recordBoundaryProceedOnce(project: Project, what: string): void {
  const label = "Ostrand · proceeded once";
  post(project, "proceed-once", {
    label,
    pill: { variant: "alert", text: "Proceeded once" },
    body: `Operator proceeded once past an unreadable boundary store — ${what}. This applies to this dispatch only; the stored rules remain unreadable until reviewed or cleared.`,
  });
  const record = `Boundary proceed-once (unreadable store): ${what}. Proceeded at ${new Date().toISOString()}.`;
  void writeThrough(project, record, label);
}

/**
 * Also records the decision with the hosted service, if there is one. The thread contains it in any
 * case.
 */
async function writeThrough(project: Project, text: string, label: string): Promise<void> {
  const bridge = getTavrinBridge();
  // Ends without a message, because where no service is set up no platform record is expected.
  if (!bridge || !isServiceConfigured(EVIDENCE_SERVICE)) return;
  // An answer with `ok` false and a rejected call both end as false, but only the rejection is
  // logged.
  const isRecorded = await bridge
    .tavrinDecisionWriteThrough({
      cvProjectId: project.id,
      cvProjectTitle: project.title,
      decisionText: text,
    })
    .then(
      ({ ok }) => ok,
      (error: unknown) => {
        console.warn(`[boundary] platform record failed: ${errorMessageOf(error)}`);
        return false;
      },
    );
  // The miss is reported with `post` alone. Writing it through as well would call the failing
  // service again.
  if (isRecorded) return;
  post(project, "record-miss", {
    label,
    pill: { variant: "alert", text: "Platform record unavailable" },
    body: "Recorded locally; platform record unavailable.",
  });
}

/** Checks an action without an agent against the operator's rules, and reports the decision. */
export async function isAllowedByBoundary(
  project: Project,
  kind: ActionKind,
  whom: string,
): Promise<boolean> {
  // Waits for the operator if the rules call for his answer, so the caller must not start the
  // action before this promise settles with true.
  const decision = await checkBoundary({
    kind,
    projectId: project.id,
    projectLabel: project.title,
  });
  tellDecision(project, kind, whom, decision);
  return decision.allowed;
}

function tellDecision(
  project: Project,
  kind: ActionKind,
  whom: string,
  decision: BoundaryDecision,
): void {
  // A refusal ends here, so consent or a one-time pass is recorded only for an action that may go
  // ahead.
  if (!decision.allowed) {
    // If the operator himself said no, he needs no message about it.
    if (decision.reason !== "declined") postBoundaryHold(project, decision.message);
    return;
  }
  // This check and the next are independent of each other. An action that the rules simply allow
  // meets neither and leaves no message.
  if (decision.consent) {
    recordBoundaryConsent(project, `${ACTION_LABELS[kind]} on this project`, decision.consent);
  }
  if (decision.proceededUnreadable) {
    // No agent is involved, so the text says "agent: none" and names the recipient in brackets.
    recordBoundaryProceedOnce(project, `lane: ${ACTION_LABELS[kind]}, agent: none (${whom})`);
  }
}
