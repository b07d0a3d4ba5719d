export const commandPaletteTexts = {
  placeholder: "Search commands, tasks, and actions…",
  empty: "No commands found.",
  newTask: {
    label: "New task",
    hint: "What should the agent do, which agent, which repository",
    keywords: "new task create start agent",
  },
  newTaskHintInBrowser: "Describe the work and attach the code",
  /** `kind` is the task's workflow, or its id on the board. */
  openTaskHint: (kind: string) => `Open task · ${kind}`,
  openTaskKeywords: (kind: string) => `task open recent ${kind}`,
} as const;
