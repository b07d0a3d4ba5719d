import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { AsyncEntry } from "@napi-rs/keyring";
import type { Secrets } from "./desktop.js";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** The first byte of every sealed text, which allows other formats later. */
const FORM = Buffer.from([1]);

/**
 * Stores the single key. `read` resolves to null when there is none yet, and rejects when the store
 * can't be reached.
 */
export interface KeyStore {
  read(): Promise<Uint8Array | null>;
  write(key: Uint8Array): Promise<void>;
}

/**
 * Seals texts with a random key that is kept in the system's key store. The key is read each time
 * and never cached. If the store becomes unavailable, nothing more can be sealed that couldn't be
 * opened after the next start.
 */
export function createSecrets(store: KeyStore): Secrets {
  let look: Promise<Uint8Array> | undefined;
  /**
   * Why the last attempt failed. It is remembered until the operator does something that needs the
   * store.
   */
  let refusal: Error | undefined;

  async function readOrMakeKey(): Promise<Uint8Array> {
    const known = await store.read();
    if (known) return known;
    // The store may run but be unable to save anything, so a new key counts only after it was
    // stored.
    const key = randomBytes(KEY_BYTES);
    await store.write(key);
    return key;
  }

  /** Simultaneous callers share one attempt, so that two of them don't create different keys. */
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

/** The system's key store: Keychain, Credential Manager or the Secret Service. */
export function systemKeyStore(service: string): KeyStore {
  // Other key stores on Linux lose their content when the computer restarts.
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
