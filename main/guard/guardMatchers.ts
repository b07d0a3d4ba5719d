/** The tools that a settings entry watches: a matcher of the settings, read as the agent does. */

/** What the groups that start one command watch, taken together. */
interface GuardCover {
  /** Some group watches every tool. */
  any: boolean;
  tools: Set<string>;
  /** Some group names its tools by a pattern. */
  pattern: boolean;
  /** As written, each once. */
  matchers: string[];
}

export function guardCover(matchers: readonly unknown[]): GuardCover {
  const cover: GuardCover = { any: false, tools: new Set(), pattern: false, matchers: [] };
  for (const matcher of matchers) {
    const tools = matcherTools(matcher);
    for (const tool of tools ?? []) cover.tools.add(tool);
    if (!tools) cover[isPattern(matcher) ? "pattern" : "any"] = true;
    const written = typeof matcher === "string" && matcher ? matcher : "*";
    if (!cover.matchers.includes(written)) cover.matchers.push(written);
  }
  return cover;
}

/** Whether two guards run on the same tool call; undefined when a pattern leaves that open. */
export function guardsMeet(a: GuardCover, b: GuardCover): boolean | undefined {
  if (a.any || b.any || [...a.tools].some((tool) => b.tools.has(tool))) return true;
  return a.pattern || b.pattern ? undefined : false;
}

/** Connect writes both shells; a matcher with one of them was narrowed by hand. */
export function matcherCoversShell(matcher: unknown): boolean {
  if (watchesEverything(matcher)) return true;
  if (typeof matcher !== "string") return false;
  const pieces = matcher.split("|").map((piece) => piece.trim());
  return pieces.includes("Bash") && pieces.includes("PowerShell");
}

/** Plain tool names; none for every tool and for a pattern. */
function matcherTools(matcher: unknown): string[] | undefined {
  if (typeof matcher !== "string" || watchesEverything(matcher)) return undefined;
  const pieces = matcher.split("|").map((piece) => piece.trim());
  return pieces.every((piece) => /^\w+$/.test(piece)) ? pieces : undefined;
}

function isPattern(matcher: unknown): boolean {
  return typeof matcher === "string" && !watchesEverything(matcher) && !matcherTools(matcher);
}

function watchesEverything(matcher: unknown): boolean {
  return matcher === undefined || matcher === null || matcher === "" || matcher === "*";
}
