import { withoutSecrets } from "../../common/lib/redaction.js";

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

/** How the line begins with which Codex gives up. What Claude Code says then is written like it. */
export const GAVE_UP = "ERROR: ";

const REASON_MAX = 300;

/** Why the agent gave up, if its output ends with that. Only its usage may follow. */
export function whyGivenUp(output: string): string | null {
  const words = output.trimEnd().replace(/\ntokens used\s+[\d,]+$/, "");
  const last = words.slice(words.lastIndexOf("\n") + 1);
  if (!last.startsWith(GAVE_UP)) return null;
  return withoutSecrets(last.slice(GAVE_UP.length)).slice(0, REASON_MAX);
}
