/**
 * Determines which tools an entry in the settings watches. It reads the entry's `matcher` like the
 * coding agent does.
 */

/** The tools watched by all entries that run the same command. */
interface GuardCover {
  /** An entry watches every tool. */
  any: boolean;
  tools: Set<string>;
  /** An entry names its tools by a pattern. */
  pattern: boolean;
  /** As written, without duplicates. */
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

/** Whether two guards run for the same tool. Undefined when a pattern makes that uncertain. */
export function guardsMeet(a: GuardCover, b: GuardCover): boolean | undefined {
  if (a.any || b.any || [...a.tools].some((tool) => b.tools.has(tool))) return true;
  return a.pattern || b.pattern ? undefined : false;
}

/** Connect names both shells. An entry with only one of them was changed by hand. */
export function matcherCoversShell(matcher: unknown): boolean {
  if (watchesEverything(matcher)) return true;
  if (typeof matcher !== "string") return false;
  const pieces = matcher.split("|").map((piece) => piece.trim());
  return pieces.includes("Bash") && pieces.includes("PowerShell");
}

/** The names of the tools. Undefined when the matcher is a pattern or covers every tool. */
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
