/**
 * The characters that Windows-1252 gives the bytes 0x80 to 0x9F. Five of these bytes have none and
 * are read as the control characters of the same value.
 */
export const HIGH_CHARACTERS = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

/** The byte that this character was, when it is one of those above ASCII. */
export function windows1252Byte(character: string): number | undefined {
  const code = character.codePointAt(0) ?? 0;
  if (code >= 0x80 && code <= 0xff) return code;
  const at = HIGH_CHARACTERS.indexOf(character);
  return character === "" || at === -1 ? undefined : 0x80 + at;
}

/**
 * The text of Windows-1252 bytes that were read as one character each, as Latin-1 gives them. The
 * decoder of Node.js gives the bytes 0x80 to 0x9F the characters of Latin-1 too.
 */
export function windows1252Text(latin1: string): string {
  return latin1.replace(/[\x80-\x9f]/g, (byte) =>
    HIGH_CHARACTERS.charAt(byte.charCodeAt(0) - 0x80),
  );
}
