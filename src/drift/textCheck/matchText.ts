/** Normalizes and compares the words of returns and decisions. Everything takes linear time. */

const SPACE = 32;

/**
 * Converts the text to lower-case letters and digits, with one space for everything between them.
 * Letters other than a to z count as spaces too. The text is written into one buffer, because many
 * small strings would slow down a long return.
 */
export function normalizeForMatch(original: string): string {
  const codes = new Uint8Array(original.length);
  const length = normalize(original, (code, _at, place) => {
    codes[place] = code;
  });
  return new TextDecoder().decode(codes.subarray(0, length));
}

/** The position in the original text of each normalized character. */
export function placesInOriginal(original: string): Uint32Array {
  const places = new Uint32Array(original.length);
  normalize(original, (_code, at, place) => {
    places[place] = at;
  });
  return places;
}

/**
 * Calls `put` for each normalized character with its code, its position in the original, and its
 * new position. Returns their number.
 */
function normalize(
  original: string,
  put: (code: number, at: number, place: number) => void,
): number {
  let length = 0;
  let gap = false;
  for (let at = 0; at < original.length; at += 1) {
    const code = lowerLetterOrDigit(original.charCodeAt(at));
    if (code === undefined) {
      gap = length > 0;
      continue;
    }
    if (gap) {
      put(SPACE, at, length);
      length += 1;
    }
    gap = false;
    put(code, at, length);
    length += 1;
  }
  return length;
}

function lowerLetterOrDigit(code: number): number | undefined {
  if ((code >= 48 && code <= 57) || (code >= 97 && code <= 122)) return code;
  return code >= 65 && code <= 90 ? code + 32 : undefined;
}

const CLIP_CHARS = 120;

/** Cuts the text at `limit` characters and ends it with "…". */
export function clipQuote(text: string, limit = CLIP_CHARS): string {
  return text.length <= limit ? text : `${text.slice(0, limit - 1)}…`;
}

const PHRASE_MIN_CHARS = 12;
const TOKENS_MIN = 4;

/** Whether the text is long enough to be searched for as a phrase. */
export function isPhrase(normalized: string): boolean {
  return normalized.length >= PHRASE_MIN_CHARS;
}

/** Whether there are enough words to search for them one by one. */
export function isDistinct(tokens: readonly string[]): boolean {
  return tokens.length >= TOKENS_MIN;
}
