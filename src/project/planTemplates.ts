/*
 * Fills in a fixed plan text for each workflow, used when a project has no generated roadmap.
 * planTemplate picks the template, replaces the placeholders and settles the state of each step,
 * partly by whether a source is attached. One marker in the step lists stands for a step whose
 * wording is made from the source itself. The templates are constant data shared by all projects,
 * and each call builds new step objects from them.
 */
import { agentDisplayName } from "../agents/agentNames.js";
import type { PlanStep, ProjectPlan, ProjectSource, Workflow } from "./projectRecord.js";
import { laneProofGates } from "./proofGates.js";

/** The first plan of a new project, depending on its workflow. */
export function planTemplate(
  workflow: Workflow,
  title: string,
  ask: string,
  agents: readonly string[],
  source: ProjectSource | undefined,
): ProjectPlan {
  // A request of only blanks is empty after trimming, and || then takes the title. With ?? the
  // empty text would be kept, and the summary would quote nothing.
  const idea = ask.trim() || title;
  // The display names are joined in the order of the agents, separated by commas. An empty list
  // joins to an empty string, so the general wording takes over and a sentence that begins with
  // {crew} still has a subject. The arrow function passes on the id alone and keeps map's index
  // away from agentDisplayName.
  const crew = agents.map((id) => agentDisplayName(id)).join(", ") || "the selected crew";
  // No fallback is needed, because the type of TEMPLATES demands an entry for each workflow. The
  // constant is declared further down, which works because this line runs when the function is
  // called, after the module has loaded.
  const { headline, summary, steps, nextMove } = TEMPLATES[workflow];
  // Having a source means that the step of providing one is finished; until then it is work in
  // progress. The value serves both the marker step and the steps with the state
  // "done-with-source", so the two kinds can't disagree within a plan.
  const sourceState = source ? "done" : "working";
  // The replacements are functions because replace gives $ sequences in a replacement string a
  // special meaning: the request "Charge $$5" would come out as "Charge $5". Given a string
  // pattern, replace changes only the first occurrence, so a placeholder may appear once per text.
  // A text without the placeholder passes through unchanged, while headline and nextMove aren't
  // searched at all.
  return {
    headline,
    summary: summary.replace("{idea}", () => idea),
    roadmap: steps.map((step): PlanStep => {
      // The marker is a plain string, so it has to be handled before the fields of a step are read
      // below. sourceStep leaves the state open, and it is added here. The finished step skips the
      // {crew} replacement, so a target that happens to contain that text is shown as it was
      // entered.
      if (step === SOURCE_STEP) return { ...sourceStep(source), state: sourceState };
      // The title is renamed because the function already has a parameter called title, the
      // project's own. Most steps have no state in their template and become "ready" here.
      const { id, title: stepTitle, detail, owner, state = "ready" } = step;
      // "done-with-source" exists only in templates and must not reach the plan, whose steps have
      // a narrower set of states. For such a step the result is "done" with a source and "working"
      // without one. A step marked "working" stays so in both cases. The owner is copied as it
      // stands.
      return {
        id,
        title: stepTitle,
        detail: detail.replace("{crew}", () => crew),
        owner,
        state: state === "done-with-source" ? sourceState : state,
      };
    }),
    proofGates: laneProofGates(),
    nextMove,
  };
}

/**
 * The record type requires a title for each kind of source, so a new kind in ProjectSource doesn't
 * compile until it has one here. The wording names the work that the kind calls for, while the
 * text for "none" asks for a source.
 */
const SOURCE_STEP_TITLES: Readonly<Record<ProjectSource["kind"], string>> = {
  none: "Attach source when it is ready",
  repo: "Map the existing repository",
  url: "Inspect the live URL",
  automation: "Map the automation flow",
  "app-export": "Normalize the app export",
  docs: "Ground the build in the docs bundle",
  folder: "Map the working folder",
};

function sourceStepTitle(source: ProjectSource | undefined): string {
  // A missing source and a source of the kind "none" share a title. The detail in sourceStep
  // doesn't follow this rule: it depends on whether there is a source object at all.
  return SOURCE_STEP_TITLES[source?.kind ?? "none"];
}

/**
 * The state is left out of the return type so that planTemplate has to supply it, which keeps that
 * decision in one place.
 */
function sourceStep(source: ProjectSource | undefined): Omit<PlanStep, "state"> {
  // The id is the same for every kind of source, so the step keeps its identity when a different
  // source changes its title. No other step in a template that contains the marker may use this
  // id. The target is inserted by a template literal, where $ has no special effect, so it needs
  // no replacement function.
  return {
    id: "source",
    title: sourceStepTitle(source),
    detail: source
      ? `Use ${source.target} as the working target. If it is only a concept, keep the plan source-agnostic until the operator chooses a repo, export, URL, or folder.`
      : "No source is required to start. Ostrand can shape the product, roadmap, repo plan, and proof gates first.",
    owner: "Ostrand",
  };
}

/**
 * A step as written in a template, before planTemplate turns it into a PlanStep. It differs in two
 * ways: the detail may contain a placeholder, and the state may be absent or depend on the source.
 */
interface TemplateStep {
  /**
   * Has to be unique within its template only. Several templates reuse an id, such as "audit",
   * "risk" or "inventory", for different steps, so an id says nothing about the step without its
   * workflow.
   */
  id: string;
  /**
   * Copied into the plan without replacement, so a placeholder written here would be shown
   * literally.
   */
  title: string;
  /** `{crew}` is replaced with the names of the chosen agents. */
  detail: string;
  /**
   * A display name, not an agent id, and it isn't passed through agentDisplayName. It is also
   * independent of the agents chosen for the project: a step keeps its owner even if that agent
   * isn't in the crew. Another name has to be added to this union first.
   */
  owner: "Ostrand" | "Operator" | "Claude" | "Codex" | "Cursor";
  /** `ready` by default. */
  state?: "working" | "done-with-source";
}

/**
 * The text of one workflow. Of its parts, only the summary and the details of the steps are
 * searched for placeholders, each for its own: {crew} in a summary or {idea} in a detail would
 * stay as written.
 */
interface Template {
  /**
   * Shown unchanged, so it has to make sense for any request in this workflow.
   */
  headline: string;
  /** `{idea}` is replaced with the operator's request. */
  summary: string;
  /**
   * The order here is the order of the roadmap. The union admits a full step or the marker and no
   * other string, so a misspelt marker fails to compile. The marker may stand at any position,
   * though the templates that use it put it first, before the steps that build on the source.
   */
  steps: readonly (TemplateStep | typeof SOURCE_STEP)[];
  /**
   * Copied as it is, whether or not a source is attached. A text that asks for a source therefore
   * also appears in a plan that already has one.
   */
  nextMove: string;
}

/** The text of this step depends on the project's source. */
const SOURCE_STEP = "source";

/**
 * SOURCE_STEP has to be declared above this constant, because the step lists read it while the
 * module loads. How much a project shapes its plan depends on the template: only the build summary
 * quotes the request, only the audit and broadcast steps name the crew, and a source matters only
 * where the marker or "done-with-source" appears. In an audit with a source, the first step is
 * "done", the scope "working" and the other two "ready"; without one, the first step is "working"
 * as well.
 */
const TEMPLATES: Readonly<Record<Workflow, Template>> = {
  build: {
    headline: "Turn the idea into engineered software",
    summary:
      'Ostrand will convert "{idea}" into a product brief, technical roadmap, first repo slice, and proof checklist before agents write code.',
    steps: [
      {
        id: "intent",
        title: "Clarify the product outcome",
        detail:
          "Name the user, the job to be done, the first useful workflow, the constraints, and what not to build yet.",
        owner: "Ostrand",
        state: "working",
      },
      {
        id: "roadmap",
        title: "Create the build roadmap",
        detail:
          "Lay out MVP phases, repo structure, data model, UI surfaces, integrations, and risk gates.",
        owner: "Claude",
      },
      {
        id: "audit",
        title: "Have auditors challenge the plan",
        detail:
          "Codex and Cursor review feasibility, hidden complexity, dependency risk, security assumptions, and drift exposure.",
        owner: "Codex",
      },
      {
        id: "slice",
        title: "Build the first working slice",
        detail:
          "Start with the smallest end-to-end path that proves the app works, then expand from evidence.",
        owner: "Cursor",
      },
    ],
    nextMove:
      "Ask the crew for a product blueprint, then approve the first build slice before coding begins.",
  },
  maintain: {
    headline: "Turn a live system into a maintained asset",
    summary:
      "Ostrand will map what exists, identify the risky seams, then create a maintenance and monitoring plan that agents can keep current.",
    steps: [
      SOURCE_STEP,
      {
        id: "inventory",
        title: "Inventory integrations and failure points",
        detail:
          "List services, credentials, schedules, owners, logs, alerts, and known pain points.",
        owner: "Claude",
      },
      {
        id: "controls",
        title: "Define maintenance controls",
        detail:
          "Set monitoring, update, backup, and rollback expectations that non-coders can approve.",
        owner: "Codex",
      },
      {
        id: "cadence",
        title: "Plan operator-run follow-ups",
        detail:
          "Agree on the checks you will run for dependencies, uptime, and evidence refreshes. Ostrand records each run you start; it ships no scheduler and never runs checks on its own.",
        owner: "Ostrand",
      },
    ],
    nextMove: "Attach the system source or URL, then let the crew draft the maintenance baseline.",
  },
  troubleshoot: {
    headline: "Turn a problem report into a fix plan",
    summary:
      "Ostrand will preserve the symptom, reproduce assumptions, separate likely causes, and keep repair decisions tied to evidence.",
    steps: [
      {
        id: "symptom",
        title: "Capture the failure clearly",
        detail:
          "Record the stack trace, the broken workflow, the environment, recent changes, and what success looks like.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "repro",
        title: "Build a reproduction path",
        detail: "Find the smallest reliable way to trigger or explain the issue.",
        owner: "Claude",
      },
      {
        id: "challenge",
        title: "Compare diagnoses",
        detail: "Codex and Cursor challenge the root-cause theory before any risky change.",
        owner: "Codex",
      },
      {
        id: "patch",
        title: "Patch and verify",
        detail: "Apply the smallest fix, add tests, screenshots, or logs, and save the proof.",
        owner: "Cursor",
      },
    ],
    nextMove:
      "Paste the failing behavior or attach the repo, then ask agents for competing diagnoses.",
  },
  audit: {
    headline: "Turn a codebase into an evidence-backed audit",
    summary:
      "Ostrand will point agents at the real repo, collect findings, reconcile drift, and produce an operator-readable proof record.",
    steps: [
      SOURCE_STEP,
      {
        id: "scope",
        title: "Set the audit scope",
        detail:
          "Choose security, reliability, compliance, dependencies, UX, or full MVP readiness.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "findings",
        title: "Run independent agent reviews",
        detail:
          "{crew} inspect the same source and return findings with file paths, severity, and evidence.",
        owner: "Claude",
      },
      {
        id: "reconcile",
        title: "Reconcile disagreements",
        detail:
          "Ostrand highlights conflicts, stale context, and unverifiable claims before closure.",
        owner: "Ostrand",
      },
    ],
    nextMove:
      "Confirm the source target, then run cloud synth or open the desktop app for local audit crew dispatch.",
  },
  "vendor-audit": {
    headline: "Turn vendor claims into verified evidence",
    summary:
      "Ostrand will organize the vendor product, docs, contracts, and security claims into a review your team can act on.",
    steps: [
      {
        id: "claims",
        title: "Collect vendor claims",
        detail: "Gather docs, URLs, questionnaires, contracts, screenshots, or SOC evidence.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "map",
        title: "Map claims to review areas",
        detail:
          "Cover security, privacy, compliance, uptime, data retention, integrations, and support risk.",
        owner: "Ostrand",
      },
      {
        id: "challenge",
        title: "Have agents challenge the claims",
        detail: "Agents flag unsupported language, missing controls, and procurement blockers.",
        owner: "Codex",
      },
      {
        id: "decision",
        title: "Prepare the buy / wait / reject memo",
        detail: "State the residual risk and what to request from the vendor.",
        owner: "Claude",
      },
    ],
    nextMove:
      "Attach vendor docs or a product URL, then ask the crew to build a procurement risk memo.",
  },
  sweep: {
    headline: "Turn policy obligations into a compliance sweep",
    summary:
      "Ostrand will translate compliance intent into checks agents can run against code, documents, vendors, or operations.",
    steps: [
      {
        id: "standard",
        title: "Pick the compliance lens",
        detail:
          "Choose HIPAA, SOC 2, FedRAMP, GDPR, internal policy, or customer contract language.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "coverage",
        title: "Map coverage and gaps",
        detail:
          "Show where controls, redaction, logging, access, and vendor terms are present or missing.",
        owner: "Claude",
      },
      {
        id: "evidence",
        title: "Collect proof by control",
        detail: "Every claim points to a file, screenshot, report, policy, or owner decision.",
        owner: "Codex",
      },
      {
        id: "followup",
        title: "Create recurring sweeps",
        detail: "Agree on a repeatable cadence once the baseline is accepted.",
        owner: "Ostrand",
      },
    ],
    nextMove: "Choose the compliance lens and attach the source bundle.",
  },
  broadcast: {
    headline: "Turn one question into a multi-agent decision",
    summary:
      "Ostrand will ask the same question across the crew, compare responses, surface disagreements, and record the decision.",
    steps: [
      {
        id: "question",
        title: "Frame the question",
        detail:
          "Make the decision, assumption, or direction explicit enough that agents can disagree productively.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "answers",
        title: "Collect independent answers",
        detail: "{crew} answer without relying on each other first.",
        owner: "Ostrand",
      },
      {
        id: "compare",
        title: "Compare agreement and drift",
        detail: "See where agents agree, conflict, or need more evidence.",
        owner: "Codex",
      },
      {
        id: "record",
        title: "Record the operator decision",
        detail: "Save the final call as authority for future work.",
        owner: "Operator",
      },
    ],
    nextMove: "Send the question to the crew, then decide from the comparison view.",
  },
  administer: {
    headline: "Turn recurring work into managed tasks",
    summary:
      "Ostrand will shape recurring audits, sweeps, dependency checks, and evidence refreshes into operator-approved schedules.",
    steps: [
      {
        id: "cadence",
        title: "Define the recurring job",
        detail:
          "Say what runs, how often, what source it touches, and when it should ask before acting.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "safety",
        title: "Set safety boundaries",
        detail:
          "Name the allowed files, commands, credentials, notification rules, and escalation thresholds.",
        owner: "Ostrand",
      },
      {
        id: "dryrun",
        title: "Dry-run the first task",
        detail: "Run it once by hand and capture the evidence before it recurs.",
        owner: "Codex",
      },
      {
        id: "activate",
        title: "Activate only after approval",
        detail: "Turn the schedule on after the operator accepts the dry run.",
        owner: "Operator",
      },
    ],
    nextMove: "Describe the recurring work, then dry-run it before any automation is enabled.",
  },
  evidence: {
    headline: "Turn project history into a proof package",
    summary:
      "Ostrand will gather the task record, agent outputs, operator decisions, files, and hashes into a buyer-ready bundle.",
    steps: [
      {
        id: "inventory",
        title: "Inventory proof material",
        detail:
          "Find the reports, screenshots, logs, commits, decisions, and artifacts worth packaging.",
        owner: "Ostrand",
        state: "working",
      },
      {
        id: "manifest",
        title: "Write the manifest",
        detail: "Say what each artifact proves and where it came from.",
        owner: "Claude",
      },
      {
        id: "verify",
        title: "Verify chain integrity",
        detail: "Check hashes and mark missing or stale evidence before export.",
        owner: "Codex",
      },
      {
        id: "export",
        title: "Export the evidence pack",
        detail: "Make a portable archive for buyers, auditors, or investors.",
        owner: "Ostrand",
      },
    ],
    nextMove: "Choose the project or folder to package, then review the manifest before export.",
  },
  import: {
    headline: "Turn a vibe-coded export into a durable build",
    summary:
      "Ostrand will ingest an existing app, folder, or export, then produce the roadmap, repo plan, hardening list, and proof gates needed to make it real.",
    steps: [
      {
        id: "import",
        title: "Import and classify the source",
        detail:
          "Identify the framework, routes, data flow, auth, deployment assumptions, and missing server pieces.",
        owner: "Ostrand",
        state: "done-with-source",
      },
      {
        id: "stabilize",
        title: "Create the stabilization roadmap",
        detail:
          "Separate front-end gloss from backend, data, auth, tests, security, and deployment.",
        owner: "Claude",
      },
      {
        id: "audit",
        title: "Audit for flash-in-the-pan risk",
        detail:
          "Look for fake flows, broken persistence, exposed secrets, missing tests, and brittle dependencies.",
        owner: "Codex",
      },
      {
        id: "productize",
        title: "Turn it into a real product repo",
        detail: "Shape a maintainable repo with build gates, proof records, and deployable slices.",
        owner: "Cursor",
      },
    ],
    nextMove:
      "Attach the export or folder, then ask Ostrand to separate demo gloss from production work.",
  },
  automation: {
    headline: "Turn an automation idea into a governed workflow",
    summary:
      "Ostrand will map triggers, actions, credentials, failure modes, tests, and monitoring before the automation touches production.",
    steps: [
      {
        id: "flow",
        title: "Describe the flow",
        detail:
          "Name the trigger, the inputs, the actions, the systems touched, and the expected result.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "risk",
        title: "Map secrets and failure modes",
        detail:
          "Cover credentials, retries, idempotency, rate limits, rollback, and notification needs.",
        owner: "Codex",
      },
      {
        id: "build",
        title: "Generate the implementation plan",
        detail:
          "Decide whether it should live in n8n, Make, Zapier, a script, or the product codebase.",
        owner: "Claude",
      },
      {
        id: "monitor",
        title: "Add proof and operator checks",
        detail:
          "Record each run you start and preserve enough evidence to debug failures. Ostrand ships no alerting - reviewing run evidence is an operator-run check.",
        owner: "Ostrand",
      },
    ],
    nextMove:
      "Describe the trigger and desired outcome, then choose the automation platform after the risks are mapped.",
  },
  "import-n8n": {
    headline: "Turn an n8n workflow into a maintained automation",
    summary:
      "Ostrand will read the n8n export, map nodes and credentials, then create tests, monitoring, and a handoff-safe implementation plan.",
    steps: [
      {
        id: "nodes",
        title: "Inventory nodes and credentials",
        detail: "List every trigger, node, credential, webhook, and external dependency.",
        owner: "Ostrand",
        state: "done-with-source",
      },
      {
        id: "contracts",
        title: "Define input/output contracts",
        detail: "Write down payloads, expected responses, and error paths.",
        owner: "Codex",
      },
      {
        id: "hardening",
        title: "Harden retries and observability",
        detail: "Add retry rules, failure alerts, audit logs, and rollback notes.",
        owner: "Claude",
      },
      {
        id: "handoff",
        title: "Package for operations",
        detail: "Hand over the runbook, the evidence, and the maintenance cadence.",
        owner: "Ostrand",
      },
    ],
    nextMove: "Attach the n8n export, then let agents map credentials and failure handling.",
  },
  "import-make": {
    headline: "Turn a Make scenario into a production plan",
    summary:
      "Ostrand will map modules, schedules, webhooks, data transformations, and operational risks in the Make scenario.",
    steps: [
      {
        id: "scenario",
        title: "Import the Make scenario",
        detail:
          "Bring the scenario export, screenshots, the schedule, the connections, and the business process it serves.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "mapping",
        title: "Map modules and data contracts",
        detail: "Cover every source, destination, filter, transformation, and error handler.",
        owner: "Claude",
      },
      {
        id: "risk",
        title: "Audit quota and failure risks",
        detail: "Check rate limits, retries, duplicate writes, auth expiration, and observability.",
        owner: "Codex",
      },
      {
        id: "ops",
        title: "Create the operator runbook",
        detail: "Explain how to test, monitor, recover, and safely change the scenario.",
        owner: "Ostrand",
      },
    ],
    nextMove:
      "Attach the Make scenario details, then ask the crew to turn it into a maintainable runbook.",
  },
  "import-zapier": {
    headline: "Turn a Zapier Zap into a reliable workflow",
    summary:
      "Ostrand will map triggers, actions, filters, connected accounts, test data, and failure recovery for a Zapier workflow.",
    steps: [
      {
        id: "zap",
        title: "Capture the Zap",
        detail:
          "Collect the trigger, action steps, filters, paths, connected apps, and sample payloads.",
        owner: "Operator",
        state: "working",
      },
      {
        id: "review",
        title: "Review assumptions and edge cases",
        detail:
          "Look for missing branches, duplicate events, auth expiration, and silent failures.",
        owner: "Codex",
      },
      {
        id: "tests",
        title: "Create test cases and rollback notes",
        detail:
          "Write down safe test data, expected outputs, and how to recover if the Zap misfires.",
        owner: "Claude",
      },
      {
        id: "evidence",
        title: "Record operational proof",
        detail: "Keep screenshots, run history, and decision notes for the proof record.",
        owner: "Ostrand",
      },
    ],
    nextMove: "Attach the Zap details, then let the crew map edge cases and recovery steps.",
  },
};
