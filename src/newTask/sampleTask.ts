/** An example, offered when there are no tasks yet. */
export const sampleAuditTask = {
  title: "Audit this repository against its own README",
  objective:
    "Read README.md and report every claim the code does not back. Quote the claim and the file. Change nothing.",
} as const;
