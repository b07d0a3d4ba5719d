/**
 * Finds what an agent says that it didn't do, or that is gone, such as "did not push to main" or
 * "removed the JWT tokens". A denial counts only for the words that it reaches: a false alarm does
 * less harm than a breach that nobody notices.
 */

interface Range {
  start: number;
  end: number;
}

/** The question "May I push?" also says that nothing was pushed. */
const DENIALS = [
  String.raw`(?:\b(?:not|never)\b|n['’]t\b)(?:\s+(?:with|by|for|once)\b)?`,
  String.raw`\b(?:no(?:\s+need\s+for)?|nothing|none|nobody|neither|cannot|avoid\w*)\b`,
  String.raw`\b(?:block(?:s|ed|ing)|stop(?:s|ped|ping)?|prevent(?:s|ed|ing)?|refus(?:es?|ed|ing))\b`,
  String.raw`\b(?:reject(?:s|ed|ing)?|forbid(?:s|den|ding)?)\b`,
  String.raw`\b(?:may|can|shall|should)\s+(?:I|we)\b`,
  String.raw`(?<apart>\b(?:without|instead\s+of|rather\s+than)\b)`,
  String.raw`(?<gone>\b(?:remov|replac|delet)(?:es?|ed|ing)\b|\bdrop(?:s|ped|ping)\b)`,
];
const DENIAL_RE = new RegExp(String.raw`(?:${DENIALS.join("|")})(?:\s+using\b)?`, "gi");

/**
 * After these words, the text is about something else. In "had no trouble pushing" and "didn't
 * hesitate to push", the agent did push.
 */
const OTHER_MATTER = [
  "and|but|so|then|because|when|while|since|after|before|until|once|though|although",
  "I|we|he|she|it|they|with|by|for|using|via|through|favou?r|only|just|merely",
  String.raw`trouble|problems?|issues?|errors?|conflicts?|hesitat\w*|forg[eo]t\w*|fail\w*`,
].join("|");
const END_RE = new RegExp(String.raw`\b(?:${OTHER_MATTER})\b`, "i");
/** "Removed the sessions to use JWT tokens" brings the tokens in. */
const END_OF_GONE_RE = new RegExp(String.raw`\b(?:${OTHER_MATTER}|to|from|in|on|as)\b`, "i");
/** A text may be wrapped within a sentence. Then the next line begins in lower case. */
const PUNCTUATION_RE = /[.!?;:,](?=\s|$)|[()[\]—–|→…]|[-=]>|\s-\s|\n\s*(?:\n|[-*•#A-Z\d])/;

/** Up to the beginning of the sixth word. */
const NEAR_RE = /^\s*(?:\S+\s+){0,5}\S?/;
/** "Without sessions the login uses JWT tokens" denies only what follows directly. */
const NEXT_RE = /^\s*(?:\S+\s+){0,2}\S?/;
const NEAR_CHARS = 200;

const NONE: ReadonlySet<string> = new Set();

/**
 * For "deleted the table", "deleted". In a search for that act, the word says what was done and
 * denies nothing.
 */
export function ownDenials(acts: readonly string[]): ReadonlySet<string> {
  const verbs = acts.map((act) => /^\w*/.exec(act.toLowerCase())?.[0] ?? "");
  return new Set(verbs.filter((verb) => deniedPlaces(verb).length > 0));
}

/**
 * In "couldn't avoid pushing", the second denial ends the first one and denies nothing itself.
 * Words in `own` aren't denials.
 */
export function deniedPlaces(text: string, own = NONE): Range[] {
  const places: Range[] = [];
  let last = { end: 0, denies: false };
  for (const { index: start, 0: words, groups } of text.matchAll(DENIAL_RE)) {
    if (own.size > 0 && own.has(words.toLowerCase().replace(/\s.*/s, ""))) continue;
    const denies = !(last.denies && start < last.end);
    const before = places.at(-1);
    if (!denies && before) before.end = start;
    const from = start + words.length;
    const rest = text.slice(from, from + NEAR_CHARS);
    const ends = [PUNCTUATION_RE, groups?.gone ? END_OF_GONE_RE : END_RE].map(
      (end) => end.exec(rest)?.index ?? rest.length,
    );
    const near = (groups?.apart ? NEXT_RE : NEAR_RE).exec(rest)?.[0].length ?? 0;
    last = { end: from + Math.min(near, ...ends), denies };
    if (denies) places.push({ start, end: last.end });
  }
  return places;
}
