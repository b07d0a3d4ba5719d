import path from "node:path";
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import type { PreparedWorkspace } from "../../verify/agentBridge.js";
import { noteOfCheckout, pinnedCheckout, readCheckout } from "../../verify/checkoutSettings.js";
import type { DispatchPin } from "../../verify/dispatchPin.js";
import { readConfigHashes } from "../../verify/examPin.js";
import { pinnedExam } from "../acceptance/pinnedDispatch.js";

/**
 * The pin that binds a start, from the one that was taken of the copy as it is. An agent may have
 * changed the exam there, and starting the task again must not approve that: an exam file counts as
 * found only when the operator's own repository has the same, and otherwise stays as it was pinned.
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
  const own = await readConfigHashes(repo).catch(() => undefined);
  const bound = (file: "verifyConfig" | "policyConfig") =>
    own?.[file].sha256 === found[file].sha256 ? found[file] : exam[file];
  return {
    ...found,
    verifyConfig: bound("verifyConfig"),
    policyConfig: bound("policyConfig"),
    checkout,
  };
}

/** The pin of the newest start in a copy. A record that doesn't verify gives none, and no start. */
async function lastPin(
  eventPath: string,
  taskId: string,
  workspace: string,
): Promise<JsonObject | undefined> {
  const { valid, anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  if (!valid || !anchorValid) return undefined;
  for (const { type, taskId: task, pin } of chained.toReversed()) {
    if (type !== "dispatch" || task !== taskId || !isJsonObject(pin)) continue;
    const { sandboxWorkspace } = pin;
    if (typeof sandboxWorkspace === "string" && path.resolve(sandboxWorkspace) === workspace) {
      return pin;
    }
  }
  return undefined;
}
