export const commandPaletteTexts = {
  placeholder: "Search commands, tasks, and actions…",
  empty: "No commands found.",
  newTask: {
    label: "New task",
    hint: "What should the agent do, which agent, which repository · Ctrl+N",
    keywords: "new task create start agent",
  },
  /** Of which workflow it is, or its id on the board. */
  openTaskHint: (kind: string) => `Open task · ${kind}`,
  openTaskKeywords: (kind: string) => `task open recent ${kind}`,
} as const;
