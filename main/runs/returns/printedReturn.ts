import { SignalBlockScanner } from "./signalBlocks.js";

/** Matches a line that opens or closes a long fence, inside which ordinary fences can be shown. */
const LONG_FENCE = /(?<![^\n]) {0,3}(`{4,})([^`\n]*)\n/g;
/** The maximum length of such a line. */
const FENCE_LINE_MAX = 200;

/** The return in a signal block, or null. With `endsOutput`, the agent printed nothing after it. */
type ReadReturn = (block: string, endsOutput?: boolean) => string | null;

export interface PrintedSignals {
  /** The last return. */
  returned?: string | undefined;
  /** The signal block with which the output ends, whatever it says. */
  lastWords?: string | undefined;
}

interface Scope {
  blocks: SignalBlockScanner;
  /** The last signal block of any kind. */
  lastBlock?: string;
  /** The last return. */
  last?: string;
}

/**
 * Searches an agent's output, which arrives in pieces, for the last signal block that is a return.
 * Blocks inside a longer fence are ignored, because agents quote their instructions in them.
 */
export class PrintedReturn {
  readonly #read: ReadReturn;
  readonly #output: Scope = { blocks: newScanner() };
  #example: (Scope & { fence: string }) | undefined;
  /** The incomplete last line, as long as it may open or close a fence. */
  #line = "";
  #midLine = false;

  constructor(read: ReadReturn) {
    this.#read = read;
  }

  push(piece: string): void {
    const text = this.#line + piece;
    const lastLine = text.lastIndexOf("\n") + 1;
    const tooLong = text.length - lastLine > FENCE_LINE_MAX || (this.#midLine && lastLine === 0);
    const whole = tooLong ? text : text.slice(0, lastLine);
    this.#line = text.slice(whole.length);
    this.#take(whole);
  }

  end(): PrintedSignals {
    this.#take(`${this.#line}\n`);
    const { blocks, lastBlock, last } = this.#output;
    const lastWords = blocks.endsWithBlock && !this.#example ? lastBlock : undefined;
    const closing = lastWords === undefined ? null : this.#read(lastWords, true);
    // If a fence was never closed, its content wasn't a quotation.
    return { returned: closing ?? this.#example?.last ?? last, lastWords };
  }

  #take(text: string): void {
    if (text === "") return;
    let from = 0;
    for (const { index, 0: line, 1: fence = "", 2: info = "" } of longFences(text)) {
      if (index === 0 && this.#midLine) continue;
      const end = index + line.length;
      if (!this.#example) {
        this.#look(text.slice(from, end));
        this.#example = { fence, blocks: newScanner() };
        from = end;
      } else if (fence.length >= this.#example.fence.length && info.trim() === "") {
        this.#example = undefined;
        from = end;
      }
    }
    this.#look(text.slice(from));
    this.#midLine = !text.endsWith("\n");
  }

  #look(text: string): void {
    const scope = this.#example ?? this.#output;
    for (const block of scope.blocks.push(text)) {
      scope.lastBlock = block;
      scope.last = this.#read(block) ?? scope.last;
    }
  }
}

/** Some agents indent everything that they print. */
function newScanner(): SignalBlockScanner {
  return new SignalBlockScanner({ mayBeIndented: true });
}

function longFences(text: string): Iterable<RegExpExecArray> {
  return text.includes("````") ? text.matchAll(LONG_FENCE) : [];
}
