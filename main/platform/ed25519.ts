import { createPublicKey, type KeyObject, verify } from "node:crypto";

/**
 * The public key of a PEM text, or of its base64 alone. Absent when it is no Ed25519 key: without
 * this test the signature of a key of another kind would pass as well.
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
