/** How the words of a return are compared with those of a decision. All of it is linear. */

export interface NormalizedText {
  /** Lower-case letters and digits, one space for every gap between them. */
  text: string;
  /** Where each of its characters stands in the original; a space has the place of the next one. */
  positions: readonly number[];
}

/** Letters outside a to z count as gaps. */
export function normalizeForMatch(original: string): NormalizedText {
  const characters: string[] = [];
  const positions: number[] = [];
  let gap = false;
  for (let at = 0; at < original.length; at += 1) {
    const character = original.charAt(at).toLowerCase();
    if (!/^[a-z0-9]$/.test(character)) {
      gap = characters.length > 0;
      continue;
    }
    if (gap) {
      characters.push(" ");
      positions.push(at);
      gap = false;
    }
    characters.push(character);
    positions.push(at);
  }
  return { text: characters.join(""), positions };
}

const CLIP_CHARS = 120;

/** As written, with "…" in the place of what is too long. */
export function clipQuote(text: string, limit = CLIP_CHARS): string {
  return text.length <= limit ? text : `${text.slice(0, limit - 1)}…`;
}

const PHRASE_MIN_CHARS = 12;
const TOKENS_MIN = 4;

/** Long enough to be looked for as a phrase. */
export function isPhrase(normalized: string): boolean {
  return normalized.length >= PHRASE_MIN_CHARS;
}

/** Says enough to be looked for word by word. */
export function isDistinct(tokens: readonly string[]): boolean {
  return tokens.length >= TOKENS_MIN;
}
