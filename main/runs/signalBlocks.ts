const MARKER = "TAVRIN_SIGNAL:";
const FENCE = "```";
/** The fence and its language word, right before the marker. */
const OPENING_FENCE = /(?:^|[^`])```[A-Za-z]*\r?\n$/;
/** Longer than any such fence. */
const FENCE_REACH = 200;
/** No return is this long: what goes on longer is passed over, not held. */
const BLOCK_CHARS_MAX = 1024 * 1024;

/** The bodies of all signal blocks of a text, in their order. */
export function signalBlocks(text: string): string[] {
  return new SignalBlockScanner().push(text);
}

/**
 * Finds signal blocks in a text that arrives piece by piece, holding no more than one block of it.
 * An agent can print anything, so the work grows with the length alone, however many fences it
 * leaves open.
 */
export class SignalBlockScanner {
  /** From here on nothing is decided yet. Inside a block it begins with the marker. */
  #text = "";
  #inBlock = false;
  #tooLong = false;
  /** No marker, or no closing fence, begins before this place. */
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
    // The fence that closes one block may open the next one, so it stays.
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
