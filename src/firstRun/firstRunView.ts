import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import { isKindred, normalizeId } from "../agents/agentSignIn.js";
import { knownAgentList } from "../agents/knownAgents.js";

/** An agent program as shown on the first screen. */
interface ConnectionBadge {
  id: KnownAgent;
  label: string;
  connected: boolean;
  /** Null if nobody has searched for it. */
  detected: boolean | null;
  badge: "ready" | "found" | "not-installed" | "connect";
}

export function agentConnectionBadges({
  connectedAgentIds,
  detectedAgentIds,
}: {
  connectedAgentIds?: readonly string[] | null;
  /** Absent if nobody has searched. Null if the search found none. */
  detectedAgentIds?: readonly string[] | null;
}): ConnectionBadge[] {
  return knownAgentList.map(({ id, label }) => {
    const connected = names(connectedAgentIds, id);
    const detected = detectedAgentIds === undefined ? null : names(detectedAgentIds, id);
    const badge =
      detected === false ? "not-installed" : connected ? "ready" : detected ? "found" : "connect";
    return { id, label, connected, detected, badge };
  });
}

function names(ids: readonly string[] | null | undefined, agent: KnownAgent): boolean {
  return (ids ?? []).some((id) => isKindred(normalizeId(id), agent));
}
