import { singleLine } from "../lib/signalText.js";

const NAMED_FILES = 5;

/**
 * Lists file names in a sentence. Agents choose these names, which may even contain line breaks.
 */
export function namesInWords(names: readonly string[]): string {
  const named = names.slice(0, NAMED_FILES).map(singleLine).join(", ");
  const left = names.length - NAMED_FILES;
  return left > 0 ? `${named} and ${left} more` : named;
}
