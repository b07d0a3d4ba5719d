/**
 * Has one agent audit another agent's response, and selects the findings that the operator has to
 * see.
 */
import {
  type AgentAuditRequest,
  type AgentAuditResult,
  type AuditFinding,
  type AuditResponse,
  FINDING_CATEGORIES,
  FINDING_SEVERITIES,
} from "../../../common/hosted/audits.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, type JsonValue, parseJson, textsIn } from "../../../common/lib/json.js";
import { serviceWords } from "../../../common/lib/serviceWords.js";
import { buildPrompt } from "./auditPrompt.js";
import {
  checkCaps,
  incrementUsage,
  proveUsageWritable,
  readUsageState,
  usageSnapshot,
} from "./auditUsage.js";

/**
 * Gives the model's answer as unparsed text. A provider may report a failure or throw, and both
 * end as `invocation_failed`.
 */
export type AuditProvider = (
  request: AgentAuditRequest,
  prompt: string,
) => Promise<{ ok: true; rawBody: string } | { ok: false; error: string; message: string }>;

interface RunAutoAuditOptions {
  provider: AuditProvider;
  /** The folder with the counts of past audits. */
  usageFolder: string;
  /**
   * One time serves the whole run. Its date selects the usage file, so an audit that runs past
   * midnight still counts for the day on which it began.
   */
  nowIso: string;
  auditId: string;
  /** 0 for an agent's response and 1 for an audit, which isn't audited itself. */
  depth?: number;
}

/** Rejects only when the audit can't be counted, before anything is paid for. */
export async function runAutoAudit(
  request: AgentAuditRequest,
  { provider, usageFolder, nowIso, auditId, depth = 0 }: RunAutoAuditOptions,
): Promise<AgentAuditResult> {
  const { missionId, auditorAgent, targetAgent } = request;
  const usage = await readUsageState(usageFolder, nowIso);
  const reason = checkCaps(usage, missionId, depth);
  if (reason) return { kind: "skipped", reason, usage: usageSnapshot(usage, missionId) };
  // This comes after the limits, so that a skipped audit writes nothing, and before the provider,
  // so that a folder that can't be written stops the run in time.
  await proveUsageWritable(usageFolder, nowIso);

  const failed = (
    error: Extract<AgentAuditResult, { kind: "failed" }>["error"],
    message: string,
  ): AgentAuditResult => ({ kind: "failed", auditId, error, message });
  let answer: Awaited<ReturnType<AuditProvider>>;
  try {
    answer = await provider(request, buildPrompt(request));
  } catch (error) {
    return failed("invocation_failed", `Provider threw: ${errorMessageOf(error)}`);
  }
  if (!answer.ok) {
    const { error, message } = answer;
    return failed("invocation_failed", `Provider returned error (${error}): ${message}`);
  }
  const response = parseAuditResponse(answer.rawBody);
  if (!response) {
    return failed(
      "parse_failed",
      "Auditor response did not match the expected JSON shape (after stripping code fences).",
    );
  }
  if (response.findings.length > MAX_FINDINGS) {
    const message = `The auditor answered with more than ${MAX_FINDINGS} findings, so none of them was used.`;
    return failed("invalid_response", message);
  }
  const { auditor, target } = response;
  // The names must match exactly, including case. An answer that names other agents is dropped
  // with all its findings.
  if (auditor !== auditorAgent || target !== targetAgent) {
    return failed(
      "invalid_response",
      `Auditor identity drift — expected auditor=${auditorAgent} target=${targetAgent}, got auditor=${shortName(auditor)} target=${shortName(target)}.`,
    );
  }
  // Failures return before this line, so only an audit with a usable answer takes up one of the
  // day's places.
  await incrementUsage(usageFolder, missionId, nowIso);
  const escalatedFindings = response.findings.filter(shouldEscalateFinding);
  // The outcome follows from the findings and not from the model's own `overall`. If the model
  // says "escalate" but its only finding is medium with confidence 0.7, that is below 0.8 and the
  // result is "auto_resolved".
  const outcome = escalatedFindings.length > 0 ? "escalated" : "auto_resolved";
  return { kind: "completed", auditId, response, escalatedFindings, outcome };
}

/** Each one can become a dispute on the board's record, and a message to the operator's programs. */
const MAX_FINDINGS = 100;

/** The name comes from the model and is passed on to the operator's receivers. */
function shortName(name: string): string {
  return name.slice(0, 64);
}

/**
 * The lowest confidence, inclusive, at which a finding reaches the operator: high at 0.65 does,
 * medium at 0.79 doesn't. Confidence is at most 1, so a low finding never does. Each severity
 * needs an entry here.
 */
const ESCALATION_THRESHOLDS = { high: 0.65, medium: 0.8, low: Number.POSITIVE_INFINITY };

function shouldEscalateFinding({ severity, confidence }: AuditFinding): boolean {
  return confidence >= ESCALATION_THRESHOLDS[severity];
}

/** Undefined when any part of the answer isn't valid. */
function parseAuditResponse(raw: string): AuditResponse | undefined {
  const answer = parseJson(stripCodeFences(raw));
  if (!isJsonObject(answer) || !Array.isArray(answer.findings)) return undefined;
  const { auditor, target, overall } = answer;
  const findings = answer.findings.map(findingOf).filter((finding) => finding !== undefined);
  // One invalid finding discards the whole answer. If one of three has confidence 1.2, two remain,
  // 2 is less than 3, and the audit fails as `parse_failed`.
  if (findings.length < answer.findings.length) return undefined;
  if (typeof auditor !== "string" || typeof target !== "string") return undefined;
  if (overall !== "auto_resolved" && overall !== "escalate") return undefined;
  return { auditor, target, findings, overall };
}

function stripCodeFences(raw: string): string {
  const text = raw.trim();
  // Only a fence around the whole text is removed. The match is greedy and runs to the last fence,
  // so fences inside the JSON survive. Text with words before or after the fence stays as it is,
  // and parsing then decides.
  return (/^```[\w-]*\n([\s\S]*)\n```$/.exec(text)?.[1] ?? text).trim();
}

function findingOf(value: JsonValue): AuditFinding | undefined {
  if (!isJsonObject(value)) return undefined;
  const { confidence, evidence } = value;
  const [summary, rationale] = [value.summary, value.rationale].map((text) =>
    typeof text === "string" ? serviceWords(text) : undefined,
  );
  // Looking the word up in the known list gives it the narrow type, and an unknown word becomes
  // undefined, which the check below refuses.
  const severity = FINDING_SEVERITIES.find((known) => known === value.severity);
  const category = FINDING_CATEGORIES.find((known) => known === value.category);
  const references = textsIn(evidence);
  // A summary must have content, whereas a rationale may be empty but must be text.
  if (!severity || !category || !summary || rationale === undefined) return undefined;
  if (typeof confidence !== "number" || confidence < 0 || confidence > 1) return undefined;
  if (evidence === undefined) return { severity, confidence, category, summary, rationale };
  // Fewer references than items means that some item wasn't text, which makes the finding invalid.
  // Missing evidence is allowed, and the field is then left out.
  if (!Array.isArray(evidence) || references.length < evidence.length) return undefined;
  return { severity, confidence, category, summary, rationale, evidence: references };
}
