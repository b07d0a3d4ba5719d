export const refereeVerdictLabels = {
  contradicted: "Conflicts with evidence",
  not_established: "Not established",
  could_not_check: "Couldn't check",
} as const;

export type RefereeVerdict = keyof typeof refereeVerdictLabels;

/** How the record tells a check that the operator ran by hand. */
export const operatorCheckPrefix = "Operator-requested check.";
