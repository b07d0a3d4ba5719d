import { isJsonObject, type JsonObject, membersOf, textOrAbsent } from "../../common/lib/json.js";

/**
 * Counts the tokens that Claude Code uses. Only a result has exact numbers, and a run that is
 * stopped has none, so the numbers of each message are added up too.
 */
export class ClaudeUsage {
  readonly #messages = new Set<string | undefined>();
  #tokens = 0;
  /** Whether something was used since the last result. */
  isOpen = false;

  get tokens(): number {
    return this.#tokens;
  }

  addMessage({ id, usage }: JsonObject): void {
    const name = textOrAbsent(id);
    // Each part of a message repeats its usage.
    if (!isJsonObject(usage) || this.#messages.has(name)) return;
    this.#messages.add(name);
    this.#tokens += tokensIn(usage);
    this.isOpen = true;
  }

  /** A run can have several results. Their `usage` is that of one turn, without helpers. */
  addResult({ usage, modelUsage }: JsonObject): void {
    const totals = Object.values(membersOf(modelUsage));
    const counted = (totals.length > 0 ? totals : [usage]).map((total) =>
      tokensIn(membersOf(total)),
    );
    this.#tokens = Math.max(
      this.#tokens,
      counted.reduce((sum, tokens) => sum + tokens, 0),
    );
    this.isOpen = false;
  }
}

/** What was read from the cache costs next to nothing, but is most of what a model reads. */
function tokensIn(usage: JsonObject): number {
  const counted = [
    usage.input_tokens ?? usage.inputTokens,
    usage.cache_creation_input_tokens ?? usage.cacheCreationInputTokens,
    usage.output_tokens ?? usage.outputTokens,
  ];
  return counted.reduce<number>((sum, tokens) => sum + (Number(tokens) || 0), 0);
}
