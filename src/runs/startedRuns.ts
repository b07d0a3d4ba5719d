import { agentKindOf } from "../agents/agentNames.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { firstRunMark } from "../analytics/installation.js";
import { recordUsageEvent } from "../analytics/usageStore.js";

/** Sends the usage event for a run that the operator started on this page. */
export function countStartedRun(agent: { id: string; kind?: string }, sandboxed: boolean): void {
  const agentKind = agentKindOf(agent);
  recordUsageEvent(analyticsEvents.runStarted({ agentKind, sandboxed, ...firstRunMark() }));
}
