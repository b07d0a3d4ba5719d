/*
 * Checks what the operator typed, then hands `editRegistry` a function that turns the current
 * agent list into the new list, its record and the result. That function runs while the record is
 * locked, on the list as just read, so whatever depends on other entries is decided inside it.
 * Input that can be judged alone is refused earlier, before a lock is taken. A refusal is a thrown
 * error, and since the callback runs before the list is written, throwing there leaves the stored
 * entries as they were.
 */
import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type {
  AgentEditResult,
  AgentEntry,
  AgentRegistryRepairResult,
} from "../../common/agents/agents.js";
import {
  type Judged,
  judgeAgentRole,
  judgeCompanyCount,
  judgeTypedCompany,
} from "../../common/agents/agentVendors.js";
import { isJsonObject } from "../../common/lib/json.js";
import { requireString } from "../../common/lib/signalText.js";
import { compactTimestamp } from "../platform/times.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import {
  AGENT_REGISTRY,
  agentProfileOf,
  bridgeCapabilityForAgent,
  defaultAgentRegistry,
  enrichAgentProfiles,
  normalizeAgentEntry,
  sortAgents,
} from "./agentRegistry.js";
import { editRegistry } from "./recordedEdit.js";

/**
 * The three ways in which the operator can change a board's agent list. Each change is recorded,
 * without the launch command or run command.
 */

/** Adds an agent or replaces its whole entry. */
export async function saveAgentProfile(input: unknown): Promise<AgentEditResult> {
  // Input of the wrong type becomes an empty object, so that reading a member can't fail on null
  // and the checks below see a missing value.
  const request = isJsonObject(input) ? input : {};
  const board = requireBoardPath(request.boardFolderPath, "saveAgentProfile");
  const payload = isJsonObject(request.agent) ? request.agent : {};
  // Called only for its refusal. The returned ids are dropped, and `normalizeAgentEntry` gets the
  // names as they were typed.
  if (payload.modelVendors !== undefined) assertDeclaredModelVendors(payload.modelVendors);
  const entry = normalizeAgentEntry(payload, 0);

  // Every entry with this id is removed before the new one is added, so a save also ends a
  // duplicate. Nothing is merged: a field that the payload leaves out is gone afterwards.
  return editRegistry(AGENT_REGISTRY, board, (agents) => ({
    entries: sortAgents([...agents.filter(({ id }) => id !== entry.id), entry]),
    record: {
      id: `agent-config-${compactTimestamp()}-${entry.id}`,
      type: "agent_config",
      agentId: entry.id,
      agent: entry.name,
      kind: entry.kind,
      hasLaunchCommand: entry.launchCommand !== undefined,
      hasHeadlessExec: entry.headlessExec !== undefined,
      bridgeCapability: bridgeCapabilityForAgent(entry),
      launchCwd: entry.launchCwd,
      role: entry.role,
      modelVendors: entry.modelVendors ?? [],
      at: new Date().toISOString(),
    },
    result: { agent: agentProfileOf(board, entry) },
  }));
}

/** Changes an agent's role or companies, but nothing about how it is started. */
export async function setAgentDeclaration(input: unknown): Promise<AgentEditResult> {
  const request = isJsonObject(input) ? input : {};
  const board = requireBoardPath(request.boardFolderPath, "setAgentDeclaration");
  const agentId = requireString(request.agentId, "agentId");
  const { role, modelVendors } = request;
  // Only undefined means “leave as it is”. Null or an empty list is judged like any other value.
  const change = {
    ...(role !== undefined && { role: accepted(judgeAgentRole(role)) }),
    ...(modelVendors !== undefined && { modelVendors: assertDeclaredModelVendors(modelVendors) }),
  };
  if (Object.keys(change).length === 0) refuse("Nothing to change was given.");

  return editRegistry(AGENT_REGISTRY, board, (agents) => {
    // If there is no match the index is -1, `agents[-1]` is undefined, and the next check refuses.
    const place = agents.findIndex(({ id }) => id === agentId);
    const found = agents[place];
    if (!found) refuse("That agent isn’t in this folder’s agent list.");
    // With the id at places 1 and 3, the first index is 1 and the last is 3, so the edit is
    // refused instead of changing just one of them.
    if (agents.findLastIndex(({ id }) => id === agentId) !== place) {
      refuse(
        "This folder’s agent list has that agent more than once, so Ostrand can’t tell which one to change.",
      );
    }
    // The change is spread last and wins over the stored fields. All other fields, including the
    // launch command, come from the stored entry.
    const entry = normalizeAgentEntry({ ...found, ...change }, place);
    return {
      entries: agents.with(place, entry),
      record: {
        id: `agent-config-${compactTimestamp()}-${entry.id}-${randomBytes(3).toString("hex")}`,
        type: "agent_config",
        change: "declaration",
        agentId: entry.id,
        agent: entry.name,
        kind: entry.kind,
        role: entry.role,
        modelVendors: entry.modelVendors ?? [],
        at: new Date().toISOString(),
      },
      result: { agent: agentProfileOf(board, entry) },
    };
  });
}

/**
 * Restores the launch settings of the built-in agents, and adds those that are missing. A damaged
 * list is replaced only on request, because it contains the operator's own agents.
 */
export async function repairAgentRegistryDefaults(
  boardFolderPath: unknown,
  options: unknown = {},
): Promise<AgentRegistryRepairResult> {
  const board = requireBoardPath(boardFolderPath, "repairAgentRegistryDefaults");
  const defaults = defaultAgentRegistry(board).agents;

  // Only the value `true` allows a replacement. A string such as "true" doesn't.
  const replaceDamaged = isJsonObject(options) && options.replaceDamaged === true;

  return editRegistry(
    AGENT_REGISTRY,
    board,
    (agents, kept) => {
      // Entries without a built-in counterpart pass through as the same object, which the count
      // below relies on.
      const restored = agents.map((entry) => {
        const own = defaults.find(({ id }) => id === entry.id);
        return own ? withDefaultLaunch(entry, own) : entry;
      });
      const missing = defaults.filter(({ id }) => !agents.some((entry) => entry.id === id));
      // Compares by identity: `withDefaultLaunch` returns a new object only for an entry that it
      // repaired. Copying entries without need would count them all as repaired.
      const changed = restored.filter((entry, index) => entry !== agents[index]);
      const repaired = changed.length + missing.length;
      const entries = sortAgents([...restored, ...missing]);
      // Undefined when no file was set aside, and spreading undefined adds no member to the record
      // or the result.
      const damagedFile = kept && { damagedFile: kept };
      return {
        entries,
        record: {
          id: `agent-registry-repair-${compactTimestamp()}`,
          type: "agent_registry_repair",
          repaired,
          ...damagedFile,
          at: new Date().toISOString(),
        },
        result: { agents: enrichAgentProfiles(board, entries, []), repaired, ...damagedFile },
      };
    },
    { replaceDamaged },
  );
}

/** Returns the same object when nothing needs to be repaired. */
function withDefaultLaunch(entry: AgentEntry, own: AgentEntry): AgentEntry {
  const { launchHint, launchCommand, launchCwd } = own;
  // Only the exact name “Claude” is replaced. Any other name is taken as the operator's own.
  const name = entry.id === "claude" && entry.name === "Claude" ? own.name : entry.name;
  const restored = { ...entry, name, launchHint, launchCommand, launchCwd };
  // Stored commands are converted to one line when read, so the comparison uses that form.
  return isDeepStrictEqual(normalizeAgentEntry(restored, 0), entry) ? entry : restored;
}

/** The company ids of a typed list. A name that can't be stored is refused, not left out. */
export function assertDeclaredModelVendors(list: unknown): string[] {
  if (!Array.isArray(list)) return refuse("The list of companies could not be read.");
  // One typed string can name several companies, so each name gives a list and the lists are
  // joined.
  const companies = list.flatMap((name: unknown) =>
    typeof name === "string"
      ? accepted(judgeTypedCompany(name))
      : refuse("One of the company names could not be read."),
  );
  // Duplicates are removed before the count is judged, so naming a company twice uses up one
  // place. The order of first mention is kept.
  return accepted(judgeCompanyCount([...new Set(companies)]));
}

/**
 * Turns a judgement that is returned as a value into the thrown refusal used here.
 */
function accepted<Value>(judged: Judged<Value>): Value {
  return judged.ok ? judged.value : refuse(judged.message);
}

function refuse(reason: string): never {
  throw new Error(`${reason} Nothing was changed.`);
}
