/** Texts for a list of runs that couldn't be read. The error page uses them too. */
export const runListTexts = {
  headline: "Couldn't list your agent runs",
  changed: "One may be going that isn't shown here. Nothing was changed",
  notAList: (answer: unknown) => `The run list came back as ${kindOf(answer)}, not a list.`,
  recordsUnreadable: (unreadable: number, total: number) =>
    total === 1
      ? "The one run record in the list could not be read."
      : `${unreadable} of ${total} run records in the list could not be read.`,
} as const;

function kindOf(value: unknown): string {
  if (value === null) return "null";
  if (value === undefined) return "nothing";
  return typeof value === "object" ? "an object" : `a ${typeof value}`;
}
