/** How the words of a return are compared with those of a decision. All of it is linear. */

const SPACE = 32;

/**
 * Lower-case letters and digits, one space for every gap. Letters outside a to z count as gaps. It is
 * done in place: a long return in pieces would keep the garbage collector busy.
 */
export function normalizeForMatch(original: string): string {
  const codes = new Uint8Array(original.length);
  const length = normalize(original, (code, _at, place) => {
    codes[place] = code;
  });
  return new TextDecoder().decode(codes.subarray(0, length));
}

/** Where each character of the normalized text stands in the original. */
export function placesInOriginal(original: string): Uint32Array {
  const places = new Uint32Array(original.length);
  normalize(original, (_code, at, place) => {
    places[place] = at;
  });
  return places;
}

/** Hands out each character's code, where it stood and where it stands. Answers how many there are. */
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
