/**
 * Holds a label for each verdict and derives the verdict type from them.
 */
export const refereeVerdictLabels = {
  contradicted: "Conflicts with evidence",
  not_established: "Not established",
  could_not_check: "Couldn't check",
} as const;

export type RefereeVerdict = keyof typeof refereeVerdictLabels;
