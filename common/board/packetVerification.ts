import type { CheckInputsStatus } from "../verify/checkInputs.js";
import type { PolicyOutcome } from "../verify/scopePolicy.js";
import type { VerifyOutcome } from "../verify/verification.js";
import type { PinStatus } from "./opsSnapshot.js";

/** Whether returned work was judged by the exam that was fixed when the task was handed out. */
export interface ExamPinGrade {
  status: PinStatus;
  /** Empty only when the exam is intact. */
  details: string[];
  /** The dispatch that pinned the exam, when there is one. */
  dispatchId?: string;
}

/** What the operator asks for: this task's work, in this copy. */
export interface PacketVerificationRequest {
  boardFolderPath: string;
  /** The packet. */
  filePath: string;
  taskId: string;
  workspacePath: string;
}

export interface PacketVerification extends VerifyOutcome {
  checkInputs: CheckInputsStatus;
  policy: PolicyOutcome;
  configPin: ExamPinGrade;
  filePath: string;
  /** SHA-256 of the packet's text as it now stands. */
  hash: string;
  /** False: the record can't be trusted right now, so nothing was written. */
  signalAppended: boolean;
  warning?: string;
}
