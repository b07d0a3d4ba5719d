import { singleLine } from "../../common/signalText.js";

/** "1 lane", "2 lanes". */
export function countNoun(count: number, singular: string, plural = `${singular}s`): string {
  return `${count} ${count === 1 ? singular : plural}`;
}

/** One line of at most `limit` characters, the last of them "…" when something is missing. */
export function clipOneLine(text: string | null | undefined, limit: number): string {
  const line = singleLine(text ?? "");
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}
