const MARKER = "TAVRIN_SIGNAL:";
const FENCE = "```";
/** A fence with an optional language, immediately before the marker. */
const OPENING_FENCE = /(?:^|[^`])```[A-Za-z]*\r?\n$/;
/** Longer than any such fence. */
const FENCE_REACH = 200;
/** No return is this long. A longer block is skipped without keeping its text. */
const BLOCK_CHARS_MAX = 1024 * 1024;

/** The text of all signal blocks, in order. */
export function signalBlocks(text: string): string[] {
  return new SignalBlockScanner().push(text);
}

/**
 * Finds signal blocks in a text that arrives in pieces, and keeps at most one block in memory.
 * Agents can print anything, so the time must stay linear even with many unclosed fences.
 */
export class SignalBlockScanner {
  /** The text that hasn't been decided yet. Inside a block, it begins with the marker. */
  #text = "";
  #inBlock = false;
  #tooLong = false;
  /** No marker or closing fence begins before this position. */
  #from = 0;

  push(piece: string): string[] {
    this.#text += piece;
    const bodies: string[] = [];
    while (this.#inBlock ? this.#closeBlock(bodies) : this.#openBlock());
    return bodies;
  }

  #openBlock(): boolean {
    for (;;) {
      const at = this.#text.indexOf(MARKER, this.#from);
      if (at === -1) {
        this.#keepFrom(this.#text.length - FENCE_REACH - MARKER.length);
        this.#from = Math.max(0, this.#text.length - MARKER.length);
        return false;
      }
      this.#from = at + MARKER.length;
      if (OPENING_FENCE.test(this.#text.slice(Math.max(0, at - FENCE_REACH), at))) {
        this.#keepFrom(at);
        this.#inBlock = true;
        return true;
      }
    }
  }

  #closeBlock(bodies: string[]): boolean {
    const at = this.#text.indexOf(`\n${FENCE}`, this.#from);
    if (at === -1) {
      if (this.#text.length > BLOCK_CHARS_MAX) {
        this.#tooLong = true;
        this.#keepFrom(this.#text.length - FENCE.length);
      }
      this.#from = Math.max(0, this.#text.length - FENCE.length);
      return false;
    }
    bodies.push(this.#tooLong ? MARKER : this.#text.slice(0, at).trim());
    // The closing fence of one block may also open the next one, so it is kept.
    this.#keepFrom(at);
    this.#from = 1 + FENCE.length;
    this.#inBlock = false;
    this.#tooLong = false;
    return true;
  }

  #keepFrom(at: number): void {
    if (at <= 0) return;
    this.#text = this.#text.slice(at);
    this.#from = Math.max(0, this.#from - at);
  }
}
