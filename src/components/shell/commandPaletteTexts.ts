import type { Workflow } from "../../task/project/projectRecord.js";

export const commandPaletteTexts = {
  placeholder: "Search commands, tasks, and actions…",
  empty: "No commands found.",
  newTask: {
    label: "New task",
    hint: "What should the agent do, which agent, which repository · Ctrl+N",
    keywords: "new task create start agent",
  },
  openTaskHint: (workflow: Workflow) => `Open task · ${workflow}`,
  openTaskKeywords: (workflow: Workflow) => `task open recent ${workflow}`,
} as const;
