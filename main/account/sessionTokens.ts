import { isJsonObject, type JsonObject, parseJson } from "../../common/lib/json.js";

/** Access and refresh tokens alike. */
export const MAX_SESSION_TOKEN_LENGTH = 65_536;

/** A text that can only be kept and sent back as it came. */
export function isBoundedOpaqueToken(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length <= maxLength && /^\S+$/.test(value);
}

/** What a token says of itself. Only the service can tell whether it is true. */
export function decodeJwtClaims(token: string): JsonObject | null {
  const [, payload] = token.split(".");
  const claims = parseJson(Buffer.from(payload ?? "", "base64url").toString());
  return isJsonObject(claims) ? claims : null;
}
