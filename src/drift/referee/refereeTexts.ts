export const refereeVerdictLabels = {
  contradicted: "Conflicts with evidence",
  not_established: "Not established",
  could_not_check: "Couldn't check",
} as const;

export type RefereeVerdict = keyof typeof refereeVerdictLabels;

/** Marks checks in the record that the operator started. */
export const operatorCheckPrefix = "Operator-requested check.";
