import type { GuardActivityRow } from "../../common/board/opsSnapshot.js";

/** What the command guard did about one command. */
export function guardDecisionLabel({
  decision,
  unasked,
}: Pick<GuardActivityRow, "decision" | "unasked">): string {
  if (decision === "ask") return "Asked for approval";
  return unasked ? "Denied, with nobody to ask" : "Denied";
}
