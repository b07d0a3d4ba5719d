/**
 * The operator's own API keys for model providers, in one sealed file. The page sends them once.
 * They are never returned to the page or sent to the hosted service.
 */
import { join } from "node:path";
import {
  BYO_PROVIDERS,
  type ByoProvider,
  type CredentialWriteOutcome,
  type ProviderKeys,
  type ProviderKeysDescription,
} from "../../common/account/account.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, parseJson, trimmedText } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import type { Secrets } from "../platform/desktop.js";
import {
  readSealed,
  removeOwnFile,
  type SealedContent,
  STORE_UNAVAILABLE_MESSAGE,
  writeSealed,
} from "./sealedFiles.js";

export interface ProviderKeysPlace {
  dataFolder: string;
  secrets: Secrets;
}

const KEYS_FILENAME = "operator-provider-keys.bin";

/** Each write stores all keys again, so writes run one at a time. */
const writes = createKeyedQueue();

/** An empty key removes the stored one. */
export async function setProviderKey(
  place: ProviderKeysPlace,
  rawProvider: unknown,
  rawKey: unknown,
): Promise<CredentialWriteOutcome> {
  const provider = BYO_PROVIDERS.find((known) => known === rawProvider);
  if (!provider) {
    const message = `Unknown provider. Expected one of: ${BYO_PROVIDERS.join(", ")}.`;
    return { ok: false, reason: "invalid_input", message };
  }
  if (typeof rawKey !== "string") {
    return { ok: false, reason: "invalid_input", message: "Key must be a string." };
  }
  const key = rawKey.trim();
  const file = join(place.dataFolder, KEYS_FILENAME);
  const look = place.secrets.available({ anew: true });
  return writes.run(file, async () => {
    const isAvailable = await look;
    const content = await readSealed(file, place.secrets);
    // The file contains the other keys too, so it must not be replaced while it can't be read.
    if (content.state === "out_of_reach") {
      return { ok: false, reason: content.reason, message: content.message };
    }
    if (key && !isAvailable) {
      return { ok: false, reason: "unavailable", message: STORE_UNAVAILABLE_MESSAGE };
    }
    const { [provider]: _replaced, ...others } = keysOf(content);
    try {
      await writeKeyMap(file, key ? { ...others, [provider]: key } : others, place.secrets);
      return { ok: true, cleared: !key };
    } catch (error) {
      return { ok: false, reason: "write_failed", message: errorMessageOf(error) };
    }
  });
}

export async function describeProviderKeys(
  place: ProviderKeysPlace,
): Promise<ProviderKeysDescription> {
  const keys = await getProviderKeys(place);
  const isConfigured = (provider: ByoProvider) => keys[provider] !== undefined;
  return {
    configured: {
      anthropic: isConfigured("anthropic"),
      openai: isConfigured("openai"),
      google: isConfigured("google"),
      kimi: isConfigured("kimi"),
    },
    storeAvailable: await place.secrets.available(),
  };
}

/** For calls to the providers themselves. The page must have no access to this. */
export async function getProviderKeys(place: ProviderKeysPlace): Promise<ProviderKeys> {
  const content = await readSealed(join(place.dataFolder, KEYS_FILENAME), place.secrets);
  if (content.state === "damaged" || content.state === "out_of_reach") {
    console.error("[operatorProviderKeys] read failed:", content.state);
  }
  return keysOf(content);
}

function keysOf(content: SealedContent): ProviderKeys {
  const map = content.state === "read" ? parseJson(content.text) : undefined;
  if (!isJsonObject(map)) return {};
  const stored = BYO_PROVIDERS.map((provider) => [provider, trimmedText(map[provider])] as const);
  return Object.fromEntries(stored.filter(([, key]) => key !== undefined));
}

async function writeKeyMap(file: string, keys: ProviderKeys, secrets: Secrets): Promise<void> {
  if (Object.keys(keys).length > 0) await writeSealed(file, JSON.stringify(keys), secrets);
  else if (!(await removeOwnFile(file))) throw new Error(`${file} could not be removed.`);
}
