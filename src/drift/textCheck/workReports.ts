import { contentTokens } from "../../../common/lib/contentTokens.js";

const PROGRESS_WORDS = new Set(
  (
    "all checks complete completed done finished green pass passed passes passing ready review " +
    "successful successfully task test tested testing tests"
  ).split(" "),
);

/**
 * True if the text only reports progress, such as "All 14 tests pass, ready for review", rather
 * than describing the work.
 */
export function isWorkReport(text: string): boolean {
  const tokens = contentTokens(text);
  const progress = tokens.filter((token) => PROGRESS_WORDS.has(token) || /^\d+$/.test(token));
  return progress.length > 0 && 2 * progress.length >= tokens.length;
}
