import { sendAct } from "../lib/sendAct.js";
import {
  mayStart,
  type StartBridge,
  type StartPermit,
  type StartQuestion,
  type StartStep,
} from "./mayStart.js";
import { folderOf } from "./startPlace.js";
import { refusalOfFailure, type StartRefusal } from "./startRefusal.js";

type StartOutcome<Answer, Step extends StartStep> =
  { kind: "done"; answer: Answer; warning?: string; permit: StartPermit<Step> } | StartFailure;

export type StartFailure =
  /** Nothing was written. Without a refusal, the operator changed his mind. */
  | { kind: "refused"; refusal: StartRefusal | null }
  /** It failed on the way, so something may have been written. */
  | { kind: "uncertain"; message: string };

/** Asks whether a step may be taken, and takes it. Never throws. */
export async function attemptStart<Answer, Step extends StartStep>(
  bridge: StartBridge,
  question: StartQuestion<Step>,
  start: (permit: StartPermit<Step>) => Promise<Answer>,
): Promise<StartOutcome<Answer, Step>> {
  const may = await mayStart(bridge, question);
  if (!may.ok) return { kind: "refused", refusal: may.refusal };
  const { permit } = may;
  const outcome = await sendAct(() => start(permit));
  if (outcome.kind === "done") return { ...outcome, permit };
  const refusal = refusalOfFailure(outcome, folderOf(permit.place), permit.choose);
  return refusal ? { kind: "refused", refusal } : { kind: "uncertain", message: outcome.message };
}
