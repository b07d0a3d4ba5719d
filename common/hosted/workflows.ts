/** The kinds of project. */
export const WORKFLOWS = [
  "build",
  "maintain",
  "troubleshoot",
  "audit",
  "vendor-audit",
  "sweep",
  "broadcast",
  "administer",
  "evidence",
  "import",
  "automation",
  "import-n8n",
  "import-make",
  "import-zapier",
] as const;
/**
 * Derived from the list, so a kind added or removed there changes this type too.
 */
export type Workflow = (typeof WORKFLOWS)[number];
