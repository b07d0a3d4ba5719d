import { HIGH_CHARACTERS, windows1252Byte } from "../../common/lib/windows1252.js";

const MISREAD_RE = new RegExp(`[ÂÃâ][\\u0080-\\u00bf${HIGH_CHARACTERS}]+`, "g");

/**
 * Repairs UTF-8 text that was read as Windows-1252: "Ã©" becomes "é", "â€™" becomes "’". A sequence
 * that isn't exactly one such character stays as it is.
 */
export function repairMojibake(text: string): string {
  return text.replace(MISREAD_RE, (run) => {
    if (run.length !== (run.startsWith("â") ? 3 : 2)) return run;
    const bytes = Array.from(run, (character) => windows1252Byte(character) ?? 0);
    // In UTF-8, the first byte holds the top five or four bits of the character, and each later
    // byte six more.
    const leadBits = (bytes[0] ?? 0) & (bytes.length === 2 ? 0x1f : 0x0f);
    const code = bytes.slice(1).reduce((bits, byte) => (bits << 6) | (byte & 0x3f), leadBits);
    const character = String.fromCharCode(code);
    return /[ÂÃâ]/.test(character) ? run : character;
  });
}
