/** A part of an agent's output, as the operator reads it. */
export interface Printed {
  /** For the log and the window. */
  text: string;
  /** The agent's own words in it. Only they can contain a return. */
  words: string;
}

/** Turns what a program prints into text. */
export interface OutputReader {
  push(piece: string): Printed;
  /** The rest, when the output has ended. */
  end(): Printed;
}

export const NOTHING: Printed = { text: "", words: "" };

/** For programs that print plain text. */
export const plainOutput: OutputReader = {
  push: (piece) => ({ text: piece, words: piece }),
  end: () => NOTHING,
};
