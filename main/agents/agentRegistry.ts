/*
 * Describes the board's agent list to the shared registry code and derives what other code needs
 * from its entries. Raw values read from the file pass through the normalizer, which replaces or
 * drops what it can't use, so the lookups and profiles work on complete entries. Lookups compare
 * slugs, first with the ids and then with the names. Profiles are computed on request from an
 * entry and the dispatch records, which the caller supplies in the right order. A new board gets
 * its entries from the built-in agent programs instead.
 */
import path from "node:path";
import {
  agentPrograms,
  BRIDGE_CAPABILITIES,
  type BridgeCapability,
  isKnownAgent,
  isManagedRunAgent,
  KNOWN_AGENTS,
} from "../../common/agents/agentPrograms.js";
import {
  AGENT_KINDS,
  type AgentDispatchRecord,
  type AgentEntry,
  type AgentProfile,
} from "../../common/agents/agents.js";
import { cleanRoleText, normalizeModelVendors } from "../../common/agents/agentVendors.js";
import { normalizeHeadlessExecDecl } from "../../common/agents/headlessExec.js";
import { handoffFilenameForAgent, safeAgentSlug } from "../../common/board/lanes.js";
import { isJsonObject, type JsonObject, trimmedText } from "../../common/lib/json.js";
import { withoutLegacyFounder } from "./legacyFounder.js";
import {
  DamagedRegistryError,
  oneLine,
  type RegistryKind,
  readRegistry,
  registryPathOf,
  sortedEntries,
} from "./registryFile.js";
import { canWake, defaultWakeForAgent } from "./wakeCommands.js";

export const AGENT_REGISTRY: RegistryKind<AgentEntry> = {
  name: "agent",
  file: "agents.json",
  list: "agents",
  normalize: normalizeAgentEntry,
  // The folder is passed on because the wake settings of the default agents depend on it. A
  // relative path makes this throw.
  defaults: (boardFolderPath) => defaultAgentRegistry(boardFolderPath).agents,
  select: withoutLegacyFounder,
};

export function agentRegistryPathOf(boardFolderPath: string): string {
  return registryPathOf(AGENT_REGISTRY, boardFolderPath);
}

/**
 * Reads the board's agent list. The first read on a started board creates the file. An invalid file
 * is refused and not changed.
 */
export function readAgentRegistryFile(
  agentRegistryPath: string,
  boardFolderPath: string,
): Promise<AgentEntry[]> {
  return readRegistry(AGENT_REGISTRY, agentRegistryPath, boardFolderPath);
}

/**
 * Returns null on errors, so that callers go by the agent's name alone. If the list is damaged and
 * the agent isn't a known one, it throws.
 */
export async function findAgentRegistryEntry(
  boardFolderPath: string,
  agentNameOrId: string,
): Promise<AgentEntry | null> {
  // Stored ids went through the same slug function, so the two sides can be compared directly. Ids
  // are tried over the whole list before any name, so an entry whose name happens to match can't
  // hide the one that has this id.
  const slug = safeAgentSlug(agentNameOrId);
  try {
    const registryPath = agentRegistryPathOf(boardFolderPath);
    const entries = await readAgentRegistryFile(registryPath, boardFolderPath);
    return (
      entries.find((entry) => entry.id === slug) ??
      entries.find((entry) => safeAgentSlug(entry.name) === slug) ??
      null
    );
  } catch (error) {
    // A known agent can still be described by its built-in program, so null is enough there. For
    // another agent the list is the only source, and null would look as if it simply weren't
    // listed.
    if (error instanceof DamagedRegistryError && !isKnownAgent(slug)) throw error;
    return null;
  }
}

/** The agent's name for texts that the operator reads. Falls back to what was given. */
export async function agentNameOnBoard(boardFolderPath: string, agent: string): Promise<string> {
  // This catch also takes the error that the lookup throws for a damaged list, since a text for
  // the operator should not fail over a name.
  const entry = await findAgentRegistryEntry(boardFolderPath, agent).catch(() => null);
  return entry?.name ?? agent;
}

/**
 * Makes a valid entry from whatever the file contains. `index` is used only to name an entry
 * without a name.
 */
export function normalizeAgentEntry(value: unknown, index: number): AgentEntry {
  // Anything but an object counts as an empty one, so each field takes its default. For example,
  // `null` at index 2 becomes an entry named "Agent 3" of kind "custom", with its id made from
  // that name.
  const raw: JsonObject = isJsonObject(value) ? value : {};
  const name = trimmedText(raw.name) ?? `Agent ${index + 1}`;
  const id = safeAgentSlug(trimmedText(raw.id) ?? name);
  const launchCommand = oneLine(raw.launchCommand);
  const launchCwd = trimmedText(raw.launchCwd);
  const headlessExec = normalizeHeadlessExecDecl(raw.headlessExec);
  // An unknown value becomes undefined and the key is left out, so `bridgeCapabilityForAgent`
  // later falls back to the default for the agent's kind.
  const bridgeCapability = BRIDGE_CAPABILITIES.find((known) => known === raw.bridgeCapability);
  const modelVendors = normalizeModelVendors(raw.modelVendors);
  // Optional keys are added only when they have a value, because `hasManagedRunForAgent` takes a
  // present `headlessExec` as a declared run. Capabilities without usable text are dropped one by
  // one, and the rest keep their order.
  return {
    id,
    name,
    kind: AGENT_KINDS.find((known) => known === raw.kind) ?? "custom",
    role: (typeof raw.role === "string" && cleanRoleText(raw.role)) || "Project contributor",
    description: oneLine(raw.description) ?? "Attached to this Tavrin board.",
    capabilities: Array.isArray(raw.capabilities)
      ? raw.capabilities.flatMap((capability) => oneLine(capability) ?? [])
      : [],
    launchHint:
      oneLine(raw.launchHint) ??
      `Read ${handoffFilenameForAgent(id)} or the newest inbox packet before acting.`,
    ...(launchCommand !== undefined && { launchCommand }),
    ...(launchCwd !== undefined && { launchCwd }),
    ...(headlessExec && { headlessExec }),
    ...(bridgeCapability && { bridgeCapability }),
    ...(modelVendors.length > 0 && { modelVendors }),
  };
}

export function bridgeCapabilityForAgent(
  entry: Pick<AgentEntry, "kind" | "bridgeCapability">,
): BridgeCapability {
  const { kind, bridgeCapability } = entry;
  // The entry's own setting wins over its program's. A kind without a built-in program gets
  // "manual", and the check has to come before the lookup in `agentPrograms`.
  return bridgeCapability ?? (isKnownAgent(kind) ? agentPrograms[kind].bridge : "manual");
}

function hasManagedRunForAgent(entry: Pick<AgentEntry, "kind" | "headlessExec">): boolean {
  return entry.headlessExec !== undefined || isManagedRunAgent(entry.kind);
}

/**
 * The agents as the page shows them. The dispatch records must be sorted newest first. `pending` are
 * those whose agent owes a return.
 */
export function enrichAgentProfiles(
  boardFolderPath: string,
  entries: readonly AgentEntry[],
  recentDispatches: readonly AgentDispatchRecord[],
  pending = recentDispatches,
): AgentProfile[] {
  return entries.map((entry) => agentProfileOf(boardFolderPath, entry, recentDispatches, pending));
}

/**
 * Without `pending`, every recent dispatch of this agent counts as pending. Pass the narrower list
 * where some of them have already been answered.
 */
export function agentProfileOf(
  boardFolderPath: string,
  entry: AgentEntry,
  recentDispatches: readonly AgentDispatchRecord[] = [],
  pending = recentDispatches,
): AgentProfile {
  // The recorded id decides, and the name is used only where the id is missing or empty. A record
  // with the id "codex" and the agent "Claude" therefore belongs to codex alone.
  const isOwn = ({ agentId, agent }: AgentDispatchRecord) =>
    (agentId || (agent && safeAgentSlug(agent))) === entry.id;
  // `find` stops at the first match, which is the latest dispatch only because the records come
  // newest first.
  const lastDispatchAt = recentDispatches.find(isOwn)?.at;
  // The entry is spread first so that the computed fields replace its own. `bridgeCapability` and
  // `modelVendors` are optional in an entry but always present in a profile.
  return {
    ...entry,
    status: "configured",
    inboxPath: path.join(boardFolderPath, "inbox", entry.id),
    handoffPath: path.join(boardFolderPath, "handoffs", handoffFilenameForAgent(entry.id)),
    bridgeCapability: bridgeCapabilityForAgent(entry),
    hasManagedRun: hasManagedRunForAgent(entry),
    canOpen: canWake(entry),
    pendingDispatches: pending.filter(isOwn).length,
    ...(lastDispatchAt !== undefined && { lastDispatchAt }),
    modelVendors: entry.modelVendors ?? [],
  };
}

/** The agent list of a new board. The operator adds people himself. */
export function defaultAgentRegistry(boardFolderPath: string): {
  version: 1;
  agents: AgentEntry[];
} {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("defaultAgentRegistry: boardFolderPath must be absolute");
  }
  return {
    version: 1,
    agents: sortAgents(
      KNOWN_AGENTS.map((id) => {
        const { label, boardEntry } = agentPrograms[id];
        const { role, description, capabilities, launchHint } = boardEntry;
        // Id and kind are the same here, so later lookups by kind find the built-in program. The
        // capabilities are copied, since a change to the entry's list would otherwise reach the
        // shared program data.
        return {
          id,
          name: label,
          kind: id,
          role,
          description,
          capabilities: [...capabilities],
          launchHint,
          ...defaultWakeForAgent(id, boardFolderPath),
        };
      }),
    ),
  };
}

/** Sorts a board's agent list. */
export function sortAgents(agents: readonly AgentEntry[]): AgentEntry[] {
  return sortedEntries(agents, ["codex", "claude", "cursor"]);
}
