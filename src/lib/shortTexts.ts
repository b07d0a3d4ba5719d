import { singleLine } from "../../common/lib/signalText.js";

/** "1 lane", "2 lanes". */
export function countNoun(count: number, singular: string, plural = `${singular}s`): string {
  return `${count} ${count === 1 ? singular : plural}`;
}

/** Like `countNoun`, for numbers that can be large: "1,234 lanes". */
export function groupedCountNoun(count: number, singular: string, plural = `${singular}s`): string {
  return `${count.toLocaleString()} ${count === 1 ? singular : plural}`;
}

/**
 * Puts the text on one line of at most `limit` characters. The last one is "…" if something was
 * cut.
 */
export function clipOneLine(text: string | null | undefined, limit: number): string {
  return truncateWithEllipsis(singleLine(text ?? ""), limit);
}

/** Like `clipOneLine`, but keeps line breaks. */
export function truncateWithEllipsis(text: string, limit: number): string {
  // Half of an emoji would become an unreadable sign.
  return text.length > limit
    ? `${text.slice(0, limit - 1).replace(/[\uD800-\uDBFF]$/, "")}…`
    : text;
}

/** Shortens a long path in the middle, since its beginning and end say most. */
export function middleElide(path: string): string {
  return path.length <= 76 ? path : `${path.slice(0, 34)}...${path.slice(-36)}`;
}

export function lowerFirst(text: string): string {
  return text.charAt(0).toLowerCase() + text.slice(1);
}

/** Removes dots and white space from the end. */
export function trimTrailingDots(text: string): string {
  return trimTrailing(text, ".");
}

/**
 * Removes these characters and white space from the end. A regular expression would be very slow on
 * a long run of them.
 */
export function trimTrailing(text: string, signs: string): string {
  let end = text.length;
  while (end > 0 && (signs.includes(text.charAt(end - 1)) || /\s/.test(text.charAt(end - 1)))) {
    end -= 1;
  }
  return text.slice(0, end);
}
