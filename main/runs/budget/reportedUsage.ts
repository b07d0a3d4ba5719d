/**
 * The only usage report that is recognised: Codex prints a running total on the line after the
 * words "tokens used", and the usage of Claude Code is written in the same form. The two groups
 * can't match the same characters, so the search takes linear time.
 */
const REPORT = /tokens used(\s+)([\d,]+)/gi;
/**
 * In streamed output, a number may continue in the next part, so it counts only when another
 * character follows.
 */
const COMPLETE_REPORT = /tokens used(\s+)([\d,]+)(?![\d,]|$)/gi;

/** Enough for a report that is split between two parts of the output. */
const STREAM_CARRY_CHARS = 96;

/** How much of a log's end is searched for the total. */
export const USAGE_AT_END_BYTES = 256 * 1024;

/** The beginning of every run log, by which logs are recognised. */
export const RUN_LOG_FIRST_WORDS = "# Ostrand run ";

export function usageReport(tokens: number): string {
  return `tokens used\n${tokens}`;
}

/** The latest reported total. Null means unknown, never zero. */
export function parseCodexTokensUsed(text: string): number | null {
  return lastFigure(text, REPORT);
}

/**
 * Searches one part of a run's output. It may find the same report again in the carried text, which
 * does no harm, because totals are replaced and never added.
 */
export function scanCodexUsageChunk(
  carry: string,
  chunk: string,
): { tokens: number | null; carry: string } {
  const text = carry + chunk;
  return { tokens: lastFigure(text, COMPLETE_REPORT), carry: text.slice(-STREAM_CARRY_CHARS) };
}

/** The agent named in a run log's header, in lower case. */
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
