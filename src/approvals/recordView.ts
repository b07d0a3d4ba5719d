import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { eventChainProblem } from "../lanes/eventChainProblem.js";

/** What the page was told of the board when it asked for a list that the record holds. */
export interface RecordReads {
  ops: OpsSnapshot | null;
  readFailed: boolean;
  /** Another board is being read. */
  loading: boolean;
}

/** Nothing is shown from a record that can't be trusted, and each reason is another one. */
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
