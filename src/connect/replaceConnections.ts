/*
 * Sends the tools that need a replace through the connect call again with `force`, then merges the
 * answer into the report on screen or words the failure.
 */
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import {
  mergeReplaceReport,
  replaceableAgents,
  replaceFailureText,
  unfinishedReplaceText,
} from "./provisionView.js";

type ReplaceOutcome = { ok: true; report: ProvisionReport } | { ok: false; message: string };

/** Connects the tools that are still connected to another record to this one. */
export async function replaceExistingConnections(
  bridge: Pick<TavrinBridge, "provisionAgents">,
  shown: ProvisionReport,
): Promise<ReplaceOutcome> {
  const targets = replaceableAgents(shown);
  // With nothing to replace, no call is made and the report comes back unchanged as a success.
  if (targets.length === 0) return { ok: true, report: shown };
  try {
    const report = await bridge.provisionAgents({ targets, force: true });
    // A call can return and still name no tool, which counts as a failure.
    return report.perAgent.length === 0
      ? { ok: false, message: replaceFailureText(report) }
      : { ok: true, report: mergeReplaceReport(shown, report) };
  } catch (error) {
    return { ok: false, message: unfinishedReplaceText(error) };
  }
}
