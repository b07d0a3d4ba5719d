import { isJsonObject, type JsonObject, parseJson } from "../../common/lib/json.js";

/** Applies to access and refresh tokens. */
export const MAX_SESSION_TOKEN_LENGTH = 65_536;

/**
 * Whether the value is a token of acceptable length without white space. Its content isn't
 * interpreted.
 */
export function isBoundedOpaqueToken(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length <= maxLength && /^\S+$/.test(value);
}

/** The claims in a token. They aren't verified, which only the service can do. */
export function decodeJwtClaims(token: string): JsonObject | null {
  const [, payload] = token.split(".");
  const claims = parseJson(Buffer.from(payload ?? "", "base64url").toString());
  return isJsonObject(claims) ? claims : null;
}
