import type { Workflow } from "./projectRecord.js";

/** The agents for a new project when the operator names none. */
export const workflowDefaultAgents: Readonly<Record<Workflow, readonly string[]>> = {
  build: ["claude", "codex", "cursor"],
  maintain: ["claude", "codex", "cursor"],
  troubleshoot: ["claude", "codex", "cursor", "copilot"],
  audit: ["claude", "codex", "cursor"],
  "vendor-audit": ["claude", "codex", "cursor"],
  sweep: ["claude", "codex", "cursor"],
  broadcast: ["claude", "codex", "cursor", "copilot"],
  administer: ["claude"],
  evidence: ["claude", "codex"],
  import: ["claude", "codex", "cursor"],
  automation: ["claude", "codex", "cursor"],
  "import-n8n": ["claude", "codex", "cursor"],
  "import-make": ["claude", "codex", "cursor"],
  "import-zapier": ["claude", "codex", "cursor"],
};
