const MARKER = "TAVRIN_SIGNAL:";
const FENCE = "```";
/** A fence with an optional language, immediately before the marker and its indentation. */
const OPENING_FENCE = /(?:^|[^`])(```[A-Za-z]*\r?\n)( {0,3})$/;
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
  /** Whether a whole block may be indented. No reader of packets knows such a block. */
  readonly #mayBeIndented: boolean;
  /** How far the lines of the open block are indented. */
  #indent = 0;
  /** The text that hasn't been decided yet. Inside a block, it begins with the marker. */
  #text = "";
  #inBlock = false;
  #tooLong = false;
  /** No marker or closing fence begins before this position. */
  #from = 0;
  /** The undecided text begins with the fence that closed the last block. */
  #isAfterBlock = false;

  constructor({ mayBeIndented = false } = {}) {
    this.#mayBeIndented = mayBeIndented;
  }

  push(piece: string): string[] {
    this.#text += piece;
    const bodies: string[] = [];
    while (this.#inBlock ? this.#closeBlock(bodies) : this.#openBlock());
    return bodies;
  }

  /** Whether the text so far ends with a block. */
  get endsWithBlock(): boolean {
    return this.#isAfterBlock && /^\n *```\s*$/.test(this.#text);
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
      const indent = this.#indentOfBlock(this.#text.slice(Math.max(0, at - FENCE_REACH), at));
      if (indent !== null) {
        this.#indent = indent;
        this.#keepFrom(at);
        this.#inBlock = true;
        return true;
      }
    }
  }

  /** Null if no fence opens a block here. Its lines must begin where the fence does. */
  #indentOfBlock(before: string): number | null {
    const [, fence = "", blanks = ""] = OPENING_FENCE.exec(before) ?? [];
    if (fence === "" || blanks === "") return fence === "" ? null : 0;
    const lineBefore = before.slice(0, -(fence + blanks).length);
    const column = lineBefore.length - (lineBefore.lastIndexOf("\n") + 1);
    return this.#mayBeIndented && column === blanks.length ? column : null;
  }

  #closeBlock(bodies: string[]): boolean {
    const closing = new RegExp(`\\n {0,${this.#indent}}${FENCE}`, "g");
    closing.lastIndex = this.#from;
    const at = closing.exec(this.#text)?.index;
    if (at === undefined) {
      const undecided = Math.max(0, this.#text.length - this.#indent - FENCE.length);
      this.#from = undecided;
      if (this.#text.length > BLOCK_CHARS_MAX) {
        this.#tooLong = true;
        this.#keepFrom(undecided);
      }
      return false;
    }
    const body = this.#text
      .slice(0, at)
      .replaceAll(new RegExp(`\\n {0,${this.#indent}}`, "g"), "\n");
    bodies.push(this.#tooLong ? MARKER : body.trim());
    // The closing fence of one block may also open the next one, so it is kept.
    this.#keepFrom(at);
    this.#from = 1 + FENCE.length;
    this.#isAfterBlock = true;
    this.#inBlock = false;
    this.#tooLong = false;
    return true;
  }

  #keepFrom(at: number): void {
    if (at <= 0) return;
    this.#isAfterBlock = false;
    this.#text = this.#text.slice(at);
    this.#from = Math.max(0, this.#from - at);
  }
}
