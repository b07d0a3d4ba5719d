import type { CheckInputsStatus } from "../verify/checkInputs.js";
import type { PolicyOutcome } from "../verify/scopePolicy.js";
import type { VerifyOutcome } from "../verify/verification.js";
import type { PinStatus } from "./opsSnapshot.js";

/** Whether returned work was judged by the exam that was fixed at its dispatch. */
export interface ExamPinGrade {
  status: PinStatus;
  /** What is wrong with the exam. Empty only when it is intact. */
  details: string[];
  /** The dispatch that fixed the exam, if there is one. */
  dispatchId?: string;
}

/**
 * One of the details. The operator changed the exam himself, and his next dispatch fixes it as it is
 * now.
 */
export const SAME_AS_OPERATORS =
  "your repository has the same files, so they count once you send the task to its agent again";

/** The operator's request to verify a task's work in one copy. */
export interface PacketVerificationRequest {
  boardFolderPath: string;
  /** The path of the packet. */
  filePath: string;
  taskId: string;
  workspacePath: string;
}

export interface PacketVerification extends VerifyOutcome {
  checkInputs: CheckInputsStatus;
  policy: PolicyOutcome;
  configPin: ExamPinGrade;
  filePath: string;
  /** SHA-256 of the packet's text after the verification. */
  hash: string;
  /**
   * False when the record can't be trusted at the moment, so that nothing was written to the
   * packet.
   */
  signalAppended: boolean;
  warning?: string;
}
