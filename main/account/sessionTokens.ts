/** Access and refresh tokens alike. */
export const MAX_SESSION_TOKEN_LENGTH = 65_536;

/** A text that can only be kept and sent back as it came. */
export function isBoundedOpaqueToken(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length <= maxLength && /^\S+$/.test(value);
}
