import path from "node:path";
import {
  ACCESS_KINDS,
  type AccessEntry,
  type AccessProfile,
  type SaveAccessProfileResult,
} from "../../common/agents/access.js";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { isJsonObject, type JsonObject, trimmedText } from "../../common/lib/json.js";
import { compactTimestamp } from "../platform/times.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import { editRegistry } from "./recordedEdit.js";
import { oneLine, type RegistryKind, readRegistry, sortedEntries } from "./registryFile.js";

const ACCESS_REGISTRY: RegistryKind<AccessEntry> = {
  name: "access",
  file: "access.json",
  list: "entries",
  normalize: normalizeAccessEntry,
  defaults: (boardFolderPath) => defaultAccessRegistry(boardFolderPath).entries,
};

/**
 * Reads the list of places, tools and rules that the board's agents share. The first read creates
 * the file.
 */
export function readAccessRegistryFile(
  accessRegistryPath: string,
  boardFolderPath: string,
): Promise<AccessEntry[]> {
  return readRegistry(ACCESS_REGISTRY, accessRegistryPath, boardFolderPath);
}

export function enrichAccessProfiles(entries: readonly AccessEntry[]): AccessProfile[] {
  return entries.map((entry) => ({ ...entry }));
}

/** Adds or replaces an entry. Its path and command aren't put on the record. */
export async function saveAccessProfile(input: unknown): Promise<SaveAccessProfileResult> {
  const request = isJsonObject(input) ? input : {};
  const board = requireBoardPath(request.boardFolderPath, "saveAccessProfile");
  const entry = normalizeAccessEntry(request.entry, 0);

  return editRegistry(ACCESS_REGISTRY, board, (entries) => ({
    entries: sortedEntries([...entries.filter(({ id }) => id !== entry.id), entry], FIRST_IDS),
    record: {
      id: `access-config-${compactTimestamp()}-${entry.id}`,
      type: "access_config",
      accessId: entry.id,
      access: entry.name,
      kind: entry.kind,
      hasPath: entry.path !== undefined,
      hasCommand: entry.command !== undefined,
      owner: entry.owner,
      at: new Date().toISOString(),
    },
    result: { entry: { ...entry } },
  }));
}

const FIRST_IDS = [
  "board-root",
  "task-queue",
  "agent-inboxes",
  "agent-handoffs",
  "operations-log",
  "git-workspace",
  "cloud-run-gcloud",
  "screenshots",
  "secrets-policy",
] as const;

function normalizeAccessEntry(value: unknown, index: number): AccessEntry {
  const raw: JsonObject = isJsonObject(value) ? value : {};
  const name = trimmedText(raw.name) ?? `Access item ${index + 1}`;
  const optional = {
    path: trimmedText(raw.path),
    command: oneLine(raw.command),
    notes: oneLine(raw.notes),
    owner: oneLine(raw.owner),
  };
  return {
    id: safeAgentSlug(trimmedText(raw.id) ?? name),
    name,
    kind: ACCESS_KINDS.find((kind) => kind === raw.kind) ?? "custom",
    status: oneLine(raw.status) ?? "Configured",
    description: oneLine(raw.description) ?? "Shared project access reference.",
    ...Object.fromEntries(Object.entries(optional).filter(([, text]) => text !== undefined)),
  };
}

export function defaultAccessRegistry(boardFolderPath: string): {
  version: 1;
  entries: AccessEntry[];
} {
  const queue = path.join(boardFolderPath, "queue");
  return {
    version: 1,
    entries: [
      {
        id: "board-root",
        name: "Board root",
        kind: "board",
        status: "Shared source",
        description:
          "Filesystem contract all agents read before acting. Keep packets, handoffs, and evidence anchored here.",
        path: boardFolderPath,
        owner: "operator",
      },
      {
        id: "task-queue",
        name: "Task queue",
        kind: "board",
        status: "Packet inbox",
        description:
          "TASK-*.md packets are durable work contracts. Agents should execute from disk, not chat memory.",
        path: queue,
        command: `Get-ChildItem -Path "${queue}" -Filter TASK-*.md | Sort-Object Name`,
        owner: "operator",
      },
      {
        id: "agent-inboxes",
        name: "Agent inboxes",
        kind: "board",
        status: "Loop live",
        description:
          "Sending writes timestamped briefs into inbox/<agent>/ and updates compatibility handoffs.",
        path: path.join(boardFolderPath, "inbox"),
        owner: "tavrin",
      },
      {
        id: "agent-handoffs",
        name: "Agent handoffs",
        kind: "board",
        status: "Compatibility layer",
        description:
          "FOR-AGENT-NOW files support current Codex, Claude, and Cursor workflows until native adapters mature.",
        path: path.join(boardFolderPath, "handoffs"),
        owner: "tavrin",
      },
      {
        id: "operations-log",
        name: "Operations log",
        kind: "evidence",
        status: "Append-only local evidence",
        description:
          "Sent packets, bridge opens, agent returns, and configuration changes are recorded here.",
        path: path.join(boardFolderPath, ".tavrin", "events.jsonl"),
        owner: "tavrin",
      },
      {
        id: "cloud-run-gcloud",
        name: "Cloud Run / gcloud",
        kind: "cloud",
        status: "Operator profile",
        description:
          "Keep gcloud auth in the Windows user profile. Use approved packets for diagnostics and deploy checks.",
        command:
          'gcloud run services describe orvel-api --region us-east4 --format "value(status.latestReadyRevisionName)"',
        notes: "Do not store service-account keys or refresh tokens in Tavrin.",
        owner: "operator",
      },
      {
        id: "screenshots",
        name: "Screenshots and visual proof",
        kind: "evidence",
        status: "Shared proof folder",
        description:
          "Store screenshots here so every agent can cite the same UI evidence in reports and packet reviews.",
        path: path.join(boardFolderPath, "artifacts", "screenshots"),
        owner: "operator",
      },
      {
        id: "secrets-policy",
        name: "Secrets and tokens",
        kind: "auth",
        status: "Do not store raw secrets",
        description:
          "Record which profile or capability was used, then log the result. Shared plaintext auth is out of bounds.",
        command: "gcloud auth list; git credential-manager diagnose",
        notes:
          "JWTs, API keys, private keys, and passwords must stay in provider vaults or the operator profile.",
        owner: "operator",
      },
    ],
  };
}
