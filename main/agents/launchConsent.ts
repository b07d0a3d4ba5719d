import { mkdir } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, type JsonObject, parseJson, prettyJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { sha256 } from "../platform/sha256.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";

/**
 * Stores which commands the operator approved. The file lies in the user's data folder and never on
 * a board, where agents could edit it, and only the main process chooses its place. Launch commands,
 * run commands and the answers about a repository's settings share the file, each with its own
 * scope.
 */

/**
 * Empty until the main process sets the folder. Until then nothing is approved and nothing can be.
 */
let consentStore = "";

export function setRunConsentStorePath(folder: string): void {
  consentStore = folder;
}

export function runConsentStore(): string {
  return consentStore;
}

interface LaunchConsentRecord {
  /** The scope of the approval. In files of earlier versions, the agent's id. */
  agentId: string;
  commandPreview: string;
  approvedAt: string;
}

/** How much of a command is stored with its approval and shown at first. */
const PREVIEW_LENGTH = 200;

export function commandPreviewOf(template: string): string {
  return template.slice(0, PREVIEW_LENGTH);
}

/** Also serves as the fingerprint that the operator's approval refers to. */
export function launchConsentKey(scope: string, template: string): string {
  return sha256(`${scope}\n${template}`);
}

/** Never rejects. Without a readable store, nothing counts as approved. */
export async function isLaunchCommandApproved(
  storeFolder: string,
  scope: string,
  template: string,
): Promise<boolean> {
  if (!storeFolder) return false;
  const approvals = await readApprovals(storeFolder);
  return approvals.has(launchConsentKey(scope, template));
}

export function approveLaunchCommand(
  storeFolder: string,
  scope: string,
  template: string,
): Promise<LaunchConsentRecord> {
  return changes.run(path.resolve(storeFolder), async () => {
    const approvals = await readApprovals(storeFolder);
    const record = {
      agentId: scope,
      commandPreview: commandPreviewOf(template),
      approvedAt: new Date().toISOString(),
    };
    approvals.set(launchConsentKey(scope, template), record);
    await writeApprovals(storeFolder, approvals);
    return record;
  });
}

/** False when there was nothing to revoke. */
export function revokeLaunchCommand(
  storeFolder: string,
  scope: string,
  template: string,
): Promise<boolean> {
  return changes.run(path.resolve(storeFolder), async () => {
    const approvals = await readApprovals(storeFolder);
    if (!approvals.delete(launchConsentKey(scope, template))) return false;
    await writeApprovals(storeFolder, approvals);
    return true;
  });
}

/** Prevents simultaneous changes, of which one would be lost. */
const changes = createKeyedQueue();

type Approvals = Map<string, JsonObject[string]>;

async function readApprovals(storeFolder: string): Promise<Approvals> {
  const text = await readRegularFile(storePath(storeFolder), "utf8").catch(() => "");
  const store = parseJson(text);
  const approvals = isJsonObject(store) ? store.approvals : undefined;
  return new Map(isJsonObject(approvals) ? Object.entries(approvals) : []);
}

async function writeApprovals(storeFolder: string, approvals: Approvals): Promise<void> {
  await mkdir(storeFolder, { recursive: true });
  const store = { version: 1, approvals: Object.fromEntries(approvals) };
  await writeFileAtomic(storePath(storeFolder), prettyJson(store));
}

function storePath(storeFolder: string): string {
  return path.join(storeFolder, "launch-consent.json");
}
