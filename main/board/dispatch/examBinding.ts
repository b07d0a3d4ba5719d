import path from "node:path";
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import type { PreparedWorkspace } from "../../copies/agentBridge.js";
import { noteOfCheckout, pinnedCheckout, readCheckout } from "../../copies/checkoutSettings.js";
import type { DispatchPin, ExamConfigHashes } from "../../copies/dispatchPin.js";
import { examOf } from "../../copies/examFiles.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { examFilesOf, isSameExam, readConfigHashes } from "../../verify/inputs/examPin.js";
import { pinnedExam } from "../acceptance/pinnedDispatch.js";

/**
 * The exam that a new dispatch fixes, given the one found in the copy. An agent may have changed
 * the exam files there, and dispatching the task again must not approve that. A changed file is
 * accepted only if the operator's own repository has the same version; otherwise the earlier one
 * stays in force.
 */
export async function bindPin(
  found: DispatchPin,
  boardFolderPath: string,
  taskId: string,
  { repo, created }: Pick<PreparedWorkspace, "repo" | "created">,
): Promise<DispatchPin> {
  const last = await lastPin(eventPathOf(boardFolderPath), taskId, found.sandboxWorkspace);
  const known = created ? null : pinnedCheckout(last?.checkout);
  const checkout = known ?? noteOfCheckout(await readCheckout(found.sandboxWorkspace));
  const exam = last && pinnedExam(last);
  if (!exam) return { ...found, checkout };
  const isOperators = await operatorsFiles(found, repo).catch(() => () => false);
  const bound = (file: keyof ExamConfigHashes) => (isOperators(file) ? found[file] : exam[file]);
  return {
    ...found,
    verifyConfig: bound("verifyConfig"),
    policyConfig: bound("policyConfig"),
    checkout,
  };
}

/** Tells which exam files of the copy are those of the operator's repository. */
async function operatorsFiles(
  found: DispatchPin,
  repo: string,
): Promise<(file: keyof ExamConfigHashes) => boolean> {
  const exam = examOf(found.sandboxWorkspace);
  const now = await readConfigHashes(exam);
  const isOwn = await examFilesOf(repo, exam);
  // The agent may have changed the file since its hash was taken.
  return (file) => isSameExam(now[file], found[file]) && isOwn(file);
}

/**
 * What the newest dispatch into a copy recorded. Undefined when the record doesn't verify; such a
 * dispatch is refused elsewhere.
 */
async function lastPin(
  eventPath: string,
  taskId: string,
  workspace: string,
): Promise<JsonObject | undefined> {
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  if (!anchorValid) return undefined;
  for (const { type, taskId: task, pin } of chained.toReversed()) {
    if (type !== "dispatch" || task !== taskId || !isJsonObject(pin)) continue;
    const { sandboxWorkspace } = pin;
    if (typeof sandboxWorkspace === "string" && path.resolve(sandboxWorkspace) === workspace) {
      return pin;
    }
  }
  return undefined;
}
