import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { AsyncEntry } from "@napi-rs/keyring";
import type { Secrets } from "./desktop.js";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Begins every sealed text, so that another form can be told apart later. */
const FORM = Buffer.from([1]);

/** Where the one key lies. `read` resolves to null when there is none yet, and rejects when the store can't be reached. */
export interface KeyStore {
  read(): Promise<Uint8Array | null>;
  write(key: Uint8Array): Promise<void>;
}

/**
 * Seals texts with a random key that the system's key store keeps. The key is asked for each time:
 * a store that has gone must not leave secrets that nobody can open after the next start.
 */
export function createSecrets(store: KeyStore): Secrets {
  let look: Promise<Uint8Array> | undefined;
  /** Why the last look failed. It stands until the operator acts. */
  let refusal: Error | undefined;

  async function readOrMakeKey(): Promise<Uint8Array> {
    const known = await store.read();
    if (known) return known;
    // A store can run without a place to keep anything: only a key that it took is one.
    const key = randomBytes(KEY_BYTES);
    await store.write(key);
    return key;
  }

  /** All who ask share one look, so two first secrets at once get the same key. */
  async function ownKey(): Promise<Uint8Array> {
    if (refusal) throw refusal;
    look ??= readOrMakeKey().finally(() => {
      look = undefined;
    });
    try {
      return await look;
    } catch (error) {
      refusal = error instanceof Error ? error : new Error(String(error));
      throw refusal;
    }
  }

  return {
    available({ anew } = { anew: false }) {
      if (anew) refusal = undefined;
      return ownKey().then(
        () => true,
        () => false,
      );
    },
    async seal(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, await ownKey(), iv);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([FORM, iv, cipher.getAuthTag(), sealed]);
    },
    async unseal(bytes) {
      const key = await ownKey();
      const whole = Buffer.from(bytes);
      const textStart = FORM.length + IV_BYTES + TAG_BYTES;
      if (whole.length < textStart || !whole.subarray(0, FORM.length).equals(FORM)) {
        throw new Error("These bytes were not sealed here.");
      }
      const iv = whole.subarray(FORM.length, FORM.length + IV_BYTES);
      const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(whole.subarray(FORM.length + IV_BYTES, textStart));
      return Buffer.concat([
        decipher.update(whole.subarray(textStart)),
        decipher.final(),
      ]).toString();
    },
  };
}

/** The key store of the system: Keychain, Credential Manager or the Secret Service. */
export function systemKeyStore(service: string): KeyStore {
  // Anything else on Linux is empty after a restart of the machine, and every secret lost with it.
  const entry = () =>
    new AsyncEntry(service, "sealing key", { linux: { store: "secret-service" } });
  return {
    async read() {
      const key = await entry().getSecret();
      return key && Uint8Array.from(key);
    },
    write: (key) => entry().setSecret(key),
  };
}
