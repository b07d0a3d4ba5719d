/** A decision of the operator that is also written to the hosted service's ledger. */
export interface DecisionWriteThroughRequest {
  cvProjectId: string;
  cvProjectTitle: string;
  decisionText: string;
  /** The options that weren't chosen. */
  alternatives?: string[];
  /** The address at which anybody can check the signed record of the decision. */
  wendrelVerifyUrl?: string;
}

/** Either way the decision has been saved on this machine. */
export type DecisionWriteThroughResult =
  | {
      ok: true;
      tavrinProjectId: string;
      memberId: string;
      taskId: string;
      taskNumber: string;
      decision: LedgerDecision;
    }
  | {
      ok: false;
      reason: string;
      /** The same text as the reason; all hosted calls have this member. */
      error: string;
      status?: number;
      message: string;
    };

/** How the service's own rules judged the decision. */
export interface LedgerDecision {
  decisionId: string | null;
  policyName: string | null;
  ruleId: string | null;
  rationale: string | null;
  eventId: string | null;
  allowed: boolean;
}
