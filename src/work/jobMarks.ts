/*
 * Gives each card state its mark; the Record type demands an entry for every state.
 */
import type { MarkState } from "../components/ui/Mark.js";
import type { JobCardState } from "../lanes/ledger/jobState.js";

export const jobMarks: Readonly<Record<JobCardState, MarkState>> = {
  "needs-you": "yours",
  working: "working",
  queued: "waiting",
  proven: "done",
  "accepted-override": "override",
  parked: "parked",
};
