/**
 * The characters of Windows-1252 for the bytes 0x80 to 0x9F. Five of these bytes have no character
 * and are read as the control character of the same value.
 */
export const HIGH_CHARACTERS = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

/** The Windows-1252 byte of a character beyond ASCII, or undefined. */
export function windows1252Byte(character: string): number | undefined {
  const code = character.codePointAt(0) ?? 0;
  if (code >= 0x80 && code <= 0xff) return code;
  const at = HIGH_CHARACTERS.indexOf(character);
  return character === "" || at === -1 ? undefined : 0x80 + at;
}

/**
 * Converts text that was decoded as Latin-1 but is Windows-1252. The decoder of Node.js also gives
 * the bytes 0x80 to 0x9F their Latin-1 characters.
 */
export function windows1252Text(latin1: string): string {
  return latin1.replace(/[\x80-\x9f]/g, (byte) =>
    HIGH_CHARACTERS.charAt(byte.charCodeAt(0) - 0x80),
  );
}
