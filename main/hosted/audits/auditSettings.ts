/**
 * Two settings files of this user: whether automatic audits are allowed, and who is notified of
 * them.
 */
import path from "node:path";
import {
  isJsonObject,
  type JsonValue,
  membersOf,
  parseJson,
  textOfJson,
  textOrAbsent,
} from "../../../common/lib/json.js";
import { readBytes, writeFileAtomic } from "../../platform/wholeFiles.js";
import type { WebhookConfig } from "./automationWebhooks.js";

/**
 * Entries beyond this number are ignored, with a warning.
 */
const MAX_CONFIGURED_WEBHOOKS = 32;

/** False unless the operator switched it on. Also false when the file is damaged. */
export async function readAutoAuditEnabled(dataFolder: string): Promise<boolean> {
  // Only the JSON value `true` switches audits on; the text "true" or the number 1 doesn't.
  return membersOf(await readJson(switchFile(dataFolder))).enabled === true;
}

export async function writeAutoAuditEnabled(dataFolder: string, enabled: boolean): Promise<void> {
  const content = { enabled, updatedAt: new Date().toISOString() };
  // Unlike a failed read, a failed write reaches the caller, who would otherwise believe that the
  // switch was changed.
  await writeFileAtomic(switchFile(dataFolder), JSON.stringify(content, null, 2));
}

function switchFile(dataFolder: string): string {
  return path.join(dataFolder, "autoAuditEnabled.json");
}

/** The operator edits this list by hand. Incomplete entries are left out. */
export async function readWebhookConfigs(dataFolder: string): Promise<WebhookConfig[]> {
  const file = path.join(dataFolder, "automationWebhooks.json");
  const entries = await readJson(file);
  if (!Array.isArray(entries)) return [];
  if (entries.length > MAX_CONFIGURED_WEBHOOKS) {
    console.warn(
      `[automation] ${file} declares ${entries.length} webhooks; only the first ${MAX_CONFIGURED_WEBHOOKS} are used. The rest will never receive events.`,
    );
  }
  // The list is cut before incomplete entries are dropped, so these take up places too. Of 40
  // entries whose first 10 are incomplete, 22 are used.
  return entries.slice(0, MAX_CONFIGURED_WEBHOOKS).flatMap(webhookOf);
}

/**
 * Gives a list of one or none, so that `flatMap` drops what is incomplete. The name and the two
 * times may be missing. A webhook with `enabled` set to false is still returned, and the caller
 * has to look at that field.
 */
function webhookOf(entry: JsonValue): WebhookConfig[] {
  if (!isJsonObject(entry)) return [];
  const { id, url, signingSecret, enabled, events } = entry;
  if (typeof id !== "string" || typeof url !== "string") return [];
  if (typeof signingSecret !== "string" || typeof enabled !== "boolean") return [];
  if (!Array.isArray(events)) return [];
  return [
    {
      id,
      name: textOrAbsent(entry.name),
      url,
      signingSecret,
      enabled,
      events: events.map(textOfJson),
      createdAt: textOrAbsent(entry.createdAt),
      updatedAt: textOrAbsent(entry.updatedAt),
    },
  ];
}

/**
 * A missing file, an unreadable one and invalid JSON all give undefined, which the readers above
 * turn into "off" or an empty list.
 */
async function readJson(file: string): Promise<JsonValue | undefined> {
  const bytes = await readBytes(file).catch(() => undefined);
  return bytes && parseJson(bytes.toString("utf8"));
}
