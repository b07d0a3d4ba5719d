/** How many characters are listed before the rest is only counted. */
export const nonLatinListLimit = 6;

/**
 * Lists characters that could make an address look like another one, each once and with its code.
 */
export function nonLatinCharacters(address: string): string[] {
  return [...new Set(address)]
    .map((character) => ({ character, code: character.codePointAt(0) ?? 0 }))
    .filter(({ code }) => code < 33 || code > 126)
    .map(({ character, code }) => {
      const digits = code.toString(16).toUpperCase().padStart(4, "0");
      return `"${character}" (U+${digits})`;
    });
}
