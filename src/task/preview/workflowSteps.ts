/*
 * Holds the fixed steps that describe the agents' work, looked up by a project's workflow. Each
 * list is in working order: first what to look at or collect, then what to do with it, and last
 * the result or its handover. The record is typed over all workflows, so a workflow added to the
 * shared type fails the type check until it has steps here, and a lookup with a valid workflow
 * needs no fallback. Nothing is computed, and the lists are typed as read-only because all readers
 * share them.
 */
import type { Workflow } from "../../project/projectRecord.js";

/**
 * Three workflows, "audit", "vendor-audit" and "sweep", point at this same array, so a changed
 * sentence shows in all of them. That is why the first step names repo, product, policy folder and
 * vendor evidence together. To word one of them differently, give it a list of its own in the
 * record below.
 */
const AUDIT_STEPS = [
  "Scan the attached repo, product, policy folder, or vendor evidence.",
  "Have the lead agent produce findings and auditors challenge drift.",
  "Return a concise finding list with evidence references and next actions.",
];

/** What agents do in each kind of project. */
export const workflowSteps: Readonly<Record<Workflow, readonly string[]>> = {
  build: [
    "Confirm the source or requirements the app should be built from.",
    "Generate the first working screen or scaffold and record the decision trail.",
    "Run agent review before the operator accepts or publishes anything.",
  ],
  import: [
    "Inspect the Lovable, Bolt, Blink, Replit, zip, or folder export.",
    "Map framework, routes, auth surface, dependencies, and missing tests.",
    "Create a hardening plan before touching product code.",
  ],
  automation: [
    "Inspect triggers, actions, secrets, schedules, and webhook endpoints.",
    "Identify brittle credentials or hidden third-party dependencies.",
    "Generate a tested migration or monitoring plan with evidence.",
  ],
  "import-n8n": [
    "Inspect the n8n workflow JSON, nodes, credentials, and trigger paths.",
    "Map side effects, external services, error paths, and missing tests.",
    "Create a hardening plan before changing or deploying the flow.",
  ],
  "import-make": [
    "Inspect the Make blueprint, modules, schedules, and webhook paths.",
    "Map brittle credentials, vendor dependencies, and failure behavior.",
    "Create a migration or monitoring plan with evidence before edits.",
  ],
  "import-zapier": [
    "Inspect the Zapier steps, triggers, actions, and screenshots or export notes.",
    "Map credentials, hidden assumptions, downstream effects, and failure modes.",
    "Create a monitored replacement or hardening plan with evidence.",
  ],
  audit: AUDIT_STEPS,
  "vendor-audit": AUDIT_STEPS,
  sweep: AUDIT_STEPS,
  maintain: [
    "Inventory the system, runbook, integrations, and current failure modes.",
    "Separate urgent operational issues from scheduled maintenance work.",
    "Set up the first monitoring or follow-up task only after operator approval.",
  ],
  broadcast: [
    "Send the same question to the selected agents with identical context.",
    "Compare answers for agreement, disagreement, missing evidence, and drift.",
    "Show the operator one answer with attributed agent receipts.",
  ],
  administer: [
    "Define the recurring task, cadence, source, and evidence expectation.",
    "Keep the schedule opt-in and local until cloud automation is explicitly enabled.",
    "Record each run as a task event with operator-visible results.",
  ],
  evidence: [
    "Collect the project records, source refs, audit outputs, and chain head.",
    "Export a verifiable evidence pack from the live project folder.",
    "Surface missing artifacts instead of producing a decorative package.",
  ],
  troubleshoot: [
    "Capture the error, stack trace, logs, reproduction path, or failing URL.",
    "Have the agents isolate likely root causes before proposing changes.",
    "Return a fix path with confidence and evidence, not a blind patch.",
  ],
};
