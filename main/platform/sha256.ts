import { createHash } from "node:crypto";

/** 64 lower-case hexadecimal digits; a text is hashed as UTF-8. */
export function sha256(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}
