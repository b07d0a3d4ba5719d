import { singleLine } from "../../common/board/signalText.js";

/** "1 lane", "2 lanes". */
export function countNoun(count: number, singular: string, plural = `${singular}s`): string {
  return `${count} ${count === 1 ? singular : plural}`;
}

/** The same for numbers that can be large: "1,234 lanes". */
export function groupedCountNoun(count: number, singular: string, plural = `${singular}s`): string {
  return `${count.toLocaleString()} ${count === 1 ? singular : plural}`;
}

/** One line of at most `limit` characters, the last of them "…" when something is missing. */
export function clipOneLine(text: string | null | undefined, limit: number): string {
  return truncateWithEllipsis(singleLine(text ?? ""), limit);
}

/** The same for a text whose line breaks stay. */
export function truncateWithEllipsis(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit - 1)}…` : text;
}

/** A path that keeps both its ends: where it lies, and what it is. */
export function middleElide(path: string): string {
  return path.length <= 76 ? path : `${path.slice(0, 34)}...${path.slice(-36)}`;
}

export function lowerFirst(text: string): string {
  return text.charAt(0).toLowerCase() + text.slice(1);
}

/** Without the dots and blanks at its end. */
export function trimTrailingDots(text: string): string {
  return trimTrailing(text, ".");
}

/** Without these signs and blanks at its end. A pattern would take for ever on a long run of them. */
export function trimTrailing(text: string, signs: string): string {
  let end = text.length;
  while (end > 0 && (signs.includes(text.charAt(end - 1)) || /\s/.test(text.charAt(end - 1)))) {
    end -= 1;
  }
  return text.slice(0, end);
}
