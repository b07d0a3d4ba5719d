/**
 * Runs one automatic audit. Then it writes the entries in the project's log, files a dispute for
 * each finding that the operator has to see, and notifies the operator's own programs.
 */

import { initOfMission, type MissionEventType } from "../../common/authority/missions.js";
import type {
  AgentAuditRequest,
  AgentAuditResult,
  AuditFinding,
  AutomationEventType,
  DeliveryRecord,
} from "../../common/hosted/audits.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, membersOf, textOrAbsent } from "../../common/lib/json.js";
import { beginningOf } from "../../common/lib/redaction.js";
import { requireString } from "../../common/lib/signalText.js";
import { type AuditProvider, runAutoAudit } from "../hosted/audits/agentAudit.js";
import {
  type AutomationEvent,
  type DeliveryOptions,
  fireEventsToWebhooks,
  timedId,
  type WebhookConfig,
} from "../hosted/audits/automationWebhooks.js";
import { fileDispute } from "./disputes.js";
import { appendMissionEvent, prepareMissionAppend } from "./missionStore.js";

interface AuditDependencies {
  provider: AuditProvider;
  /** The folder with the counts of past audits. */
  usageFolder: string;
  webhooks: readonly WebhookConfig[];
  /**
   * Without `at`, because the run passes its own time to the delivery.
   */
  delivery?: Omit<DeliveryOptions, "at">;
}

/**
 * The order matters: the input and the log are checked, the audit runs, the log entries and
 * disputes are written, and only then are the collected events sent. If an append to the log
 * fails, the call rejects and no receiver is notified.
 */
export async function runAndPersistAutoAudit(
  input: unknown,
  { provider, usageFolder, webhooks, delivery }: AuditDependencies,
): Promise<{ result: AgentAuditResult; deliveries: DeliveryRecord[] }> {
  // One time for the whole run. The usage count, the log entries, the events and the deliveries
  // all get it, so they agree even if the audit runs past midnight.
  const at = new Date().toISOString();
  const request = buildAuditRequest(input);
  const { boardFolderPath, project } = membersOf(input);
  const { missionId, transmissionId, projectId } = request;
  // `||` and not `??`, so an empty title is replaced by the project's id too.
  const title = textOrAbsent(membersOf(project).title) || projectId;
  const init = { ...initOfMission({ id: projectId, title }, missionId, at) };
  // An audit costs money, so anything that would fail afterwards is checked first.
  await prepareMissionAppend(String(boardFolderPath ?? ""), { missionId }, init);
  const drawnId = timedId("audit");
  const result = await runAutoAudit(request, {
    provider,
    usageFolder,
    nowIso: at,
    auditId: drawnId,
  });
  // A skipped run gets a new id here. Otherwise the id that the audit returned is used, so the
  // log, the events and the disputes of one run can be matched by it.
  const auditId = result.kind === "skipped" ? timedId("audit") : result.auditId;

  const events: AutomationEvent[] = [];
  const queue = (type: AutomationEventType, data: JsonObject) =>
    events.push({
      id: timedId("evt"),
      type,
      tenantId: "quellan",
      occurredAt: at,
      project: publicFactsOf(membersOf(project)),
      mission: { id: missionId, transmissionId },
      data: { auditId, ...data },
    });
  /** Writes an event to the log and notifies the receivers. */
  const tell = async (moment: "invoked" | "completed" | "failed" | "skipped", data: JsonObject) => {
    // Both names come from the same word: `completed` becomes `audit_completed` in the log and
    // `audit.completed` for the receivers.
    const type: MissionEventType = `audit_${moment}`;
    const event = { type, missionId, transmissionId, auditId, ...data, at };
    // Awaited before the event is queued, so receivers don't hear of a moment that isn't in the
    // log.
    await appendMissionEvent({ boardFolderPath, event, init });
    queue(`audit.${moment}`, data);
  };

  if (result.kind === "skipped") {
    const { date: _day, ...counters } = result.usage;
    await tell("skipped", { reason: result.reason, ...counters });
  } else {
    const { auditorAgent, targetAgent, sourceResponseId } = request;
    // Written after the audit has ended, because only then is it known that it wasn't skipped. It
    // still comes before the entry for the outcome.
    await tell("invoked", { auditorAgent, targetAgent, sourceResponseId });
  }
  if (result.kind === "failed") {
    const { error, message } = result;
    await tell("failed", { error, message });
  }
  if (result.kind === "completed") {
    const { outcome, response, escalatedFindings } = result;
    const escalatedCount = escalatedFindings.length;
    await tell("completed", { outcome, findingsCount: response.findings.length, escalatedCount });
    for (const finding of escalatedFindings) {
      // The audit is already paid for and logged at this point, so one dispute that can't be filed
      // must not stop the others or lose the result. The failure is queued as an event of its own.
      // The event for a needed decision is queued only after its dispute has been filed.
      try {
        await fileDispute({ boardFolderPath, ...disputeOver(finding, request), auditId });
        const { severity, category, summary } = finding;
        queue("authority.decision_needed", { severity, category, summary });
      } catch (error) {
        queue("audit.failed", { cause: "dispute_file_failed", error: errorMessageOf(error) });
      }
    }
  }
  return { result, deliveries: await fireEventsToWebhooks(webhooks, events, { ...delivery, at }) };
}

function buildAuditRequest(input: unknown): AgentAuditRequest {
  const { project, targetResponse, taskContext, projectContext, ...named } = membersOf(input);
  if (!isJsonObject(project)) throw new Error("audit:runNow: project must be an object");
  // Checked apart from the other names, because an empty response is allowed as long as it is a
  // text.
  if (typeof targetResponse !== "string") {
    throw new Error("audit:runNow: targetResponse must be a text");
  }
  const text = (name: string) => requireString(named[name], `audit:runNow: ${name}`);
  return {
    taskId: text("taskId"),
    projectId: requireString(project.id, "audit:runNow: project.id"),
    missionId: text("missionId"),
    transmissionId: text("transmissionId"),
    targetAgent: text("targetAgent"),
    targetResponse,
    sourceResponseId: text("sourceResponseId"),
    auditorAgent: text("auditorAgent"),
    taskContext: textOrAbsent(taskContext),
    projectContext: textOrAbsent(projectContext),
  };
}

const LONGEST_PUBLIC_TEXT = 200;

/**
 * The page's project also contains the whole conversation, the plan and pasted sources. None of
 * that may be sent.
 */
function publicFactsOf(project: JsonObject): JsonObject {
  // Chooses by type and length, not by name. A text of 200 characters passes, one of 201 is left
  // out whole and not cut. Lists, objects and null are left out too, so a conversation stored as a
  // list can't get through, while a short id and title do.
  const isPublic = (value: unknown) =>
    typeof value === "number" ||
    typeof value === "boolean" ||
    (typeof value === "string" && value.length <= LONGEST_PUBLIC_TEXT);
  return Object.fromEntries(Object.entries(project).filter(([, value]) => isPublic(value)));
}

const QUOTED_RESPONSE_LENGTH = 500;

/**
 * Sets the finding up as a choice between two positions: the beginning of the audited response,
 * and the auditor's summary with its rationale. Evidence is added only if the finding has some.
 */
function disputeOver(finding: AuditFinding, request: AgentAuditRequest) {
  const { severity, category, summary, rationale, evidence } = finding;
  const { auditorAgent, targetAgent, taskId, projectId, missionId } = request;
  return {
    taskId,
    question: `${auditorAgent} audit found a ${severity}-severity ${category} issue in ${targetAgent}'s response: ${summary}`,
    candidates: [
      {
        agent: targetAgent,
        position: beginningOf(request.targetResponse, QUOTED_RESPONSE_LENGTH),
        reasoning: "Original response under audit.",
      },
      {
        agent: auditorAgent,
        position: summary,
        reasoning: rationale,
        ...(evidence && { referencedEvidence: evidence }),
      },
    ],
    filedBy: `auto-audit:${auditorAgent}`,
    projectId,
    missionId,
    transmissionId: request.transmissionId,
    sourceResponseId: request.sourceResponseId,
  };
}
