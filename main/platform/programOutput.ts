import type { Writable } from "node:stream";

/** What happens with one of a program's outputs. */
export type OutputRule =
  /** Accepts any amount, but keeps only the first or last bytes. */
  | { keep: "head" | "tail"; bytes: number }
  /** Ends the program when there is more output. The result is then `too-long`. */
  | { atMost: number }
  /** Passes each piece on and keeps nothing. */
  | { stream: (chunk: Buffer) => void }
  /** The same, and the program waits while the stream is full. The caller ends the stream. */
  | { into: Writable };

export interface ProgramOutput {
  bytes: Buffer;
  /** Decoded as UTF-8. */
  readonly text: string;
  /** There was more output than was kept. */
  cut: boolean;
}

export interface OutputSink {
  /** False when the output is longer than allowed. */
  take(chunk: Buffer): boolean;
  end(): ProgramOutput;
}

export function createOutputSink(rule: OutputRule): OutputSink {
  if ("stream" in rule || "into" in rule) {
    return {
      take(chunk) {
        if ("stream" in rule) rule.stream(chunk);
        return true;
      },
      end: () => programOutput(Buffer.alloc(0), false),
    };
  }
  return "atMost" in rule
    ? keepHead(rule.atMost, false)
    : rule.keep === "head"
      ? keepHead(rule.bytes, true)
      : keepTail(rule.bytes);
}

export function programOutput(bytes: Buffer, cut: boolean): ProgramOutput {
  return {
    bytes,
    get text() {
      return bytes.toString("utf8");
    },
    cut,
  };
}

function keepHead(limit: number, moreIsFine: boolean): OutputSink {
  const chunks: Buffer[] = [];
  let size = 0;
  let cut = false;
  return {
    take(chunk) {
      const kept = chunk.subarray(0, limit - size);
      if (kept.length > 0) chunks.push(kept);
      size += kept.length;
      cut ||= kept.length < chunk.length;
      return moreIsFine || !cut;
    },
    end: () => programOutput(Buffer.concat(chunks), cut),
  };
}

function keepTail(limit: number): OutputSink {
  let chunks: Buffer[] = [];
  let size = 0;
  let cut = false;
  const compact = () => {
    const joined = Buffer.concat(chunks);
    cut ||= joined.length > limit;
    // Copied, so that the memory of the dropped part can be freed.
    const kept = joined.length > limit ? Buffer.from(joined.subarray(-limit)) : joined;
    chunks = [kept];
    size = kept.length;
    return kept;
  };
  return {
    take(chunk) {
      chunks.push(chunk);
      size += chunk.length;
      if (size > 2 * limit) compact();
      return true;
    },
    end: () => programOutput(compact(), cut),
  };
}
