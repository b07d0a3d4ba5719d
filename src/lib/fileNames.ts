/**
 * Converts file names between the escaped form in notes and a form that is safe to show. Agents
 * choose these names.
 */

/** Replaces each escape code with its character. */
export function unescapedName(text: string): string {
  return text.replace(
    /\\(?:x([0-9a-fA-F]{2})|u([0-9a-fA-F]{4})|U([0-9a-fA-F]{8}))/g,
    (written, short?: string, middle?: string, long?: string) => {
      const code = Number.parseInt(short ?? middle ?? long ?? "", 16);
      return code <= 0x10ffff ? String.fromCodePoint(code) : written;
    },
  );
}

/**
 * Replaces invisible characters, and those that change the position of others, with an escape code.
 */
export function escapedName(name: string): string {
  return name.replace(/[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}]|(?! )\p{Zs}/gu, (character) => {
    const code = character.codePointAt(0) ?? 0;
    const digits = code.toString(16);
    if (code < 0x100) return `\\x${digits.padStart(2, "0")}`;
    return code < 0x10000 ? `\\u${digits.padStart(4, "0")}` : `\\U${digits.padStart(8, "0")}`;
  });
}
