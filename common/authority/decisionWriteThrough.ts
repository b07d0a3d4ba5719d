/** A decision of the operator on its way to the hosted service's ledger. */
export interface DecisionWriteThroughRequest {
  cvProjectId: string;
  cvProjectTitle: string;
  decisionText: string;
  /** The directions that weren't chosen. */
  alternatives?: string[];
  /** Where anybody can check the decision's signed record. */
  wendrelVerifyUrl?: string;
}

/** The decision stands on this machine, whatever the answer is. */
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
      /** The reason again, as all hosted calls have it. */
      error: string;
      status?: number;
      message: string;
    };

/** What the service's own rules made of it. */
export interface LedgerDecision {
  decisionId: string | null;
  policyName: string | null;
  ruleId: string | null;
  rationale: string | null;
  eventId: string | null;
  allowed: boolean;
}
