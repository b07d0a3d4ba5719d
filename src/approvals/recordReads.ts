import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { eventChainProblem } from "../board/eventChainProblem.js";

/** The state of the page's reads, for panels that list something from the record. */
export interface RecordReads {
  ops: OpsSnapshot | null;
  readFailed: boolean;
  /** Another board is being loaded. */
  loading: boolean;
}

/** A record that can't be trusted isn't shown. The result says which text to show instead. */
export function recordViewState({
  ops,
  readFailed,
  loading,
}: RecordReads): "reading" | "unreadable" | "changed" | "verified" | "unverified" {
  const problem = eventChainProblem(ops);
  if (loading) return "reading";
  if (readFailed || problem === "unreadable") return "unreadable";
  if (ops?.laneControlIntegrity === "verified") return "verified";
  return problem === "changed" ? "changed" : "unverified";
}
