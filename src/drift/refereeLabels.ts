/** What a referee or the text check may find about a recorded decision. */
export const refereeLabelTexts = {
  supported: "Supported",
  conflicts: "Conflicts with evidence",
  /** Only the text check says so. */
  may_conflict: "May conflict",
  not_established: "Not established",
} as const;

export type RefereeLabel = keyof typeof refereeLabelTexts;

export function refereeLabelCounts(
  findings: readonly { label: string }[],
): Readonly<Record<RefereeLabel, number>> {
  const count = (wanted: RefereeLabel) => findings.filter(({ label }) => label === wanted).length;
  return {
    supported: count("supported"),
    conflicts: count("conflicts"),
    may_conflict: count("may_conflict"),
    not_established: count("not_established"),
  };
}
