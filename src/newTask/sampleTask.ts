import type { NewTaskFields } from "./newTaskInput.js";

/** An example, offered when there are no tasks yet. */
export const sampleAuditTask = {
  title: "Audit this repository against its own README",
  objective:
    "Read README.md and report every claim the code does not back. Quote the claim and the file. Change nothing.",
} as const;

/** The example's text belongs to its title, so it goes with that, unless it was changed. */
export function withoutExampleText(fields: NewTaskFields): NewTaskFields {
  const { title, objective } = sampleAuditTask;
  const isReplaced = !title.startsWith(fields.title) && !fields.title.startsWith(title);
  return isReplaced && fields.objective === objective ? { ...fields, objective: "" } : fields;
}
