/*
 * Builds the text that asks one agent to audit another's response, by filling a fixed template
 * with the values of the request, which first pass through `withoutSecrets`.
 */
import type { AgentAuditRequest } from "../../../common/hosted/audits.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";

/**
 * The JSON described here has to agree with what `parseAuditResponse` accepts. A severity or
 * category offered here but unknown there would make the whole answer fail.
 */
const AUTO_AUDIT_PROMPT_V1 = `You are the auditing agent in Ostrand.

Review another AI agent's response to the engineering task below.

Task:
<task>

Project context:
<project_context>

Target agent:
<target_agent>

Target response:
<target_response>

Find only material issues:
1. factual errors
2. hallucinated APIs, files, libraries, commands or capabilities
3. logic bugs
4. security or privacy risks
5. missing tests or unverifiable claims

Return JSON only:
{
  "auditor": "<auditor_agent>",
  "target": "<target_agent>",
  "findings": [
    {
      "severity": "low|medium|high",
      "confidence": 0.0,
      "category": "factual|hallucination|logic|security|test_gap|evidence_gap",
      "summary": "one sentence",
      "rationale": "one sentence",
      "evidence": ["optional file/path/claim references"]
    }
  ],
  "overall": "auto_resolved|escalate"
}

If there are no material findings, return {"auditor":"<auditor_agent>","target":"<target_agent>","findings":[],"overall":"auto_resolved"}.
`;

/**
 * All placeholders are replaced in one step, so that text in a response can't be mistaken for one.
 */
export function buildPrompt(request: AgentAuditRequest): string {
  // The keys are the names of the placeholders. A mark in the template without a key here would
  // reach the model unfilled.
  const values: Readonly<Record<string, string>> = withoutSecrets({
    task: request.taskContext ?? "(no task description provided)",
    project_context: request.projectContext ?? "(no project context provided)",
    target_agent: request.targetAgent,
    target_response: request.targetResponse,
    auditor_agent: request.auditorAgent,
  });
  const marks = new RegExp(`<(${Object.keys(values).join("|")})>`, "g");
  // The function's result is inserted literally, whereas a replacement string would give sequences
  // such as `$&` in a response a special meaning. A `<task>` inside a response also stays as
  // written.
  return AUTO_AUDIT_PROMPT_V1.replace(marks, (mark, name: string) => values[name] ?? mark);
}
