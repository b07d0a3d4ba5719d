/**
 * The one usage figure that is recognised: the running total that Codex prints on the line after
 * the words "tokens used". Blanks and digits can't be mistaken for each other here, so a long run
 * of line breaks costs no more than its length.
 */
const REPORT = /tokens used(\s+)([\d,]+)/gi;
/** While output streams in, a number counts only once the character after it has arrived. */
const COMPLETE_REPORT = /tokens used(\s+)([\d,]+)(?![\d,]|$)/gi;

/** Enough to hold a report that is cut between two chunks. */
const STREAM_CARRY_CHARS = 96;

/** The first words of every run log. Also how a log is told from any other file. */
export const RUN_LOG_FIRST_WORDS = "# Ostrand run ";

/** The last reported total; null means unknown, never zero. */
export function parseCodexTokensUsed(text: string): number | null {
  return lastFigure(text, REPORT);
}

/**
 * Reads one chunk of a run's output. Finding a report again that is still in the carry does no
 * harm: totals replace each other and are never added.
 */
export function scanCodexUsageChunk(
  carry: string,
  chunk: string,
): { tokens: number | null; carry: string } {
  const text = carry + chunk;
  return { tokens: lastFigure(text, COMPLETE_REPORT), carry: text.slice(-STREAM_CARRY_CHARS) };
}

/** The agent that a run log's header names, in lower case. */
export function recordedAgentFromLog(text: string): string | null {
  if (!text.startsWith(RUN_LOG_FIRST_WORDS)) return null;
  const agent = /^.*\r?\n# agent=(.+?) task=/.exec(text.slice(0, 4096))?.[1];
  return agent?.trim().toLowerCase() || null;
}

function lastFigure(text: string, pattern: RegExp): number | null {
  let last: string | undefined;
  for (const [, gap = "", digits] of text.matchAll(pattern)) {
    if (/[\r\n]/.test(gap)) last = digits;
  }
  const figure = Number.parseInt(last?.replaceAll(",", "") ?? "", 10);
  return Number.isSafeInteger(figure) ? figure : null;
}
