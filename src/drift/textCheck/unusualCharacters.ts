/** How many are named before the rest is only counted. */
export const nonLatinListLimit = 6;

/** What makes an address look like another one: each character once, with its code. */
export function nonLatinCharacters(address: string): string[] {
  return [...new Set(address)]
    .map((character) => ({ character, code: character.codePointAt(0) ?? 0 }))
    .filter(({ code }) => code < 33 || code > 126)
    .map(({ character, code }) => {
      const digits = code.toString(16).toUpperCase().padStart(4, "0");
      return `"${character}" (U+${digits})`;
    });
}
