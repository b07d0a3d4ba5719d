import { createPublicKey, type KeyObject, verify } from "node:crypto";

/**
 * Reads a public key from PEM text or from its base64 part. Undefined unless it is an Ed25519 key:
 * otherwise signatures of other kinds of keys would be accepted too.
 */
export function readEd25519Key(text: string): KeyObject | undefined {
  const isPem = text.trimStart().startsWith("-----BEGIN");
  const der = { key: Buffer.from(text, "base64"), format: "der", type: "spki" } as const;
  try {
    const key = createPublicKey(isPem ? text : der);
    return key.asymmetricKeyType === "ed25519" ? key : undefined;
  } catch {
    return undefined;
  }
}

export function isSignedBy(key: KeyObject, content: string | Buffer, signature: Buffer): boolean {
  return verify(null, Buffer.from(content), key, signature);
}
