import { contentTokens } from "../../../common/lib/contentTokens.js";

const OUTCOMES = wordSet(
  "complete completed done finished green pass passed passes passing ready successful successfully tested",
);
/** Words that such outcomes refer to. On their own, they could also name a piece of work. */
const SUBJECTS = wordSet("all checks review task test testing tests work");

/**
 * True if the text only reports progress, such as "All 14 tests pass, ready for review", rather
 * than describing the work.
 */
export function isWorkReport(text: string): boolean {
  const tokens = contentTokens(text);
  const outcomes = tokens.filter((token) => OUTCOMES.has(token));
  const subjects = tokens.filter((token) => SUBJECTS.has(token) || /^\d+$/.test(token));
  return outcomes.length > 0 && 2 * (outcomes.length + subjects.length) >= tokens.length;
}

function wordSet(words: string): ReadonlySet<string> {
  return new Set(words.split(" "));
}
